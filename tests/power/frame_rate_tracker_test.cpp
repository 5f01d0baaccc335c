#include "power/frame_rate_tracker.h"

#include <gtest/gtest.h>
#include <thread>

namespace mmd::frame_rate_tracker_test {
namespace {

using Rate = FrameRateTracker::Rate;

TEST(FrameRateTracker, FollowsLastingChanges) {
    platform::ManualClock clock;
    FrameRateTracker tracker;
    const auto play = [&](int frames, int interval) {
        for (int i = 0; i < frames; ++i) {
            clock.Advance(platform::ms(interval));
            tracker.CountFrame();
        }
        return tracker.GetRate();
    };
    EXPECT_EQ(play(19, 1000), Rate::Fast) << "too early to tell";
    EXPECT_EQ(play(1, 1000), Rate::FastMaybeSlow);
    EXPECT_EQ(play(9, 40), Rate::FastMaybeSlow);
    EXPECT_EQ(play(1, 40), Rate::Slow);

    EXPECT_EQ(play(19, 10), Rate::Slow) << "the long frame still counts";
    EXPECT_EQ(play(1, 10), Rate::SlowMaybeFast);
    EXPECT_EQ(play(9, 10), Rate::SlowMaybeFast);
    EXPECT_EQ(play(1, 10), Rate::Fast);

    EXPECT_EQ(play(1, 380), Rate::FastMaybeSlow);
    EXPECT_EQ(play(1, 1), Rate::Fast) << "a single long frame";
}

/// Events tell the rate to those who set clocks while pictures are decoded.
TEST(FrameRateTracker, IsReadWhileItCounts) {
    platform::ManualClock clock;
    FrameRateTracker tracker;
    std::thread reader([&] {
        while (tracker.GetRate() != Rate::Slow) std::this_thread::yield();
    });
    for (int i = 0; i < 60; ++i) {
        clock.Advance(platform::ms(40));
        tracker.CountFrame();
    }
    reader.join();
}

}  // namespace
}  // namespace mmd::frame_rate_tracker_test
