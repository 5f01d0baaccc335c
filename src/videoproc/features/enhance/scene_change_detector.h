#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

struct BrightnessHistory {
    const HwSurface &counts, &before;  ///< the first become the second
    const HwSurface &summary, &lastSummary;
    const HwSurface& result;  ///< begins with a number from 0 to 1
};
/// Counts the levels of a picture of this size in nine zones.
Status CountZoneLevels(GpuDevice& device, const HwSurface& counts, const HwSurface& luma, uint32_t width,
                       uint32_t height);
Status CompareZoneLevels(GpuDevice& device, const BrightnessHistory& history, bool isBright = false);
/// The same by kernels, which know zones of any number across and down.
Status CountFilmZones(GpuDevice& device, const HwSurface& counts, const HwSurface& luma, uint32_t zones);
Status CompareFilmZones(GpuDevice& device, const BrightnessHistory& history, uint32_t levels, uint32_t down,
                        uint32_t across);

/// Measures how much the brightness of a picture differs from the one before, zone by zone. All stays with
/// the GPU until somebody asks.
class SceneChangeDetector {
public:
    static constexpr uint32_t kZones = 9, kLevels = 256;

    explicit SceneChangeDetector(GpuDevice& device, bool usesKernels = false)
        : device_(device), usesKernels_(usesKernels) {}

    /// Takes the next picture, of which only the area counts. Those without room for zones never change.
    Status Measure(VideoSurface& picture, const SurfaceRect& area, bool isBright = false);
    /// From 0 for equal pictures to 1; 0 until there are two of the same size. Waits for the GPU. Developers
    /// may have the number written into the picture.
    Status GetValue(float& value, VideoSurface* picture = nullptr);

    // For programs that go on from there; null before the first picture.

    /// How many pixels of each zone have each level.
    const HwSurface* Histograms() const { return PlaneOf(counts_); }
    /// The measure comes first.
    const HwSurface* Result() const { return PlaneOf(result_); }

private:
    static const HwSurface* PlaneOf(const OwnedSurface& memory) {
        return memory ? memory->MainPlane() : nullptr;
    }

    Status MakeMemory(bool isProtected);
    Status Count(const HwSurface& luma, uint32_t width, uint32_t height);

    GpuDevice& device_;
    const bool usesKernels_;  ///< which take the picture as a whole
    OwnedSurface counts_;     ///< of the present picture
    OwnedSurface kept_;       ///< what the next one is compared with
    OwnedSurface result_;
    std::array<OwnedSurface, 2> summaries_;
    size_t current_ = 0;
    std::array<uint32_t, 2> size_{};
    uint32_t pictures_ = 0;  ///< of that size
};

}  // namespace mmd
