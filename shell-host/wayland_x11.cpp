#include "wayland_x11.h"

#include <QtCore/QSocketNotifier>

std::shared_ptr<Wayland> Wayland::open() {
    // Without a name the library would try a usual one, also on an X desktop.
    if (qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY")) return nullptr;
    wl_display *display = wl_display_connect(nullptr);
    return display ? std::shared_ptr<Wayland>(new Wayland(display)) : nullptr;
}

Wayland::Wayland(wl_display *display) : display(display), registry(wl_display_get_registry(display)) {
    static constexpr wl_registry_listener LISTENER{
        [](void *self, wl_registry *, uint32_t name, const char *interface, uint32_t version) {
            auto &offers = static_cast<Wayland *>(self)->offers;
            if (!offers.contains(interface)) offers.insert(interface, {name, version});
        },
        [](void *, wl_registry *, uint32_t) {}};
    wl_registry_add_listener(registry, &LISTENER, this);
    settle();
    auto *news = new QSocketNotifier(wl_display_get_fd(display), QSocketNotifier::Read, this);
    connect(news, &QSocketNotifier::activated, this, [this, news] {
        if (wl_display_dispatch(this->display) < 0) news->setEnabled(false);
        flush();
    });
}

Wayland::~Wayland() {
    wl_registry_destroy(registry);
    wl_display_disconnect(display);
}

wl_proxy *Wayland::bind(const wl_interface &wanted) const {
    const auto offer = offers.constFind(wanted.name);
    if (offer == offers.cend()) return nullptr;
    const uint32_t version = qMin(offer->version, uint32_t(wanted.version));
    return static_cast<wl_proxy *>(wl_registry_bind(registry, offer->name, &wanted, version));
}
