#pragma once

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/picture_colors.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/hdr/hdr_metadata.h"
#include "videoproc/features/hdr/hdr_steps.h"

namespace mmd {

/// Brings pictures to targets whose light means something else, as far as settings and descriptions allow.
class HdrBlit {
public:
    explicit HdrBlit(GpuDevice& device)
        : device_(device), filter_(device), converter_(device), toneMapper_(device) {}

    /// Whether the picture needs more than its colours converted, and the GPU can do it.
    bool IsNeeded(const VideoSurface& target, const VideoSurface& source,
                  const HdrDescriptions& descriptions) const;
    Status Run(VideoSurface& target, VideoSurface& source, const SurfaceRect& to, const SurfaceRect& from,
               const HdrDescriptions& descriptions, const ColorControls& controls = {});
    /// Brings what a computer has drawn to another surface. All keeps its light and colour, as far as the
    /// target has codes for them. `scale`: 0.5 writes each pixel four times, 2 joins the four again.
    Status Recode(VideoSurface& target, VideoSurface& source, const PictureColors& had,
                  const PictureColors& wanted, float scale);

private:
    /// What the setting for tones asks for.
    enum class ToneMode : uint32_t { Off = 0, Stream = 1, Picture = 2, Display = 3 };

    Status RunAtOnce(const HdrConversion& conversion, float factor);
    /// By way of light itself, which only developers ask for.
    Status RunInSteps(const HdrConversion& conversion, ToneMode mode);

    GpuDevice& device_;
    HdrCombinedFilter filter_;
    HdrToRgbF16Converter converter_;
    HdrDynamicToneMapper toneMapper_;
    OwnedSurface linear_;   ///< between both steps
    OwnedSurface smaller_;  ///< than the source, on the way to a thumbnail
};

}  // namespace mmd
