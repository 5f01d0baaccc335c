#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "addressing/bit_row.h"

// What the swizzle patterns are made of. All of it also runs at compile time, where the pattern tables are
// built; a misspelt bit then fails the build.

namespace mmd {

/// One coordinate bit from its name, such as "x3" or "s0". "0" names none.
constexpr uint64_t ParseCoordBit(std::string_view name) {
    if (name == "0") return 0;
    const size_t axis = std::string_view("xyzs").find(name.at(0));
    uint32_t bit = 0;
    for (const char digit : name.substr(1)) bit = bit * 10 + static_cast<uint32_t>(digit - '0');
    return axis > 3 || name.size() < 2 || bit >= kBitsPerAxis ? throw "not a coordinate bit"
                                                              : CoordBit(static_cast<Axis>(axis), bit);
}

/// A row of plain coordinate bits, lowest address bit first, after `leading` bits that no coordinate feeds:
/// those of the byte inside the element.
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

/// Continues a row of plain bits by the lowest bits that it doesn't hold yet, the axes taking turns in the
/// order of `cycle`, such as "yx", until it has `size` bits.
constexpr void ExtendRow(BitRow& row, std::string_view cycle, size_t size) {
    uint32_t next[3] = {};
    for (const uint64_t word : row) {
        for (uint32_t axis = 0; axis < 3; ++axis) {
            if ((word & LowCoordBits(static_cast<Axis>(axis), kBitsPerAxis)) != 0) ++next[axis];
        }
    }
    for (size_t turn = 0; row.size() < size; ++turn) {
        const auto axis = static_cast<uint32_t>(cycle[turn % cycle.size()] - 'x');
        row.Append(CoordBit(static_cast<Axis>(axis), next[axis]++));
    }
}

}  // namespace mmd
