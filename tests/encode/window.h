#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>

#include "simulator/host/surface_layout.h"
#include "simulator/player/frame.h"
#include "support/strict_units.h"

// Windows that tests record, and what players show of them.

namespace mmd::encode_test {

/// Red, green and blue, from 0 to 255.
using Rgb = std::array<int, 3>;

inline constexpr uint32_t kAbgr2101010 = 31;  ///< only Direct3D 9 distinguishes it from `sim::kRgb2101010`

/// Fills a surface with two colours side by side, the first one `left` pixels wide. On Direct3D 11, ten-bit
/// formats have red in the lowest bits.
inline void DrawWindow(const sim::SurfaceView& surface, int32_t left, const Rgb& first, const Rgb& second,
                       bool hasRedInLowestBits) {
    const uint32_t format = surface.layout.format;
    const bool hasTenBits = format == sim::kRgb2101010 || format == kAbgr2101010;
    const auto pack = [&](Rgb color) {
        if (hasTenBits ? hasRedInLowestBits || format == kAbgr2101010 : format == sim::kAbgr8888)
            std::swap(color[0], color[2]);
        uint32_t word = hasTenBits ? 3 : 255;  // alpha
        for (const int part : color) {
            word <<= hasTenBits ? 10 : 8;
            word |= static_cast<uint32_t>(hasTenBits ? std::lround(part * 1023 / 255.0) : part);
        }
        return word;
    };
    const auto width = static_cast<int32_t>(surface.layout.width);
    const auto height = static_cast<int32_t>(surface.layout.height);
    sim::Fill(surface, {0, 0, left, height}, pack(first));
    sim::Fill(surface, {left, 0, width, height}, pack(second));
}

/// The RGB value that players show for a pixel, converted as the stream's VUI says.
inline Rgb ShownAt(const sim::Frame& frame, uint32_t x, uint32_t y,
                   const strict::SignalInformation::Signal& signal, bool hasTenBits = false) {
    constexpr uint32_t kBt709 = 1, kBt2020 = 9;  // matrix_coefficients; others are taken for BT.601
    // The parts of red and blue in luma.
    const double red = signal.matrix == kBt709 ? 0.2126 : signal.matrix == kBt2020 ? 0.2627 : 0.299;
    const double blue = signal.matrix == kBt709 ? 0.0722 : signal.matrix == kBt2020 ? 0.0593 : 0.114;
    const double unit = hasTenBits ? 4 : 1, half = (frame.width + 1) / 2;
    const auto chroma = [&](size_t plane) {
        const auto place = static_cast<size_t>(y / 2 * half + x / 2);
        return (frame.planes[plane][place] / unit - 128) / (signal.isFullRange ? 255 : 224);
    };
    const double code = frame.planes[0][size_t{y} * frame.width + x] / unit;
    const double luma = signal.isFullRange ? code / 255 : (code - 16) / 219;
    const double r = luma + 2 * (1 - red) * chroma(2), b = luma + 2 * (1 - blue) * chroma(1);
    const double g = (luma - red * r - blue * b) / (1 - red - blue);
    const auto whole = [](double value) { return static_cast<int>(std::lround(255 * value)); };
    return {whole(r), whole(g), whole(b)};
}

/// Whether no component differs by more than `most`.
inline testing::AssertionResult IsLike(const Rgb& shown, const Rgb& wanted, int most = 4) {
    for (size_t i = 0; i < 3; ++i) {
        if (std::abs(shown[i] - wanted[i]) > most) {
            return testing::AssertionFailure()
                   << testing::PrintToString(shown) << " instead of " << testing::PrintToString(wanted);
        }
    }
    return testing::AssertionSuccess();
}

}  // namespace mmd::encode_test
