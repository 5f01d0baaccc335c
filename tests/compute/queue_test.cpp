#include "compute/queue.h"

#include <atomic>
#include <future>
#include <thread>

#include "compute/compute_bed.h"
#include "compute/copy_fill.h"
#include "compute/create_object.h"
#include "compute/host_access.h"
#include "compute/sharing.h"

namespace mmd::compute::queue_test {
namespace {

constexpr uint32_t kWords = 4096;  // 32-bit elements of the buffer

/// `queue` submits each command at once, and `deferred` only with a flush or a wait.
struct QueueBed : ComputeBed {
    using ComputeBed::ComputeBed;

    /// Has the queue write `value` to the buffer's element `index`, once the events in `wait` are complete.
    /// `wait` may also ask for the command's own event.
    CallStatus Write(CommandQueue& to, uint32_t index, uint32_t value, const WaitList& wait = {}) {
        return EnqueueFillBuffer(*buffer, &to, &value, /*patternSize=*/4, 4 * uint64_t{index}, /*size=*/4,
                                 wait);
    }
    /// The buffer's elements at the moment.
    std::vector<uint32_t> Words() {
        const std::vector<std::byte> bytes = Read(*surface);
        std::vector<uint32_t> words(kWords);
        std::memcpy(words.data(), bytes.data(), 4 * kWords);
        return words;
    }

    OwnedSurface surface = Make(4 * kWords, 1, SurfaceFormat::X8);
    Ref<MemObject> buffer = ShowPlaneAsBuffer(context, *surface, /*plane=*/0);
    Ref<CommandQueue> deferred = CommandQueue::Create(context, /*properties=*/0).object;
};

/// The GPU runs the commands late, and the calls must not wait for it.
TEST(ComputeQueue, KeepsTheConstantsOfThousandsOfPendingDispatches) {
    // By the GPU's timestamps, the library knows when constants were read. It also has to work without them.
    for (const char* timestamps : {"1", "0"}) {
        QueueBed bed({.settings = {{"EnablePerformanceTesting", timestamps}}});
        bed.bed.gpu.Hold();
        for (uint32_t i = 0; i < kWords; ++i) ASSERT_EQ(bed.Write(bed.queue, i, i + 1), CallStatus::Success);
        bed.bed.gpu.Release();
        ASSERT_EQ(bed.queue.Finish(), CallStatus::Success);
        const std::vector<uint32_t> words = bed.Words();
        for (uint32_t i = 0; i < kWords; ++i) ASSERT_EQ(words[i], i + 1) << "timestamps " << timestamps;
    }
}

TEST(ComputeQueue, KeepsArgumentsOfDeferredCommandsUntilTheFlush) {
    QueueBed bed;
    constexpr uint32_t kMostDeferred = 2047;  // commands that a queue keeps until a flush
    for (uint32_t i = 0; i < kMostDeferred; ++i)
        ASSERT_EQ(bed.Write(*bed.deferred, i, i + 1), CallStatus::Success);
    EXPECT_EQ(bed.Write(*bed.deferred, 0, 0), CallStatus::OutOfHostMemory);
    EXPECT_EQ(bed.Words()[0], 0u) << "nothing runs before the flush";
    bed.buffer = nullptr;  // the commands keep a reference
    ASSERT_EQ(bed.deferred->Finish(), CallStatus::Success);
    const std::vector<uint32_t> words = bed.Words();
    for (uint32_t i = 0; i < kMostDeferred; ++i) ASSERT_EQ(words[i], i + 1);
}

TEST(ComputeQueue, AcceptsCommandsWhileAFlushWaitsForAnEvent) {
    QueueBed bed;
    const auto signal = Ref<Event>::Adopt(new Event(bed.context));
    Event* const events[] = {signal.Get()};
    ASSERT_EQ(bed.Write(*bed.deferred, 0, 1, {.count = 1, .events = events}), CallStatus::Success);
    std::thread application([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));  // until the flush has begun
        EXPECT_EQ(bed.Write(*bed.deferred, 1, 2), CallStatus::Success);
        signal->SetStatus(Execution::Complete);
    });
    EXPECT_EQ(bed.deferred->Finish(), CallStatus::Success);
    application.join();
    EXPECT_EQ(bed.deferred->Finish(),
              CallStatus::Success);  // runs the command that came during the first one
    EXPECT_EQ(bed.Words()[0], 1u);
    EXPECT_EQ(bed.Words()[1], 2u);
}

