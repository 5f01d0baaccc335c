#pragma once

#include <cstdint>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// Copies of pictures in a layout that all programs read. Those of decoded pictures serve the next blit, too.
class SampleCopies {
public:
    explicit SampleCopies(GpuDevice& device) : device_(device) {}

    /// Puts copies in the place of the surfaces that programs can't read. `wantsPlanes`: packed pictures are
    /// among them. Valid until the next call.
    Status Replace(BlitParams& params, bool wantsPlanes);

private:
    struct Copy {
        Ref<VideoSurface> source;
        uint32_t version = 0;    ///< another one after a seek, which paused players may not tell
        int64_t start = 0;       ///< when the source was shown: later it holds another picture
        bool hasFields = false;  ///< which have colours of their own
        OwnedSurface surface;
    };

    Status ReplaceAll(BlitParams& params, bool wantsPlanes);
    Status Fill(Copy& copy, const BlitSample& sample, SurfaceFormat format) const;
    /// Makes a frame of a field that comes alone: its lines lie where they were in theirs, with others
    /// halfway between them.
    Status SpreadField(BlitSample& sample);

    GpuDevice& device_;
    std::vector<Copy> copies_;
    std::vector<Copy> last_;  ///< those of the last blit during the next one
    OwnedSurface frame_;      ///< of a single field
};

}  // namespace mmd
