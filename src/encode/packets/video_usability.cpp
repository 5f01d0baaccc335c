/*
 * Writes the first fields of the usability information in the order that H.264 and HEVC share. A
 * flag before each optional part says whether it follows, so an absent part costs one bit.
 */
#include "encode/packets/video_usability.h"

namespace mmd {

void VideoUsability::WriteSignal(HeaderBits& out) const {
    constexpr uint32_t kOwnRatio = 255;
    out.Flag(aspectRatio.has_value());
    if (aspectRatio) {
        out.Bits(aspectRatio->code, 8);
        // With other codes a decoder expects no sizes and would take these 32 bits for the next
        // fields.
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
