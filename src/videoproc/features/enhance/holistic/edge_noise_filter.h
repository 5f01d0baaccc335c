#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/holistic/adaptation_passes.h"

namespace mmd {

/// How the filter for noise around edges works at one strength.
struct EdgeNoiseParams {
    std::array<int32_t, 3> edgeThresholds{20, 45, 4};
    int32_t spread = 0;  ///< of what counts as alike, in hundredths of the range
    int32_t gain = 0;    ///< in percent, beyond 1
    int32_t passes = 0;  ///< above 0: two
    std::array<float, 8> curves{};

    bool operator==(const EdgeNoiseParams&) const = default;
};
/// For strengths from 0 to 1; outside of them nothing is filtered.
EdgeNoiseParams InterpolateStrengthParams(float strength, uint32_t width, uint32_t height);

using RangeWeights = std::array<float, 64>;
/// How much a pixel counts for one from which it differs by 0 to 31. Behind them lie the curves.
RangeWeights BuildRangeWeights(float spread, const EdgeNoiseParams& params);
/// Puts them where the shader reads them.
Status WriteRangeWeights(GpuDevice& device, OwnedSurface& surface, const EdgeNoiseParams& params);

/// Finds the noise that compression leaves around edges, and averages it away. Works on luma.
class EdgeNoiseFilter {
public:
    explicit EdgeNoiseFilter(GpuDevice& device) : device_(device) {}

    /// Before `Apply`. Nobody knows what modes other than 0 change.
    Status Estimate(VideoSurface& source, float strength, uint32_t mode = 0);
    /// The source is the same one, or one of the same size.
    Status Apply(VideoSurface& target, VideoSurface& source, const SurfaceRect& area);
    /// What follows is another stream.
    void Restart() { size_ = {}; }

private:
    Status StartFor(const VideoSurface& source);
    Status StartStatistics();

    GpuDevice& device_;
    EdgeNoiseParams params_, written_;
    OwnedSurface edges_, halfEdges_, spread_, texture_, noisy_, statistics_, weights_, between_;
    uint32_t mode_ = 0;
    EdgeMapSize size_{};
};

}  // namespace mmd
