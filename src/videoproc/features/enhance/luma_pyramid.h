#pragma once

#include <array>
#include <bitset>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/contrast/contrast_curve.h"
#include "videoproc/passes/shader_pass.h"

namespace mmd {

/// Counts for 32 ranges of luma.
using CoarseHistogram = std::array<float, 32>;

/// Measures lumas by drawing ever smaller pictures, down to one with a pixel for each 256 by 256. The CPU
/// reads that with the next picture, so that it needn't wait.
class LumaPyramid {
public:
    explicit LumaPyramid(GpuDevice& device) : device_(device) {}

    /// `last` is what the picture before was like; empty for the first one of this size.
    Status Count(const HwSurface& luma, const SurfaceRect& area, std::optional<CoarseHistogram>& last);
    Status Measure(const HwSurface& luma, const SurfaceRect& picture, std::optional<LumaStatistics>& last);
    /// The picture before doesn't count.
    void Restart() { hasLast_ = false; }

private:
    /// Pixels of the area, and of the pictures that are drawn.
    struct Size {
        uint32_t width = 0;
        uint32_t height = 0;
        bool operator==(const Size&) const = default;
        Size DividedBy(uint32_t across, uint32_t down) const;
    };

    enum class Way : uint8_t { Counts, Measures };
    void StartFor(const SurfaceRect& area, Way way, bool isProtected);
    Status Keep(OwnedSurface& surface, const Size& size, SurfaceFormat format, uint32_t value = 0);
    Status KeepTops(size_t count, SurfaceFormat format);
    struct Pair;
    Status Draw(const Pair& pair, const HwSurface& luma, const SurfaceRect& area);

    GpuDevice& device_;
    Size area_;
    Way way_{};
    bool isProtected_ = false;
    std::array<OwnedSurface, 12> levels_;
    std::bitset<12> ready_;                            ///< those that fit the area
    std::array<std::array<OwnedSurface, 8>, 2> tops_;  ///< of this picture and the one before
    size_t present_ = 0;
    bool hasLast_ = false;
};

// How lumas are counted. A block has its counts in elements of 16 bytes, of which each surface has one.

/// In two surfaces, for blocks of 16 by 8 lumas.
Status CountBlockLumas(GpuDevice& device, const PassList<const HwSurface*>& counts, const HwSurface& luma,
                       const SurfaceRect& area);
/// In eight surfaces, from so many blocks of those two or, then, of other eight.
Status SumBlockCounts(GpuDevice& device, const ShaderPass& pass, const PassList<const HwSurface*>& sums,
                      const PassList<const HwSurface*>& counts, uint32_t width, uint32_t height);

/// Adds up the numbers that each of four surfaces holds in this many columns and rows: see
/// `LumaStatistics::blockSums`. What can't be read stays as it was.
Status ReadBlockSums(const std::array<VideoSurface*, 4>& surfaces, uint32_t width, uint32_t height,
                     std::array<float, 4>& sums);

}  // namespace mmd
