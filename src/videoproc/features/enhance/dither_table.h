#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// Dither for 16 by 16 pixels: fractions of an 8-bit step, spread evenly from -0.5 to 0.5 in no visible
/// pattern. Added before values are rounded, they hide banding in smooth areas.
using DitherTable = std::array<float, 256>;

/// Computes the table. After the first eight values, which are given, each is 0.563 above the one before,
/// wrapped around, which spreads them evenly.
constexpr DitherTable MakeDitherTable() {
    constexpr uint32_t kSteps = 1000, kStride = 563;  // coprime, so no step comes twice
    DitherTable table{-0.499f, 0.064f, -0.307f, 0.309f, 0.085f, -0.02f, -0.15f, 0.396f};
    uint32_t step = 0;
    for (auto value = table.begin() + 8; value != table.end(); ++value) {
        step = (step + kStride) % kSteps;
        *value = (static_cast<float>(step) - 499) / kSteps;
    }
    return table;
}
inline constexpr DitherTable kDitherTable = MakeDitherTable();

}  // namespace mmd
