#include "page.h"

#include <QtCore/QJsonObject>
#include <QtWebEngineCore/QWebEngineNewWindowRequest>
#include <QtWebEngineCore/QWebEngineScript>

#include "link.h"

/// One message of the engine's channel holds this much well.
static constexpr qsizetype PART = 768 * 1024;

void Bridge::deliver(const QByteArray &text, const QByteArray &bytes) {
    qsizetype sent = 0;
    for (; bytes.size() - sent > PART; sent += PART)
        emit partReady(QString::fromLatin1(bytes.mid(sent, PART).toBase64()));
    emit messageReady(QString::fromUtf8(text), QString::fromLatin1(bytes.mid(sent).toBase64()));
}

void Bridge::reset() { letters.clear(); }

void Bridge::post(const QString &text, const QString &base64) {
    letters.enqueue(std::make_shared<Letter>(Letter{text.toUtf8(), QByteArray::fromBase64(base64.toLatin1()), true}));
    sendComplete();
}

void Bridge::postLarge(const QString &text, int key) {
    const auto letter = std::make_shared<Letter>(Letter{text.toUtf8(), {}, false});
    letters.enqueue(letter);
    page->runJavaScript(QString("takeBytes(%1)").arg(key), QWebEngineScript::ApplicationWorld,
                        [this, letter](const QVariant &bytes) {
                            letter->bytes = bytes.toByteArray();
                            letter->complete = true;
                            sendComplete();
                        });
}

void Bridge::sendComplete() {
    while (!letters.isEmpty() && letters.head()->complete) {
        const auto letter = letters.dequeue();
        // The text goes beside our own JSON, never into it: a page must not speak for the host.
        link.send({{"t", "message"}, {"window", window}, {"text", letter->text.size()}}, {letter->text, letter->bytes});
    }
}

Page::Page(int window, const QUrl &own, bool microphone, Link &link, QWebEngineProfile *profile, QObject *parent)
    : QWebEnginePage(profile, parent), bridge(new Bridge(window, link, this)), window(window), own(own), link(link) {
    connect(this, &QWebEnginePage::newWindowRequested, this,
            [this](const QWebEngineNewWindowRequest &request) { refuse(request.requestedUrl()); });
    connect(this, &QWebEnginePage::featurePermissionRequested, this, [=, this](const QUrl &origin, Feature feature) {
        const bool granted = microphone && feature == MediaAudioCapture && origin.scheme() == this->own.scheme() &&
                             origin.host() == this->own.host();
        setFeaturePermission(origin, feature, granted ? PermissionGrantedByUser : PermissionDeniedByUser);
    });
    if (!microphone) return;
    // Unasked, and before the page's first script: devices have names only for those who may hear them.
    connect(this, &QWebEnginePage::loadStarted, this, [this] {
        setFeaturePermission(this->own, MediaAudioCapture, PermissionGrantedByUser);
    });
}

bool Page::acceptNavigationRequest(const QUrl &url, NavigationType, bool isMainFrame) {
    if (isMainFrame && url.matches(own, QUrl::RemoveFragment)) {
        emit freshStart();
        return true;
    }
    refuse(url);
    return false;
}

void Page::refuse(const QUrl &url) {
    link.send(QJsonObject{{"t", "refused"}, {"window", window}, {"address", url.toString(QUrl::FullyEncoded)}});
}

void Page::javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString &text, int line,
                                    const QString &source) {
    link.send(QJsonObject{{"t", "console"},
                          {"window", window},
                          // The engine counts plain lines and notes as one level.
                          {"level", int(level) + 1},
                          {"text", text},
                          {"source", source},
                          {"line", line}});
}
