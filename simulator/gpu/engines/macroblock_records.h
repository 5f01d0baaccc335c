#pragma once

#include <array>
#include <cstdint>

namespace sim {

/// A macroblock as applications describe it that parse MPEG-2 themselves. Records of intra pictures end
/// before the vectors.
struct MacroblockRecord {
    static constexpr size_t kIntraBytes = 16, kBytes = 32;
    enum Type : uint16_t {
        kIntra = 0x1,
        kForward = 0x2,
        kBackward = 0x4,
        kFieldBlocks = 0x20,  // dct_type: the upper luma blocks have the even lines
        kScan = 0xC0,
        kAlternateScan = 0x40,
        kRowByRow = 0xC0,  // coefficients in raster order; 0: zig-zag order
        kMotion = 0x300,
        kInParts = 0x100,   // field prediction in frames: a vector for each parity
        kInHalves = 0x200,  // in fields: 16 x 8 prediction, a vector for each half; in frames: one vector
        kFromBothFields = 0x300,  // dual prime: the mean of two predictions
    };
    /// First bit of motion_vertical_field_select: a bit for each vector; 1: the reference is the bottom
    /// field.
    static constexpr uint32_t kFirstFieldSelect = 12;

    struct Vector {
        int16_t x = 0, y = 0;  // in half samples
    };

    uint16_t address = 0;  // index of the macroblock, row by row
    uint16_t type = 0;
    uint32_t coefficients =
        0;                 // index of the first one; highest byte: number of skipped macroblocks that follow
    uint16_t pattern = 0;  // coded_block_pattern: bit 11 for the first block, bit 10 for the second ...
    std::array<uint8_t, 6> counts{};
    std::array<Vector, 4> vectors{};  // forward and backward; then those of the second field or half
};
static_assert(sizeof(MacroblockRecord) == MacroblockRecord::kBytes);

struct CoefficientRecord {
    uint16_t indexAndEnd = 0;  // position in the block, times 2; bit 0: the block's last coefficient
    int16_t value = 0;
};
static_assert(sizeof(CoefficientRecord) == 4);

}  // namespace sim
