#pragma once

#include <cstdint>

namespace mmd {

/// The parts of an encode engine's configuration: a bit for each.
struct ConfigPart {
    enum : uint32_t {
        FrameSize = 1 << 0,
        Layers = 1 << 1,
        SliceControl = 1 << 2,
        StreamOptions = 1 << 3,  ///< the coding tools
        Tuning = 1 << 4,
        Deblocking = 1 << 5,
        Preset = 1 << 6,
        SessionWord = 1 << 7,
        TuningTable = 1 << 8,
        RateControl = 1 << 9,
        PictureFlag = 1 << 10,
        Quantizer = 1 << 11,
        LayerRate = 1 << 12,  ///< and those of layers 1 to 3
        LayerQp = LayerRate << 4,
        AllLayers = 0xFF * LayerRate,
    };
};

}  // namespace mmd
