#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "videoproc/scaling/debug_font.h"

/// Whether the pixel (`x`, `y`) belongs to a letter of `line`, whose top left corner is (0, 0). A letter
/// takes six dots by eight, each of them `dot` pixels wide and high.
inline bool IsInk(std::string_view line, int32_t dot, int32_t x, int32_t y) {
    if (x < 0 || y < 0 || y >= 8 * dot) return false;
    const auto letter = static_cast<size_t>(x / dot / 6), column = static_cast<size_t>(x / dot % 6);
    if (letter >= line.size() || column == 5) return false;
    return (mmd::kDebugFont.at(static_cast<size_t>(line[letter] - ' '))[column] >> (y / dot) & 1) != 0;
}
