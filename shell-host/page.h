#pragma once

#include <QtCore/QQueue>
#include <QtWebEngineCore/QWebEnginePage>
#include <functional>
#include <memory>

class Link;

/// The one object that the page's isolated world sees.
class Bridge : public QObject {
    Q_OBJECT
public:
    Bridge(int window, Link &link, QWebEnginePage *page) : QObject(page), window(window), link(link), page(page) {}

    /// To the page's script.
    void deliver(const QByteArray &text, const QByteArray &bytes);
    /// A new page starts without what the last one left half sent.
    void reset();
    std::function<void(int edges)> onDrag;

signals:
    void partReady(const QString &base64);
    void messageReady(const QString &text, const QString &base64);

public slots:
    void post(const QString &text, const QString &base64);
    /// The bytes are still in the page, under this key.
    void postLarge(const QString &text, int key);
    void drag(int edges) { onDrag(edges); }

private:
    struct Letter {
        QByteArray text;
        QByteArray bytes;
        bool complete;
    };
    void sendComplete();

    const int window;
    Link &link;
    QWebEnginePage *const page;
    /// In the page's order. A large letter holds up what comes behind it.
    QQueue<std::shared_ptr<Letter>> letters;
};

class Page : public QWebEnginePage {
    Q_OBJECT
public:
    Page(int window, const QUrl &own, bool microphone, Link &link, QWebEngineProfile *profile, QObject *parent);
    Bridge *bridge;

signals:
    void freshStart();

protected:
    bool acceptNavigationRequest(const QUrl &url, NavigationType type, bool isMainFrame) override;
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString &text, int line,
                                  const QString &source) override;

private:
    void refuse(const QUrl &url);

    const int window;
    const QUrl own;
    Link &link;
};
