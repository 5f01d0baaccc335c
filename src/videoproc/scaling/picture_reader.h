#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/downscale_plan.h"
#include "videoproc/scaling/scaling_blit.h"

namespace mmd {

/// What programs read in place of a picture.
struct ReadPicture {
    VideoSurface* surface;
    SurfaceRect part;
    ChromaOverride chromaOverride{};
    bool isSmaller = false;  ///< than the one that was given
};

/// Makes pictures such that programs can read them: without what lies beside the part that is shown, and
/// smaller. Filters see a few pixels around each place. Of pictures that get much smaller they would miss the
/// others, and whatever is finer than the new pixels would come and go. So these are halved first, as often
/// as it takes. What that needs is kept for the next picture of the same kind.
class PictureReader {
public:
    explicit PictureReader(GpuDevice& device) : device_(device) {}

    /// What else matters of a picture.
    struct Use {
        bool isProtected = false;
        bool canBleed = false;      ///< programs would also show what lies beside the part
        bool isLast = false;        ///< only plain filters follow, which had better do nothing
        bool hasPixels = false;     ///< each pixel of the target has a colour of its own
        bool keepsAlpha = false;    ///< somebody wants that of RGB
        bool isOneSurface = false;  ///< programs follow that take chroma for that of four pixels
        uint32_t rotation = 0;      ///< that is still to come
        ChromaSiting siting = ChromaSiting::Middle;  ///< where chroma is wanted
    };

    /// A picture of which filters see enough, but nothing else, or that has the wanted size. It holds until
    /// the next one of the same kind. Without memory for it, the one that is there, as are those that no
    /// filter can read.
    ReadPicture Read(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to, const Use& use);

private:
    struct Half {
        explicit Half(GpuDevice& device) : scaler(device) {}

        ScalingBlit scaler;  ///< whose weights then stay the same
        OwnedSurface picture;
    };
    struct Kind {
        SurfaceFormat format{};
        bool isProtected = false;
        OwnedSurface whole{};  ///< as filters can read it
        std::vector<std::unique_ptr<Half>> halves{};
        std::unique_ptr<Half> last{};  ///< of chroma
        OwnedSurface chroma{};
    };
    /// `Colors` are pixels without their alpha.
    enum class Planes : uint32_t { All, Colors, Luma, Chroma };

    Kind& KindOf(SurfaceFormat format, bool isProtected);
    Status Unpack(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const;
    /// To one size after the other. Only these planes then hold something.
    Status Shrink(ReadPicture& read, const DownscalePlan& sizes, Planes planes, Kind& kind,
                  ChromaSiting siting = ChromaSiting::Middle);
    Status Halve(Half& half, VideoSurface& picture, const SurfaceRect& to, const SurfaceRect& from,
                 Planes planes, ScalerStep step);
    /// Luma and chroma go different ways to the wanted size.
    Status ReadApart(ReadPicture& read, const DownscalePlan& sizes, const PictureSize& wanted, Kind& kind);

    GpuDevice& device_;
    std::vector<std::unique_ptr<Kind>> kinds_;
};

}  // namespace mmd
