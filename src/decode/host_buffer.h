#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/surface_format.h"

namespace mmd {

/// A buffer in which the application gives the decoder a part of a picture, such as its parameters or its
/// bitstream. The caller has locked the surface that holds the data, and checked that they lie within it.
struct HostBuffer {
    SurfaceFormat kind = SurfaceFormat::Invalid;  ///< what the data are: `PictureParamsData`, ...
    std::span<const std::byte> data;              ///< null if the application gave none
    uint32_t macroblocks = 0;  ///< their number in `data`, if the application parses the bitstream itself
};

}  // namespace mmd
