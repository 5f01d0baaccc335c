#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "mmd/vc1_records.h"
#include "services/bytes.h"

namespace mmd {

/// Whether the picture is a field, or a frame that may be interlaced.
inline bool HasFields(const HostVc1Parameters& parameters) {
    constexpr uint8_t kFrame = 3, kInterlaced = 1 << 5;  // the sequence's INTERLACE bit in `display`
    return parameters.structure != kFrame ||
           (parameters.profile.isAdvanced && parameters.display & kInterlaced);
}

/// The size of a picture, in pixels.
struct Vc1Size {
    uint32_t width = 0;
    uint32_t height = 0;
};

/// Returns the size of a picture, or nothing if it is larger than `stream` filled up to whole macroblocks.
/// Applications should give pixels for the advanced profile and macroblocks for the others, but some always
/// give pixels: a count that exceeds the stream's macroblocks must be one of pixels.
inline std::optional<Vc1Size> GetVc1Size(const HostVc1Parameters& parameters, Vc1Size stream) {
    constexpr uint32_t kMacroblock = 16;
    const auto getSide = [&](uint32_t countMinus1, uint32_t streamSide) {
        const uint32_t count = countMinus1 + 1, macroblocks = DivideUp(streamSide, kMacroblock);
        const bool isInPixels = parameters.profile.isAdvanced || count > macroblocks;
        const uint32_t side = isInPixels ? count : std::min(count * kMacroblock, streamSide);
        return side <= macroblocks * kMacroblock ? side : 0;
    };
    const Vc1Size size{getSide(parameters.widthMinus1, stream.width),
                       getSide(parameters.heightMinus1, stream.height)};
    if (size.width == 0 || size.height == 0) return {};
    return size;
}

}  // namespace mmd
