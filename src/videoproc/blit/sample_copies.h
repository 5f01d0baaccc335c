#pragma once

#include <cstdint>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// Copies pictures whose layout some programs can't read to plain NV12: tiled pictures, packed ones, and
/// those of some odd widths. A copy is used again when a later blit has the same picture, as its present or
/// as a neighbour.
class SampleCopies {
public:
    explicit SampleCopies(GpuDevice& device) : device_(device) {}

    /// Replaces such surfaces in `params` by copies, which are valid until the next call. `wantsPlanes`:
    /// packed pictures have to become NV12, too.
    Status Replace(BlitParams& params, bool wantsPlanes);

private:
    struct Copy {
        Ref<VideoSurface> source;
        uint32_t version = 0;    ///< of the source's picture, as decoders write it again and again
        int64_t start = 0;       ///< the same for pictures that aren't decoded: when this one was due
        bool hasFields = false;  ///< each field has chroma of its own
        OwnedSurface surface;
    };

    Status ReplaceAll(BlitParams& params, bool wantsPlanes);
    Status Fill(Copy& copy, const BlitSample& sample, SurfaceFormat format) const;
    Status SpreadField(BlitSample& sample);

    GpuDevice& device_;
    std::vector<Copy> copies_;
    std::vector<Copy> last_;  ///< those of the last blit during the next one
    OwnedSurface frame_;      ///< made by `SpreadField`
};

}  // namespace mmd
