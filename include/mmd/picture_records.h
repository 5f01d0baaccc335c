#pragma once

#include <cstdint>

#include "mmd/packed.h"

// Parts of picture parameters, slice control and status reports that several codecs share.

namespace mmd {

/// A surface, by the index that the application gives it, with one bit more. `HostPicture{}` is none.
struct HostPicture {
    static constexpr uint8_t kNoIndex = 0x7F;

    uint8_t index : 7 = kNoIndex;
    /// Of the current picture: it is a bottom field; of a reference: it is a long-term reference.
    uint8_t mark : 1 = 1;

    constexpr bool IsNone() const { return index == kNoIndex && mark; }
};
static_assert(sizeof(HostPicture) == 1);

/// Where a slice lies in the bitstream buffer. Slice control is an array of these.
struct HostShortSlice {
    /// Which part of a slice the buffer holds: all of it, or its start, end or middle if it goes on in the
    /// next buffer.
    enum Chopping : uint16_t { kWhole, kStart, kEnd, kMiddle };

    Packed<uint32_t> location{};  ///< bytes from the start of the bitstream buffer
    Packed<uint32_t> bytes{};
    Packed<uint16_t> chopping{};

    bool HasStart() const { return chopping != kEnd && chopping != kMiddle; }
};
static_assert(sizeof(HostShortSlice) == 10);

/// Of a line in a status report: it is about all of the picture's buffers.
inline constexpr uint8_t kAllBuffers = 0xFF;

}  // namespace mmd
