#pragma once

#include <array>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/scaling/directional_scaler.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// Scales pictures with the best filter that the GPU has for them. What it keeps makes the next picture of
/// the same size cheaper.
class ScalingBlit {
public:
    explicit ScalingBlit(GpuDevice& device) : device_(device), polyphase_(device), directional_(device) {}

    /// Scales between two-plane pictures of any depth, or between others of the same kind.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, ScalerFilter filter = ScalerFilter::None,
                 ScalerStep step = ScalerStep::None, bool isOpaque = false);
    /// Copies a picture without scaling it, with its chroma moved to the target's siting.
    Status ResampleChroma(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                          const SurfaceRect& from);
    Status ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const RgbColors& colors,
                      ScalerFilter filter = ScalerFilter::None);
    PolyphaseScaler& Polyphase() { return polyphase_; }

private:
    /// What the weights were made for.
    struct Weights {
        std::array<float, 2> ratios{};
        std::optional<float> sharpness{};  ///< null for filters that have none
        ScalerStep step{};

        bool operator==(const Weights&) const = default;
    };

    bool IsDirectional(const VideoSurface& source, const SurfaceRect& to, const SurfaceRect& from) const;
    const VideoSurface* FindWeights(const SurfaceRect& to, const SurfaceRect& from, ScalerStep step);

    GpuDevice& device_;
    PolyphaseScaler polyphase_;
    DirectionalScaler directional_;
    OwnedSurface weights_;
    std::optional<Weights> written_;
};

/// The filter for a video's pictures.
struct FilterChoice {
    ScalerFilter filter{};
    bool shrinks = false;   ///< the video is downscaled, and no tweak chose the filter
    bool isForced = false;  ///< converts to RGB with this filter even where pictures keep their size
};
/// Scales the pictures of one video. A scaler of its own keeps its weights from one picture to the next.
struct VideoScaler {
    ScalingBlit& scaler;
    FilterChoice choice;
};

}  // namespace mmd
