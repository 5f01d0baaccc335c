#include "encode/newer/pictures/video_usability.h"

namespace mmd {
namespace {

constexpr uint32_t kOwnRatio = 255;

/// The codes of colours begin with 1; 3 is kept for later everywhere.
constexpr bool IsColorCode(uint32_t code, uint32_t last) { return code != 0 && code != 3 && code <= last; }

}  // namespace

bool VideoUsability::AspectRatio::IsKnown() const {
    constexpr uint32_t kLastRatio = 16;
    return code == kOwnRatio ? width != 0 && height != 0 && (width | height) <= 0xFFFF : code <= kLastRatio;
}

bool VideoUsability::Signal::IsKnown() const {
    constexpr uint32_t kLastFormat = 5, kLastPrimaries = 12, kFurtherPrimaries = 22;
    constexpr uint32_t kLastTransfer = 18, kLastMatrix = 14;
    if (format > kLastFormat) return false;
    return hasColors == 0 || ((IsColorCode(primaries, kLastPrimaries) || primaries == kFurtherPrimaries) &&
                              IsColorCode(transfer, kLastTransfer) && IsColorCode(matrix, kLastMatrix));
}

bool VideoUsability::ChromaLocation::IsKnown() const {
    constexpr uint32_t kLastPlace = 5;
    return topField <= kLastPlace && bottomField <= kLastPlace;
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
        out.Bits(signal->fullRange, 1);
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
