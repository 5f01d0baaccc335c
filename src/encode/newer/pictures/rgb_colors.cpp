#include "encode/newer/pictures/rgb_colors.h"

namespace mmd {
namespace {

using Signal = VideoUsability::Signal;

enum Matrix : uint32_t {
    kBt709 = 1,
    kUnspecified = 2,
    kFirstTelevision = 4,  ///< nearly BT.601
    kBt601 = 5,
    kSameAsBt601 = 6,
    kFirstHighDefinition = 7,  ///< nearly BT.709
    kBt2020 = 9,
};

/// With which RGB is converted. The usual one of the size stands for those that there is no conversion to.
uint32_t MatrixOfRgb(const std::optional<Signal>& signal, uint32_t width, uint32_t height) {
    constexpr uint64_t kStandardPixels = 768 * 576;
    switch (signal && signal->hasColors != 0 ? signal->matrix : kUnspecified) {
        case kBt709:
        case kFirstTelevision:
        case kBt601:
        case kSameAsBt601:
        case kFirstHighDefinition:
        case kBt2020:
            return signal->matrix;
        default:
            return uint64_t{width} * height <= kStandardPixels ? kSameAsBt601 : kBt709;
    }
}

}  // namespace

ColorConversion ConversionOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height) {
    using enum ColorConversion;
    const bool isFull = usability.signal && (usability.signal->fullRange & 1) != 0;
    switch (MatrixOfRgb(usability.signal, width, height)) {
        case kBt709:
        case kFirstHighDefinition:
            return isFull ? RgbToFullBt709 : RgbToBt709;
        case kBt2020:
            return isFull ? RgbToFullBt2020 : RgbToBt2020;
        default:
            return isFull ? RgbToFullBt601 : RgbToBt601;
    }
}

Signal SignalOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height) {
    constexpr uint32_t kUnspecifiedFormat = 5;
    const uint32_t matrix = MatrixOfRgb(usability.signal, width, height);
    if (!usability.signal) {
        return {.format = kUnspecifiedFormat,
                .fullRange = 0,
                .hasColors = 1,
                .primaries = kUnspecified,
                .transfer = kUnspecified,
                .matrix = matrix};
    }
    Signal signal = *usability.signal;
    if (signal.matrix != kUnspecified) signal.matrix = matrix;
    return signal;
}

}  // namespace mmd
