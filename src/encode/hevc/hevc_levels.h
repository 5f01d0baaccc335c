#pragma once

#include <algorithm>
#include <cstdint>

#include "encode/packets/property_graph.h"

namespace mmd {

/// The most luma samples that a picture of an HEVC level has; 0 for levels that don't exist.
constexpr uint32_t HevcLevelMaxLumaPictureSize(uint32_t level) {
    switch (level) {
        case 30:
            return 36864;
        case 60:
            return 122880;
        case 63:
            return 245760;
        case 90:
            return 552960;
        case 93:
            return 983040;
        case 120:
        case 123:
            return 2228224;
        case 150:
        case 153:
        case 156:
            return 8912896;
        case 180:
        case 183:
        case 186:
            return 35651584;
        default:
            return 0;
    }
}

/// A side of the picture may grow until the level's samples are used up.
template <uint8_t kLevel, uint8_t kOtherSide>
bool BoundHevcSide(const PropertyGraph& graph, int64_t&, int64_t& maximum) {
    const uint32_t samples = HevcLevelMaxLumaPictureSize(graph.Value(kLevel));
    maximum = std::min<int64_t>(maximum, samples / graph.Value(kOtherSide));
    return true;
}

template <uint8_t kWidth, uint8_t kHeight>
bool FitsHevcLevel(const PropertyGraph& graph, uint32_t level) {
    return HevcLevelMaxLumaPictureSize(level) >= graph.Value(kWidth) * graph.Value(kHeight);
}

}  // namespace mmd
