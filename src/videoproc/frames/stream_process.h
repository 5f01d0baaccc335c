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

/// Prepares the pictures of a stream for `FrameComposer`, as `PlanStream` says: runs features, scales, and
/// converts HDR. There is one for each eye of each stream, as features keep earlier pictures. Most pictures
/// take `Draw` or, straight onto the frame, `DrawInPlace`. Videos with a luma key take `ConvertKeyed` if
/// their HDR is converted. Graphics take `ConvertRgb` for another range, and `Recode` for another curve.
class StreamProcess {
public:
    explicit StreamProcess(GpuDevice& device) : device_(device), features_(device) {}

    /// Whether work on this picture has to be submitted as protected, which can only write protected
    /// surfaces. Videos only need that if they are protected themselves, graphics also if the frame is.
    static bool WorksOnProtected(const VideoSurface& picture, const ComposedFrame& frame);

    /// Drops the history of its pictures.
    void DropHistory() {
        features_.DropHistory();
        lastAhead_ = {};
    }
    /// Replaces the view's picture by one to compose as it is, until the next call, or draws it on the frame.
    Status Prepare(FrameStream& stream, size_t view, const ComposedFrame& frame, const FrameFacts& facts);

private:
    /// If a picture differs from the last one in any of these, the features' history is dropped.
    struct Look {
        bool isImproved = false;  ///< features work on it
        PictureColors colors{};
        uint32_t rotation = 0;

        bool operator==(const Look&) const = default;
    };

    void CheckHistory(const FrameStream& stream, VideoSurface& picture, bool isImproved);
    bool WantsFeatures(const FrameStream& stream, const VideoSurface& picture, const FrameFacts& facts) const;
    Status Draw(FrameStream& stream, size_t view, const ComposedFrame& frame, const FrameFacts& facts,
                SurfaceFormat format, BlitParams params, OwnedSurface& kept);
    Status DrawInPlace(FrameStream& stream, size_t view, const ComposedFrame& frame, BlitParams params);
    Status ConvertKeyed(FrameStream& stream, size_t view, const ComposedFrame& frame, const FrameFacts& facts,
                        SurfaceFormat format, const ColorControls& controls);
    void DropHdrBlit();
    Status ConvertRgb(FrameStream& stream, size_t view, OwnedSurface& kept, SurfaceFormat format,
                      std::array<CscMatrix::Row, 3> rows, const ComposedFrame& frame);
    Status Recode(FrameStream& stream, size_t view, const ComposedFrame& frame, const FrameFacts& facts,
                  SurfaceFormat format);
    Status ConvertToP010(VideoSurface& picture, PictureColors& colors, bool toHlg, uint32_t scale);
    Status Run(VideoSurface& target, const FrameStream& stream, size_t view, BlitParams params,
               const SurfaceRect& from, const SurfaceRect& to);
    PhaseWatch::Step FollowPlayback(BlitParams& params);
    Status RunAhead(VideoSurface& target, const FrameStream& stream, BlitParams& params, bool isRepeated);

    GpuDevice& device_;
    DemoSplit features_;   ///< runs the features; in demo modes, leaves a part of the picture without them
    Look look_;            ///< of the last picture that belonged to the video (`CheckHistory`)
    SurfaceRect place_{};  ///< that picture's destination rectangle
    /// The picture of an output frame, and its phase.
    using CountedFrame = std::pair<PhaseWatch::Picture, uint32_t>;
    PhaseWatch phase_;                            ///< finds out which interpolated frame is due
    int64_t time_ = 0, number_ = 0;               ///< of the last frame, for `phase_`
    std::optional<CountedFrame> lastAhead_;       ///< the last one that `RunAhead` passed on
    std::vector<BlitSample> samples_, pictures_;  ///< members, so that their memory is reused
    OwnedSurface part_;                           ///< the visible part of RGB, for `Recode`
    OwnedSurface picture_;                        ///< the result for videos and `Recode`
    OwnedSurface unbiased_;                       ///< RGB without XR bias
    OwnedSurface ranged_;                         ///< RGB in another range
    OwnedSurface asP010_;                         ///< RGB as YUV, for `Recode`
    OwnedSurface keyed_;                          ///< a keyed video before HDR conversion
    std::optional<HdrBlit> hdrBlit_;              ///< made on demand
};

}  // namespace mmd
