#pragma once

#include <cmath>
#include <cstdint>

namespace mmd {

/// A smooth random texture from 0 to 1 that never repeats, from which tests draw their videos.
inline float FilmNoise(float x, float y) {
    const auto corner = [](int32_t column, int32_t row) {
        uint32_t hash =
            static_cast<uint32_t>(column) * 0x9E3779B9u ^ static_cast<uint32_t>(row) * 0x85EBCA6Bu;
        hash = (hash ^ hash >> 15) * 0x2C1B3C6Du;
        return static_cast<float>((hash ^ hash >> 13) & 0xFFFF) / 65535;
    };
    const float left = std::floor(x), top = std::floor(y), u = x - left, v = y - top;
    const auto column = static_cast<int32_t>(left), row = static_cast<int32_t>(top);
    const float above = corner(column, row) + u * (corner(column + 1, row) - corner(column, row));
    const float below = corner(column, row + 1) + u * (corner(column + 1, row + 1) - corner(column, row + 1));
    return above + v * (below - above);
}

}  // namespace mmd
