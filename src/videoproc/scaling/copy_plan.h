#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/picture_reader.h"

namespace mmd {

/// How a picture comes onto a surface. It follows from the GPU and from what is asked for, so that nobody has
/// to try.
struct CopyPlan {
    enum class Way : uint8_t {
        // These read the picture themselves.
        ToFields,  ///< of a decode target, one after the other
        Weave,     ///< from such a target, unscaled
        ByPhases,  ///< filters that suit its size
        ByYuy2,    ///< UYVY, which few programs know

        Host,           ///< no program of the library
        ByNv12,         ///< of which programs can make the rest
        ToRgb,          ///< by plain filters
        FilterToRgb,    ///< by that of a film
        Repack,         ///< YUV that only lies elsewhere
        ToPlanes,       ///< RGB
        FilterToPairs,  ///< planes, which are packed once they have their size
        ByPixels,       ///< with colours of their own, of which pairs are made
        ResampleChroma,
        Filter,
        Copy,
    };

    Way way{};
    PictureReader::Use use{};  ///< as which it has to be read before
};
CopyPlan PlanCopy(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const BlitOptions& options = {});
/// The way alone. What was made smaller or cut out for it may go on by another one.
CopyPlan::Way FindWay(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const BlitOptions& options);

}  // namespace mmd
