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

    /// Between pictures with luma and chroma in two planes, of any depth, or between others of one kind.
    Status Scale(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, ScalerFilter filter = ScalerFilter::None,
                 ScalerStep step = ScalerStep::None, bool isOpaque = false);
    /// Between such pictures of the same size.
    Status ResampleChroma(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                          const SurfaceRect& from);
    Status ScaleToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const RgbColors& colors,
                      ScalerFilter filter = ScalerFilter::None);
    PolyphaseScaler& ByTaps() { return polyphase_; }

private:
    /// What the weights were made for.
    struct Weights {
        std::array<float, 2> ratios{};
        std::optional<float> sharpness{};  ///< null for filters that have none
        ScalerStep step{};

        bool operator==(const Weights&) const = default;
    };

    bool IsDirectional(const VideoSurface& source, const SurfaceRect& to, const SurfaceRect& from) const;
    /// Null without memory for them.
    const VideoSurface* FindWeights(const SurfaceRect& to, const SurfaceRect& from, ScalerStep step);

    GpuDevice& device_;
    PolyphaseScaler polyphase_;
    DirectionalScaler directional_;
    OwnedSurface weights_;
    std::optional<Weights> written_;
};

/// How a film's pictures are scaled. What its scaler keeps stays the same from one to the next.
struct FilterChoice {
    ScalerFilter filter{};
    bool shrinks = false;   ///< pictures get smaller, and nobody asked for a filter
    bool isForced = false;  ///< also where pictures keep their size, by a tool or a setting
};
struct FilmFilter {
    ScalingBlit& scaler;
    FilterChoice choice;
};

}  // namespace mmd
