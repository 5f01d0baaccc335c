#pragma once

#include <array>
#include <cstdint>

#include "videoproc/blit/blit_params.h"

namespace mmd {

/// Tells where a film goes on elsewhere, though perhaps only a few pictures away. Features that show pictures
/// late would keep a paused player on the old place.
///
/// | the next picture                 | while the film plays              | after a pause |
/// |----------------------------------|-----------------------------------|---------------|
/// | is one usual step further        | it goes on                        | it goes on    |
/// | leaves a few more out            | a jump if a pause follows         | a jump        |
/// | leaves many out, or comes before | a jump                            | a jump        |
///
/// The usual step is what the last ones were on the average: a picture, more in late players, and some frames
/// of the display where applications count those. So it doesn't matter in which unit a film counts, nor how
/// fast it plays. It is paused when a picture stays for much longer than the last ones did. Where all
/// pictures have the same time, each one after a pause counts as a jump.
class SeekWatch {
public:
    bool HasJumped(const BlitParams& params);

private:
    bool HasMoved(int64_t step, int64_t duration, int64_t waited);
    bool HasMovedUntimed(int64_t now);
    bool HasStayedLong(int64_t waited) const;

    ShownPicture shown_;
    int64_t came_ = 0;                ///< when it was shown first, by the computer's clock
    int64_t usualStep_ = 0;           ///< by the film's time
    std::array<int64_t, 8> waits_{};  ///< how long each of the last pictures stayed
    int doubtful_ = 0;                ///< so many of the next pictures may be late ones from before a jump
    bool knewNext_ = false;           ///< the picture after that one
};

}  // namespace mmd
