#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "gpu/video_surface.h"
#include "mmd/composition_records.h"
#include "videoproc/device/field_frames.h"
#include "videoproc/device/stream_intake.h"
#include "videoproc/device/vp_device.h"

namespace mmd {

/// Composes frames for hosts that open a video processor and then, for each frame, set the output, hand over
/// the streams of each view and ask for the picture.
class CompositionSession {
public:
    /// The GPU's clocks suit compositions as long as the session lives.
    explicit CompositionSession(MmdDeviceBase& device);
    CompositionSession(const CompositionSession&) = delete;
    CompositionSession& operator=(const CompositionSession&) = delete;
    ~CompositionSession();

    CompositionResult Open(const CompositionOpening& opening, CompositionOpened& opened);
    CompositionResult SetOutput(const CompositionOutput& output, VideoSurface* target);
    /// Needs a surface for each stream; those that it replaces change in the list.
    CompositionResult SetStreams(CompositionStreams& streams, size_t view, std::span<VideoSurface*> surfaces);
    CompositionResult Blt(const CompositionRequest& request);
    /// Ends the use of all surfaces. The session can be opened again.
    void ReleaseSurfaces();

private:
    enum class State : uint8_t { Created, Opened, HasOutput, HasStreams, Composed };

    bool IsStereo() const { return (opening_.flags & CompositionOpening::kStereo) != 0; }
    CompositionResult ComposeView(size_t view, VideoSurface& target);
    /// Videos with fields become frames.
    void MakeFrames(size_t view);
    CompositionResult ComposeStereo(VideoSurface& target);

    MmdDeviceBase& device_;
    PcomVpDevice composer_;
    StreamIntake intake_;
    State state_ = State::Created;
    CompositionOpening opening_{};
    uint32_t outputFlags_ = 0;
    Ref<VideoSurface> output_;
    PixelRect target_{};
    std::array<ViewLayers, 2> views_;
    std::array<FieldFrames, 3> fields_;     ///< of each view's main video, and of the one above it
    std::array<OwnedSurface, 2> pictures_;  ///< of both eyes, before they are combined
};

}  // namespace mmd
