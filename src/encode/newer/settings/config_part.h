#pragma once

#include <cstdint>

namespace mmd {

/// The parts of an engine's configuration, as bits. Each is sent again when one of its properties changes.
struct ConfigPart {
    enum : uint32_t {
        FrameSize = 1 << 0,
        Layers = 1 << 1,  ///< number of temporal layers
        SliceControl = 1 << 2,
        StreamOptions = 1 << 3,  ///< coding tools, such as CABAC
        Tuning = 1 << 4,         ///< how thoroughly the engine searches
        Deblocking = 1 << 5,
        Preset = 1 << 6,       ///< sent instead of `Tuning` until the application changes that
        SessionWord = 1 << 7,  ///< a setting that only the engine knows
        TuningTable = 1 << 8,  ///< the formats of the input pictures and of the stream
        RateControl = 1 << 9,
        PictureFlag = 1 << 10,  ///< a setting that only the engine knows
        Quantizer = 1 << 11,    ///< for `AnalysisSession` only
        LayerRate = 1 << 12,    ///< bit rate of temporal layer 0; the next three bits are for layers 1 to 3
        LayerQp = LayerRate << 4,      ///< QP of temporal layer 0; the next three bits are for layers 1 to 3
        AllLayers = 0xFF * LayerRate,  ///< the eight bits of `LayerRate` and `LayerQp`
    };
};

}  // namespace mmd
