#include "encode/newer/pictures/video_usability.h"

namespace mmd {
namespace {

constexpr uint32_t kOwnRatio = 255;

/// The codes of colours begin with 1; 3 is kept for later everywhere.
constexpr bool IsColorCode(uint32_t code, uint32_t last) { return code != 0 && code != 3 && code <= last; }

}  // namespace

bool VideoUsability::IsKnown(const AspectRatio& ratio) {
    constexpr uint32_t kLastRatio = 16;
    if (ratio.code != kOwnRatio) return ratio.code <= kLastRatio;
    return ratio.width != 0 && ratio.height != 0 && (ratio.width | ratio.height) <= 0xFFFF;
}

bool VideoUsability::IsKnown(const EncodeSignal& signal) {
    constexpr uint32_t kLastFormat = 5, kLastPrimaries = 12, kFurtherPrimaries = 22;
    constexpr uint32_t kLastTransfer = 18, kLastMatrix = 14;
    if (signal.format > kLastFormat) return false;
    return signal.hasColors == 0 ||
           ((IsColorCode(signal.primaries, kLastPrimaries) || signal.primaries == kFurtherPrimaries) &&
            IsColorCode(signal.transfer, kLastTransfer) && IsColorCode(signal.matrix, kLastMatrix));
}

bool VideoUsability::IsKnown(const ChromaLocation& location) {
    constexpr uint32_t kLastPlace = 5;
    return location.topField <= kLastPlace && location.bottomField <= kLastPlace;
}

void VideoUsability::WriteSignal(HeaderBits& out) const {
    out.Flag(aspectRatio.has_value());
    if (aspectRatio) {
        out.Bits(aspectRatio->code, 8);
        if (aspectRatio->code == kOwnRatio) {
            out.Bits(aspectRatio->width, 16);
            out.Bits(aspectRatio->height, 16);
        }
    }
    out.Flag(overscan.has_value());
    if (overscan) out.Bits(*overscan, 1);
    out.Flag(signal.has_value());
    if (signal) {
        out.Bits(signal->format, 3);
        out.Bits(signal->isFullRange, 1);
        out.Flag(signal->hasColors != 0);
        if (signal->hasColors != 0) {
            out.Bits(signal->primaries, 8);
            out.Bits(signal->transfer, 8);
            out.Bits(signal->matrix, 8);
        }
    }
    out.Flag(chromaLocation.has_value());
    if (chromaLocation) {
        out.Unsigned(chromaLocation->topField);
        out.Unsigned(chromaLocation->bottomField);
    }
}

}  // namespace mmd
