#include "services/thread_pool.h"

#include <atomic>
#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <vector>

#include "platform/sync.h"
#include "services/blocking_queue.h"

namespace mmd {
namespace {

using platform::ms;
using platform::Signal;

constexpr WorkerKind kAllKinds[] = {WorkerKind::Events, WorkerKind::Power, WorkerKind::Dx11,
                                    WorkerKind::TraceDumps, WorkerKind::CapabilityRequests};

class CallTask : public PoolTask {
public:
    CallTask(const void* owner, std::function<void()> call) : PoolTask(owner), call_(std::move(call)) {}
    void Run() override { call_(); }

private:
    std::function<void()> call_;
};

class ThreadPoolTest : public testing::Test {
protected:
    /// A task that adds its name to the log. Its owner is the name's first letter.
    std::unique_ptr<PoolTask> Named(const std::string& name) {
        return std::make_unique<CallTask>(Owner(name[0]), [this, name] {
            const std::scoped_lock lock(lock_);
            log_ += name + ' ';
        });
    }
    static const void* Owner(char letter) { return &"ABCDEFGH"[letter - 'A']; }
    void PushNamed(WorkerKind kind, std::initializer_list<const char*> names) {
        for (const char* name : names) pool_.Push(kind, Named(name));
    }
    std::string Log() {
        const std::scoped_lock lock(lock_);
        return log_;
    }

    platform::Mutex lock_;
    std::string log_;
    ThreadPool pool_;
};

TEST_F(ThreadPoolTest, EveryKindRunsItsTasksInOrder) {
    for (const WorkerKind kind : kAllKinds) {
        log_.clear();
        PushNamed(kind, {"A1", "B2"});
        pool_.PushAndWait(kind, Named("A3"));
        EXPECT_EQ(Log(), "A1 B2 A3 ") << static_cast<int>(kind);
    }
}

TEST_F(ThreadPoolTest, EventsWaitForAWake) {
    PushNamed(WorkerKind::Events, {"A1", "A2"});
    std::this_thread::sleep_for(ms(20));
    EXPECT_EQ(Log(), "");
    pool_.Wake(WorkerKind::Events);
    pool_.WaitIdle(WorkerKind::Events);
    EXPECT_EQ(Log(), "A1 A2 ");

    PushNamed(WorkerKind::Events, {"A3"});
    std::this_thread::sleep_for(ms(20));
    EXPECT_EQ(Log(), "A1 A2 ") << "a wake holds for one batch";
}

}  // namespace
}  // namespace mmd
