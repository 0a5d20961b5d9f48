#pragma once

#include <wayland-client.h>

#include <QtCore/QHash>
#include <QtCore/QObject>
#include <memory>

/// The compositor itself, beside the X server that it runs for us: what it tells of the desktop reaches no X program.
class Wayland : public QObject {
public:
    /// Null on an X desktop.
    static std::shared_ptr<Wayland> open();
    ~Wayland() override;

    /// Null where the compositor does not offer it.
    wl_proxy *bind(const wl_interface &wanted) const;
    /// Waits until everything asked for so far has been answered.
    void settle() const { wl_display_roundtrip(display); }
    void flush() const { wl_display_flush(display); }

private:
    struct Offer {
        uint32_t name;
        uint32_t version;
    };

    explicit Wayland(wl_display *display);

    wl_display *const display;
    wl_registry *registry;
    QHash<QByteArray, Offer> offers;
};

/// For protocols that no installed header describes.
namespace wayland {

template <typename... Values>
void ask(wl_proxy *on, uint32_t operation, Values... values) {
    wl_proxy_marshal_flags(on, operation, nullptr, wl_proxy_get_version(on), 0, values...);
}

/// The new object takes the place of the null.
template <typename... Values>
wl_proxy *make(wl_proxy *on, uint32_t operation, const wl_interface &made, Values... values) {
    return wl_proxy_marshal_flags(on, operation, &made, wl_proxy_get_version(on), 0, nullptr, values...);
}

inline void destroy(wl_proxy *proxy, uint32_t operation) {
    if (proxy)
        wl_proxy_marshal_flags(proxy, operation, nullptr, wl_proxy_get_version(proxy), WL_MARSHAL_FLAG_DESTROY);
}

}  // namespace wayland
