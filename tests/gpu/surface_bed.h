#pragma once

#include <gtest/gtest.h>

#include "frontend/d3d9/dx9_surface.h"
#include "gpu/packet_writer.h"
#include "gpu/resource_module.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace mmd {

/// A device whose surfaces can be examined through the host and the GPU.
struct SurfaceBed {
    explicit SurfaceBed(const sim::HostDescription& description = {}) : bed(description) {}

    static sim::SurfaceHandle HandleOf(const VideoSurface& surface) {
        const auto& own = static_cast<const Dx9VideoSurface&>(surface);
        return {own.Resource(), own.Subresource()};
    }
    sim::SurfaceView Look(const VideoSurface& surface) { return dx9.View(HandleOf(surface)); }
    std::span<std::byte> Row(const VideoSurface& surface, size_t plane, uint32_t row) {
        return Look(surface).Row(plane, row);
    }
    /// A byte of a surface, after the GPU has run all recorded commands.
    int At(const VideoSurface& surface, size_t plane, uint32_t byte, uint32_t row) {
        device.MainWriter()->SubmitCommitted();
        return std::to_integer<int>(Row(surface, plane, row)[byte]);
    }
    /// Creates a surface of the library in memory that the CPU can access.
    OwnedSurface Make(uint32_t width, uint32_t height, SurfaceFormat format) {
        OwnedSurface surface;
        EXPECT_EQ(CreateSurface(device, surface, width, height, format, {.heapType = HeapType::Visible}),
                  Status::Ok);
        return surface;
    }
    /// Creates a surface of an application, and returns the library's object for it; null if there is none.
    Dx9VideoSurface* Create(const sim::SurfaceDescription& description) {
        const sim::SurfaceHandle handle = dx9.CreateSurface(description);
        return handle ? Dx9VideoSurface::FindForGpu(device, handle.resource, 0) : nullptr;
    }

    sim::Testbed bed;
    sim::Dx9Device& dx9 = bed.OpenDx9();
    GpuDevice& device = *dx9.Library();
};

}  // namespace mmd
