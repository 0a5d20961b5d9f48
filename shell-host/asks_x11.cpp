#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <QtCore/QJsonDocument>
#include <QtCore/QJsonObject>
#include <thread>

#include "asks.h"
#include "link.h"
#include "shortcuts_x11.h"

namespace {

struct Pipe {
    int read = -1;
    int write = -1;
    Pipe() {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) == 0) {
            read = ends[0];
            write = ends[1];
        }
    }
};

class Answers {
public:
    Answers(Link &link, xcb_connection_t *connection, Pipe questions, Pipe replies)
        : connection(connection), shortcuts(connection), link(link), questions(questions), replies(replies) {}

    void run() {
        pollfd sources[] = {{questions.read, POLLIN, 0}, {xcb_get_file_descriptor(connection), POLLIN, 0}};
        for (;;) {
            // Events may already lie in the connection's own queue.
            while (xcb_generic_event_t *event = xcb_poll_for_event(connection)) {
                pressed(shortcuts.handle(event));
                free(event);
            }
            if (xcb_connection_has_error(connection)) return;
            if (poll(sources, 2, -1) < 0) continue;
            if (sources[0].revents & POLLIN) readQuestions();
            else if (sources[0].revents & POLLHUP) return programGone();
        }
    }

private:
    void pressed(int shortcut) {
        if (shortcut == 0) return;
        QMetaObject::invokeMethod(
            &link, [this, shortcut] { link.send(QJsonObject{{"t", "shortcut"}, {"shortcut", shortcut}}); },
            Qt::QueuedConnection);
    }

    void readQuestions() {
        char piece[4096];
        const ssize_t count = read(questions.read, piece, sizeof piece);
        if (count <= 0) return;
        text.append(piece, count);
        for (qsizetype end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n')) {
            const QJsonObject question = QJsonDocument::fromJson(text.left(end)).object();
            text.remove(0, end + 1);
            const QByteArray reply = QJsonDocument(answer(question)).toJson(QJsonDocument::Compact) + '\n';
            if (write(replies.write, reply.constData(), reply.size()) != reply.size()) return;
        }
    }

    QJsonObject answer(const QJsonObject &question) {
        const QString ask = question["ask"].toString();
        if (ask == "hello") {
            // The program has its ends of the pipes now; ours would hide that it has gone.
            close(questions.write);
            close(replies.read);
        } else if (ask == "grab") {
            return {{"ok", shortcuts.grab(question["shortcut"].toInt(), question["symbol"].toInt(),
                                          question["modifiers"].toInt())}};
        } else if (ask == "release") {
            shortcuts.release(question["shortcut"].toInt());
        } else if (ask == "pointer") {
            const auto root = xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root;
            xcb_query_pointer_reply_t *reply =
                xcb_query_pointer_reply(connection, xcb_query_pointer(connection, root), nullptr);
            if (!reply) return {};
            const QJsonObject place{{"x", reply->root_x}, {"y", reply->root_y}};
            free(reply);
            return place;
        } else if (ask == "focus") {
            xcb_get_input_focus_reply_t *reply =
                xcb_get_input_focus_reply(connection, xcb_get_input_focus(connection), nullptr);
            if (!reply) return {};
            const QJsonObject focus{{"window", qint64(reply->focus)}};
            free(reply);
            return focus;
        } else if (ask == "composited") {
            const QByteArray name = "_NET_WM_CM_S0";
            xcb_intern_atom_reply_t *atom = xcb_intern_atom_reply(
                connection, xcb_intern_atom(connection, 0, name.size(), name.constData()), nullptr);
            if (!atom) return {};
            xcb_get_selection_owner_reply_t *owner =
                xcb_get_selection_owner_reply(connection, xcb_get_selection_owner(connection, atom->atom), nullptr);
            const bool composited = owner && owner->owner != XCB_NONE;
            free(owner);
            free(atom);
            return {{"composited", composited}};
        }
        return {{"ok", true}};
    }

    /// The link's end makes the application quit. Should its own thread be stuck, nobody else would end it.
    static void programGone() {
        sleep(3);
        _exit(1);
    }

    xcb_connection_t *const connection;
    Shortcuts shortcuts;
    Link &link;
    const Pipe questions;
    const Pipe replies;
    QByteArray text;
};

}  // namespace

QJsonArray startAnswering(Link &link) {
    xcb_connection_t *connection = xcb_connect(nullptr, nullptr);
    const Pipe questions;
    const Pipe replies;
    if (xcb_connection_has_error(connection) || questions.read < 0 || replies.read < 0) return {};
    // It lives as long as the process.
    std::thread([&link, connection, questions, replies] {
        Answers(link, connection, questions, replies).run();
    }).detach();
    return {questions.write, replies.read};
}
