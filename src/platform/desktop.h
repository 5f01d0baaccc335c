#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace mmd::platform {

struct DisplayMode {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t bitsPerPixel = 0;
    uint32_t refresh = 0;  ///< Hz
    bool interlaced = false;
};

/// A display that the computer has, with all modes that it offers.
struct Display {
    std::string name{};
    bool attached = false;  ///< part of the desktop
    uint32_t source = 0;    ///< number of the output of the GPU that it shows
    DisplayMode current{};
    std::vector<DisplayMode> modes{};
};

/// All displays, in the system's order.
std::vector<Display> Displays();
/// The display that shows a window or, if it isn't on any, the nearest one.
std::optional<Display> DisplayOfWindow(uint64_t window);
/// Whether the system composes the desktop from windows that applications draw separately.
bool IsCompositionOn();

}  // namespace mmd::platform
