#pragma once

#include <xcb/xcb.h>

#include <QtCore/QHash>
#include <QtCore/QList>

/// Global shortcuts as passive key grabs.
class Shortcuts {
public:
    explicit Shortcuts(xcb_connection_t *connection);

    /// False when another program holds the key, or there is none. `modifiers` are the core protocol's bits.
    bool grab(int shortcut, xcb_keysym_t symbol, int modifiers);
    void release(int shortcut);
    /// The shortcut that this event presses, or 0.
    int handle(const xcb_generic_event_t *event);

private:
    struct Held {
        xcb_keysym_t symbol;
        int wanted;
        QList<xcb_keycode_t> keys;
        int modifiers;
    };
    void readKeyboard();
    bool find(Held &held) const;
    bool take(const Held &held);
    void letGo(const Held &held, const QList<int> &locks);
    void followKeyboard();
    /// Caps Lock and Num Lock count as modifiers, so each grab is made for every state of theirs.
    QList<int> lockStates() const;

    xcb_connection_t *const connection;
    const xcb_window_t root;
    QHash<int, Held> held;
    QList<xcb_keysym_t> symbols;
    int columns = 0;
    int firstKey = 0;
    int numLock = 0;
    xcb_keycode_t lastKey = 0;
    xcb_timestamp_t lastRelease = 0;
};
