#pragma once

#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd::first {

/// Memory that the kernel-mode driver shares with the engine while that encodes a display.
class DriverBuffer {
public:
    explicit DriverBuffer(GpuDevice& device) : device_(device) {}
    DriverBuffer(const DriverBuffer&) = delete;
    DriverBuffer& operator=(const DriverBuffer&) = delete;
    ~DriverBuffer();

    bool Share(uint32_t surfaceFlags);

private:
    GpuDevice& device_;
    OwnedSurface buffer_;
    bool isShared_ = false;
};

}  // namespace mmd::first
