#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/enhance/holistic/adaptation_passes.h"

namespace mmd {

/// How the filter for mosquito noise works at one strength.
struct EdgeNoiseParams {
    /// In 8-bit steps: edges above the first are smoothed less, those above the second are strong, and have
    /// noise around them. What the third decides isn't known.
    std::array<int32_t, 3> edgeThresholds{20, 45, 4};
    int32_t spread = 0;  ///< how different pixels may be that are averaged, in hundredths of the range
    int32_t gain = 0;    ///< of the filter, in percent above 1
    int32_t passes = 0;  ///< 0 for one pass, else two
    std::array<float, 8> curves{};  ///< for the shader; what they mean isn't known

    bool operator==(const EdgeNoiseParams&) const = default;
};
/// Returns the parameters for a strength above 0, up to 1, and pictures of this size. Others filter nothing.
EdgeNoiseParams InterpolateStrengthParams(float strength, uint32_t width, uint32_t height);

/// What `AverageNoise` reads: weights of pixels that differ by 0 to 31 8-bit steps, and both passes' curves.
using RangeWeights = std::array<float, 64>;
RangeWeights BuildRangeWeights(float spread, const EdgeNoiseParams& params);
/// Writes the weights into the surface, which is made if it is null.
Status WriteRangeWeights(GpuDevice& device, OwnedSurface& surface, const EdgeNoiseParams& params);

/// Averages away the mosquito noise around the edges of luma, where `EdgeNoiseRemover` wants that.
class EdgeNoiseFilter {
public:
    explicit EdgeNoiseFilter(GpuDevice& device) : device_(device) {}

    /// Finds the noisy pixels of `source`, for the next `Apply`. `mode` is for the shader.
    Status Estimate(VideoSurface& source, float strength, uint32_t mode = 0);
    /// Writes the area of `source` into `target`, with the noisy pixels smoothed.
    Status Apply(VideoSurface& target, VideoSurface& source, const SurfaceRect& area);
    void Restart() { size_ = {}; }

private:
    Status StartFor(const VideoSurface& source);
    Status StartStatistics();

    GpuDevice& device_;
    EdgeNoiseParams params_, written_;  ///< for the next `Apply`, and those that `weights_` were made for
    /// Edge strengths, strong edges, the pixels around them, texture, how much to smooth each pixel, the
    /// share of noise, the filter's table, and the result of the first of two passes.
    OwnedSurface edges_, halfEdges_, spread_, texture_, noisy_, statistics_, weights_, between_;
    uint32_t mode_ = 0;
    EdgeMapSize size_{};  ///< of the maps; empty before the first picture
};

}  // namespace mmd
