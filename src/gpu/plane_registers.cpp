#include "gpu/plane_registers.h"

namespace mmd {
namespace {

/// All families have the same registers. Only later ones have the tiles' type in `control` (`layoutMask`).
constexpr PlaneRegisters MakeFamily(uint32_t layoutMask) {
    return {.secondPipe = 0x300,
            .enable = 0x1A1C,
            .control = 0x1A1D,
            .formatBits = 0x1A1F,
            .address = 0x1A20,
            .addressHigh = 0x1A22,
            .pitch = 0x1A21,
            .start = 0x1A25,
            .updateLock = 0x1A27,
            .flipControl = 0x1A29,
            .busy = 0x1BA3,
            .unlockNotice = 0x1AEF,
            .keyControl = 0x1A53,
            .keyMask = 0x1A54,
            .graphicsKey = 0x1A55,
            .overlayKey = 0x1A55,  // the same: the mode decides which key counts
            .startMask = 0x3FFF,
            .layoutMask = layoutMask,
            .tilings = {1, 1, 2, 1, 1, 1, 3, 4, 1, 1, 7, 1, 1, 1, 12, 13, 1, 1}};  // by the host's tile mode
}
constexpr PlaneRegisters kFamily110 = MakeFamily(/*layoutMask=*/0x01F000C0);
constexpr PlaneRegisters kLaterFamilies = MakeFamily(/*layoutMask=*/0xFFF000C0);

}  // namespace

constinit const PlaneRegisters PlaneRegisters::kEarly{
    .isEarly = true,
    .secondPipe = 0x200,
    .enable = 0x1860,
    .control = 0x1861,
    .address = 0x1864,
    .pitch = 0x1866,
    .start = 0x1869,
    .updateLock = 0x186B,
    .flipControl = 0x186D,
    .unlockNotice = 0x194D,
    .keyControl = 0x18C0,
    .keyMask = 0x18C7,
    .graphicsKey = 0x18C4,
    .overlayKey = 0x18C8,
    .startMask = 0x1FFF,
    .tilings = {1, 1, 2, 8, 1, 1, 3, 4, 5, 6, 7, 9, 10, 11, 12, 13, 14, 15}};  // by the host's tile mode

const PlaneRegisters& PlaneRegisters::Of(uint32_t family) {
    return family == 110 ? kFamily110 : kLaterFamilies;
}

}  // namespace mmd