/// Two queues have commands that wait for each other's events. Each queue is finished by a thread of its own.
TEST(ComputeQueue, FinishesWhenTwoQueuesWaitForEachOthersEvents) {
    QueueBed bed;
    const auto second = CommandQueue::Create(bed.context, /*properties=*/0).object;
    for (uint32_t round = 0; round < 50; ++round) {
        // The commands wait for each other in turns: second, deferred, second.
        Event* made[3]{};
        ASSERT_EQ(bed.Write(*second, 0, round, {.eventOut = &made[0]}), CallStatus::Success);
        ASSERT_EQ(bed.Write(*bed.deferred, 1, round, {1, &made[0], &made[1]}), CallStatus::Success);
        ASSERT_EQ(bed.Write(*second, 2, round, {1, &made[1], &made[2]}), CallStatus::Success);
        std::thread other([&] { EXPECT_EQ(second->Finish(), CallStatus::Success); });
        EXPECT_EQ(bed.deferred->Finish(), CallStatus::Success);
        other.join();
        for (Event* const event : made) {
            EXPECT_EQ(event->RefreshStatus(), Execution::Complete);
            event->Release();
        }
    }
    EXPECT_EQ(bed.Words()[2], 49u);
}

/// The application signals the event for the remaining commands after it has released the queue.
TEST(ComputeQueue, SubmitsWaitingCommandsWhenTheirEventIsSignalled) {
    QueueBed bed;
    CommandQueue* const queue = CommandQueue::Create(bed.context, /*properties=*/0).object.Detach();
    const auto signal = Ref<Event>::Adopt(new Event(bed.context));
    Event* const events[] = {signal.Get()};
    ASSERT_EQ(bed.Write(*queue, 0, 1), CallStatus::Success);
    ASSERT_EQ(bed.Write(*queue, 1, 2, {.count = 1, .events = events}), CallStatus::Success);
    // This happens when an application releases its queue: the first command is submitted, and the event
    // takes the only reference to the queue, to submit the second one later.
    WaitingQueue self{Ref<CommandQueue>::Adopt(queue)};
    queue->SubmitReady(self);
    // All queues share the GPU's stream, so finishing another one waits for submitted commands of this one,
    // too.
    ASSERT_EQ(bed.queue.Finish(), CallStatus::Success);
    EXPECT_EQ(bed.Words()[0], 1u);
    EXPECT_EQ(bed.Words()[1], 0u);
    signal->SetStatus(Execution::Complete);
    ASSERT_EQ(bed.queue.Finish(), CallStatus::Success);
    EXPECT_EQ(bed.Words()[1], 2u);
}

/// This happens for example if the GPU hangs. The test bed would report the queue's memory as a leak.
TEST(ComputeQueue, CanBeReleasedWithCommandsThatTheHostRefuses) {
    QueueBed bed;
    CommandQueue* const queue = CommandQueue::Create(bed.context, /*properties=*/0).object.Detach();
    Event* event = nullptr;
    ASSERT_EQ(bed.Write(*queue, 0, 7, {.eventOut = &event}), CallStatus::Success);
    bed.bed.faults.Fail(sim::Callback::LockAllocation, /*times=*/1000);  // from now on
    EXPECT_NE(queue->Flush(), CallStatus::Success);
    queue->Drop();
    queue->Release();
    EXPECT_FALSE(event->Wait());
    event->Release();
}

