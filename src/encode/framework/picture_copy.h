#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

class GpuDevice;
struct StreamColors;
class VideoSurface;

/// Copies the upper left `width` x `height` pixels of an application's picture into `copy`, for an encoder.
/// Fails if the commands didn't reach the GPU. `colors`: how RGB becomes YUV; null without a conversion.
Status CopyPicture(GpuDevice& device, VideoSurface& copy, VideoSurface& picture, uint32_t width,
                   uint32_t height, const StreamColors* colors = nullptr);

}  // namespace mmd
