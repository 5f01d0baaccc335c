#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "addressing/bit_row.h"

// A swizzle pattern's row says which coordinate bits are XORed to give each bit of an element's offset in a
// block. These read rows from text such as "x0 y0 x1". At compile time, a misspelt bit fails the build.

namespace mmd {

/// The coordinate bit with a name such as "x3" or "s0" (sample). "0" stands for none.
constexpr uint64_t ParseCoordBit(std::string_view name) {
    if (name == "0") return 0;
    const size_t axis = std::string_view("xyzs").find(name.at(0));
    uint32_t bit = 0;
    for (const char digit : name.substr(1)) bit = bit * 10 + static_cast<uint32_t>(digit - '0');
    return axis > 3 || name.size() < 2 || bit >= kBitsPerAxis ? throw "not a coordinate bit"
                                                              : CoordBit(static_cast<Axis>(axis), bit);
}

/// A row of single coordinate bits, lowest first, above `leading` address bits that lie inside an element.
constexpr BitRow ParseRow(std::string_view names, size_t leading = 0) {
    BitRow row;
    for (size_t i = 0; i < leading; ++i) row.Append(0);
    while (!names.empty()) {
        const size_t end = names.find(' ');
        row.Append(ParseCoordBit(names.substr(0, end)));
        names = end == std::string_view::npos ? std::string_view() : names.substr(end + 1);
    }
    return row;
}

/// Lengthens a row to `size` bits by the lowest ones it lacks, one axis after the other as in `cycle` ("yx").
constexpr void ExtendRow(BitRow& row, std::string_view cycle, size_t size) {
    uint32_t next[3] = {};
    for (const uint64_t set : row) {
        for (uint32_t axis = 0; axis < 3; ++axis) {
            if ((set & LowCoordBits(static_cast<Axis>(axis), kBitsPerAxis)) != 0) ++next[axis];
        }
    }
    for (size_t turn = 0; row.size() < size; ++turn) {
        const auto axis = static_cast<uint32_t>(cycle[turn % cycle.size()] - 'x');
        row.Append(CoordBit(static_cast<Axis>(axis), next[axis]++));
    }
}

}  // namespace mmd
