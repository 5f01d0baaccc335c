#include "encode/framework/rgb_matrix.h"

#include <algorithm>
#include <array>

namespace mmd {
namespace {

/// Values of matrix_coefficients.
enum Matrix : uint32_t {
    kBt709 = 1,
    kFcc = 4,        ///< nearly BT.601
    kBt470Bg = 5,    ///< BT.601 for 625 lines
    kSmpte170M = 6,  ///< BT.601 for 525 lines: the same matrix
    kSmpte240M = 7,  ///< nearly BT.709
    kBt2020 = 9,
};

}  // namespace

/// Returns `wanted` if there is a conversion for it, else the matrix that players assume for that size.
uint32_t MatrixOfRgb(uint32_t wanted, uint32_t width, uint32_t height) {
    constexpr uint64_t kStandardDefinition = 768 * 576;
    switch (wanted) {
        case kBt709:
        case kFcc:
        case kBt470Bg:
        case kSmpte170M:
        case kSmpte240M:
        case kBt2020: return wanted;
        default:  // unspecified, or a matrix that the library can't convert to
            return uint64_t{width} * height <= kStandardDefinition ? kSmpte170M : kBt709;
    }
}

/// The conversion from RGB for a matrix_coefficients. Matrices that are nearly alike share one.
ColorConversion ConversionOfRgb(uint32_t matrix, bool hasFullRange) {
    using enum ColorConversion;
    switch (matrix) {
        case kBt709:
        case kSmpte240M: return hasFullRange ? RgbToFullBt709 : RgbToBt709;
        case kBt2020: return hasFullRange ? RgbToFullBt2020 : RgbToBt2020;
        default: return hasFullRange ? RgbToFullBt601 : RgbToBt601;
    }
}

/// The siting for a chroma_sample_loc_type.
ChromaSiting SitingOfChroma(uint32_t location) {
    // 0 left, 1 centre, 2 top left, 3 top, 4 bottom left, 5 bottom. A `ChromaSiting` says how many pixels to
    // the right of the middle of its 2x2 pixels a chroma sample lies, and how many below it.
    const float toTheRight = location % 2 == 0 ? -0.5f : 0;
    constexpr std::array kBelowMiddle{0.0f, -0.5f, 0.5f};
    return {toTheRight, kBelowMiddle[std::min<size_t>(location / 2, 2)]};
}

}  // namespace mmd
