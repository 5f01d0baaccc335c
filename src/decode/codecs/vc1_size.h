#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "mmd/vc1_records.h"
#include "services/bytes.h"

namespace mmd {

/// Whether the picture may have lines of two fields.
inline bool HasFields(const HostVc1Parameters& parameters) {
    constexpr uint8_t kFrame = 3, kInterlaced = 1 << 5;
    return parameters.structure != kFrame ||
           (parameters.profile.isAdvanced && parameters.display & kInterlaced);
}

struct Vc1Size {
    uint32_t width = 0;
    uint32_t height = 0;
};

/// The size of a picture in pixels, given that of its stream; nothing for one that is larger than the
/// stream's macroblocks. Only the advanced profile counts pixels, but some applications do so always.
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
