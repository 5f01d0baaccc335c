#pragma once

#include <array>
#include <cstdint>

namespace sim {

/// How applications that parse MPEG-2 themselves describe a macroblock. Those of intra pictures end before
/// the vectors.
struct MacroblockRecord {
    static constexpr size_t kIntraBytes = 16, kBytes = 32;
    enum Type : uint16_t {
        kIntra = 0x1,
        kForward = 0x2,
        kBackward = 0x4,
        kFieldBlocks = 0x20,  // the upper luma blocks have the even lines
        kScan = 0xC0,
        kAlternateScan = 0x40,
        kRowByRow = 0xC0,  // coefficients; else they follow the zigzag
        kMotion = 0x300,
        kInParts = 0x100,         // in frames: even lines have vectors of their own
        kInHalves = 0x200,        // in fields: the lower half does; in frames nothing has
        kFromBothFields = 0x300,  // the mean of two predictions
    };
    static constexpr uint32_t kFirstFieldSelect = 12;  // a bit for each vector: it starts in the bottom field

    struct Vector {
        int16_t x = 0, y = 0;  // in half samples
    };

    uint16_t address = 0;  // in the order of rows
    uint16_t type = 0;
    uint32_t coefficients = 0;  // their place, and in the highest byte how many skipped macroblocks follow
    uint16_t pattern = 0;       // bit 11 is set when the first block has coefficients, and so on
    std::array<uint8_t, 6> counts{};
    std::array<Vector, 4> vectors{};  // forward and backward, then the same for the second part
};
static_assert(sizeof(MacroblockRecord) == MacroblockRecord::kBytes);

struct CoefficientRecord {
    uint16_t indexAndEnd = 0;  // bit 0 is set for the block's last one
    int16_t value = 0;
};
static_assert(sizeof(CoefficientRecord) == 4);

}  // namespace sim
