#include "power/frame_rate_tracker.h"

#include <gtest/gtest.h>
#include <thread>
#include <utility>

namespace mmd::frame_rate_tracker_test {
namespace {

using Rate = FrameRateTracker::Rate;

/// Up to 45 frames per second are slow. A tracker starts with `Fast`.
TEST(FrameRateTracker, ChangesBetweenSlowAndFastAfterTenConfirmingFrames) {
    platform::ManualClock clock;
    FrameRateTracker tracker;
    /// Decodes frames with this interval in milliseconds, and returns the rate afterwards.
    const auto play = [&](int frames, int interval) {
        for (int i = 0; i < frames; ++i) {
            clock.Advance(platform::ms(interval));
            tracker.CountFrame();
        }
        return tracker.GetRate();
    };
    EXPECT_EQ(play(19, 1000), Rate::Fast) << "the rate isn't measured before 20 frames";
    EXPECT_EQ(play(1, 1000), Rate::FastMaybeSlow) << "one frame per second";
    EXPECT_EQ(play(9, 1000), Rate::FastMaybeSlow);
    EXPECT_EQ(play(1, 1000), Rate::Slow);

    // A change from long to short intervals counts as the end of a pause: 19 frames aren't measured. The next
    // 30 replace all intervals of the average, and only the last of these raises it above 45 frames per
    // second.
    EXPECT_EQ(play(48, 10), Rate::Slow) << "the average still contains the long intervals";
    EXPECT_EQ(play(1, 10), Rate::SlowMaybeFast);
    EXPECT_EQ(play(9, 10), Rate::SlowMaybeFast);
    EXPECT_EQ(play(1, 10), Rate::Fast);
}

/// Pauses, single steps, and seeks, during which pictures are decoded as fast as possible.
TEST(FrameRateTracker, KeepsItsRateDuringPausesAndSeeks) {
    platform::ManualClock clock;
    for (const int interval : {40, 17}) {  // milliseconds: 25 and 60 frames per second
        FrameRateTracker tracker;
        const auto play = [&](int frames, int each) {
            for (int i = 0; i < frames; ++i) {
                clock.Advance(platform::ms(each));
                tracker.CountFrame();
            }
        };
        play(100, interval);
        const Rate rate = tracker.GetRate();
        ASSERT_EQ(rate, interval == 40 ? Rate::Slow : Rate::Fast);
        // {frames, milliseconds between them}: pauses, single steps, and a seek that decodes 200 frames at
        // once.
        const std::pair<int, int> breaks[] = {{1, 3000}, {1, 200}, {15, 500}, {1, 40000}, {200, 2}};
        for (const auto& [frames, each] : breaks) {
            // The same break three times, with this many frames at the usual rate after it.
            for (const int between : {100, 3, 30}) {
                play(frames, each);
                ASSERT_EQ(tracker.GetRate(), rate) << frames << " frames of " << each << " ms";
                for (int i = 0; i < between; ++i) {
                    play(1, interval);
                    ASSERT_EQ(tracker.GetRate(), rate)
                        << i << " frames after " << frames << " frames of " << each << " ms";
                }
            }
        }
    }
}

/// Events pass the rate to the code that sets clocks, while pictures are decoded.
TEST(FrameRateTracker, MayBeReadWhileFramesAreCounted) {
    platform::ManualClock clock;
    FrameRateTracker tracker;
    std::thread reader([&] {
        while (tracker.GetRate() != Rate::Slow) std::this_thread::yield();
    });
    for (int i = 0; i < 60; ++i) {
        clock.Advance(platform::ms(40));  // 25 frames per second are slow
        tracker.CountFrame();
    }
    reader.join();
}

}  // namespace
}  // namespace mmd::frame_rate_tracker_test
