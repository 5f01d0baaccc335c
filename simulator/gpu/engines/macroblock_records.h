#pragma once

#include <array>
#include <cstdint>

namespace sim {

/// How applications that parse MPEG-2 themselves describe a macroblock. Those of intra pictures end before
/// the vectors.
struct MacroblockRecord {
    static constexpr size_t kIntraBytes = 16, kBytes = 32;
    enum Type : uint16_t { kIntra = 0x1, kForward = 0x2, kBackward = 0x4 };

    struct Vector {
        int16_t x = 0, y = 0;  // in half samples
    };

    uint16_t address = 0;  // in the order of rows
    uint16_t type = 0;     // bits of `Type` and others
    uint32_t coefficients = 0;
    uint16_t pattern = 0;  // bit 11 is set when the first block has coefficients, and so on
    std::array<uint8_t, 6> counts{};
    std::array<Vector, 4> vectors{};  // the forward one comes first
};
static_assert(sizeof(MacroblockRecord) == MacroblockRecord::kBytes);

struct CoefficientRecord {
    uint16_t indexAndEnd = 0;  // bit 0 is set for the block's last one
    int16_t value = 0;
};
static_assert(sizeof(CoefficientRecord) == 4);

}  // namespace sim
