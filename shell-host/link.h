#pragma once

#include <QtCore/QJsonObject>
#include <QtNetwork/QLocalSocket>

/// The socket to the program. A frame: u32 length of the rest, u32 length of the JSON, the JSON, bytes.
class Link : public QObject {
    Q_OBJECT
public:
    explicit Link(int descriptor);

    /// The bytes may come in several pieces, which arrive as one.
    void send(const QJsonObject &message, const QByteArrayList &pieces = {});
    void reply(const QJsonObject &request, const QJsonValue &value, const QByteArray &bytes = {});

signals:
    void received(const QByteArray &json, const QByteArray &bytes);
    /// The program has gone.
    void closed();

private:
    void pump();

    QLocalSocket socket;
    QByteArray buffer;
    qsizetype done = 0;
};
