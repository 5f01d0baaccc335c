#pragma once

#include <ostream>

#include "simulator/gpu/engines/decode_target.h"

namespace sim {

/// Replaces a picture that can't be decoded: a grey ramp. Its first rows contain the members below as black
/// and white cells, so that tests can check that the right data reached the right plane.
struct TestPicture {
    static constexpr uint32_t kCell = 16;   // width and height in pixels
    static constexpr uint32_t kCells = 72;  // continued in the next row of cells at the right edge

    uint8_t codec = 0;
    uint32_t feedbackNumber = 0;
    uint32_t checksum = 0;  // CRC-32 of the data that the engine got

    void Draw(const DecodeTarget& target) const;
    /// Reads the members from 8-bit luma samples of a picture with `width` columns.
    static TestPicture Read(ByteView luma, size_t pitch, uint32_t width);

    bool operator==(const TestPicture&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const TestPicture& picture) {
        return out << "codec " << uint32_t{picture.codec} << ", feedback " << picture.feedbackNumber
                   << ", checksum " << picture.checksum;
    }
};

uint32_t Crc32(ByteView bytes);

}  // namespace sim
