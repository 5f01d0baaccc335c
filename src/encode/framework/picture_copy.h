#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

class GpuDevice;
struct StreamColors;
class VideoSurface;

/// Copies so much of an application's picture before an encoder reads the copy. Other engines keep off both
/// surfaces meanwhile. `colors`: of RGB that becomes luma and chroma; null for all else.
Status CopyPicture(GpuDevice& device, VideoSurface& copy, VideoSurface& picture, uint32_t width,
                   uint32_t height, const StreamColors* colors = nullptr);

}  // namespace mmd
