#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "module/device_parts.h"
#include "platform/clock.h"
#include "platform/sync.h"

namespace mmd {

/// Follows how many pictures a second a device decodes, for those who set its clocks.
class FrameRateTracker : public ForAnyThread {
public:
    /// Up to 45 frames per second are slow. A change counts once enough frames in a row agree.
    enum class Rate : uint32_t { Fast = 0, SlowMaybeFast = 1, Slow = 2, FastMaybeSlow = 3 };

    FrameRateTracker();

    /// A picture was decoded just now.
    void CountFrame();
    Rate GetRate() const { return rate_; }
    /// Of the last pictures.
    float FramesPerSecond() const;

private:
    /// Whether the film has played for a while, so that the interval tells its rate.
    bool IsSteady(float interval);
    void UpdateRate(float framesPerSecond);
    void Confirm(bool agrees, Rate present, Rate next);

    static constexpr size_t kIntervals = 30;

    mutable platform::Mutex lock_;             ///< guards the rest, as several films may play
    std::array<float, kIntervals> intervals_;  ///< in seconds
    size_t next_ = 0;
    uint32_t steadyFrames_ = 0;
    uint32_t framesAtOnce_ = 0;
    bool wasLong_ = false;
    int64_t lastFrame_ = platform::Ticks();
    uint32_t confirmations_ = 0;
    std::atomic<Rate> rate_ = Rate::Fast;  ///< read where events are told, too
};

}  // namespace mmd
