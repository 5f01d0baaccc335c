#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// Numbers of a display plane's registers on the first of two display pipes, and values for them. A number of
/// 0 means that there is no such register.
struct PlaneRegisters {
    /// Early displays have separate registers for the two colour keys, no second surface for the other field,
    /// and less about the memory layout in their control register.
    bool isEarly = false;
    uint32_t secondPipe = 0;  ///< added to a register's number for that of the second pipe

    uint32_t enable = 0;      ///< 1 shows the plane
    uint32_t control = 0;     ///< format and memory layout; the next register is always 0
    uint32_t formatBits = 0;  ///< further bits of the format
    uint32_t address = 0;     ///< GPU address of the surface that is shown; its low half
    uint32_t addressHigh = 0;
    uint32_t pitch = 0;  ///< elements from one row to the next
    uint32_t start = 0;  ///< left and top edge on the display; the next register has the right and bottom one
    uint32_t updateLock = 0;    ///< changes between lock and unlock take effect together
    uint32_t flipControl = 0;   ///< switches flips on; the next register counts pending ones
    uint32_t busy = 0;          ///< a flip is under way, where flips go into the registers at once
    uint32_t unlockNotice = 0;  ///< tells the display that the lock has ended
    uint32_t keyControl = 0;    ///< switches colour keys on
    uint32_t keyMask = 0;       ///< the bits of a colour that are compared
    // Colour keys: the first of three registers, one for each component.
    uint32_t graphicsKey = 0;  ///< the desktop's colour where the plane is seen
    uint32_t overlayKey = 0;   ///< the plane's colour where the desktop is seen

    uint32_t startMask = 0;  ///< the bits of a coordinate in `start`
    /// The fields of `HwSurface::layoutWordA` that are five bits further up in the control register: the
    /// height of banks, the pipes and, from family 120 on, the type of tiles.
    uint32_t layoutMask = 0;
    /// The display's code for each of the host's tile modes: 1, as for linear ones, if it has no other.
    std::array<uint8_t, 18> tilings{};

    /// For early displays. No GPU of the supported families has one.
    static const PlaneRegisters kEarly;
    static const PlaneRegisters& Of(uint32_t family);
};

}  // namespace mmd
