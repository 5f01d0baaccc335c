/*
 * Runs real threads through the cycle of Start, Wake, Stop and Terminate, and checks what each
 * call returns and whether the thread's function ran. The tests share counters and events with
 * that function and wait for events or for the thread's end, so the results don't depend on
 * scheduling.
 */
#include "services/thread.h"

#include <atomic>
#include <gtest/gtest.h>

namespace mmd::thread_test {
namespace {

using platform::ManualResetEvent;
using platform::ms;

// Polls without calling Stop, since the caller needs a thread that has ended but hasn't been
// stopped. There is no time limit.
void WaitForEnd(const Thread& thread) {
    while (thread.IsRunning()) platform::Sleep(ms(1));
}

TEST(WorkerThread, RunsARoundForEachWakeUntilItIsStopped) {
    std::atomic<int> rounds = 0;
    ManualResetEvent worked(false);
    Thread thread;
    EXPECT_TRUE(thread.Stop()) << "nothing to stop";
    ASSERT_TRUE(thread.Start([&](ThreadControl& control) {
        while (control.WaitForWake()) {
            ++rounds;
            worked.Set();
        }
    }));
    for (int i = 1; i <= 3; ++i) {
        thread.Wake();
        worked.Wait();
        // Must come before the next Wake. Otherwise the next Wait could return at once, before the
        // round is counted.
        worked.Reset();
        EXPECT_EQ(rounds, i);
    }
    EXPECT_TRUE(thread.Stop()) << "a thread that waits for a wake ends, too";
    EXPECT_EQ(rounds, 3);
}

TEST(WorkerThread, StartsAgainOnlyAfterAStop) {
    std::atomic<int> starts = 0;
    const auto count = [&](ThreadControl&) { ++starts; };
    Thread thread;
    ASSERT_TRUE(thread.Start(count));
    WaitForEnd(thread);
    EXPECT_TRUE(thread.Start(count));
    EXPECT_EQ(starts, 1) << "Start without a Stop before changes nothing";

    EXPECT_FALSE(thread.Stop()) << "the thread had ended on its own";
    EXPECT_TRUE(thread.Start(count));
    // The function may or may not have returned by now, so the result isn't checked.
    thread.Stop();
    EXPECT_EQ(starts, 2);
}

TEST(WorkerThread, KeepsRunningWhenStopTimesOutAndEndsAfterTerminate) {
    struct Shared {
        ManualResetEvent goOn{false};
        ManualResetEvent ended{false};
    };
    // The thread outlives the Thread object, so its function holds its own reference to the
    // events.
    const auto shared = std::make_shared<Shared>();
    {
        Thread thread;
        ASSERT_TRUE(thread.Start([shared](ThreadControl& control) {
            shared->goOn.Wait();
            if (control.IsStopRequested()) shared->ended.Set();
        }));
        // The thread ignores the request to stop for longer than the 20 ms.
        EXPECT_FALSE(thread.Stop(ms(20)));
        EXPECT_TRUE(thread.IsRunning());
        thread.Terminate();
        EXPECT_FALSE(thread.IsRunning());
    }
    // The object no longer knows the thread, which still ends by itself.
    shared->goOn.Set();
    EXPECT_TRUE(shared->ended.Wait(ms(10'000)));
}

}  // namespace
}  // namespace mmd::thread_test
