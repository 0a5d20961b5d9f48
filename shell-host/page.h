#pragma once

#include <QtWebEngineCore/QWebEnginePage>
#include <functional>

class Link;

/// The one object that the page's isolated world sees.
class Bridge : public QObject {
    Q_OBJECT
public:
    Bridge(int window, Link &link, QObject *parent) : QObject(parent), window(window), link(link) {}

    /// To the page's script.
    void deliver(const QByteArray &text, const QByteArray &bytes);
    /// A new page starts without what the last one left half sent.
    void reset() { parts.clear(); }
    std::function<void(int edges)> onDrag;

signals:
    void partReady(const QString &base64);
    void messageReady(const QString &text, const QString &base64);

public slots:
    void part(const QString &base64);
    void post(const QString &text, const QString &base64);
    void drag(int edges) { onDrag(edges); }

private:
    const int window;
    Link &link;
    QByteArray parts;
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
