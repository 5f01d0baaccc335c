#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/surface_format.h"

namespace mmd {

/// A buffer in which the application hands the decoder a part of a picture. Whoever makes one has locked the
/// surface behind it, added the descriptor's offset and checked that the bytes lie within the surface.
struct HostBuffer {
    SurfaceFormat kind = SurfaceFormat::Invalid;  ///< PictureParamsData to BitStreamData and their like
    std::span<const std::byte> data;
    uint32_t macroblocks = 0;  ///< that the data are about, where the application parses the stream
};

}  // namespace mmd
