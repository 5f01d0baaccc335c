#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "services/status.h"

namespace mmd {

class MmdDeviceBase;
class VideoSurface;

/// In pixels.
struct SurfaceRect {
    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;
};

/// Copies and fills surfaces through the host. Later it also keeps the objects that do so on the GPU.
class BlitModule {
public:
    explicit BlitModule(MmdDeviceBase& device) : device_(device) {}

    Status HostBlt(VideoSurface& destination, VideoSurface& source, const SurfaceRect& destinationRect,
                   const SurfaceRect& sourceRect);
    Status HostColorFill(VideoSurface& surface, const SurfaceRect& rect, uint32_t colour);

private:
    MmdDeviceBase& device_;
};

/// Fills with a packed colour: RGB as it is, for others Y in bits 16 to 23, U in 8 to 15 and V in 0 to 7.
Status FillSurface(MmdDeviceBase& device, VideoSurface& surface, uint32_t colour);
Status FillSurfaceRect(MmdDeviceBase& device, VideoSurface& surface, const SurfaceRect& rect,
                       uint32_t colour);

}  // namespace mmd
