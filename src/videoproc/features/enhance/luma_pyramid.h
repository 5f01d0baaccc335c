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

/// Pixels in 32 ranges of luma, each 8 values wide.
using CoarseHistogram = std::array<float, 32>;

/// Measures the luma of pictures on GPUs that only draw. Each pass draws a smaller picture, a level, whose
/// pixels sum up those of the last one. The top level has a pixel for each 256 by 256 of luma. The CPU reads
/// and sums it with the next picture, so that it needn't wait.
class LumaPyramid {
public:
    explicit LumaPyramid(GpuDevice& device) : device_(device) {}

    /// Counts the area's luma. `last`: the last picture's histogram; empty if it had another size or is late.
    Status Count(const HwSurface& luma, const SurfaceRect& area, std::optional<CoarseHistogram>& last);
    /// Measures black, white, mean and deviation instead. `last` is as above.
    Status Measure(const HwSurface& luma, const SurfaceRect& picture, std::optional<LumaStatistics>& last);
    /// Makes the next call return no measurement of the picture before.
    void Restart() { hasLast_ = false; }

private:
    /// The size of an area or of a level, in pixels.
    struct Size {
        uint32_t width = 0, height = 0;
        bool operator==(const Size&) const = default;
        Size DividedBy(uint32_t across, uint32_t down) const;  ///< rounds up
    };

    enum class Measurement : uint8_t { Histogram, Statistics };
    void StartFor(const SurfaceRect& area, Measurement measurement, bool isProtected);
    Status EnsureLevel(OwnedSurface& surface, const Size& size, SurfaceFormat format, uint32_t value = 0);
    Status EnsureTops(size_t first, size_t count, SurfaceFormat format);
    struct Pair;  ///< two values that are drawn together, such as the darkest and the brightest luma
    Status Draw(const Pair& pair, const HwSurface& luma, const SurfaceRect& area);

    GpuDevice& device_;
    Size area_;                                        ///< of the last picture
    Measurement measurement_{};                        ///< by which it was measured
    bool isProtected_ = false;                         ///< the picture, and so all surfaces
    std::array<OwnedSurface, 12> levels_;              ///< below the top; each level has several surfaces
    std::bitset<12> ready_;                            ///< which `levels_` fit the area
    std::array<std::array<OwnedSurface, 8>, 2> tops_;  ///< the top levels of the last two pictures, by turns
    size_t present_ = 0;                               ///< index of the top level that is drawn next
    bool hasLast_ = false;                             ///< the other top level has a picture of this size
};

// The passes that count luma. A block's 32 counts are spread over several surfaces, with 16 bytes in each.

/// Counts blocks of 16 by 8 pixels into two surfaces, a byte for each count.
Status CountBlockLumas(GpuDevice& device, const PassList<const HwSurface*>& counts, const HwSurface& luma,
                       const SurfaceRect& area);
/// Adds up the histograms of 4x8 or, for the last pass, 4x4 blocks, into eight surfaces with 32 bits a count.
/// `counts` have `width` by `height` blocks: two surfaces of `CountBlockLumas`, or eight of this function.
Status SumBlockCounts(GpuDevice& device, const ShaderPass& pass, const PassList<const HwSurface*>& sums,
                      const PassList<const HwSurface*>& counts, uint32_t width, uint32_t height);

/// Adds up the floats in this many columns and rows of each surface, for `LumaStatistics::blockSums`. A sum
/// stays as it was if its surface can't be read or holds impossible numbers.
Status ReadBlockSums(const std::array<VideoSurface*, 4>& surfaces, uint32_t width, uint32_t height,
                     std::array<float, 4>& sums);

}  // namespace mmd
