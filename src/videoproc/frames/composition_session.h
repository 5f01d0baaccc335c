#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <span>

#include "gpu/video_surface.h"
#include "mmd/composition_records.h"
#include "videoproc/compose/frame_composer.h"
#include "videoproc/frames/load_meter.h"
#include "videoproc/frames/stream_intake.h"
#include "videoproc/frames/video_frames.h"

namespace mmd {

/// Stereo modes that put each view on a picture of its own.
bool NeedsTwoPictures(uint32_t stereoMode);

/// What else a host's display needs of a frame.
struct CompositionDisplay {
    VideoSurface* second = nullptr;  ///< for the other eye, where each has a picture of its own
    uint32_t rotation = 0;           ///< clockwise, in degrees; places are those of the upright desktop
    bool isFull = false;             ///< too many frames wait
    bool beginsWithRed = false;      ///< in RGB of ten bits
    bool isDeep = false;             ///< pixels with luma and chroma have ten bits for each
};

/// Composes frames for hosts that open a video processor and then, for each frame, set the output, hand over
/// the streams of each view and ask for the picture.
class CompositionSession {
public:
    /// The GPU's clocks suit compositions as long as the session lives.
    explicit CompositionSession(GpuDevice& device);
    CompositionSession(const CompositionSession&) = delete;
    CompositionSession& operator=(const CompositionSession&) = delete;
    ~CompositionSession();

    /// `hasPairs`: each output will have a second picture.
    CompositionResult Open(const CompositionOpening& opening, CompositionOpened& opened,
                           bool hasPairs = false);
    CompositionResult SetOutput(const CompositionOutput& output, VideoSurface* target,
                                const CompositionDisplay& display = {});
    /// Where the frame lies on its target.
    const PixelRect& GetPlace() const { return place_; }
    /// Needs a surface for each stream; those that it replaces change in the list.
    CompositionResult SetStreams(CompositionStreams& streams, size_t view, std::span<VideoSurface*> surfaces);
    CompositionResult Blit(const CompositionRequest& request);
    /// Memory ran out for the frame.
    void FailFrame() {
        if (HasFrame()) state_ = State::Failed;
    }
    /// The frames that the main video has in a second; 0 if nobody told.
    float GetRate() const { return rate_; }
    /// Whether an output has been set since the session was opened.
    bool HasBegun() const { return state_ > State::Opened; }
    /// Videos that follow have nothing to do with those before.
    void EndVideos() { frames_ = {}; }
    /// Ends the use of all surfaces. For hosts that open the session again; the front ends make a new one.
    void ReleaseSurfaces();

private:
    /// A frame that failed may be tried again, or given up for the next one.
    enum class State : uint8_t { Created, Opened, HasOutput, HasStreams, Failed, Composed };

    bool HasFrame() const { return state_ >= State::HasOutput && state_ <= State::Failed; }

    bool IsStereo() const { return (opening_.flags & CompositionOpening::kStereo) != 0; }
    /// The whole frame, on the output or on what becomes a copy for it.
    CompositionResult ComposeFrame();
    CompositionResult ComposeView(size_t view, VideoSurface& target);
    /// Tells the capability manager what is about to be shown.
    void Announce(const ViewLayers& layers, const VideoSurface& target);
    /// Videos become frames that are as good as the GPU's features have them.
    void MakeFrames(size_t view, VideoSurface& target);
    CompositionResult ComposeStereo(VideoSurface& target);
    CompositionResult CombineViews(VideoSurface& target, const std::array<size_t, 2>& views);

    GpuDevice& device_;
    const uint32_t number_;  ///< by which a capability provider knows it
    FrameComposer composer_;
    StreamIntake intake_;
    State state_ = State::Created;
    CompositionOpening opening_{};
    uint32_t outputFlags_ = 0;
    float rateStrength_ = 0;
    Ref<VideoSurface> output_;
    Ref<VideoSurface> secondOutput_;
    uint32_t rotation_ = 0;
    PixelRect target_{};  ///< on the upright desktop
    PixelRect place_{};   ///< the same on the output
    float rate_ = 0;
    std::array<ViewLayers, 2> views_;
    std::vector<FrameLayer> shown_;  ///< those of a view, as they lie on the output
    LoadMeter load_;
    /// Of each view's main videos, and of those above them.
    std::array<std::array<std::deque<VideoFrames>, 2>, 2> frames_;
    std::array<OwnedSurface, 3> pictures_;  ///< of both eyes, and of what they are combined to
    OwnedSurface composed_;                 ///< for outputs of formats in which nothing is composed
    bool beginsWithRed_ = false;
    bool isDeep_ = false;
};

}  // namespace mmd
