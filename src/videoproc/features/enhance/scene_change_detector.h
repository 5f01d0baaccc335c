#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"

namespace mmd {

/// What the GPU compares of two pictures. Zones are nine parts of a picture, three across and three down.
struct BrightnessHistory {
    /// Luma histograms of the zones: of the new picture, and of the last one, which the new ones replace.
    const HwSurface &counts, &before;
    const HwSurface &summary, &lastSummary;  ///< what the programs keep of each picture; the CPU ignores it
    const HwSurface& result;                 ///< begins with a float: how much both pictures differ, 0 to 1
};
/// Adds the luma of a picture of this size to the histograms in `counts`.
Status CountZoneLevels(GpuDevice& device, const HwSurface& counts, const HwSurface& luma, uint32_t width,
                       uint32_t height);
/// Writes `history.result`. `isHdr`: the picture is HDR.
Status CompareZoneLevels(GpuDevice& device, const BrightnessHistory& history, bool isHdr = false);

// The same by kernels, for any number of zones across and down.

Status CountZonesByKernel(GpuDevice& device, const HwSurface& counts, const HwSurface& luma, uint32_t zones);
Status CompareZonesByKernel(GpuDevice& device, const BrightnessHistory& history, uint32_t levels,
                            uint32_t down, uint32_t across);

/// Measures how much each picture's brightness differs from that of the one before, to find scene changes.
/// The GPU compares histograms of nine zones; the result stays in its memory, where other programs read it,
/// until `GetValue` fetches it.
class SceneChangeDetector {
public:
    static constexpr uint32_t kZones = 9, kLevels = 256;

    explicit SceneChangeDetector(GpuDevice& device, bool usesKernels = false)
        : device_(device), usesKernels_(usesKernels) {}

    /// Compares the area of the next picture with that of the last one. The result is 0 for areas that are
    /// too small to be divided into zones.
    Status Measure(VideoSurface& picture, const SurfaceRect& area, bool isHdr = false);
    /// Returns how much the last two pictures differ in `value`, from 0 to 1; 0 until there are two of the
    /// same size. Waits for the GPU. A developer's setting draws the number into `picture`, unless null.
    Status GetValue(float& value, VideoSurface* picture = nullptr);

    // Memory for other GPU programs; null before the first picture.

    /// The histograms of the zones, `kLevels` 32-bit counts each.
    const HwSurface* Histograms() const { return PlaneOf(counts_); }
    const HwSurface* Result() const { return PlaneOf(result_); }  ///< as in `BrightnessHistory`

private:
    static const HwSurface* PlaneOf(const OwnedSurface& memory) {
        return memory ? memory->MainPlane() : nullptr;
    }

    Status MakeMemory(bool isProtected);
    Status Count(const HwSurface& luma, uint32_t width, uint32_t height);

    GpuDevice& device_;
    const bool usesKernels_;  ///< instead of shaders; kernels measure the whole picture
    OwnedSurface counts_;     ///< luma histograms of the newest picture's zones
    OwnedSurface kept_;       ///< those of the last picture, to compare with
    OwnedSurface result_;
    std::array<OwnedSurface, 2> summaries_;  ///< of the last two pictures, by turns
    size_t current_ = 0;                     ///< index of the newer summary
    std::array<uint32_t, 2> size_{};         ///< of the last area
    uint32_t pictures_ = 0;                  ///< measured in a row with that size
};

}  // namespace mmd
