#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// The registers of a display plane on the first pipe, and how they are filled. Those of the second pipe lie
/// `secondPipe` further on. A number of 0: there is no such register.
struct PlaneRegisters {
    /// One set of registers holds either colour key, there are surfaces for both fields, and the control word
    /// tells the whole memory layout. Early displays have neither.
    bool isEarly = false;
    uint32_t secondPipe = 0;

    uint32_t enable = 0;
    uint32_t control = 0;  ///< the next one is always 0
    uint32_t formatBits = 0;
    uint32_t address = 0;
    uint32_t addressHigh = 0;
    uint32_t pitch = 0;
    uint32_t start = 0;  ///< left and top; the next one has right and bottom
    uint32_t updateLock = 0;
    uint32_t flipControl = 0;  ///< the next one counts pending flips
    uint32_t busy = 0;
    uint32_t unlockNotice = 0;
    uint32_t keyControl = 0;
    uint32_t keyMask = 0;
    uint32_t graphicsKey = 0;  ///< three, one for each component
    uint32_t overlayKey = 0;

    uint32_t startMask = 0;
    uint32_t layoutMask =
        0;  ///< the part of a surface's layout word that goes five bits up in the control word
    std::array<uint8_t, 18> tilings{};  ///< by tile mode; further modes are 1

    /// No GPU of the library's families has this one.
    static const PlaneRegisters kEarly;
    static const PlaneRegisters& Of(uint32_t family);
};

}  // namespace mmd
