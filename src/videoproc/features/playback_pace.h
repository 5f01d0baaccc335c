#pragma once

#include <cstdint>
#include <utility>

#include "platform/clock.h"

namespace mmd {

/// Measures when an application delivers the pictures of a video, in ticks. Callers that delay pictures pass
/// `LastNewPictureTime` to features (in `BlitParams`), which else count the delay as a pause.
class PlaybackPace {
public:
    /// Call this with each new picture.
    void NoteNewPicture() {
        const int64_t now = platform::Ticks();
        interval_ = now - std::exchange(lastNewPictureTime_, now);
    }
    /// When the last new picture came.
    int64_t LastNewPictureTime() const { return lastNewPictureTime_; }
    int64_t Interval() const { return interval_; }  ///< ticks between the last two
    /// Whether the next picture should come soon: the last came less than `longestStay` ago, and less than
    /// `longestInterval` after the one before. Not so in menus, which stay, nor while the user steps.
    bool ExpectsNextPicture(int64_t longestInterval, int64_t longestStay) const {
        return interval_ < longestInterval && platform::Ticks() - lastNewPictureTime_ < longestStay;
    }

private:
    int64_t lastNewPictureTime_ = 0;
    int64_t interval_ = 0;
};

}  // namespace mmd
