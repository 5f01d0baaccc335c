#pragma once

#include <cstdint>
#include <vector>

#include "gpu/video_surface.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// Copies pictures whose layout some programs can't read to linear NV12: tiled pictures, packed ones, and
/// those whose width isn't a multiple of four. Later blits use a copy again if they have the same picture, as
/// the one that is shown or as a neighbour for deinterlacing.
class SampleCopies {
public:
    explicit SampleCopies(GpuDevice& device) : device_(device) {}

    /// Replaces such surfaces in `params` by copies, which are valid until the next call. `wantsNv12`:
    /// packed pictures have to become NV12, too.
    Status Replace(BlitParams& params, bool wantsNv12);

private:
    struct Copy {
        Ref<VideoSurface> source;  ///< the picture that was copied; null: the copy isn't valid
        uint32_t version = 0;      ///< tells decoded pictures apart, for which `source` is used in turn
        int64_t start = 0;         ///< tells other pictures apart: when this one was due
        bool hasFields = false;    ///< made from interlaced video, whose fields have chroma of their own
        OwnedSurface surface;      ///< the copy itself
        bool Shows(const BlitSample& sample, bool isDiscontinuous) const;
    };

    Status ReplaceAll(BlitParams& params, bool wantsNv12);
    Status AddCopy(const BlitSample& sample, bool hasFields, bool isDiscontinuous, SurfaceFormat format);
    Status Fill(Copy& copy, const BlitSample& sample, SurfaceFormat format) const;
    Status ExpandField(BlitSample& sample);

    GpuDevice& device_;
    std::vector<Copy> copies_;  ///< of the present blit
    std::vector<Copy> last_;    ///< of the last blit, during the next one
    OwnedSurface frame_;        ///< made by `ExpandField`
};

}  // namespace mmd
