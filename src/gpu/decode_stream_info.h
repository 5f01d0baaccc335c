#pragma once

#include <cstdint>

#include "gpu/codec_flag.h"
#include "gpu/surface_format.h"

namespace mmd {

/// The pictures of a stream, as they are coded, shown, or wanted by an application.
struct PictureDescription {
    uint32_t width = 0;
    uint32_t height = 0;
    SurfaceFormat format = SurfaceFormat::NV12;

    bool operator==(const PictureDescription&) const = default;
};

/// The stream that an application asked a decoder for.
struct DecodeStreamInfo {
    struct Rate {
        uint32_t numerator = 0;
        uint32_t denominator = 0;
    };

    uint32_t width = 0;
    uint32_t height = 0;
    SurfaceFormat format = SurfaceFormat::NV12;  ///< of the decode targets: NV12 or P010
    Rate inputRate{};                            ///< of the coded samples, as the application gave it
    Rate outputRate{};
    CodecFlag codec = CodecFlag::None;
};

}  // namespace mmd
