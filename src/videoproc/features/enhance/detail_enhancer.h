#pragma once

#include <array>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// What is a detail: numbers from 0 to 1 for the whole range of brightness.
struct DetailLimits {
    float zeroCrossing = 0;  ///< smaller differences stay as they are
    float edgeStrength = 0;  ///< larger ones count less
    float overshoot = 0;     ///< how far a pixel may leave the range of its surroundings
    float gain = 0;
};
struct DetailSettings {
    DetailLimits limits{};
    bool looksFurther = false;  ///< at 11 by 11 pixels, not 3 by 3
    bool isSmall = false;       ///< the program for small pictures does that
    float sigma = 0.35f;        ///< of that filter
    bool showsLimits = false;   ///< as a text in the picture
};
/// `level` is 0 to 1; the picture is scaled from one rectangle to the other.
DetailLimits FindDetailLimits(float level, const FeatureSettings& settings, const SurfaceRect& to,
                              const SurfaceRect& from);

/// A Laplacian of Gaussian, row by row. The weights add up to 0, and their absolute values to 1.
inline constexpr size_t kLaplacianFilterSide = 11;
using LaplacianFilter = std::array<float, kLaplacianFilterSide * kLaplacianFilterSide>;
LaplacianFilter BuildLaplacianFilter(float sigma);

/// One plane each of what is measured: how pixels differ from their surroundings, and the range of those.
struct DetailMaps {
    const HwSurface& differences;
    const HwSurface& most;
    const HwSurface& least;
};
/// By a filter it looks further around each pixel.
Status FindDetail(GpuDevice& device, const HwSurface& luma, const DetailMaps& maps,
                  const LaplacianFilter* filter = nullptr, bool isSmall = false);
Status AddDetail(GpuDevice& device, const HwSurface& target, const HwSurface& luma, const DetailMaps& maps,
                 const DetailLimits& limits);

/// Makes fine structures of luma stand out.
class DetailEnhancer final : public EnhancementStage {
public:
    explicit DetailEnhancer(GpuDevice& device) : device_(device), filter_(BuildLaplacianFilter(sigma_)) {}

    bool Prepare(const EnhancementRequest& request) override;
    void Use(const DetailSettings& settings);
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }

private:
    void ShowLimits(VideoSurface& picture) const;

    GpuDevice& device_;
    DetailSettings settings_;
    float sigma_ = DetailSettings{}.sigma;
    LaplacianFilter filter_;
    std::array<OwnedSurface, 3> maps_;
    OwnedSurface filled_;
};

}  // namespace mmd
