#include "power/frame_rate_tracker.h"

#include <numeric>

namespace mmd {

FrameRateTracker::FrameRateTracker() { intervals_.fill(1.0f / 60); }

void FrameRateTracker::CountFrame() {
    // A stream's first pictures come faster or slower than it plays.
    constexpr uint32_t kFirstMeasured = 20;
    const int64_t now = platform::Ticks();
    const float interval = static_cast<float>(now - lastFrame_) / platform::kTicksPerSecond;
    lastFrame_ = now;
    if (framesSeen_ < kFirstMeasured) ++framesSeen_;
    if (framesSeen_ == kFirstMeasured) {
        intervals_[next_] = interval;
        next_ = (next_ + 1) % kIntervals;
    }
    Follow(FramesPerSecond());
}

float FrameRateTracker::FramesPerSecond() const {
    return kIntervals / std::accumulate(intervals_.begin(), intervals_.end(), 0.0f);
}

void FrameRateTracker::Follow(float framesPerSecond) {
    constexpr float kThreshold = 45;
    const bool isSlow = framesPerSecond <= kThreshold;
    const bool isFast = framesPerSecond >= kThreshold;
    switch (rate_) {
        case Rate::Fast:
            if (isSlow) rate_ = Rate::FastMaybeSlow;
            confirmations_ = 0;
            break;
        case Rate::Slow:
            if (isFast) rate_ = Rate::SlowMaybeFast;
            confirmations_ = 0;
            break;
        case Rate::FastMaybeSlow:
            Confirm(isSlow, Rate::Fast, Rate::Slow);
            break;
        case Rate::SlowMaybeFast:
            Confirm(isFast, Rate::Slow, Rate::Fast);
            break;
    }
}

void FrameRateTracker::Confirm(bool agrees, Rate present, Rate next) {
    constexpr uint32_t kNeeded = 10;
    if (!agrees) {
        rate_ = present;
    } else if (++confirmations_ == kNeeded) {
        rate_ = next;
    }
}

}  // namespace mmd
