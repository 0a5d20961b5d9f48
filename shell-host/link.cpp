#include "link.h"

#include <QtCore/QJsonDocument>

Link::Link(int descriptor) {
    connect(&socket, &QLocalSocket::readyRead, this, &Link::pump);
    connect(&socket, &QLocalSocket::disconnected, this, &Link::closed);
    socket.setSocketDescriptor(descriptor, QLocalSocket::ConnectedState, QIODevice::ReadWrite);
}

void Link::send(const QJsonObject &message, const QByteArrayList &pieces) {
    const QByteArray json = QJsonDocument(message).toJson(QJsonDocument::Compact);
    qsizetype length = 0;
    for (const QByteArray &piece : pieces) length += piece.size();
    const quint32 head[2] = {quint32(4 + json.size() + length), quint32(json.size())};
    socket.write(reinterpret_cast<const char *>(head), sizeof head);
    socket.write(json);
    for (const QByteArray &piece : pieces) {
        if (!piece.isEmpty()) socket.write(piece);
    }
    socket.flush();
}

void Link::reply(const QJsonObject &request, const QJsonValue &value, const QByteArray &bytes) {
    send(QJsonObject{{"t", "reply"}, {"call", request["call"]}, {"value", value}}, {bytes});
}

void Link::pump() {
    buffer += socket.readAll();
    while (buffer.size() - done >= 8) {
        quint32 head[2];
        memcpy(head, buffer.constData() + done, sizeof head);
        const qsizetype whole = 4 + qsizetype(head[0]);
        if (buffer.size() - done < whole) break;
        const QByteArray json = buffer.mid(done + 8, head[1]);
        const QByteArray bytes = buffer.mid(done + 8 + head[1], whole - 8 - head[1]);
        done += whole;
        emit received(json, bytes);
    }
    buffer.remove(0, done);
    done = 0;
}
