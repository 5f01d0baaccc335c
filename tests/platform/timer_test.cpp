#include "platform/timer.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <new>
#include <vector>

#include "platform/machine.h"
#include "platform/sync.h"
#include "platform/thread.h"
#include "support/failing_heap.h"

namespace mmd::platform::timer_test {
namespace {

using testing::ElementsAre;

/// The number of threads of this process.
size_t ThreadCount() {
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return static_cast<size_t>(std::distance(begin(tasks), end(tasks)));
}

/// Waits until the process has only `count` threads, as the system still lists a thread for a moment after it
/// was joined.
bool ThreadsFallTo(size_t count) {
    for (int i = 0; i < 5000 && ThreadCount() > count; ++i) Sleep(ms{1});
    return ThreadCount() == count;
}

TEST(Timer, FiresAtItsDueTimesAndCanBeRestarted) {
    ManualClock clock;
    const int64_t start = Ticks();
    std::vector<std::pair<char, int64_t>> calls;  // {timer, seconds since the start}
    const auto record = [&](char name) {
        return [&, name] { calls.emplace_back(name, (Ticks() - start) / kTicksPerSecond); };
    };
    Timer idle(record('i'));
    Timer everyTwo(record('e'));
    EXPECT_TRUE(idle.Start(ms{30'000}));
    EXPECT_TRUE(everyTwo.Start(ms{1000}, ms{2000}));  // first call, then the interval

    clock.Advance(ms{4000});
    EXPECT_THAT(calls, ElementsAre(std::pair('e', 1), std::pair('e', 3)));

    calls.clear();
    EXPECT_TRUE(idle.Start(ms{30'000})) << "restarted before it was due";
    EXPECT_TRUE(everyTwo.Start(ms{40'000}));
    clock.Advance(ms{29'999});
    EXPECT_TRUE(calls.empty());
    // 4 seconds have passed before, so the timers of 30 and 40 seconds fire at 34 and 44.
    clock.Advance(ms{60'000});
    EXPECT_THAT(calls, ElementsAre(std::pair('i', 34), std::pair('e', 44)));
}

TEST(Timer, KeepsFiringAfterItsCallbackRunsOutOfMemory) {
    ManualClock clock;
    int calls = 0;
    Timer timer([&calls] {
        ++calls;
        throw std::bad_alloc();
    });
    EXPECT_TRUE(timer.Start(ms{1000}, ms{1000}));
    clock.Advance(ms{2000});
    EXPECT_EQ(calls, 2);
}

TEST(Timer, FailsToStartIfItWasConstructedWithoutMemory) {
    ManualClock clock;
    Timer other([] {});
    EXPECT_TRUE(other.Start(ms{1000}));
    const FailingHeap failing(1);  // the next allocation fails
    Timer timer([] {});
    EXPECT_FALSE(timer.Start(ms{1000}));
}

TEST(Timer, MayDestroyItselfInItsCallback) {
    const size_t threads = ThreadCount();  // before the timer thread starts
    ManualResetEvent done(false);
    std::unique_ptr<Timer> timer;
    timer = std::make_unique<Timer>([&] {
        timer.reset();
        done.Set();
    });
    EXPECT_TRUE(timer->Start(ms{1}, ms{1}));
    EXPECT_TRUE(done.Wait());
    DetachPlatform();
    EXPECT_TRUE(ThreadsFallTo(threads));
}

TEST(Timer, DoesNotFireAfterDestructionEvenIfItsCallbackRestartsIt) {
    ManualResetEvent entered(false), leave(false);
    std::atomic<int> calls = 0;
    Timer other([] {});
    EXPECT_TRUE(other.Start(ms{60'000}));  // keeps the timer thread running
    Timer* again = nullptr;                // the same timer, while `timer` is being destroyed
    auto timer = std::make_unique<Timer>([&] {
        ++calls;
        entered.Set();
        leave.Wait();
        again->Start(ms{1});
    });
    again = timer.get();
    EXPECT_TRUE(timer->Start(ms{0}));
    entered.Wait();
    // Let the callback go on only after the destructor has begun to wait for it.
    const auto helper = NativeThread::Start([&] {
        Sleep(ms{20});
        leave.Set();
        return 0u;
    });
    timer.reset();  // while its callback runs
    Sleep(ms{20});
    EXPECT_EQ(calls, 1);
}

TEST(Timer, DestructionWaitsOnlyForItsOwnRunningCallback) {
    const size_t threads = ThreadCount();
    ManualResetEvent entered(false);
    ManualResetEvent leave(false);
    std::atomic<bool> left = false;
    std::optional<Timer> slow([&] {
        entered.Set();
        leave.Wait();
        left = true;
    });
    std::optional<Timer> other([] {});
    EXPECT_TRUE(slow->Start(ms{0}));
    EXPECT_TRUE(other->Start(ms{60'000}));
    entered.Wait();
    // While the callback of `slow` runs, another timer can be destroyed at once.
    other.reset();
    EXPECT_FALSE(left) << "another timer's callback still runs";

    // Destroying `slow` itself must wait until its callback has returned, 20 ms later.
    const auto helper = NativeThread::Start([&] {
        Sleep(ms{20});
        leave.Set();
        return 0u;
    });
    slow.reset();
    EXPECT_TRUE(left);
    helper->Join();
    EXPECT_TRUE(ThreadsFallTo(threads)) << "the timer thread ends with the last timer";
}

/// While the clock exists, `Sleep` returns at once and advances it. Afterwards, real time must not lie before
/// the time that it had reached.
TEST(ManualClock, AdvancesBySleepingAndNeverRunsBackward) {
    int64_t before = 0;
    {
        ManualClock clock;
        const int64_t wall = TimeOfDayMs();
        const uint32_t uptime = UptimeMs();
        Sleep(ms{60'000});
        clock.Advance(ms{5});
        EXPECT_EQ(TimeOfDayMs() - wall, 60'005);
        EXPECT_EQ(UptimeMs() - uptime, 60'005u);
        before = Ticks();
        EXPECT_EQ(Ticks(), before);
    }
    EXPECT_GE(Ticks(), before);
}

TEST(WaitUntil, TimeoutIgnoresSuspendedTimeAndClockChanges) {
    ManualClock clock;
    // Each poll suspends the computer for an hour and sets its clock back, forward or not at all. All five
    // polls must take place within the timeout of a second.
    int polls = 0;
    EXPECT_TRUE(WaitUntil(
        [&] {
            clock.Suspend(std::chrono::hours(1));
            clock.ChangeTimeOfDay(std::chrono::hours(polls % 3 - 1));
            return ++polls == 5;
        },
        ms{1000}));
    // If nothing interferes, it waits for one second.
    const int64_t start = Ticks(), date = TimeOfDayMs();
    EXPECT_FALSE(WaitUntil([] { return false; }, ms{1000}));
    EXPECT_NEAR(static_cast<double>(Ticks() - start) / kTicksPerSecond, 1, 0.01);
    EXPECT_NEAR(static_cast<double>(TimeOfDayMs() - date), 1000, 10);
}

}  // namespace
}  // namespace mmd::platform::timer_test
