#pragma once

#include <cstdint>

#include "gpu/surface_format.h"

namespace mmd {

/// The surface format for a DXGI format number, and the reverse. Unknown ones give `Invalid` and 0.
SurfaceFormat SurfaceFormatFromDxgi(uint32_t value);
uint32_t SurfaceFormatToDxgi(SurfaceFormat format);

/// The surface format for a decoder's input buffer (`DxxBufferInfo::type`), and back. Unknown: `Invalid`, 0.
SurfaceFormat SurfaceFormatFromDecoderBuffer(uint32_t type);
uint32_t DecoderBufferFromSurfaceFormat(SurfaceFormat format);

}  // namespace mmd
