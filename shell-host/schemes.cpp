#include "schemes.h"

#include <QtCore/QDir>
#include <QtCore/QFile>
#include <QtCore/QJsonObject>
#include <QtCore/QMimeDatabase>
#include <QtWebEngineCore/QWebEngineUrlScheme>

#include "link.h"

void registerSchemes(const QStringList &remote) {
    for (const QString &name : QStringList{"murvo-app"} + remote) {
        QWebEngineUrlScheme scheme(name.toLatin1());
        scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
        // Microphone and worklets exist only on secure origins.
        scheme.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
        QWebEngineUrlScheme::registerScheme(scheme);
    }
}

static QByteArray contentType(const QString &path) {
    static const QMimeDatabase types;
    // The database calls scripts and text something that the engine refuses for modules, or leaves out the encoding.
    static const QHash<QString, QByteArray> own{{"html", "text/html; charset=utf-8"},
                                                {"js", "text/javascript; charset=utf-8"},
                                                {"css", "text/css; charset=utf-8"},
                                                {"svg", "image/svg+xml"},
                                                {"woff2", "font/woff2"},
                                                {"webm", "video/webm"}};
    const QString suffix = path.section('.', -1);
    const auto found = own.constFind(suffix);
    return found == own.cend() ? types.mimeTypeForFile(path, QMimeDatabase::MatchExtension).name().toLatin1() : *found;
}

void PagesScheme::requestStarted(QWebEngineUrlRequestJob *job) {
    const QString path = QDir::cleanPath("/" + job->requestUrl().path());
    auto *file = new QFile(folder + path, job);
    if (job->requestMethod() != "GET" || path.startsWith("/..") || !file->open(QIODevice::ReadOnly)) {
        job->fail(QWebEngineUrlRequestJob::UrlNotFound);
        return;
    }
    job->reply(contentType(path), file);
}

Stream::Stream(qint64 whole, QObject *parent) : QIODevice(parent), whole(whole) {
    open(QIODevice::ReadOnly | QIODevice::Unbuffered);
}

void Stream::add(const QByteArray &piece) {
    {
        QMutexLocker locked(&lock);
        waiting.remove(0, taken);
        taken = 0;
        waiting += piece;
        asked = false;
    }
    emit readyRead();
}

void Stream::finish(bool isBroken) {
    {
        QMutexLocker locked(&lock);
        ended = true;
        broken = isBroken;
    }
    emit readyRead();
}

qint64 Stream::bytesAvailable() const {
    QMutexLocker locked(&lock);
    return waiting.size() - taken;
}

bool Stream::atEnd() const {
    QMutexLocker locked(&lock);
    return ended && !broken && taken >= waiting.size();
}

qint64 Stream::readData(char *to, qint64 most) {
    QMutexLocker locked(&lock);
    const qint64 count = qMin<qint64>(most, waiting.size() - taken);
    if (count > 0) {
        memcpy(to, waiting.constData() + taken, count);
        taken += count;
    }
    if (!ended && !asked && waiting.size() - taken < 256 * 1024) {
        asked = true;
        QMetaObject::invokeMethod(this, &Stream::wanting, Qt::QueuedConnection);
    }
    // -1 is the end together with atEnd(), and a failure without it; 0 means that more will come.
    return count == 0 && ended ? -1 : count;
}

void RemoteScheme::requestStarted(QWebEngineUrlRequestJob *job) {
    const int id = ++last;
    requests.insert(id, {job, nullptr});
    connect(job, &QObject::destroyed, this, [this, id] {
        if (requests.remove(id)) link.send(QJsonObject{{"t", "scheme-gone"}, {"request", id}});
    });
    QJsonObject headers;
    const auto sent = job->requestHeaders();
    for (auto header = sent.cbegin(); header != sent.cend(); ++header)
        headers.insert(QString::fromLatin1(header.key()).toLower(), QString::fromLatin1(header.value()));
    link.send(QJsonObject{{"t", "scheme"},
                          {"request", id},
                          {"url", job->requestUrl().toString(QUrl::FullyEncoded)},
                          {"method", QString::fromLatin1(job->requestMethod())},
                          {"headers", headers}});
}

void RemoteScheme::answer(const QJsonObject &message) {
    const int id = message["request"].toInt();
    const auto found = requests.find(id);
    if (found == requests.end() || !found->job || found->stream) return;
    const int status = message["status"].toInt();
    if (status < 200 || status > 299) {
        found->job->fail(status == 404 ? QWebEngineUrlRequestJob::UrlNotFound : QWebEngineUrlRequestJob::RequestFailed);
        return;
    }
    auto *stream = new Stream(qint64(message["whole"].toDouble()), found->job);
    connect(stream, &Stream::wanting, this, [this, id] {
        link.send(QJsonObject{{"t", "scheme-more"}, {"request", id}});
    });
    found->stream = stream;
    found->job->reply(message["type"].toString().toLatin1(), stream);
}

void RemoteScheme::add(const QJsonObject &message, const QByteArray &piece) {
    const auto found = requests.constFind(message["request"].toInt());
    if (found != requests.cend() && found->stream) found->stream->add(piece);
}

void RemoteScheme::finish(const QJsonObject &message) {
    const auto found = requests.constFind(message["request"].toInt());
    if (found != requests.cend() && found->stream) found->stream->finish(message["broken"].toBool());
}
