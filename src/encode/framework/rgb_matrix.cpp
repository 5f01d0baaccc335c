#include "encode/framework/rgb_matrix.h"

#include <algorithm>
#include <array>

namespace mmd {
namespace {

enum Matrix : uint32_t {
    kBt709 = 1,
    kFirstTelevision = 4,  ///< nearly BT.601
    kBt601 = 5,
    kSameAsBt601 = 6,
    kFirstHighDefinition = 7,  ///< nearly BT.709
    kBt2020 = 9,
};

}  // namespace

uint32_t MatrixOfRgb(uint32_t wanted, uint32_t width, uint32_t height) {
    constexpr uint64_t kStandardPixels = 768 * 576;
    switch (wanted) {
        case kBt709:
        case kFirstTelevision:
        case kBt601:
        case kSameAsBt601:
        case kFirstHighDefinition:
        case kBt2020:
            return wanted;
        default:  // also where there is no conversion
            return uint64_t{width} * height <= kStandardPixels ? kSameAsBt601 : kBt709;
    }
}

ColorConversion ConversionOfRgb(uint32_t matrix, bool hasFullRange) {
    using enum ColorConversion;
    switch (matrix) {
        case kBt709:
        case kFirstHighDefinition:
            return hasFullRange ? RgbToFullBt709 : RgbToBt709;
        case kBt2020:
            return hasFullRange ? RgbToFullBt2020 : RgbToBt2020;
        default:
            return hasFullRange ? RgbToFullBt601 : RgbToBt601;
    }
}

ChromaSiting SitingOfChroma(uint32_t location) {
    // Every second one is on the left.
    const float right = location % 2 == 0 ? -0.5f : 0;
    constexpr std::array kBelow{0.0f, -0.5f, 0.5f};
    return {right, kBelow[std::min<size_t>(location / 2, 2)]};
}

}  // namespace mmd
