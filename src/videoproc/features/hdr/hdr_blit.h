#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/picture_colors.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/hdr/hdr_metadata.h"
#include "videoproc/features/hdr/hdr_steps.h"

namespace mmd {

/// Converts pictures to targets with another transfer function, gamut or brightness: HDR to SDR displays, and
/// the reverse. The kernel for that also scales. How much it changes depends on the settings, and on what
/// applications and hosts tell.
class HdrBlit {
public:
    explicit HdrBlit(GpuDevice& device)
        : device_(device), filter_(device), converter_(device), toneMapper_(device) {}

    /// Whether the picture needs `Run` instead of a plain conversion between YUV and RGB, and the GPU has the
    /// kernel.
    bool IsNeeded(const VideoSurface& target, const VideoSurface& source,
                  const HdrDescriptions& descriptions) const;
    /// Scales and converts the part `from` of `source` into the part `to` of `target`.
    Status Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& to, const SurfaceRect& from,
               const HdrDescriptions& descriptions, const ColorControls& controls = {});
    /// Converts graphics from the transfer function and gamut `had` to `wanted`, without tone mapping:
    /// brightness and colours stay, as far as the target has values for them. `scale`: pixels of the source
    /// for one of the target, 0.5, 1 or 2.
    Status Recode(VideoSurface& target, VideoSurface& source, const PictureColors& had,
                  const PictureColors& wanted, float scale);

private:
    /// What tone mapping follows, by the value of the setting `ToneMapper_Enable`: the metadata of the
    /// stream, each picture, or the metadata of the display, to whose gamut it also maps.
    enum class ToneMode : uint32_t { Off = 0, Stream = 1, Picture = 2, Display = 3 };

    Status RunAtOnce(const HdrConversion& conversion, float factor);
    Status RunInSteps(const HdrConversion& conversion, ToneMode mode);

    GpuDevice& device_;
    HdrCombinedFilter filter_;
    HdrToRgbF16Converter converter_;
    HdrDynamicToneMapper toneMapper_;
    OwnedSurface linear_;   ///< the picture in linear light, between the two steps of `RunInSteps`
    OwnedSurface smaller_;  ///< the picture in a size between source and target, if it shrinks much
};

}  // namespace mmd
