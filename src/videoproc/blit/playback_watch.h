#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/features/blit_params.h"

namespace mmd {

/// Finds out from the blits of a video how its playback goes on: normally, paused, or after a seek.
///
/// Some features show each picture a few blits late, since they need the following ones. When a player
/// pauses, seeks, or shows slides, these don't come, and an old picture would stay on the screen. So a
/// picture that stays for much longer than the last ones did has to be shown without delay (`isImmediate`),
/// and so has the next one.
class PlaybackWatch {
public:
    /// `earliestStart`: that of the watch before this one, if it followed the same video.
    explicit PlaybackWatch(std::optional<int64_t> earliestStart = {}) : earliestStart_(earliestStart) {}

    /// Compares a blit with the last one.
    PlaybackStep Follow(const BlitParams& params);
    std::optional<int64_t> EarliestStart() const { return earliestStart_; }

private:
    /// Identifies what a blit shows: a picture, or one of its fields.
    struct Picture {
        Picture() = default;
        explicit Picture(const BlitParams& params);
        bool operator==(const Picture&) const = default;

        Ref<VideoSurface> surface;
        uint32_t version = 0;  ///< changes when a decoder writes the surface again
        uint32_t stream = 0;   ///< each player has its own
        int64_t start = 0;
        bool isOddField = false;
    };

    bool IsRepeated(const BlitParams& params, const Picture& last, bool isSame);
    bool WasPaused(int64_t waited);
    bool FollowNew(const BlitParams& params, const Picture& last, int64_t came, PlaybackStep& playback);

    Picture shown_;
    // All times are ticks of 100 ns. Those of pictures come from the application.
    SurfaceRect destination_{};  ///< where `shown_` was drawn first
    int64_t shownSince_ = 0;     ///< when `shown_` was drawn first, by the computer's clock; 0: none was
    int64_t lastStep_ = 0;       ///< from the start of the picture before to that of `shown_`
    std::optional<int64_t> earliestStart_;  ///< of all pictures of this video; empty: none came yet
    std::array<int64_t, 8> waits_{};        ///< how long each of the last pictures was shown; 0: not known
    int64_t duration_ = 0;                  ///< from start to end of `shown_`
    uint32_t repetitions_ = 0;              ///< how often `shown_` was shown again
    bool hasClock_ = false;                 ///< the application gives times: not all pictures have the same
    bool staysLong_ = false;                ///< `shown_` has been on the screen for at least `kShortestPause`
};

}  // namespace mmd
