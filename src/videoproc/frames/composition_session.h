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

/// Whether this mode (`CompositionOpening::stereoMode`) has a picture for each eye; others combine both.
bool NeedsTwoPictures(uint32_t stereoMode);

/// How the display shows a frame that is composed for its overlay. The defaults are for ordinary surfaces.
struct CompositionDisplay {
    VideoSurface* second = nullptr;  ///< the output's picture for the other eye, if each has one
    uint32_t rotation = 0;           ///< clockwise, in degrees; rectangles are those of the upright desktop
    bool isFull = false;             ///< too many frames wait, so there is no surface for this one
    bool beginsWithRed = false;      ///< 10-bit RGB has red in the lowest bits
    bool isDeep = false;             ///< AYUV outputs have ten bits for each component
};

/// A session of an application that has frames composed (`composition_records.h`): once opened, it gets each
/// frame's output and streams, and composes them. Videos go through the features (`VideoFrames`) first.
class CompositionSession {
public:
    /// Until the session ends, the capability engine sets the GPU's clocks for compositing.
    explicit CompositionSession(GpuDevice& device);
    CompositionSession(const CompositionSession&) = delete;
    CompositionSession& operator=(const CompositionSession&) = delete;
    ~CompositionSession();

    /// `hasPairs`: each output will have a second picture, as some stereo modes need it.
    CompositionResult Open(const CompositionOpening& opening, CompositionOpened& opened,
                           bool hasPairs = false);
    CompositionResult SetOutput(const CompositionOutput& output, VideoSurface* target,
                                const CompositionDisplay& display = {});
    const PixelRect& GetPlace() const { return place_; }  ///< the part of the output that the frame fills
    /// Adds streams to the frame. `surfaces` has one for each stream; null for colours and pictures in
    /// memory. If the session makes another surface for a stream, that one replaces it in the list.
    CompositionResult SetStreams(CompositionStreams& streams, size_t view, std::span<VideoSurface*> surfaces);
    CompositionResult Blit(const CompositionRequest& request);
    /// For callers that have no memory for the frame.
    void FailFrame() {
        if (HasFrame()) state_ = State::Failed;
    }
    /// Pictures per second of the main video; 0 if the application hasn't told.
    float GetRate() const { return rate_; }
    bool HasBegun() const { return state_ > State::Opened; }  ///< an output has been set since `Open`
    void EndVideos() { frames_ = {}; }  ///< drops the features' history, before new videos
    /// Ends the use of all surfaces. For hosts that open the session again; the front ends make a new one.
    void ReleaseSurfaces();

private:
    /// The last step that the application has taken. A failed frame may be tried again, or given up.
    enum class State : uint8_t { Created, Opened, HasOutput, HasStreams, Failed, Composed };

    bool HasFrame() const { return state_ >= State::HasOutput && state_ <= State::Failed; }
    bool IsStereo() const { return (opening_.flags & CompositionOpening::kStereo) != 0; }
    CompositionResult ComposeFrame();
    CompositionResult ComposeView(size_t view, VideoSurface& target);
    void Announce(const ViewLayers& layers, const VideoSurface& target);
    void RunFeatures(size_t view, VideoSurface& target);
    void AdaptRange(FrameLayer& video, StreamColors told, const FrameFacts& frame);
    CompositionResult ComposeStereo(VideoSurface& target);
    CompositionResult CombineViews(VideoSurface& target, const std::array<size_t, 2>& views);

    GpuDevice& device_;
    const uint32_t number_;  ///< identifies the session for the capability engine
    FrameComposer composer_;
    StreamIntake intake_;  ///< turns the application's streams into layers
    State state_ = State::Created;
    // What the application has set: for the session, and for the current frame.
    CompositionOpening opening_{};
    uint32_t outputFlags_ = 0;  ///< `CompositionOutput::Flags`
    float rateStrength_ = 0;    ///< smoothness of interpolated motion, 0 to 1
    Ref<VideoSurface> output_;
    Ref<VideoSurface> secondOutput_;
    uint32_t rotation_ = 0;
    PixelRect target_{};  ///< the part of the upright desktop that the frame fills
    PixelRect place_{};   ///< the same part of the output, which may be rotated
    float rate_ = 0;      ///< as `GetRate` returns it
    // What becomes of the frame.
    std::array<ViewLayers, 2> views_;  ///< its layers; in stereo, those for each eye
    std::vector<FrameLayer> shown_;    ///< the layers of one view, as they lie on the output
    LoadMeter load_;
    /// For each view, the features' history of its main videos, and of the second ones above them.
    std::array<std::array<std::deque<VideoFrames>, 2>, 2> frames_;
    std::array<OwnedSurface, 3> pictures_;  ///< of both eyes, and the combined one
    OwnedSurface composed_;                 ///< the frame, if it can't be composed in the output's format
    bool tenBitsBeginWithRed_ = false;      ///< as in `CompositionDisplay`
    bool isDeep_ = false;                   ///< the same
};

}  // namespace mmd
