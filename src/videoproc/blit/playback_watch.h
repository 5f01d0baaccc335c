#pragma once

#include <array>
#include <cstdint>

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
    /// Compares a blit with the last one.
    PlaybackStep Follow(const BlitParams& params);

private:
    /// What a blit shows: a picture, or one of its fields.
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

    Picture shown_;
    SurfaceRect place_{};             ///< where it was shown first
    int64_t came_ = 0;                ///< when it was shown first, by the computer's clock; 0: no picture yet
    int64_t step_ = 0;                ///< from the picture before, by the times of the application
    int64_t beginning_ = 0;           ///< the earliest time in this video
    std::array<int64_t, 8> waits_{};  ///< how long each of the last pictures stayed; 0 if that isn't known
    int64_t duration_ = 0;            ///< of the picture, as the application tells
    uint32_t repetitions_ = 0;        ///< how often it was shown again
    bool hasClock_ = false;           ///< the application gives times: not all pictures have the same
    bool stays_ = false;              ///< it has been shown for at least `kShortestPause`
};

}  // namespace mmd
