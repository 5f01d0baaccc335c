#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "gpu/video_surface.h"
#include "videoproc/features/playback_pace.h"
#include "videoproc/frames/stream_process.h"

namespace mmd {

/// What is due of a video's picture, and when.
struct VideoTime {
    enum class Part : uint8_t { Frame, EvenField, OddField };

    Part part = Part::Frame;
    int64_t start = 0;  ///< of the whole picture
    int64_t end = 0;
    RateConversion rates{};
    PictureColors colors{};
};

/// Makes frames of a video that is handed over picture by picture, as good as the GPU's features have them.
/// As long as they have fields, it keeps the last pictures, which the host may overwrite. Good deinterlacers
/// also look at the picture that follows, so films come one picture later then, and stay so where whole
/// frames follow.
class VideoFrames {
public:
    explicit VideoFrames(GpuDevice& device) : device_(device), process_(device) {}

    /// Puts a frame in the place of the layer's picture, unless that is one and stays as it is. It lasts
    /// until the next one. For an output, it gets the size that it has there.
    Status Replace(FrameLayer& video, const VideoTime& shown, VideoSurface* output = nullptr);
    /// The frame shows something else in the video's place.
    void DropHistory() {
        kept_ = {};
        process_.DropHistory();
    }

private:
    struct Kept {
        OwnedSurface surface;
        int64_t start = 0;
        int64_t end = 0;
        VideoTime::Part part{};  ///< with which it came

        bool HasFields() const { return surface && part != VideoTime::Part::Frame; }
        FrameStream::Picture Picture() const { return {surface.get(), start, end}; }
    };

    Status Keep(VideoSurface& picture, const VideoTime& shown);
    /// Whether a film at another rate plays. Its frames come later than their pictures, but who steps through
    /// it wants to see these, and so does who goes back or has stopped.
    bool Plays(const VideoTime& shown);
    /// Whether two pictures follow each other, the one of this index and that before.
    bool GoesOn(size_t index) const;
    /// Whether the picture before the last one is due.
    bool WaitsForNext() const;

    GpuDevice& device_;
    StreamProcess process_;
    std::array<Kept, 3> kept_;  ///< copies, the last one first
    PlaybackPace pace_;
    PictureColors colors_;     ///< of the last picture
    VideoTime::Part last_{};   ///< what was due of the last picture
    VideoTime::Part first_{};  ///< the field with which pictures begin, once the film has played
    DelayWatch delay_;
    /// Of a film at another rate: the start of the last frame's picture, and the frame's phase.
    std::pair<int64_t, uint32_t> frame_;
    int64_t frameCame_ = 0;  ///< in ticks
    bool follows_ = false;   ///< it came after the one before
    bool plays_ = false;
};

}  // namespace mmd
