#pragma once

#include <cstdint>

namespace mmd {

/// The parts of an engine's configuration, as bits. Each is sent again when one of its properties changes.
struct ConfigPart {
    enum : uint32_t {
        FrameSize = 1 << 0,
        Layers = 1 << 1,
        SliceControl = 1 << 2,
        StreamOptions = 1 << 3,  ///< coding tools, such as CABAC
        Tuning = 1 << 4,         ///< how thoroughly the engine searches
        Deblocking = 1 << 5,
        Preset = 1 << 6,       ///< stands for the tuning until the application changes that
        SessionWord = 1 << 7,  ///< an engine's own setting
        TuningTable = 1 << 8,  ///< the format of the input pictures
        RateControl = 1 << 9,
        PictureFlag = 1 << 10,     ///< an engine's own setting
        Quantizer = 1 << 11,       ///< of an analysis
        LayerRate = 1 << 12,       ///< of temporal layer 0; the next three bits are for layers 1 to 3
        LayerQp = LayerRate << 4,  ///< QP of temporal layer 0, then of layers 1 to 3
        AllLayers = 0xFF * LayerRate,
    };
};

}  // namespace mmd
