#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/picture_reader.h"

namespace mmd {

/// How `BlitSurface` copies, scales or converts a picture. Depends only on GPU, formats, sizes and options.
struct CopyPlan {
    enum class Way : uint8_t {
        // These ways read the source directly.
        ToFields,  ///< copies each field to its half of a decode target that stores them one after the other
        Weave,     ///< weaves the fields of such a target into a frame, unscaled
        ByVpScalePass,  ///< downscales NV12 with `VpScalePass`, to NV12, YV12 or YUY2
        ViaYuy2,        ///< scales UYVY as YUY2, for which there are more programs

        Host,  ///< the host driver blits, as no program can

        // These ways read what `PictureReader` made of the source.
        ViaNv12,         ///< converts the source to NV12 first, and that to the target's format
        ToRgb,           ///< converts YUV to RGB, and scales it bilinearly or with four taps
        FilterToRgb,     ///< converts YUV to RGB, and scales it with the filter of `BlitOptions::videoScaler`
        Repack,          ///< converts between 8-bit YUV layouts with `FormatConverter`
        RgbToPlanes,     ///< converts RGB to NV12 or P010 with the compositor
        FilterToYuy2,    ///< scales NV12 or P010 with the filter of `BlitOptions::videoScaler`, then packs it
        ViaAyuv,         ///< scales as AYUV, and blends that onto a packed target
        ResampleChroma,  ///< copies luma, and resamples chroma for the target's siting
        Filter,          ///< scales between two YUV or two RGB formats, with four taps or more
        Copy,            ///< copies between two such formats, or scales bilinearly
    };

    Way way{};
    PictureReader::Use use{};  ///< how `PictureReader` prepares the source
};
CopyPlan PlanCopy(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const BlitOptions& options = {});
/// Returns `CopyPlan::way`. Call it again after `PictureReader`, which may change the size and the format.
CopyPlan::Way FindWay(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const BlitOptions& options);

}  // namespace mmd
