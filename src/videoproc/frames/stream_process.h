#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "videoproc/blit/demo_split.h"
#include "videoproc/compose/composed_frame.h"
#include "videoproc/compose/frame_plan.h"
#include "videoproc/features/frc/rate_watch.h"
#include "videoproc/features/hdr/hdr_blit.h"

namespace mmd {

/// Makes a picture of an application ready for its frame, as `PlanStream` says. One for each eye of each
/// stream, as it remembers the pictures before.
class StreamProcess {
public:
    explicit StreamProcess(GpuDevice& device) : device_(device), process_(device) {}

    /// Whether the host has to know that work on a stream's picture belongs to a protected one. Then it lets
    /// the GPU write to protected surfaces only. Films beside such pictures have work of their own.
    static bool WorksOnProtected(const VideoSurface& picture, const ComposedFrame& frame);

    /// Drops the history of its pictures.
    void DropHistory() {
        process_.DropHistory();
        handed_ = {};
    }
    /// Leaves a picture in the view that only has to be composed, or draws it on the frame, if nothing shares
    /// its place there. It lasts until the next one.
    Status Prepare(FrameStream& stream, size_t view, const ComposedFrame& frame, const FrameFacts& facts);

private:
    struct Look {
        bool isImproved = false;  ///< by features
        PictureColors colors{};
        uint32_t rotation = 0;

        bool operator==(const Look&) const = default;
    };

    /// Whether features work on the video.
    bool WantsFeatures(const FrameStream& stream, const VideoSurface& picture, const FrameFacts& facts) const;
    /// What is shown of a video, in the size and with the features that it gets, and in this format.
    Status Draw(FrameStream& stream, size_t view, const ComposedFrame& frame, const FrameFacts& facts,
                SurfaceFormat format, BlitParams params, OwnedSurface& kept);
    /// The same at once where the frame shows it.
    Status DrawInPlace(FrameStream& stream, size_t view, const ComposedFrame& frame, BlitParams params);
    /// Gives a video with a key the light of its frame.
    Status FitKeyed(FrameStream& stream, size_t view, const ComposedFrame& frame, const FrameFacts& facts,
                    SurfaceFormat format, const ColorControls& controls);
    /// The tables of light may not all be there.
    void ForgetLight();
    /// Makes RGB whose colours are mixed of the picture's, red, green and blue from 0 to 1. The stream goes
    /// on with it and keeps its alpha.
    Status Mix(FrameStream& stream, size_t view, OwnedSurface& kept, SurfaceFormat format,
               std::array<CscMatrix::Row, 3> rows, const ComposedFrame& frame);
    /// Gives RGB the light of its frame.
    Status Recode(FrameStream& stream, size_t view, const ComposedFrame& frame, const FrameFacts& facts,
                  SurfaceFormat format);
    /// Puts RGB on planes that are larger by the scale, from which programs take light, and tells how they
    /// are to take it.
    Status Separate(VideoSurface& picture, PictureColors& colors, bool toHlg, uint32_t scale);
    Status Run(VideoSurface& target, const FrameStream& stream, size_t view, BlitParams params,
               const SurfaceRect& from, const SurfaceRect& to);
    /// Frames between two pictures come later than these. Where the next pictures are known, they are handed
    /// on before they are due, so that films come in time. After a jump, that begins with the frames before.
    Status RunAhead(VideoSurface& target, const FrameStream& stream, BlitParams& params, bool stays);

    GpuDevice& device_;
    DemoSplit process_;
    Look look_;                                                     ///< of the last picture
    using CountedFrame = std::pair<PhaseWatch::Picture, uint32_t>;  ///< and its phase
    PhaseWatch phase_;
    int64_t time_ = 0, number_ = 0;               ///< of the last frame, for it
    CountedFrame handed_;                         ///< the last one that was handed on before it is due
    std::vector<BlitSample> samples_, pictures_;  ///< of the last blit, for their memory
    OwnedSurface part_;                           ///< of a picture whose light changes
    OwnedSurface picture_;
    OwnedSurface unbiased_;
    OwnedSurface ranged_;             ///< RGB in another range
    OwnedSurface planes_;             ///< on the way to the picture
    OwnedSurface keyed_;              ///< in its own light, for which programs want planes, too
    std::optional<HdrBlit> hdrBlit_;  ///< once it is needed
};

}  // namespace mmd
