#pragma once

#include <cstdint>

namespace mmd {

/// What the library asks about a surface's memory. Addresses, tickets and handles take 8 bytes, all else 4.
/// The numbers of memory layouts are those of the GPU; 0 is row by row.
enum class HostSurfaceQuery : uint32_t {
    LibrarySurface = 1,  ///< what `CreateSurface` has answered
    Allocation = 2,      ///< by which commands name it
    Address = 3,         ///< the GPU's
    TileMode = 4,
    Pitch = 5,             ///< in bytes
    AllocationNumber = 6,  ///< for messages to the kernel-mode driver
    TileSwizzle = 7,
    ExtendedAddress = 8,  ///< in place of `Address`, where the host has `HostAddAllocationRefEx`
    LayoutWordA = 10,
    Rows = 11,  ///< those of chroma planes included
    // Words that the host keeps for the surface.
    Word13 = 13,
    Word14 = 14,
    Word15 = 15,
    LayoutWordB = 16,
    SwizzleMode = 17,  ///< in place of `TileMode`, from family 141 on
};

}  // namespace mmd
