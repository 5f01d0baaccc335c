#pragma once

#include "simulator/gpu/engines/decode_target.h"

namespace sim {

/// Stands in for a picture that nothing here can decode. It never looks like one: a grey ramp whose first
/// rows show, as black and white cells, what the engine was told, so that a test can see that the right bytes
/// reached the right plane.
struct TestPicture {
    static constexpr uint32_t kCell = 16;   // pixels, each way
    static constexpr uint32_t kCells = 72;  // they go on in the next row at the target's right edge

    uint8_t codec = 0;
    uint32_t feedbackNumber = 0;
    uint32_t checksum = 0;  // CRC-32 of the data that the engine got

    void Draw(const DecodeTarget& target) const;
    /// The numbers in a picture of `width` columns that was drawn into 8-bit luma samples.
    static TestPicture Read(ByteView luma, size_t pitch, uint32_t width);

    bool operator==(const TestPicture&) const = default;
};

uint32_t Crc32(ByteView bytes);

}  // namespace sim
