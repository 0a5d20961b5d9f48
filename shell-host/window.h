#pragma once

#include <QtCore/QJsonObject>
#include <QtCore/QTimer>
#include <QtWebEngineWidgets/QWebEngineView>

#include <QtWebEngineCore/QWebEngineScript>

#include "page.h"

class Link;

/// One window and its page. It does what it is told and reports its whole state after each change.
class Window : public QWebEngineView {
    Q_OBJECT
public:
    Window(int id, const QJsonObject &options, QWebEngineProfile *profile, Link &link);

    /// False for a name that is no operation of a window.
    bool run(const QString &operation, const QJsonObject &request);
    void tidy();
    void deliver(const QByteArray &text, const QByteArray &bytes) { page->bridge->deliver(text, bytes); }

protected:
    bool event(QEvent *event) override;
    void closeEvent(QCloseEvent *event) override;

private:
    using Operation = void (Window::*)(const QJsonObject &);
    static const QHash<QString, Operation> operations;

    void appear(const QJsonObject &);
    void appearInactive(const QJsonObject &);
    void vanish(const QJsonObject &);
    void focus(const QJsonObject &);
    void blur(const QJsonObject &);
    void minimise(const QJsonObject &);
    void maximise(const QJsonObject &);
    void restore(const QJsonObject &);
    void leaveFullScreen(const QJsonObject &);
    void moveToTop(const QJsonObject &);
    void place(const QJsonObject &);
    void shape(const QJsonObject &);
    void ground(const QJsonObject &);
    void alwaysOnTop(const QJsonObject &);
    void onAllWorkspaces(const QJsonObject &);
    void ignorePointer(const QJsonObject &);
    void opacity(const QJsonObject &);
    void zoom(const QJsonObject &);
    void load(const QJsonObject &);
    void dragFile(const QJsonObject &);

    void crop();
    void moveFrame();
    void holdPage();
    void beforeShow();
    void addScript(const QString &source, quint32 world);
    void watchPage();
    void startDrag(int edges);
    void watchCover();
    void report(const char *event, QJsonObject details = {});
    /// Once for all that happens in one turn of the event loop.
    void stateChanged();
    void reportState();

    const int id;
    const bool overlay;
    /// Wayland compositors know nothing of a window's shape, and would hand it every click on what was cut away. So the
    /// window itself is no larger than its visible part, and the page lies behind it as behind a frame.
    const bool crops;
    QRect whole;
    QRect visiblePart;
    QTimer cropTimer;
    const QUrl address;
    Link &link;
    Page *page;
    QTimer dragWatch;
    QTimer coverWatch;
    int lastRequest = 0;
    bool pageShown = false;
    bool isAlwaysOnTop = false;
    bool isOnAllWorkspaces = false;
    bool reportQueued = false;
    bool isCovered = false;
};
