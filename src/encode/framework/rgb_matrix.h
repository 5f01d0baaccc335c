#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

/// matrix_coefficients of a stream that doesn't say which matrix it has.
inline constexpr uint32_t kUnspecifiedMatrix = 2;

/// The matrix, as matrix_coefficients, with which RGB is converted to YUV for a stream of that size. That is
/// `wanted` if the library has it. Else it is BT.601 for standard definition and BT.709 for larger pictures,
/// as players assume where a stream doesn't signal it.
uint32_t MatrixOfRgb(uint32_t wanted, uint32_t width, uint32_t height);

ColorConversion ConversionOfRgb(uint32_t matrix, bool hasFullRange);

/// How RGB is converted to a stream's YUV pictures.
struct StreamColors {
    ColorConversion fromRgb{};
    ChromaSiting siting{};

    bool operator==(const StreamColors&) const = default;
};

// Values of chroma_sample_loc_type. Streams without one have chroma on the left.
inline constexpr uint32_t kChromaOnTheLeft = 0, kChromaBetweenPixels = 1;
/// The siting for a chroma_sample_loc_type.
ChromaSiting SitingOfChroma(uint32_t location);

}  // namespace mmd
