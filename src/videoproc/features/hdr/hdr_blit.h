#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/picture_colors.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/hdr/hdr_metadata.h"
#include "videoproc/features/hdr/hdr_steps.h"

namespace mmd {

/// Converts pictures to targets with another transfer function, gamut or luminance, as HDR video for an SDR
/// display, and scales them. Settings and metadata decide whether it maps tones and gamut.
class HdrBlit {
public:
    explicit HdrBlit(GpuDevice& device)
        : device_(device), filter_(device), converter_(device), toneMapper_(device) {}

    /// Whether a conversion between YUV and RGB isn't enough, and the GPU has the kernel for `Run`.
    bool IsNeeded(const VideoSurface& target, const VideoSurface& source,
                  const HdrDescriptions& descriptions) const;
    /// Scales and converts the part `from` of `source` into the part `to` of `target`.
    Status Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& to, const SurfaceRect& from,
               const HdrDescriptions& descriptions, const ColorControls& controls = {});
    /// Converts graphics to the target's transfer function and gamut, without tone mapping: luminance and
    /// colours stay as far as possible. `scale`: source pixels for one of the target each way, 0.5, 1 or 2.
    Status Recode(VideoSurface& target, VideoSurface& source, const PictureColors& sourceColors,
                  const PictureColors& targetColors, float scale);

private:
    /// By what tones are mapped to the display (the setting `ToneMapper_Enable`): by the stream's metadata,
    /// by each picture's histogram, or by both metadata, where the gamut is mapped, too.
    enum class ToneMode : uint32_t { Off = 0, Stream = 1, Picture = 2, Display = 3 };

    ToneMode ChooseToneMode(const HdrDescriptions& descriptions, bool toPlanes) const;
    bool ConvertsAtOnce(const HdrConversion& conversion, float sourceWidth) const;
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
