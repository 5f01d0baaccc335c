#include "services/thread_pool.h"

#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/sync.h"
#include "support/failing_heap.h"

namespace mmd::thread_pool_test {
namespace {

using platform::ManualResetEvent;
using platform::ms;

constexpr WorkerKind kAllKinds[] = {WorkerKind::Events, WorkerKind::Power, WorkerKind::Dx11,
                                    WorkerKind::TraceDumps, WorkerKind::CapabilityRequests};

/// A task that calls a function.
class CallTask : public PoolTask {
public:
    CallTask(const void* owner, std::function<void()> call) : PoolTask(owner), call_(std::move(call)) {}
    void Run() override { call_(); }

private:
    std::function<void()> call_;
};

/// The pool has a worker for each kind of task. Tasks here are letters: a task belongs to the letter's owner,
/// and records the letter when it runs. `Ran` returns the recorded letters.
class ThreadPoolTest : public testing::Test {
protected:
    /// Pushes a task for each letter.
    void Push(WorkerKind kind, std::string_view letters) {
        for (const char letter : letters) {
            pool_->Push(kind, std::make_unique<CallTask>(Owner(letter), [this, letter] { Note(letter); }));
        }
    }
    /// Occupies the worker until `release_` is set.
    void Block(WorkerKind kind, char letter) {
        ManualResetEvent begun(false);
        pool_->Push(kind, std::make_unique<CallTask>(Owner(letter), [&, letter] {
                        begun.Set();
                        release_.Wait();
                        Note(letter);
                    }));
        pool_->Wake(kind);
        begun.Wait();
    }
    static const void* Owner(char letter) { return reinterpret_cast<const void*>(uintptr_t(letter)); }
    void Note(char letter) {
        const std::scoped_lock lock(lock_);
        ran_ += letter;
    }
    /// The letters of the tasks that have run since the last call, in order.
    std::string Ran() {
        const std::scoped_lock lock(lock_);
        return std::exchange(ran_, {});
    }
    /// Runs the tasks that are still in the queue, and returns their letters.
    std::string Remaining(WorkerKind kind) {
        pool_->Resume(kind);
        pool_->WaitIdle(kind);
        return Ran();
    }