/// After a failed wait, the application may free the memory that the command uses.
TEST(ComputeQueue, DropsABlockingReadThatFailed) {
    QueueBed bed;
    ASSERT_EQ(bed.Write(bed.queue, 0, 7), CallStatus::Success);
    uint32_t read = 1;
    const BufferTransfer transfer{.host = {.destination = &read}, .size = 4};
    bed.bed.faults.Fail(sim::Callback::LockAllocation, /*times=*/1000);
    EXPECT_EQ(EnqueueBufferTransfer(bed.deferred.Get(), bed.buffer.Get(), transfer, /*blocking=*/true, {}),
              CallStatus::InvalidOperation);
    bed.bed.faults.Fail(sim::Callback::LockAllocation, /*times=*/0);  // the host accepts all calls again
    EXPECT_EQ(bed.deferred->Finish(), CallStatus::Success);
    EXPECT_EQ(read, 1u);
}

/// The first command's surface is destroyed, so the command is lost. Later commands may depend on something
/// that the waiting application still has to do.
TEST(ComputeQueue, WaitingForALostCommandDoesntSubmitLaterOnes) {
    QueueBed bed;
    OwnedSurface shared = bed.Make(64, 1, SurfaceFormat::X8);
    const auto image = CreateMemFromD3D11Resource(&bed.context, shared.get(), /*resource=*/1).object;
    const auto view = CreateBufferView(&bed.context, image.Get()).object;
    uint32_t read = 0;
    const BufferTransfer transfer{.host = {.destination = &read}, .size = 4};
    Event *lost = nullptr, *next = nullptr;
    ASSERT_EQ(EnqueueBufferTransfer(bed.deferred.Get(), view.Get(), transfer, /*blocking=*/false,
                                    {.eventOut = &lost}),
              CallStatus::Success);
    ASSERT_EQ(bed.Write(*bed.deferred, 0, 7, {.eventOut = &next}), CallStatus::Success);
    shared.reset();
    EXPECT_FALSE(lost->Wait());
    EXPECT_EQ(next->RefreshStatus(), Execution::Queued);
    EXPECT_EQ(bed.deferred->Finish(), CallStatus::Success);
    for (Event* const event : {lost, next}) event->Release();
}

TEST(ComputeQueue, FinishesCopiesWhoseBuffersWereReleased) {
    ComputeBed bed;
    OwnedSurface source = bed.Make(256, 1, SurfaceFormat::X8), target = bed.Make(256, 1, SurfaceFormat::X8);
    bed.FillWithNoise(*source);
    const std::vector<std::byte> expected = bed.Read(*source);
    {
        const auto from = ShowPlaneAsBuffer(bed.context, *source, /*plane=*/0);
        const auto to = ShowPlaneAsBuffer(bed.context, *target, /*plane=*/0);
        ASSERT_EQ(EnqueueCopyBuffer(&bed.queue, from.Get(), to.Get(), /*sourceOffset=*/0, /*targetOffset=*/0,
                                    /*size=*/256, {}),
                  CallStatus::Success);
    }
    source.reset();
    EXPECT_EQ(bed.Read(*target), expected);
}

TEST(ComputeEvents, ReportWhetherTheirCommandIsQueuedSubmittedOrComplete) {
    QueueBed bed;
    Event* made = nullptr;
    ASSERT_EQ(bed.Write(*bed.deferred, 0, 7, {.eventOut = &made}), CallStatus::Success);
    const auto event = Ref<Event>::Adopt(made);
    constexpr uint32_t kFillBuffer = 0x1207;  // the command's public number
    EXPECT_EQ(event->GetCommandType(), kFillBuffer);
    EXPECT_EQ(event->RefreshStatus(), Execution::Queued);
    bed.bed.gpu.Hold();
    ASSERT_EQ(bed.deferred->Flush(), CallStatus::Success);
    EXPECT_EQ(event->RefreshStatus(), Execution::Submitted);
    bed.bed.gpu.Release();
    EXPECT_TRUE(event->Wait());
    const Event::Times times = event->GetTimes();
    EXPECT_LT(0, times.start);
    EXPECT_LT(times.start, times.end);
}

