#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>

#include "module/device_parts.h"
#include "platform/clock.h"
#include "platform/sync.h"

namespace mmd {

/// Measures how many pictures a device decodes per second, by which the capability engine chooses features.
class FrameRateTracker : public ForAnyThread {
public:
    /// Slow is up to 45 pictures per second. The two states in between wait for more pictures to confirm a
    /// change, so that the rate doesn't flicker between slow and fast.
    enum class Rate : uint32_t { Fast = 0, SlowMaybeFast = 1, Slow = 2, FastMaybeSlow = 3 };

    FrameRateTracker();

    /// Called for each decoded picture.
    void CountFrame();
    Rate GetRate() const { return rate_; }
    /// The average rate of the last 30 pictures. Pictures around pauses and seeks don't count.
    float FramesPerSecond() const;

private:
    bool IsSteady(float interval);
    void UpdateRate(float framesPerSecond);
    void Confirm(bool agrees, Rate present, Rate next);

    static constexpr size_t kIntervals = 30;

    mutable platform::Mutex lock_;  ///< guards the rest, as several videos may play at once; recursive
    std::array<float, kIntervals> intervals_;  ///< between the last pictures, in seconds
    size_t next_ = 0;                          ///< the index in `intervals_` that is replaced next
    uint32_t steadyFrames_ = 0;                ///< pictures since the last pause or seek, up to 20
    uint32_t framesAtOnce_ = 0;                ///< the latest ones that came with hardly any interval
    bool wasLong_ = false;                     ///< the last interval was as long as a pause
    int64_t lastFrame_ = platform::Ticks();
    uint32_t confirmations_ = 0;           ///< pictures that have confirmed a change of the rate
    std::atomic<Rate> rate_ = Rate::Fast;  ///< also read by threads without `lock_`
};

}  // namespace mmd
