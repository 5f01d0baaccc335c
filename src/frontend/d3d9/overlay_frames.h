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

/// Notices when pictures of an overlay have followed each other fast for a while.
class OverlayPace {
public:
    /// Called with each picture; `now` is in milliseconds. Returns true once six pictures in a row came
    /// within 22 ms each, on average: 45 a second or more. `OverlayFrames::Smooth` then blends pictures.
    bool IsFast(uint32_t now);
    /// Counts pictures anew.
    void Restart() { count_ = 0; }

private:
    std::optional<uint32_t> last_;  ///< time of the last picture
    uint32_t interval_ = 0;         ///< milliseconds between pictures, on average
    uint32_t count_ = 0;            ///< how many pictures in a row were fast
};

/// Processes an overlay's pictures before they are shown: deinterlaces those that come as fields, and blends
/// each picture with the last one if a setting says that the display responds slowly. Applications say
/// neither when a picture is due nor whether it is new, so both are found out from surfaces and times.
class OverlayFrames {
public:
    explicit OverlayFrames(GpuDevice& device);

    /// Drops the history of all pictures.
    void Restart();
    /// Drops the history of interlaced pictures. Called when a whole frame was shown: delayed fields from
    /// before it must not follow.
    void EndFields();
    /// Makes a frame of one field of the picture, and of pictures before it. `picture` is then that frame; it
    /// stays as it is if no deinterlacer may run.
    Status MakeFrame(VideoSurface*& picture, bool isOdd);
    /// Blends the picture with the last one, if the setting wants it and pictures come fast (`OverlayPace`).
    Status Smooth(VideoSurface*& picture);

private:
    /// A copy of an interlaced picture.
    struct Fields {
        OwnedSurface picture{};
        bool startsOdd = false;  ///< its lower field is shown first
        PlaybackPace pace{};     ///< state of `playback_` when the picture came
    };

    void ForgetFields();
    DeintMode ChooseDeinterlacer(const VideoSurface& picture) const;
    bool IsSamePicture(const VideoSurface& picture, bool isOdd) const;
    Status Remember(VideoSurface& picture, bool isOdd, size_t count);
    Status Follow(VideoSurface& shown, bool isOdd, size_t count);  // finds out if it is new
    BlitParams DescribeBlit(VideoSurface& shown, bool isOdd, DeintMode deinterlacer, size_t count);
    void Announce(const BlitParams& params, VideoSurface& shown);  // to the capability manager

    GpuDevice& device_;
    const uint32_t number_;  ///< number of the overlay for capability providers
    std::unique_ptr<VideoProcess> process_;
    TemporalBlend blend_;
    OverlayPace pace_;
    OwnedSurface frame_;           ///< the frame that is shown
    std::vector<Fields> history_;  ///< copies of the last pictures, the newest one last
    size_t remembered_ = 0;        ///< how many of them are valid
    Ticket last_ = Ticket::None;   ///< surface of the last picture
    bool wasOdd_ = false;          ///< the lower field of it was shown last
    bool wasDrawn_ = false;        ///< the surface was drawn between that field and the one before
    uint32_t version_ = 0;         ///< of the surface, when that field was shown
    /// The application uses several surfaces: the last picture came in another one than that before it.
    bool takesTurns_ = false;
    int64_t flipped_ = 0;    ///< when a field was shown last, in ticks of `platform::Ticks`
    int64_t copied_ = 0;     ///< when the last picture was copied, in ticks
    PlaybackPace playback_;  ///< when pictures come
    DelayWatch delay_;       ///< keeps fields from being shown again when a deinterlacer begins to delay them
};

}  // namespace mmd
