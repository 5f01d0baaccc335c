#pragma once

#include <array>
#include <cstdint>
#include <utility>

#include "gpu/video_surface.h"
#include "videoproc/features/playback_pace.h"
#include "videoproc/frames/stream_process.h"

namespace mmd {

/// Which part of a video's picture is due, and when. Times count 100 ns; 0: not known.
struct VideoTime {
    enum class Part : uint8_t { Frame, EvenField, OddField };

    Part part = Part::Frame;
    int64_t start = 0;  ///< of the whole picture, also for fields
    int64_t end = 0;
    RateConversion rates{};
    PictureColors colors{};
};

/// Runs the features on a video whose pictures an application hands over one by one. While it is interlaced,
/// this keeps copies of the last pictures for the deinterlacer. Better deinterlacers also need the next
/// picture, so the video is shown one picture late then, and stays so if progressive pictures follow.
class VideoFrames {
public:
    explicit VideoFrames(GpuDevice& device) : device_(device), process_(device) {}

    /// Makes the layer show the result, which is valid until the next call, or leaves its picture if nothing
    /// has to be done. `output`: if set, the video is also scaled to the size that it has there.
    Status Replace(FrameLayer& video, const VideoTime& shown, VideoSurface* output = nullptr);
    /// For frames that don't show the video: the next picture has no relation to the last ones.
    void DropHistory() {
        kept_ = {};
        process_.DropHistory();
    }

private:
    /// The copy of a picture.
    struct Kept {
        OwnedSurface surface;
        int64_t start = 0;
        int64_t end = 0;
        VideoTime::Part part{};  ///< what was due when it came

        bool HasFields() const { return surface && part != VideoTime::Part::Frame; }
        FrameStream::Picture Picture() const { return {surface.get(), start, end}; }
    };

    /// What is shown: a picture, by its index in `kept_`, and one of its fields, or `Frame` for all of it.
    struct DueField {
        size_t picture = 0;
        VideoTime::Part field{};
        VideoTime::Part first{};  ///< the field with which the picture begins
    };

    Status Keep(VideoSurface& picture, const VideoTime& shown);
    DueField FindDueField(VideoTime::Part told);
    FrameStream Describe(const FrameLayer& video, const VideoTime& shown, const DueField& due, bool isKept);
    bool PlaysNormally(const VideoTime& shown);
    bool FollowsPrevious(size_t index) const;
    bool WaitsForNext() const;

    GpuDevice& device_;
    StreamProcess process_;
    std::array<Kept, 3> kept_;      ///< copies, the last one first
    PlaybackPace pace_;             ///< when new pictures come
    PictureColors colors_;          ///< of the last picture
    VideoTime::Part lastDue_{};     ///< what was due last
    VideoTime::Part firstField_{};  ///< the field with which pictures begin; `Frame` until that is certain
    DelayWatch delay_;              ///< knows whether the video is shown one picture late
    // For `PlaysNormally`, of the last frame:
    std::pair<int64_t, uint32_t> frame_;  ///< the start of its picture, and its phase
    int64_t frameCame_ = 0;               ///< when it was shown, in ticks
    bool follows_ = false;                ///< it directly followed the one before
    bool playsNormally_ = false;          ///< the result
};

}  // namespace mmd
