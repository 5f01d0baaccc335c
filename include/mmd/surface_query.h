#pragma once

#include <cstdint>

namespace mmd {

/// What the library asks the host about a surface with `HostQueryAllocationInfo`. Answers have 8 bytes where
/// it's said, else 4. If the host doesn't know, it leaves the answer as it is. Memory layouts are the GPU's
/// numbers; 0 is linear.
enum class HostSurfaceQuery : uint32_t {
    LibrarySurface = 1,    ///< 8 bytes: the `Ticket` that `CreateSurface` has returned
    Allocation = 2,        ///< 8 bytes: handle by which commands reference the surface's memory
    Address = 3,           ///< 8 bytes: GPU address
    TileMode = 4,          ///< memory layout, up to family 135
    Pitch = 5,             ///< bytes from row to row
    AllocationNumber = 6,  ///< number of the memory in messages to the kernel-mode driver
    TileSwizzle = 7,       ///< by how much banks of tiled memory are rotated
    ExtendedAddress = 8,   ///< 8 bytes: GPU address, if the host has `HostAddAllocationRefEx`
    LayoutWordA = 10,      ///< more about tiled memory, for the GPU's registers; up to family 135
    Rows = 11,             ///< rows of all planes
    // Values that the host keeps for the surface. Only the host knows their meaning.
    Word13 = 13,
    Word14 = 14,
    Word15 = 15,
    LayoutWordB = 16,  ///< as `LayoutWordA`
    SwizzleMode = 17,  ///< memory layout, from family 141 on
};

}  // namespace mmd
