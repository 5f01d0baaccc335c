#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/blit_params.h"

namespace mmd {

/// Tells how a film goes on, once for all that works on its pictures.
///
/// Features that show pictures late would keep a slide, a paused player or one that seeks on an old picture.
/// So a picture is shown by itself as soon as it has stayed for much longer than the last ones did, and so is
/// the next one.
class PlaybackWatch {
public:
    PlaybackStep Follow(const BlitParams& params);

private:
    /// What a blit shows: a picture, or one of its fields.
    struct Picture {
        Picture() = default;
        explicit Picture(const BlitParams& params);
        bool operator==(const Picture&) const = default;

        Ref<VideoSurface> surface;
        uint32_t version = 0;  ///< of what it holds: paused players may seek without a new time or surface
        uint32_t stream = 0;   ///< each player has its own
        int64_t start = 0;
        bool isOddField = false;
    };

    bool IsRepeated(const BlitParams& params, const Picture& last, bool isSame);
    /// With each new picture.
    bool WasPaused(int64_t waited);

    Picture shown_;
    SurfaceRect place_{};             ///< where it was shown first
    int64_t came_ = 0;                ///< when it was shown first, by the computer's clock
    int64_t step_ = 0;                ///< from the picture before, by the film's time
    int64_t beginning_ = 0;           ///< of the film, as far as it was shown
    std::array<int64_t, 8> waits_{};  ///< how long each of the last pictures stayed; 0 if nobody knows
    int64_t duration_ = 0;            ///< of the picture, as the application tells
    uint32_t repetitions_ = 0;
    bool hasClock_ = false;  ///< not all pictures have the same time
    bool stays_ = false;     ///< for so long that it is shown by itself
};

}  // namespace mmd