    platform::Mutex lock_;
    std::string ran_;
    ManualResetEvent release_{false};
    std::unique_ptr<ThreadPool> pool_ = std::make_unique<ThreadPool>();
};

TEST_F(ThreadPoolTest, RunsTasksOfEachKindInOrder) {
    for (const WorkerKind kind : kAllKinds) {
        Push(kind, "ABC");
        pool_->PushAndWait(kind, std::make_unique<CallTask>(nullptr, [this] { Note('.'); }));
        EXPECT_EQ(Ran(), "ABC.") << static_cast<int>(kind);
    }
}

TEST_F(ThreadPoolTest, StartsEventsAndCapabilityRequestsOnlyAfterAWake) {
    constexpr ms kLongEnough(20);  // for a task that wrongly runs at once
    for (const WorkerKind kind : {WorkerKind::Events, WorkerKind::CapabilityRequests}) {
        Push(kind, "AB");
        std::this_thread::sleep_for(kLongEnough);
        EXPECT_EQ(Ran(), "");
        pool_->Wake(kind);
        pool_->WaitIdle(kind);
        EXPECT_EQ(Ran(), "AB");
    }

    Push(WorkerKind::Events, "C");
    Push(WorkerKind::CapabilityRequests, "D");
    pool_->WaitIdle(WorkerKind::CapabilityRequests);
    std::this_thread::sleep_for(kLongEnough);
    EXPECT_EQ(Ran(), "D") << "events need a wake for each batch, requests only the first";
}

TEST_F(ThreadPoolTest, WaitIdleRunsTheTasksItselfIfTheThreadCantStart) {
    Push(WorkerKind::Events, "AB");
    {
        const FailingHeap heap(/*nth=*/1);  // the thread can't start without memory
        pool_->WaitIdle(WorkerKind::Events);
        EXPECT_TRUE(heap.HasFailed());
    }
    EXPECT_EQ(Ran(), "AB");
}

TEST_F(ThreadPoolTest, StaysPausedDuringWakePurgeAndFlushUntilResumed) {
    for (const WorkerKind kind : kAllKinds) {
        Push(kind, "A");
        pool_->WaitIdle(kind);
        pool_->Pause(kind);
        // Purging cancels task C, so that the flush finds nothing to run.
        Push(kind, "BCB");
        pool_->Wake(kind);
        pool_->Purge(kind, Owner('C'));
        pool_->Flush(kind, Owner('C'));
        std::this_thread::sleep_for(ms(5));  // for a task that wrongly runs
        EXPECT_EQ(Ran(), "A") << static_cast<int>(kind);
        EXPECT_EQ(Remaining(kind), "BB") << static_cast<int>(kind);
    }
}

TEST_F(ThreadPoolTest, ResumesWhenTheLastOfOverlappingPausesEnds) {
    constexpr WorkerKind kKind = WorkerKind::CapabilityRequests;
    pool_->Pause(kKind);
    pool_->Pause(kKind);
    Push(kKind, "A");
    pool_->Resume(kKind);
    std::this_thread::sleep_for(ms(5));  // for a task that wrongly runs
    EXPECT_EQ(Ran(), "");
    pool_->Resume(kKind);
    pool_->WaitIdle(kKind);
    EXPECT_EQ(Ran(), "A");
}

TEST_F(ThreadPoolTest, PauseAndPurgeReturnAfterTheRunningTaskEnds) {
    for (const bool purge : {false, true}) {
        // A task runs until another thread releases it, 10 ms later.
        release_.Reset();
        Block(WorkerKind::Power, 'A');
        std::thread releaser([this] {
            std::this_thread::sleep_for(ms(10));
            release_.Set();
        });
        if (purge) {
            pool_->Purge(WorkerKind::Power, Owner('A'));
        } else {
            pool_->Pause(WorkerKind::Power);
        }
        EXPECT_EQ(Ran(), "A");
        pool_->Resume(WorkerKind::Power);
        releaser.join();
    }
}

TEST_F(ThreadPoolTest, FlushRunsOnlyOneOwnersTasksEvenDuringAPause) {
    pool_->Pause(WorkerKind::CapabilityRequests);
    Push(WorkerKind::CapabilityRequests, "ABA");
    pool_->Flush(WorkerKind::CapabilityRequests, Owner('A'));
    EXPECT_EQ(Ran(), "AA");
    EXPECT_EQ(Remaining(WorkerKind::CapabilityRequests), "B");
}

/// Each task pushes another one, so a flush that also ran those would never end.
TEST_F(ThreadPoolTest, FlushDoesntRunTasksThatArriveMeanwhile) {
    pool_->Pause(WorkerKind::CapabilityRequests);
    int runs = 0;
    std::function<void()> renew = [&] {
        ++runs;
        pool_->Push(WorkerKind::CapabilityRequests, std::make_unique<CallTask>(Owner('A'), renew));
    };
    renew();  // called directly, it only pushes the first task
    pool_->Flush(WorkerKind::CapabilityRequests, Owner('A'));
    EXPECT_EQ(runs, 2) << "the direct call, and the task that was there before the flush";
    pool_->PurgeAll(WorkerKind::CapabilityRequests);
}

TEST_F(ThreadPoolTest, PurgeCancelsOneOwnersTasksAndPurgeAllCancelsEveryTask) {
    Push(WorkerKind::Events, "ABAB");
    pool_->Purge(WorkerKind::Events, Owner('A'));
    EXPECT_EQ(Remaining(WorkerKind::Events), "BB");
    Push(WorkerKind::Events, "AB");
    pool_->PurgeAll(WorkerKind::Events);
    EXPECT_EQ(Remaining(WorkerKind::Events), "");
}

TEST_F(ThreadPoolTest, PurgeEndsTasksThatKeepPushingNewOnes) {
    std::atomic<int> runs = 0;
    std::function<void()> renew = [&] {
        ++runs;
        pool_->Push(WorkerKind::TraceDumps, std::make_unique<CallTask>(nullptr, renew));
    };
    renew();
    while (runs < 10) std::this_thread::yield();  // until it has pushed itself several times
    pool_->Purge(WorkerKind::TraceDumps, nullptr);
    const int runsBefore = runs;
    pool_->WaitIdle(WorkerKind::TraceDumps);
    EXPECT_EQ(runs, runsBefore);
}

TEST_F(ThreadPoolTest, MoveTasksAppendsOneOwnersTasksToAnotherQueue) {
    pool_->Pause(WorkerKind::Dx11);
    pool_->Pause(WorkerKind::TraceDumps);
    Push(WorkerKind::Dx11, "AxAyA");
    Push(WorkerKind::TraceDumps, "z");
    pool_->MoveTasks(WorkerKind::Dx11, WorkerKind::Dx11, Owner('A'));  // changes nothing
    pool_->MoveTasks(WorkerKind::Dx11, WorkerKind::TraceDumps, Owner('A'));
    EXPECT_EQ(Remaining(WorkerKind::Dx11), "xy");
    EXPECT_EQ(Remaining(WorkerKind::TraceDumps), "zAAA");
}

TEST_F(ThreadPoolTest, DestructorFinishesRunningTasksAndCancelsQueuedOnes) {
    const auto held = std::make_shared<int>();  // by a cancelled task until it is destroyed
    Block(WorkerKind::TraceDumps, 'A');
    Push(WorkerKind::TraceDumps, "B");
    pool_->Push(WorkerKind::Events, std::make_unique<CallTask>(nullptr, [held] { ADD_FAILURE(); }));
    std::thread releaser([this] {
        std::this_thread::sleep_for(ms(10));
        release_.Set();
    });
    pool_.reset();
    releaser.join();
    EXPECT_EQ(Ran(), "A");
    EXPECT_EQ(held.use_count(), 1);
}

/// Four threads push tasks, while they also flush, purge, pause and wake.
TEST_F(ThreadPoolTest, NeverRunsTwoTasksOfOneKindAtOnceNorLosesOneUnderLoad) {
    constexpr int kRounds = 60;
    std::array<std::atomic<int>, kWorkerKindCount> running{};
    const auto token = std::make_shared<std::atomic<int>>();  // shared by all tasks; counts those that ran
    const auto work = [&](char owner) {
        for (int i = 0; i < kRounds; ++i) {
            for (const WorkerKind kind : kAllKinds) {
                std::atomic<int>& count = running[static_cast<uint32_t>(kind)];
                pool_->Push(kind, std::make_unique<CallTask>(Owner(owner), [&count, token] {
                                EXPECT_EQ(++count, 1) << "two tasks of this kind run at once";
                                ++*token;
                                --count;
                            }));
                switch ((i + owner) % 5) {
                    case 0: pool_->Flush(kind, Owner(owner)); break;
                    case 1: pool_->Purge(kind, Owner(owner)); break;
                    case 2:
                        pool_->Pause(kind);
                        pool_->Resume(kind);
                        break;
                    case 3: pool_->Wake(kind); break;
                    default: break;
                }
            }
        }
    };
    std::vector<std::thread> threads;
    for (const char owner : {'A', 'B', 'C', 'D'}) threads.emplace_back(work, owner);
    for (std::thread& thread : threads) thread.join();
    for (const WorkerKind kind : kAllKinds) pool_->WaitIdle(kind);
    EXPECT_EQ(token.use_count(), 1) << "a task has neither run nor been cancelled";
    EXPECT_GT(*token, 0);
}

}  // namespace
}  // namespace mmd::thread_pool_test
