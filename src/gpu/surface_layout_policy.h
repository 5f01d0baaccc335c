#pragma once

#include <cstdint>
#include <optional>

#include "addressing/surface_addressing_holder.h"
#include "gpu/surface_format.h"
#include "module/device_parts.h"
#include "services/status.h"

namespace mmd {

class GpuDevice;

/// The layout of a decode target that isn't laid out like NV12. Tiled: luma, chroma, and sometimes another
/// copy of chroma. Stacked: the top field of luma, the bottom field of luma, then those of chroma; `luma` and
/// `chroma` then describe a field each.
struct TargetLayout {
    struct Plane {
        HwFormat format = HwFormat::None;
        uint32_t pitch = 0;       ///< elements from one row to the next
        uint32_t height = 0;      ///< rows that are allocated
        uint32_t size = 0;        ///< bytes until the next plane may begin
        uint32_t tilingWord = 0;  ///< codes for the shape of the tiles (`HwSurface::layoutWordA`)
    };

    Plane luma;
    Plane chroma;
    bool hasSecondChroma = false;
    uint32_t tileMode = 0;
    uint32_t swizzleMode = 0;
    uint32_t alignment = 0;  ///< of each plane in memory, in bytes
    uint32_t size = 0;       ///< of the whole target, in bytes
};

/// Computes the layouts that only the decode engine's targets have. The host just provides the memory.
class SurfaceLayoutPolicy : public ForAnyThread {
public:
    /// The host's number for the GPU's usual layout.
    static constexpr uint32_t kDefaultSwizzle = 25186;
    /// Largest width and height of a surface, in pixels.
    static constexpr uint32_t kLargestSide = 16384;

    explicit SurfaceLayoutPolicy(GpuDevice& device) : device_(device) {}

    /// Creates the library that computes layouts for the GPU. Without it, layouts have fixed alignments.
    Status Initialize();

    /// Whether decode targets get such layouts. The host then has to provide memory for any layout.
    bool LaysOutTargets() const;
    /// Computes the layout of a target. `format` is `NV12Tiled` or `NV12Stacked`.
    Status ComputeNv12Layout(uint32_t width, uint32_t height, SurfaceFormat format,
                             TargetLayout& layout) const;

private:
    bool AskLibrary(uint32_t width, uint32_t height, TargetLayout& layout) const;
    void UseFixedAlignments(uint32_t width, uint32_t height, TargetLayout& layout) const;

    GpuDevice& device_;
    std::optional<SurfaceAddressingHolder> library_;
};

}  // namespace mmd
