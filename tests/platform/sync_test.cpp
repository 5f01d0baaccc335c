#include "platform/sync.h"

#include <gtest/gtest.h>

#include "platform/thread.h"

namespace mmd::platform::sync_test {
namespace {

/// Runs `body` on another thread, and waits for its end.
void RunOnOtherThread(std::function<void()> body) {
    const auto thread = NativeThread::Start([&] {
        body();
        return 0u;
    });
    ASSERT_TRUE(thread);
    EXPECT_TRUE(thread->Join());
}

TEST(Mutex, IsRecursiveAndIgnoresUnlocksByOtherThreads) {
    Mutex mutex;
    const auto isFree = [&] {
        bool taken = false;
        RunOnOtherThread([&] {
            taken = mutex.try_lock();
            mutex.unlock();
        });
        return taken;
    };

    mutex.lock();
    EXPECT_TRUE(mutex.try_lock());
    mutex.unlock();
    EXPECT_FALSE(isFree())
        << "it was locked twice and unlocked once, and the other thread's unlock doesn't count";
    mutex.unlock();
    mutex.unlock();  // one more than it was locked
    EXPECT_TRUE(isFree());
}

TEST(ManualResetEvent, StaysSetUntilReset) {
    ManualResetEvent event(false);
    EXPECT_FALSE(event.Wait(ms{5}));
    RunOnOtherThread([&] { event.Set(); });
    EXPECT_TRUE(event.Wait());
    EXPECT_TRUE(event.Wait(ms{0}));
    event.Reset();
    EXPECT_FALSE(event.Wait(ms{0}));
}

TEST(NativeThread, JoinReturnsAfterTheBodysObjectsAreDestroyed) {
    const auto held = std::make_shared<int>(7);
    ManualResetEvent go(false);
    const auto thread = NativeThread::Start([&go, held] {
        go.Wait();
        return 0u;
    });
    ASSERT_TRUE(thread);
    EXPECT_NE(thread->Id(), 0u);
    EXPECT_FALSE(thread->Join(ms{5}));
    EXPECT_TRUE(thread->IsRunning());
    go.Set();
    EXPECT_TRUE(thread->Join(ms{60'000}));
    EXPECT_FALSE(thread->IsRunning());
    EXPECT_EQ(held.use_count(), 1) << "the thread's copy is destroyed";
}

TEST(NativeThread, KeepsRunningAfterItIsAbandoned) {
    const auto go = std::make_shared<ManualResetEvent>(false);
    const auto done = std::make_shared<ManualResetEvent>(false);
    auto thread = NativeThread::Start([go, done] {
        go->Wait();
        done->Set();
        return 0u;
    });
    ASSERT_TRUE(thread);
    thread->Abandon();
    thread.reset();
    go->Set();
    EXPECT_TRUE(done->Wait());
}

}  // namespace
}  // namespace mmd::platform::sync_test
