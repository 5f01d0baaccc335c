#pragma once

#include <cstdint>

#include "gpu/codec_flag.h"
#include "gpu/surface_format.h"

namespace mmd {

/// Size and format of a stream's pictures: as coded, as shown, or as an application wants them.
struct PictureDescription {
    uint32_t width = 0;
    uint32_t height = 0;
    SurfaceFormat format = SurfaceFormat::NV12;

    bool operator==(const PictureDescription&) const = default;
};

/// The stream for which an application created a decoder.
struct DecodeStreamInfo {
    struct Rate {
        uint32_t numerator = 0;
        uint32_t denominator = 0;
    };

    uint32_t width = 0;
    uint32_t height = 0;
    SurfaceFormat format = SurfaceFormat::NV12;  ///< of the decode targets: NV12 or P010
    Rate inputRate{};   ///< frame rate of the coded stream, as the application gave it
    Rate outputRate{};  ///< frame rate of the output
    CodecFlag codec = CodecFlag::None;
};

}  // namespace mmd
