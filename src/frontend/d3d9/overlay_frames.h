#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/blit/video_process.h"
#include "videoproc/features/enhance/temporal_blend.h"
#include "videoproc/features/playback_pace.h"

namespace mmd {

/// Notices when pictures have followed each other fast for a while.
class OverlayPace {
public:
    /// With each picture. Times are in milliseconds.
    bool IsFast(uint32_t now);
    void Restart() { count_ = 0; }

private:
    std::optional<uint32_t> last_;
    uint32_t interval_ = 0;  ///< between pictures, on average
    uint32_t count_ = 0;     ///< of fast ones
};

/// What becomes of an overlay's pictures before they are shown.
class OverlayFrames {
public:
    explicit OverlayFrames(GpuDevice& device);

    /// Forgets the last pictures.
    void Restart();
    /// Those with fields. They come late, and none of them is due once a whole frame was shown.
    void EndFields();
    /// Makes a frame of one field of the picture and those before it. `picture` is then the frame, unless no
    /// deinterlacer may run.
    Status MakeFrame(VideoSurface*& picture, bool isOdd);
    /// Lets the last picture shine through on displays that are slow, as long as pictures come fast.
    Status Smooth(VideoSurface*& picture);

private:
    struct Fields {
        OwnedSurface picture{};
        bool startsOdd = false;
        PlaybackPace pace{};  ///< when it came
    };

    void ForgetFields();
    /// The best one for such pictures, as its place in the list that applications choose from.
    DeintMode ChooseDeinterlacer(const VideoSurface& picture) const;
    /// Whether the application shows the last picture's second field, or the same field again.
    bool IsSamePicture(const VideoSurface& picture, bool isOdd) const;
    Status Remember(VideoSurface& picture, bool isOdd, size_t count);
    /// Tells the capability manager what is about to be shown, and takes the clocks for it.
    void Announce(const BlitParams& params, VideoSurface& shown);

    GpuDevice& device_;
    const uint32_t number_;  ///< by which a capability provider knows the overlay
    std::unique_ptr<VideoProcess> process_;
    TemporalBlend blend_;
    OverlayPace pace_;
    OwnedSurface frame_;
    std::vector<Fields> history_;  ///< the newest one last
    size_t remembered_ = 0;
    Ticket last_ = Ticket::None;  ///< of the last picture
    bool wasOdd_ = false;         ///< the field of it that was shown last
    bool takesTurns_ = false;     ///< it came in another surface than the one before
    int64_t flipped_ = 0;         ///< when anything was shown last, in ticks
    int64_t read_ = 0;            ///< when the last picture was copied
    PlaybackPace playback_;
    DelayWatch delay_;
};

}  // namespace mmd
