#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/scaling/polyphase_scaler.h"

namespace mmd {

struct HalvingSteps;

/// Filters see a few pixels around each place. Of pictures that get much smaller they would miss the others,
/// and whatever is finer than the new pixels would come and go. So these pictures are halved first, as often
/// as it takes. What that needs is kept for the next picture of the same kind. One for a device.
class HalvedPictures {
public:
    explicit HalvedPictures(GpuDevice& device) : device_(device) {}

    /// What else matters of a picture.
    struct Use {
        bool isProtected = false;
        bool isOpaque = false;      ///< nobody asks for its alpha
        bool isLast = false;        ///< only plain filters follow, which had better do nothing
        bool changesLight = false;  ///< programs follow that do, and have four taps
        bool hasPixels = false;     ///< each pixel of the target has a colour of its own
        uint32_t rotation = 0;      ///< that is still to come
        ChromaSiting siting = ChromaSiting::Middle;  ///< where chroma is wanted
    };

    /// Whether filters would miss some of the part. Pictures that no filter can read stay as they are.
    static bool IsNeeded(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to,
                         const Use& use);
    /// Both then tell a picture of which filters see enough, or that has the wanted size. It holds until the
    /// next one of the same kind. Without memory for it both stay as they are.
    /// True if it tells a picture of twice the wanted size, which has each pixel of luma four times, and so
    /// chroma for each of them. Plain filters show exactly that, others would blur it.
    bool Shrink(VideoSurface*& picture, SurfaceRect& part, const SurfaceRect& to, const Use& use);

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
        std::unique_ptr<Half> longer{};
        std::unique_ptr<Half> doubled{};
    };
    struct Part {
        VideoSurface* picture;
        SurfaceRect shown;
    };
    enum class Planes : uint32_t { All, Luma, Chroma };
    using Size = std::array<float, 2>;

    Kind& KindOf(SurfaceFormat format, bool isProtected);
    Status MakeReadable(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const;
    Status Unpack(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const;
    /// Between RGB of ten bits and half floats.
    Status Convert(VideoSurface*& picture, SurfaceRect& part, Kind& kind) const;
    /// The next picture of a kind.
    Status Keep(Kind& kind, size_t index, const SurfaceRect& all);
    /// As often as the steps say. Only these planes then hold something.
    Status Shrink(Part& part, const Size& wanted, const HalvingSteps& steps, Planes planes, Kind& kind,
                  ChromaSiting siting = ChromaSiting::Middle);
    Status Halve(Half& half, VideoSurface& picture, const SurfaceRect& to, const SurfaceRect& from,
                 Planes planes, ScalerStep step);
    static Status ScaleChroma(Half& half, VideoSurface& picture, const SurfaceRect& to,
                              const SurfaceRect& from);
    /// Luma and chroma of the part go different ways, to a picture of this format.
    Status Double(Part& part, const Size& wanted, const HalvingSteps& steps, Kind& kind,
                  SurfaceFormat format);
    /// To the wanted size, where one side gets longer while the other one gets shorter.
    Status Lengthen(Part& luma, const Size& wanted, Kind& kind);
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
