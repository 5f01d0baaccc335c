#pragma once

#include <cstdint>
#include <optional>

#include "addressing/surface_addressing_holder.h"
#include "gpu/surface_format.h"
#include "module/device_parts.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;

/// Where the planes of a tiled or stacked decode target lie. Tiled: luma, chroma, and perhaps chroma again.
/// Stacked: the top and the bottom field of luma, then those of chroma; the planes described are fields.
struct TargetLayout {
    struct Plane {
        HwFormat format = HwFormat::None;
        uint32_t pitch = 0;   ///< in elements
        uint32_t height = 0;  ///< rows that are allocated
        uint32_t size = 0;    ///< bytes until the next plane may begin
        uint32_t tilingWord = 0;
    };

    Plane luma;
    Plane chroma;
    bool hasSecondChroma = false;
    uint32_t tileMode = 0;
    uint32_t swizzleMode = 0;
    uint32_t alignment = 0;
    uint32_t size = 0;
};

/// Lays out decode targets in the decode engine's own ways, which the host doesn't know.
class SurfaceLayoutPolicy : public ForAnyThread {
public:
    /// What the host calls the GPU's usual layout.
    static constexpr uint32_t kDefaultSwizzle = 25186;
    /// Pixels across and down that a GPU finds its way in.
    static constexpr uint32_t kLargestSide = 16384;

    explicit SurfaceLayoutPolicy(GpuDevice& device) : device_(device) {}

    /// Makes the addressing library for the device's GPU. Without it, fixed alignments do.
    Status Initialize();

    /// Whether the host has to make room for such layouts.
    bool LaysOutTargets() const;
    /// `format` is `NV12Tiled` or `NV12Stacked`.
    Status ComputeNv12Layout(uint32_t width, uint32_t height, SurfaceFormat format,
                             TargetLayout& layout) const;

private:
    bool AskLibrary(uint32_t width, uint32_t height, TargetLayout& layout) const;
    void UseFixedAlignments(uint32_t width, uint32_t height, TargetLayout& layout) const;

    GpuDevice& device_;
    std::optional<SurfaceAddressingHolder> library_;
};

}  // namespace mmd
