#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

/// Filters see a few pixels around each place. Of pictures that get much smaller they would miss the others,
/// and whatever is finer than the new pixels would come and go. So these pictures are halved first, as often
/// as it takes. What that needs is kept for the next picture of the same kind. One for a device.
class HalvedPictures {
public:
    explicit HalvedPictures(GpuDevice& device) : device_(device) {}

    /// What else matters of a picture.
    struct Use {
        bool isProtected = false;
        bool isOpaque = false;  ///< nobody asks for its alpha
        bool isLast = false;    ///< only plain filters follow, which had better do nothing
        uint32_t rotation = 0;  ///< that is still to come
        ChromaSiting siting = ChromaSiting::Middle;  ///< where chroma is wanted
    };

    /// Whether filters would miss some of the part. Pictures that no filter can read stay as they are.
    static bool IsNeeded(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to,
                         const Use& use);
    /// Both then tell a picture of which filters see enough, or that has the wanted size. It holds until the
    /// next one of the same kind. Without memory for it both stay as they are.
    void Shrink(VideoSurface*& picture, SurfaceRect& part, const SurfaceRect& to, const Use& use);

private:
    struct Half {
        explicit Half(GpuDevice& device) : scaler(device) {}

        PolyphaseScaler scaler;  ///< whose weights then stay the same
        OwnedSurface picture;
    };
    struct Kind {
        SurfaceFormat format{};
        bool isProtected = false;
        OwnedSurface whole{};  ///< as filters can read it
        std::vector<std::unique_ptr<Half>> halves{};
    };
    using Size = std::array<float, 2>;

    Kind& KindOf(SurfaceFormat format, bool isProtected);
    Status MakeReadable(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const;
    Status Unpack(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const;
    /// The next picture of a kind.
    Status Keep(Kind& kind, size_t index, const SurfaceRect& all);
    Status Halve(Half& half, VideoSurface& picture, const SurfaceRect& to, const SurfaceRect& from);
    /// RGB, whose programs have few taps, or only two. The one for luma has eight, and takes it for luma with
    /// four times as many columns. So it changes nothing but the number of lines, of the picture and of the
    /// turned one.
    Status ShrinkLines(VideoSurface*& picture, SurfaceRect& part, const Size& wanted, Kind& kind);
    Status Turn(VideoSurface& target, VideoSurface& picture, const SurfaceRect& part,
                uint32_t rotation) const;

    GpuDevice& device_;
    std::vector<std::unique_ptr<Kind>> kinds_;
    std::array<OwnedSurface, 4> weights_;  ///< by the sides that get shorter: 1 across, 2 down
};

}  // namespace mmd