/// The data that an application frees in a callback.
struct Notice {
    std::atomic<int>* calls;
    CommandQueue* queue;
};

TEST(ComputeEvents, CallbacksRunOnceAndMayUseTheQueue) {
    QueueBed bed;
    std::atomic<int> calls = 0;
    Event* made = nullptr;
    ASSERT_EQ(bed.Write(*bed.deferred, 0, 7, {.eventOut = &made}), CallStatus::Success);
    const auto event = Ref<Event>::Adopt(made);
    const auto notify = [](void* object, int32_t, void* data) {
        EXPECT_TRUE(object);
        const std::unique_ptr<Notice> notice(static_cast<Notice*>(data));
        EXPECT_EQ(notice->queue->Flush(), CallStatus::Success);
        ++*notice->calls;
    };
    for (const Execution state : {Execution::Submitted, Execution::Complete})
        event->SetCallback(state, notify, new Notice{&calls, bed.deferred.Get()});
    ASSERT_EQ(bed.deferred->Finish(), CallStatus::Success);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(event->RefreshStatus(), Execution::Complete);
    while (calls < 2) std::this_thread::yield();  // the library may call on a thread of its own
    EXPECT_EQ(calls, 2);
    EXPECT_EQ(bed.Words()[0], 7u);
}

/// The application neither flushes the queue nor queries the event.
TEST(ComputeEvents, RunCallbacksEvenIfTheApplicationNeverFlushes) {
    QueueBed bed;
    std::promise<int32_t> told;
    const auto tell = [](void*, int32_t execution, void* data) {
        static_cast<std::promise<int32_t>*>(data)->set_value(execution);
    };
    // Requests a callback for the end of the command, and returns the status that it gets, or 1 if it isn't
    // called.
    const auto wait = [&](Event& event) {
        told = {};
        event.SetCallback(Execution::Complete, tell, &told);
        std::future<int32_t> answer = told.get_future();
        const bool isTold = answer.wait_for(std::chrono::seconds(10)) == std::future_status::ready;
        EXPECT_TRUE(isTold);
        return isTold ? answer.get() : 1;
    };
    for (CommandQueue* const queue : {&bed.queue, bed.deferred.Get()}) {
        Event* event = nullptr;
        ASSERT_EQ(bed.Write(*queue, 0, 7, {.eventOut = &event}), CallStatus::Success);
        // The second callback is requested after the command has ended.
        for (const bool isLate : {false, true}) EXPECT_EQ(wait(*event), 0) << isLate;
        event->Release();
    }
    EXPECT_EQ(bed.Words()[0], 7u);

    // The command's surface is destroyed before the command runs.
    OwnedSurface shared = bed.Make(64, 1, SurfaceFormat::X8);
    const auto image = CreateMemFromD3D11Resource(&bed.context, shared.get(), /*resource=*/1).object;
    const auto view = CreateBufferView(&bed.context, image.Get()).object;
    Event* event = nullptr;
    uint32_t value = 0;
    const BufferTransfer transfer{.host = {.destination = &value}, .size = 4};
    ASSERT_EQ(EnqueueBufferTransfer(bed.deferred.Get(), view.Get(), transfer, /*blocking=*/false,
                                    {.eventOut = &event}),
              CallStatus::Success);
    shared.reset();
    EXPECT_LT(wait(*event), 0);
    event->Release();
}

