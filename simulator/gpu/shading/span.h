#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace sim {

/// Programs run for up to 64 neighbouring pixels of a row at a time, so that the compiler can vectorise plain
/// loops.
constexpr uint32_t kSpan = 64;

/// Neighbouring pixels or work items of a row.
struct Span {
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t count = 0;

    Span MovedBy(uint32_t right, uint32_t down) const { return {x + right, y + down, count}; }
};

/// A number for each pixel of a span.
using Lane = std::array<float, kSpan>;

/// Coordinates in an image for each pixel of a span.
struct Coordinates {
    Lane x;
    Lane y;
};

/// Four numbers for each pixel of a span: a colour, or the components of an image's elements.
struct Texels {
    Lane x;
    Lane y;
    Lane z;
    Lane w;
};
inline constexpr std::array kLanes{&Texels::x, &Texels::y, &Texels::z, &Texels::w};

/// The same four numbers for all items.
inline Texels FilledWith(const std::array<float, 4>& numbers) {
    Texels texels;
    for (size_t i = 0; i < kLanes.size(); ++i) (texels.*kLanes[i]).fill(numbers[i]);
    return texels;
}

}  // namespace sim
