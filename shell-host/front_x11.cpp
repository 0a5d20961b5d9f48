#include "front.h"

#include <algorithm>
#include <vector>

#include "wayland_x11.h"

using namespace wayland;

namespace {

enum ManagerEvent { WINDOW };
enum WindowEvent { APP_ID = 1, STATE = 4 };
constexpr uint32_t ACTIVATED = 2;

extern const wl_interface handle;
const wl_interface *aHandle[]{&handle};
const wl_interface *anOutput[]{&wl_output_interface};
const wl_interface *nothing[1]{};
const wl_message managerRequests[]{{"stop", "", nothing}};
const wl_message managerEvents[]{{"toplevel", "n", aHandle}, {"finished", "", nothing}};
const wl_message handleEvents[]{{"title", "s", nothing},
                                {"app_id", "s", nothing},
                                {"output_enter", "o", anOutput},
                                {"output_leave", "o", anOutput},
                                {"state", "a", nothing},
                                {"done", "", nothing},
                                {"closed", "", nothing}};
const wl_interface handle{"zwlr_foreign_toplevel_handle_v1", 1, 0, nullptr, 7, handleEvents};
const wl_interface manager{"zwlr_foreign_toplevel_manager_v1", 1, 1, managerRequests, 2, managerEvents};

struct Window {
    wl_proxy *proxy;
    QString program;
    bool active = false;
};
using Windows = std::vector<std::unique_ptr<Window>>;

int windowTold(const void *, void *target, uint32_t event, const wl_message *, wl_argument *values) {
    auto &window = *static_cast<Window *>(wl_proxy_get_user_data(static_cast<wl_proxy *>(target)));
    if (event == APP_ID) window.program = values[0].s;
    if (event == STATE) {
        const auto *states = static_cast<const uint32_t *>(values[0].a->data);
        const auto *end = states + values[0].a->size / sizeof *states;
        window.active = std::find(states, end, ACTIVATED) != end;
    }
    return 0;
}

int managerTold(const void *, void *target, uint32_t event, const wl_message *, wl_argument *values) {
    if (event != WINDOW) return 0;
    auto &windows = *static_cast<Windows *>(wl_proxy_get_user_data(static_cast<wl_proxy *>(target)));
    auto *proxy = reinterpret_cast<wl_proxy *>(values[0].o);
    windows.push_back(std::make_unique<Window>(Window{proxy, {}}));
    wl_proxy_add_dispatcher(proxy, windowTold, nullptr, windows.back().get());
    return 0;
}

}  // namespace

/// Asked anew each time: whoever stays connected is told of every new title of every window.
QString programInFront() {
    const auto compositor = Wayland::open();
    wl_proxy *told = compositor ? compositor->bind(manager) : nullptr;
    if (!told) return {};
    Windows windows;
    wl_proxy_add_dispatcher(told, managerTold, nullptr, &windows);
    compositor->settle();
    compositor->settle();
    QString found;
    for (const auto &window : windows) {
        if (window->active) found = window->program;
        wl_proxy_destroy(window->proxy);
    }
    wl_proxy_destroy(told);
    return found;
}
