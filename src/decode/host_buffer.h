#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/surface_format.h"

namespace mmd {

/// A buffer in which the application gives the decoder a part of a picture, such as its parameters or its
/// bitstream. The front end has locked the surface that holds it, and checked that the data lie within.
struct HostBuffer {
    SurfaceFormat kind = SurfaceFormat::Invalid;  ///< what the data are: `PictureParamsData`, ...
    std::span<const std::byte> data;              ///< null if the application gave none
    uint32_t macroblocks = 0;  ///< their number in `data`, if the application parses the bitstream itself
};

}  // namespace mmd
