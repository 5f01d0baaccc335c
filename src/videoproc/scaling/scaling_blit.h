#pragma once

#include <array>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/scaling/directional_scaler.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// Scales with the GPU's best filter. Keeps weights for the next picture, so each stream should have its own.
class ScalingBlit {
public:
    explicit ScalingBlit(GpuDevice& device) : device_(device), polyphase_(device), directional_(device) {}

    /// Scales NV12 or P010 to either, or others to the same format. `isOpaque`: as in `BlitOptions`.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, ScalerFilter filter = ScalerFilter::None,
                 DownscaleStep step = DownscaleStep::None, bool isOpaque = false);
    /// Copies an NV12 or P010 picture without scaling it, and resamples its chroma for the target's siting.
    Status ResampleChroma(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                          const SurfaceRect& from);
    /// Scales an NV12 or P010 picture, and converts it to RGB.
    Status ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const RgbColors& colors,
                      ScalerFilter filter = ScalerFilter::None);
    PolyphaseScaler& Polyphase() { return polyphase_; }

private:
    /// What `weights_` were computed for.
    struct Weights {
        std::array<float, 2> ratios{};     ///< new size by old size; for steps, old size by new size
        std::optional<float> sharpness{};  ///< as in `WriteFittedWeights`; empty for other weights
        DownscaleStep step{};

        bool operator==(const Weights&) const = default;
    };

    bool IsDirectional(const VideoSurface& source, const SurfaceRect& to, const SurfaceRect& from) const;
    const VideoSurface* FindWeights(const SurfaceRect& to, const SurfaceRect& from, DownscaleStep step);

    GpuDevice& device_;
    PolyphaseScaler polyphase_;
    DirectionalScaler directional_;
    OwnedSurface weights_;            ///< from `FindWeights`
    std::optional<Weights> written_;  ///< empty: `weights_` has no valid weights
};

/// The filter that scales a video. Depends on the quality settings, the GPU and what a developer has set.
struct FilterChoice {
    ScalerFilter filter{};
    bool usesStepWeights = false;  ///< downscales with weights for steps, unless a developer chose the filter
    bool filtersUnscaled = false;  ///< converts to RGB with this filter even if the picture keeps its size
};
/// A video's own scaler, which keeps its weights from picture to picture, and the filter that it uses.
struct VideoScaler {
    ScalingBlit& scaler;
    FilterChoice choice;
};

}  // namespace mmd
