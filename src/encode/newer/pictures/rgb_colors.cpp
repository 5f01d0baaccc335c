#include "encode/newer/pictures/rgb_colors.h"

namespace mmd {
namespace {

enum Matrix : uint32_t { kBt709 = 1, kUnspecified = 2, kBt601 = 5, kSameAsBt601 = 6, kBt2020 = 9 };

bool IsSmall(uint32_t width, uint32_t height) {
    constexpr uint64_t kStandardPixels = 768 * 576;
    return uint64_t{width} * height <= kStandardPixels;
}

}  // namespace

ColorConversion ConversionOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height) {
    using enum ColorConversion;
    const std::optional<VideoUsability::Signal>& signal = usability.signal;
    const bool isFull = signal && (signal->fullRange & 1) != 0;
    const uint32_t matrix = signal && signal->hasColors != 0 ? signal->matrix : kUnspecified;
    switch (matrix) {
        case kBt709:
            return isFull ? RgbToFullBt709 : RgbToBt709;
        case kBt601:
        case kSameAsBt601:
            return isFull ? RgbToFullBt601 : RgbToBt601;
        case kBt2020:
            return isFull ? RgbToFullBt2020 : RgbToBt2020;
        default:
            if (IsSmall(width, height)) return isFull ? RgbToFullBt601 : RgbToBt601;
            return isFull ? RgbToFullBt709 : RgbToBt709;
    }
}

VideoUsability::Signal SignalOfRgb(uint32_t width, uint32_t height) {
    constexpr uint32_t kUnspecifiedFormat = 5;
    return {.format = kUnspecifiedFormat,
            .fullRange = 0,
            .hasColors = 1,
            .primaries = kUnspecified,
            .transfer = kUnspecified,
            .matrix = IsSmall(width, height) ? kSameAsBt601 : kBt709};
}

}  // namespace mmd
