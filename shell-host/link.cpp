#include "link.h"

#include <QtCore/QJsonDocument>

Link::Link(int descriptor) {
    connect(&socket, &QLocalSocket::readyRead, this, &Link::pump);
    connect(&socket, &QLocalSocket::disconnected, this, &Link::closed);
    socket.setSocketDescriptor(descriptor, QLocalSocket::ConnectedState, QIODevice::ReadWrite);
}

void Link::send(const QByteArray &json, const QByteArray &bytes) {
    const quint32 head[2] = {quint32(4 + json.size() + bytes.size()), quint32(json.size())};
    socket.write(reinterpret_cast<const char *>(head), sizeof head);
    socket.write(json);
    if (!bytes.isEmpty()) socket.write(bytes);
    socket.flush();
}

void Link::send(const QJsonObject &message, const QByteArray &bytes) {
    send(QJsonDocument(message).toJson(QJsonDocument::Compact), bytes);
}

void Link::reply(const QJsonObject &request, const QJsonValue &value, const QByteArray &bytes) {
    send(QJsonObject{{"t", "reply"}, {"call", request["call"]}, {"value", value}}, bytes);
}

void Link::flush() {
    while (socket.bytesToWrite() > 0 && socket.waitForBytesWritten(200)) {
    }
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
