#pragma once

#include <cstdint>
#include <utility>

#include "platform/clock.h"

namespace mmd {

/// When the pictures of a film come from its application, in ticks. Whoever shows them late asks it, and
/// tells features when the film went on, so that nobody waits for a pause after somebody else has.
class PlaybackPace {
public:
    /// With each new picture.
    void GoOn() {
        const int64_t now = platform::Ticks();
        interval_ = now - std::exchange(wentOn_, now);
    }
    int64_t WentOn() const { return wentOn_; }
    /// Until then, from the picture before.
    int64_t Interval() const { return interval_; }
    /// Whether the next picture is to come soon. Menus stand still after their last one, and users step from
    /// one picture to the next.
    bool ComesSoon(int64_t longestInterval, int64_t longestStay) const {
        return interval_ < longestInterval && platform::Ticks() - wentOn_ < longestStay;
    }

private:
    int64_t wentOn_ = 0;
    int64_t interval_ = 0;
};

}  // namespace mmd
