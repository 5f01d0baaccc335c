#pragma once

#include <cstdint>
#include <utility>

#include "platform/clock.h"

namespace mmd {

/// Notes when an application delivers the pictures of a video, in ticks. Callers that show them with a delay
/// pass this on to features, so that the times that both wait for a pause don't add up.
class PlaybackPace {
public:
    /// Call this with each new picture.
    void GoOn() {
        const int64_t now = platform::Ticks();
        interval_ = now - std::exchange(wentOn_, now);
    }
    int64_t WentOn() const { return wentOn_; }
    /// Ticks between the last two pictures.
    int64_t Interval() const { return interval_; }
    /// Whether the next picture is expected soon: not in menus, which stay after their last picture, nor
    /// where users step from one picture to the next.
    bool ComesSoon(int64_t longestInterval, int64_t longestStay) const {
        return interval_ < longestInterval && platform::Ticks() - wentOn_ < longestStay;
    }

private:
    int64_t wentOn_ = 0;
    int64_t interval_ = 0;
};

}  // namespace mmd
