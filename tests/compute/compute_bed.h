#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>
#include <vector>

#include "compute/mem_object.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_bed.h"
#include "kernels/library/kernel_library.h"

namespace mmd::compute {

/// The number of GPUs in `sim::kChipOfEachFamily` that have the built-in kernels: up to family 142.
inline constexpr size_t kChipsWithBuiltIns = 7;

/// A device that runs kernels, with its compute context and a queue that submits each command at once.
struct ComputeBed : SurfaceBed {
    explicit ComputeBed(const sim::HostDescription& description = {}) : SurfaceBed(description) {}

    /// A surface that the CPU can access only through a copy.
    OwnedSurface MakeHidden(uint32_t width, uint32_t height, SurfaceFormat format) {
        OwnedSurface surface;
        EXPECT_EQ(CreateSurface(device, surface, width, height, format, {.heapType = HeapType::GpuOnly}),
                  Status::Ok);
        return surface;
    }
    /// The rows of a plane, without padding.
    static std::vector<std::byte> Read(VideoSurface& surface, size_t plane = 0) {
        EXPECT_EQ(surface.Lock(VideoSurface::kReadOnly), Status::Ok);
        const HwSurface& from = *surface.GetPlane(PlaneRole::Frame)->GetPlaneResource(plane);
        const size_t row = size_t{from.width} * from.bytesPerElement;
        std::vector<std::byte> bytes(row * from.height);
        for (uint32_t y = 0; y < from.height; ++y)
            std::memcpy(&bytes[row * y], from.cpuAddress + size_t{from.pitch} * from.bytesPerElement * y,
                        row);
        EXPECT_EQ(surface.Unlock(), Status::Ok);
        return bytes;
    }
    /// Fills the surface with pseudo-random bytes.
    static void FillWithNoise(VideoSurface& surface, uint32_t seed = 1) {
        EXPECT_EQ(surface.Lock(0), Status::Ok);
        for (size_t i = 0; const HwSurface* plane = surface.GetPlane(PlaneRole::Frame)->GetPlaneResource(i);
             ++i) {
            for (uint32_t at = 0; at < plane->GetSizeBytes(); ++at) {
                seed = seed * 1664525 + 1013904223;
                plane->cpuAddress[at] = std::byte(seed >> 24);
            }
        }
        EXPECT_EQ(surface.Unlock(), Status::Ok);
    }

    KernelLibrary& library = *device.Get<KernelLibrary>().operator->();
    Context& context = *library.GetContext();
    CommandQueue& queue = *library.GetCommandQueue();
};

}  // namespace mmd::compute
