#include "power/frame_rate_tracker.h"

#include <mutex>
#include <numeric>
#include <utility>

namespace mmd {

FrameRateTracker::FrameRateTracker() {
    intervals_.fill(1.0f / 60);  // until something is known
}

/// Adds the time since the last picture to the average, unless playback has just begun or resumed.
void FrameRateTracker::CountFrame() {
    const std::scoped_lock lock(lock_);  // recursive
    const int64_t now = platform::Ticks();
    const float interval = static_cast<float>(now - lastFrame_) / platform::kTicksPerSecond;
    lastFrame_ = now;
    if (!IsSteady(interval)) return;
    intervals_[next_] = interval;
    next_ = (next_ + 1) % kIntervals;
    UpdateRate(FramesPerSecond());
}

/// Whether the video has played for so long that the interval between pictures shows its rate. The first
/// pictures come faster or slower, also after a pause or a seek. A pause shows as a change between long and
/// short intervals, a seek as many pictures that are decoded at once to reach the new position.
bool FrameRateTracker::IsSteady(float interval) {
    constexpr float kLongest = 0.15f, kShortest = 1.0f / 130;  // seconds
    constexpr uint32_t kMostAtOnce = 6, kFirstMeasured = 20;
    framesAtOnce_ = interval < kShortest ? framesAtOnce_ + 1 : 0;
    const bool isLong = interval > kLongest;
    if (std::exchange(wasLong_, isLong) != isLong || framesAtOnce_ >= kMostAtOnce) steadyFrames_ = 0;
    if (steadyFrames_ < kFirstMeasured) ++steadyFrames_;
    return steadyFrames_ == kFirstMeasured;
}

float FrameRateTracker::FramesPerSecond() const {
    const std::scoped_lock lock(lock_);
    return kIntervals / std::accumulate(intervals_.begin(), intervals_.end(), 0.0f);
}

/// Moves on in the states of `Rate`: from `Fast` or `Slow` to one that waits for confirmation, or from there.
void FrameRateTracker::UpdateRate(float framesPerSecond) {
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
        case Rate::FastMaybeSlow: Confirm(isSlow, Rate::Fast, Rate::Slow); break;
        case Rate::SlowMaybeFast: Confirm(isFast, Rate::Slow, Rate::Fast); break;
    }
}

/// Changes to the `next` rate once ten pictures in a row agree with it, or back to `present` if one doesn't.
void FrameRateTracker::Confirm(bool agrees, Rate present, Rate next) {
    constexpr uint32_t kNeeded = 10;
    if (!agrees) {
        rate_ = present;
    } else if (++confirmations_ == kNeeded) {
        rate_ = next;
    }
}

}  // namespace mmd
