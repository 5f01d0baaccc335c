#pragma once

#include <array>

#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

/// How the detail filter sharpens. Luma goes from 0 to 1.
struct DetailLimits {
    float zeroCrossing = 0;  ///< smaller changes may be noise, and are weakened
    float edgeStrength = 0;  ///< where luma varies more than this around a pixel, changes are weakened
    float overshoot = 0;  ///< how far a pixel may leave the range of its neighbours, as a part of that range
    float gain = 0;       ///< by which a pixel's difference to the mean around it grows
};
struct DetailSettings {
    DetailLimits limits{};
    bool hasWideFilter = false;   ///< the filter covers 11 by 11 pixels instead of 3 by 3
    bool isSmallPicture = false;  ///< with `hasWideFilter`: runs the kernel's variant for small pictures
    float sigma = 0.35f;          ///< with `hasWideFilter`: of the Gaussian, in pixels
    bool showsLimits = false;     ///< writes the limits into the picture, for developers
};
/// Returns the limits for a picture that is scaled from `from` to `to`. `level` is 0 to 1.
DetailLimits FindDetailLimits(float level, const FeatureSettings& settings, const SurfaceRect& to,
                              const SurfaceRect& from);

/// The weights of a Laplacian of Gaussian, row by row. They add up to 0, and their absolute values to 1.
inline constexpr size_t kLaplacianFilterSide = 11;
using LaplacianFilter = std::array<float, kLaplacianFilterSide * kLaplacianFilterSide>;
LaplacianFilter BuildLaplacianFilter(float sigma);

/// What is measured around each pixel of luma, a byte for each.
struct DetailMaps {
    const HwSurface& differences;  ///< mean of 3 by 3 pixels less the pixel, signed
    const HwSurface& most;         ///< the brightest of the 3 by 3 pixels
    const HwSurface& least;        ///< the darkest of them
};
/// Measures `luma`. With a `filter`, `differences` are what that gives. `isSmallPicture` chooses a variant.
Status FindDetail(GpuDevice& device, const HwSurface& luma, const DetailMaps& maps,
                  const LaplacianFilter* filter = nullptr, bool isSmallPicture = false);
/// Writes the sharpened `luma` into `target`.
Status AddDetail(GpuDevice& device, const HwSurface& target, const HwSurface& luma, const DetailMaps& maps,
                 const DetailLimits& limits);

/// Sharpens fine structures of luma by kernels: the first measures each pixel's surroundings, the second
/// sharpens by that. `DrawnDetailEnhancer` does it on GPUs without these kernels.
class DetailEnhancer final : public EnhancementStage {
public:
    explicit DetailEnhancer(GpuDevice& device) : device_(device), filter_(BuildLaplacianFilter(sigma_)) {}

    bool Prepare(const EnhancementRequest& request) override;
    /// Sets what `Run` does, as `Prepare` does by the user's settings.
    void Use(const DetailSettings& settings);
    Status Run(const EnhancementStep& step) override;
    EnhancedPlanes Writes() const override { return EnhancedPlanes::Luma; }

private:
    void ShowLimits(VideoSurface& picture) const;

    GpuDevice& device_;
    DetailSettings settings_;
    float sigma_ = DetailSettings{}.sigma;  ///< that `filter_` was made for
    LaplacianFilter filter_;
    std::array<OwnedSurface, 3> maps_;  ///< as in `DetailMaps`
    OwnedSurface filled_;               ///< luma, extended to the whole words that the kernels read
};

}  // namespace mmd
