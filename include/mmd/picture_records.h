#pragma once

#include <cstdint>

#include "mmd/packed.h"

// What applications tell of pictures in the same way for several codecs.

namespace mmd {

/// A surface by the index that the application gave it, and a mark. Without values it is none at all.
struct HostPicture {
    static constexpr uint8_t kNoIndex = 0x7F;

    uint8_t index : 7 = kNoIndex;
    uint8_t mark : 1 = 1;  ///< the current picture: a bottom field; a reference: kept for long

    constexpr bool IsNone() const { return index == kNoIndex && mark; }
};
static_assert(sizeof(HostPicture) == 1);

/// Slice control is a row of these.
struct HostShortSlice {
    /// A slice that one buffer can't hold goes on in the next.
    enum Chopping : uint16_t { kWhole, kStart, kEnd, kMiddle };

    Packed<uint32_t> location{};  ///< in the bitstream buffer
    Packed<uint32_t> bytes{};
    Packed<uint16_t> chopping{};

    bool HasStart() const { return chopping != kEnd && chopping != kMiddle; }
};
static_assert(sizeof(HostShortSlice) == 10);

/// In status reports, for the buffer that a line is about.
inline constexpr uint8_t kAllBuffers = 0xFF;

}  // namespace mmd
