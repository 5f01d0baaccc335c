#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

class GpuDevice;
struct StreamColors;
class VideoSurface;

/// Copies the upper left `width` x `height` pixels of an application's picture into `copy`, from which an
/// encoder will read. Fails if the commands for it didn't reach the GPU. `colors`: how RGB is converted to
/// YUV; null where nothing has to be converted.
Status CopyPicture(GpuDevice& device, VideoSurface& copy, VideoSurface& picture, uint32_t width,
                   uint32_t height, const StreamColors* colors = nullptr);

}  // namespace mmd
