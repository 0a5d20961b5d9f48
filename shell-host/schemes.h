#pragma once

#include <QtCore/QHash>
#include <QtCore/QIODevice>
#include <QtCore/QMutex>
#include <QtCore/QPointer>
#include <QtWebEngineCore/QWebEngineUrlRequestJob>
#include <QtWebEngineCore/QWebEngineUrlSchemeHandler>

class Link;

/// Before the application object is made: the engine takes no scheme later.
void registerSchemes(const QStringList &remote);

/// The program's own pages, out of one folder.
class PagesScheme : public QWebEngineUrlSchemeHandler {
    Q_OBJECT
public:
    PagesScheme(const QString &folder, QObject *parent) : QWebEngineUrlSchemeHandler(parent), folder(folder) {}
    void requestStarted(QWebEngineUrlRequestJob *job) override;

private:
    QString folder;
};

/// A body that arrives piece by piece. The engine reads it on a thread of its own.
class Stream : public QIODevice {
    Q_OBJECT
public:
    Stream(qint64 whole, QObject *parent);
    void add(const QByteArray &piece);
    void finish(bool broken);

    bool isSequential() const override { return true; }
    /// The length of the WHOLE thing, also when only a range of it comes: the engine then answers as a partial one.
    qint64 size() const override { return whole; }
    /// The program already starts at the range's first byte.
    bool seek(qint64) override { return true; }
    qint64 bytesAvailable() const override;
    bool atEnd() const override;

signals:
    void wanting();

protected:
    qint64 readData(char *to, qint64 most) override;
    qint64 writeData(const char *, qint64) override { return -1; }

private:
    mutable QMutex lock;
    QByteArray waiting;
    qsizetype taken = 0;
    bool ended = false;
    bool broken = false;
    bool asked = false;
    const qint64 whole;
};

/// Schemes that the program answers: each request goes there, and its answer is streamed as fast as the page reads.
class RemoteScheme : public QWebEngineUrlSchemeHandler {
    Q_OBJECT
public:
    RemoteScheme(Link &link, QObject *parent) : QWebEngineUrlSchemeHandler(parent), link(link) {}
    void requestStarted(QWebEngineUrlRequestJob *job) override;
    void answer(const QJsonObject &message);
    void add(const QJsonObject &message, const QByteArray &piece);
    void finish(const QJsonObject &message);

private:
    struct Request {
        QPointer<QWebEngineUrlRequestJob> job;
        QPointer<Stream> stream;
    };
    Link &link;
    QHash<int, Request> requests;
    int last = 0;
};
