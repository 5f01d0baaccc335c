#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/picture_reader.h"

namespace mmd {

/// How `BlitSurface` copies, scales or converts a picture. The way follows from the GPU, the formats, the
/// sizes and the options alone, so it is known before anything is drawn.
struct CopyPlan {
    enum class Way : uint8_t {
        // These ways read the source directly.
        ToFields,  ///< copies each field to its half of a decode target
        Weave,     ///< weaves the fields of such a target, without scaling them
        ByPhases,  ///< downscales NV12 with weights for that ratio, to NV12, YV12 or YUY2
        ViaYuy2,   ///< scales UYVY as YUY2, which more programs know

        Host,  ///< the host blits, as no program can

        // These ways read what `PictureReader` made of the source.
        ViaNv12,         ///< converts the source to NV12 first, which programs can convert further
        ToRgb,           ///< converts YUV to RGB, with plain filters
        FilterToRgb,     ///< converts YUV to RGB, with the filter of `BlitOptions::videoScaler`
        Repack,          ///< converts between YUV layouts of eight bits
        RgbToPlanes,     ///< converts RGB to NV12 or P010
        FilterToYuy2,    ///< scales NV12 or P010 with the video's filter, then packs it
        ViaAyuv,         ///< scales as AYUV, and blends that onto a packed target
        ResampleChroma,  ///< copies luma, and moves chroma to the target's siting
        Filter,          ///< scales between formats of a kind, with many taps
        Copy,            ///< copies between formats of a kind, or scales with plain filters
    };

    Way way{};
    PictureReader::Use use{};  ///< how `PictureReader` prepares the source
};
CopyPlan PlanCopy(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const BlitOptions& options = {});
/// Finds only the way. It may be another one once `PictureReader` has prepared the source.
CopyPlan::Way FindWay(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const BlitOptions& options);

}  // namespace mmd