/// The GPU runs the first command, while that of the other queue is still pending.
TEST(ComputeEvents, CompleteWithoutWaitingForLaterWorkOfOtherQueues) {
    QueueBed bed;
    const auto other = CommandQueue::Create(bed.context, /*properties=*/0).object;
    const OwnedSurface surface = bed.Make(64, 1, SurfaceFormat::X8);
    const auto buffer = ShowPlaneAsBuffer(bed.context, *surface, /*plane=*/0);
    bed.bed.gpu.Hold();
    const uint32_t value = 1;
    Event *first = nullptr, *second = nullptr;
    ASSERT_EQ(bed.Write(*bed.deferred, 0, 7, {.eventOut = &first}), CallStatus::Success);
    ASSERT_EQ(bed.deferred->Flush(), CallStatus::Success);
    ASSERT_EQ(EnqueueFillBuffer(*buffer, other.Get(), &value, /*patternSize=*/4, /*offset=*/0, /*size=*/4,
                                {.eventOut = &second}),
              CallStatus::Success);
    ASSERT_EQ(other->Flush(), CallStatus::Success);
    while (first->RefreshStatus() != Execution::Complete) ASSERT_TRUE(bed.bed.gpu.RunNext());
    EXPECT_EQ(bed.deferred->Finish(), CallStatus::Success);
    EXPECT_EQ(second->RefreshStatus(), Execution::Submitted);
    bed.bed.gpu.Release();
    for (Event* const event : {first, second}) event->Release();
}

TEST(ComputeEvents, CallbacksMayReleaseTheLastReferences) {
    QueueBed bed;
    for (const Execution state : {Execution::Submitted, Execution::Complete}) {
        struct Uses {
            CommandQueue* queue;
            std::promise<void> areBack{};  // set once the callback has released everything
        } uses{CommandQueue::Create(bed.context, /*properties=*/0).object.Detach()};
        Event* event = nullptr;
        ASSERT_EQ(bed.Write(*uses.queue, 0, 7, {.eventOut = &event}), CallStatus::Success);
        const auto release = [](void* object, int32_t, void* data) {
            Uses& last = *static_cast<Uses*>(data);
            static_cast<Event*>(object)->Release();
            last.queue->Release();
            last.areBack.set_value();
        };
        // An application that waits for an event by a callback needn't flush the queue.
        event->SetCallback(state, release, &uses);
        uses.areBack.get_future().wait();
    }
}

TEST(ComputeEvents, DelayCommandsThatWaitForThem) {
    // The second command waits for the first one, and for a signal by another thread.
    QueueBed bed;
    Event* made = nullptr;
    ASSERT_EQ(bed.Write(bed.queue, 0, 7, {.eventOut = &made}), CallStatus::Success);
    const auto unsent = Ref<Event>::Adopt(made);
    const auto signal = Ref<Event>::Adopt(new Event(bed.context));
    std::thread application([&] { signal->SetStatus(Execution::Complete); });
    Event* const both[] = {unsent.Get(), signal.Get()};
    EXPECT_EQ(bed.Write(bed.queue, 0, 8, {.count = 2, .events = both}), CallStatus::Success);
    application.join();
    EXPECT_EQ(unsent->RefreshStatus(), Execution::Complete);
    ASSERT_EQ(bed.queue.Finish(), CallStatus::Success);
    EXPECT_EQ(bed.Words()[0], 8u);

    // Waiting for a deferred command of another queue submits it, so that 2 is written after 1.
    ASSERT_EQ(bed.Write(*bed.deferred, 1, 1, {.eventOut = &made}), CallStatus::Success);
    const auto held = Ref<Event>::Adopt(made);
    EXPECT_EQ(bed.Write(bed.queue, 1, 2, {.count = 1, .events = &made}), CallStatus::Success);
    EXPECT_EQ(bed.Words()[1], 2u);

    // Null events, and events of another context, are refused.
    Event* const none[] = {nullptr};
    EXPECT_EQ(bed.Write(bed.queue, 0, 9, {.count = 1, .events = none}), CallStatus::InvalidEventWaitList);
    EXPECT_EQ(bed.Write(bed.queue, 0, 9, {.count = 1}), CallStatus::InvalidEventWaitList);
    const auto gpu = Ref<Device>::Adopt(new Device(bed.device));
    const auto other = Context::Create(*gpu).object;
    const auto foreign = Ref<Event>::Adopt(new Event(*other));
    Event* const strangers[] = {foreign.Get()};
    EXPECT_EQ(bed.Write(bed.queue, 0, 9, {.count = 1, .events = strangers}), CallStatus::InvalidContext);
}

}  // namespace
}  // namespace mmd::compute::queue_test
