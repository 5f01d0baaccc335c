#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

/// The number by which streams say nothing about the matrix of their pictures.
inline constexpr uint32_t kUnspecifiedMatrix = 2;

/// The matrix with which RGB is converted for a stream of that size that is to have the wanted one. Where the
/// stream says nothing, players take small pictures for standard definition.
uint32_t MatrixOfRgb(uint32_t wanted, uint32_t width, uint32_t height);

/// With a matrix of `MatrixOfRgb`.
ColorConversion ConversionOfRgb(uint32_t matrix, bool hasFullRange);

/// How RGB becomes a stream's pictures.
struct StreamColors {
    ColorConversion fromRgb{};
    ChromaSiting siting{};

    bool operator==(const StreamColors&) const = default;
};

// By these numbers streams tell where chroma lies. Without one it is on the left.
inline constexpr uint32_t kChromaOnTheLeft = 0, kChromaBetweenPixels = 1;
ChromaSiting SitingOfChroma(uint32_t location);

}  // namespace mmd
