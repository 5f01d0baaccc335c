/*
 * Answers queries about displays and composition from the machine's description, and returns
 * copies.
 */
#include "platform/desktop.h"

#include <algorithm>

#include "platform/machine.h"
#include "platform/no_throw.h"

namespace mmd::platform {

std::vector<Display> Displays() {
    // The lambda returns by value, so the list is copied before the temporary `MachineInForce` is
    // destroyed.
    return OrNothing([] { return MachineInForce()->displays; });
}

/// Windows that the machine's description doesn't mention are on the first display.
std::optional<Display> DisplayOfWindow(uint64_t window) {
    return OrNothing([&]() -> std::optional<Display> {
        const MachineInForce machine;
        auto display = machine->displays.begin();
        if (const auto shown = machine->windows.find(window); shown != machine->windows.end()) {
            // If no display has that name, this gives `end()`, so there's no fallback to the first
            // one.
            display = std::ranges::find(machine->displays, shown->second, &Display::name);
        }
        // Also true if the list is empty, as `begin()` is `end()` then.
        if (display == machine->displays.end()) return {};
        return *display;
    });
}

bool IsCompositionOn() {
    return OrNothing([] { return MachineInForce()->composition; });
}

}  // namespace mmd::platform
