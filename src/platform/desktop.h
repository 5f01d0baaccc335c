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

struct Display {
    std::string name{};
    bool attached = false;  ///< part of the desktop
    uint32_t source = 0;    ///< number of the picture source that feeds it
    DisplayMode current{};
    std::vector<DisplayMode> modes{};
};

/// All display devices, in the system's order.
std::vector<Display> Displays();
/// The display that shows the window or is next to it.
std::optional<Display> DisplayOfWindow(uint64_t window);
bool IsCompositionOn();

}  // namespace mmd::platform
