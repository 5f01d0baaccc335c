#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

class CscMatrix;
class GpuDevice;
class VideoSurface;

/// Copies so much of an application's picture before an encoder reads the copy. Other engines keep off both
/// surfaces meanwhile. `fromRgb`: how colours change; null: as suits the copy's size.
Status CopyPicture(GpuDevice& device, VideoSurface& copy, VideoSurface& picture, uint32_t width,
                   uint32_t height, const CscMatrix* fromRgb = nullptr);

}  // namespace mmd
