#pragma once

#include <cstdint>

#include "gpu/surface_format.h"

namespace mmd {

/// From a DXGI format number, and back; what has no counterpart gives Invalid and 0.
SurfaceFormat SurfaceFormatFromDxgi(uint32_t value);
uint32_t SurfaceFormatToDxgi(SurfaceFormat format);

/// The kinds of buffers in which an application feeds a decoder, from 1 on; Invalid and 0 for none.
SurfaceFormat SurfaceFormatFromDecoderBuffer(uint32_t type);
uint32_t DecoderBufferFromSurfaceFormat(SurfaceFormat format);

}  // namespace mmd
