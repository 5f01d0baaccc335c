#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <gtest/gtest.h>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

#include "compute/object.h"
#include "module/hosted_object.h"
#include "module/process_state.h"
#include "simulator/host/testbed.h"
#include "support/compute_application.h"
#include "support/failing_heap.h"

namespace mmd::compute::callbacks_test {
namespace {

constexpr uint64_t kNone = 0;                                   // a null pointer
constexpr int32_t kComplete = 0, kRunning = 1, kSubmitted = 2;  // states of a command

/// An application that fills a buffer, and has the library call it back when the event of a command changes.
template <typename Device>
class Filler {
public:
    explicit Filler(Device& device) : app_(device) {}

    /// Fills the buffer once all these events are complete.
    void* Fill(std::vector<void*> events = {}) {
        const std::array<uint32_t, 4> color{};
        void* event = nullptr;
        EXPECT_EQ(app_.Call(ComputeFillBuffer::kCommand, queue_, buffer_, &color, /*patternSize=*/uint64_t{4},
                            /*offset=*/uint64_t{0},
                            /*size=*/uint64_t{4096}, uint32_t(events.size()),
                            events.empty() ? nullptr : events.data(), &event),
                  0);
        return event;
    }
    /// An event that the application signals itself.
    void* MakeSignal() { return app_.Make(ComputeCreateEvent::kCommand, context_); }
    void Signal(void* event) { app_.Call(ComputeSetEvent::kCommand, event, kComplete); }
    /// Has the library run `callback` when the event's command reaches the state.
    void CallBack(void* event, int32_t status, std::function<void(int32_t)>& callback) {
        EXPECT_EQ(RequestCallback(event, status, callback), 0);
    }
    /// The same, but the request may fail. Returns its status.
    int32_t RequestCallback(void* event, int32_t status, std::function<void(int32_t)>& callback) {
        const auto call = [](void*, int32_t reached, void* data) {
            (*static_cast<std::function<void(int32_t)>*>(data))(reached);
        };
        using Callback = void (*)(void*, int32_t, void*);
        return app_.Call(ComputeSetNotice::kCommand, event, status, static_cast<Callback>(call), &callback,
                         kNone);
    }
    int32_t Flush() { return app_.Call(ComputeFlush::kCommand, queue_); }
    void Close() { app_.Close(); }
    int32_t WaitFor(void* event) { return app_.Call(ComputeWaitForEvents::kCommand, uint32_t{1}, &event); }
    void ReleaseEvent(void* event) { EXPECT_EQ(app_.Call(ComputeUse::kReleaseEvent, event), 0); }
    /// Releases all that the application has, and this event.
    void Release(void* event) {
        ReleaseEvent(event);
        EXPECT_EQ(app_.Call(ComputeUse::kReleaseMemory, buffer_), 0);
        EXPECT_EQ(app_.Call(ComputeUse::kReleaseQueue, queue_), 0);
        EXPECT_EQ(app_.Call(ComputeUse::kReleaseContext, context_), 0);
    }

private:
    ComputeApplication app_;
    void* const context_ = app_.MakeContext();
    void* const queue_ = app_.Make(ComputeCreateQueue::kCommand, context_, kNone, kNone);
    void* const buffer_ = app_.Make(ComputeCreateBuffer::kCommand, context_, kNone, uint64_t{4096}, kNone);
};

/// Runs the test on a Direct3D 9 and on a Direct3D 11 device.
template <typename Test>
void OnBothHosts(Test test) {
    for (const bool isNewer : {false, true}) {
        SCOPED_TRACE(isNewer ? "Direct3D 11" : "Direct3D 9");
        sim::Testbed bed({.chip = sim::kChip130});
        isNewer ? test(bed.OpenDx11()) : test(bed.OpenDx9());
    }
}

TEST(ComputeEventCallbacks, AreDroppedWhenTheDeviceClosesBeforeTheirEvents) {
    OnBothHosts([]<typename Device>(Device& device) {
        std::atomic<int> called = 0;
        std::function<void(int32_t)> callback = [&](int32_t) { ++called; };
        Filler filler(device);
        void* const signal = filler.MakeSignal();
        // Neither the signal nor the command that waits for it completes.
        filler.CallBack(signal, kComplete, callback);
        filler.CallBack(filler.Fill({signal}), kComplete, callback);
        device.CloseLibrary();
        EXPECT_EQ(called, 0);
    });
}

TEST(ComputeEventCallbacks, MayCloseTheDevice) {
    OnBothHosts([]<typename Device>(Device& device) {
        std::atomic<bool> isClosed = false;
        std::function<void(int32_t)> callback = [&](int32_t) {
            device.CloseLibrary();
            isClosed = true;
        };
        Filler filler(device);
        filler.CallBack(filler.Fill(), kSubmitted, callback);
        while (!isClosed) std::this_thread::yield();
    });
}

/// The callback may then run on the application's own thread, inside of the call.
TEST(ComputeEventCallbacks, MayCloseTheDeviceDuringTheCallThatTriggersThem) {
    // The callback is for the signal itself, or for a command that waits for it.
    for (const bool isSignal : {false, true})
        OnBothHosts([&]<typename Device>(Device& device) {
            std::atomic<bool> isClosed = false;
            std::function<void(int32_t)> callback = [&](int32_t) {
                device.CloseLibrary();
                isClosed = true;
            };
            Filler filler(device);
            void* const signal = filler.MakeSignal();
            if (isSignal) {
                filler.CallBack(signal, kComplete, callback);
                filler.Signal(signal);
            } else {
                filler.CallBack(filler.Fill({signal}), kSubmitted, callback);
                filler.Signal(signal);
            }
            while (!isClosed) std::this_thread::yield();
        });
}

/// The call submits a hundred fills while the library's thread notices the signal.
TEST(ComputeEventCallbacks, MayCloseTheDeviceWhileAnotherThreadIsInACall) {
    OnBothHosts([]<typename Device>(Device& device) {
        std::atomic<bool> isClosed = false;
        std::function<void(int32_t)> none = [](int32_t) {};
        std::function<void(int32_t)> callback = [&](int32_t) {
            device.CloseLibrary();
            isClosed = true;
        };
        Filler filler(device);
        void* const signal = filler.MakeSignal();
        for (int i = 0; i < 100; ++i) filler.Fill({signal});
        filler.CallBack(filler.Fill({signal}), kComplete, none);  // the queue waits for the signal
        filler.CallBack(signal, kComplete, callback);
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
        filler.Signal(signal);
        while (!isClosed) std::this_thread::yield();
    });
}

TEST(ComputeEventCallbacks, MayCloseTheDeviceWhileAnotherThreadWaitsForAnEvent) {
    OnBothHosts([]<typename Device>(Device& device) {
        std::atomic<bool> waits = false, isClosed = false;
        std::function<void(int32_t)> callback = [&](int32_t) {
            while (!waits) std::this_thread::yield();
            std::this_thread::sleep_for(std::chrono::milliseconds(20));  // until the wait below has begun
            device.CloseLibrary();
            isClosed = true;
        };
        Filler filler(device);
        void* const signal = filler.MakeSignal();
        filler.CallBack(filler.Fill(), kSubmitted, callback);
        waits = true;
        EXPECT_NE(filler.WaitFor(signal), 0) << "nothing signals the event, so only closing ends the wait";
        while (!isClosed) std::this_thread::yield();
    });
}

TEST(ComputeEventCallbacks, MayCloseTheDeviceWhileOtherThreadsStartCalls) {
    for (int round = 0; round < 15; ++round)  // each time, the device closes at another moment of the calls
        OnBothHosts([]<typename Device>(Device& device) {
            std::atomic<bool> isClosed = false;
            std::function<void(int32_t)> callback = [&](int32_t) {
                device.CloseLibrary();
                isClosed = true;
            };
            Filler filler(device);
            std::vector<std::jthread> threads;
            for (int thread = 0; thread < 3; ++thread)
                threads.emplace_back([&] {
                    while (!isClosed) filler.Flush();
                    EXPECT_NE(filler.Flush(), 0) << "the device is closed";
                });
            filler.CallBack(filler.Fill(), kSubmitted, callback);
        });
}

/// The first callback keeps the library's thread busy, so the second one comes in the call of `Signal`. If
/// closing and opening waited for each other, the test would never end.
TEST(ComputeEventCallbacks, MayOpenAComputeDeviceWhileAnotherCallbackClosesOne) {
    OnBothHosts([]<typename Device>(Device& device) {
        std::atomic<bool> isClosing = false, isClosed = false;
        Filler filler(device);
        std::function<void(int32_t)> close = [&](int32_t) {
            isClosing = true;
            while (isClosing) std::this_thread::yield();  // until `make` runs on the other thread
            filler.Close();
            isClosed = true;
        };
        std::function<void(int32_t)> make = [&](int32_t) {
            isClosing = false;                                           // lets `close` go on
            std::this_thread::sleep_for(std::chrono::milliseconds(20));  // until it is closing the device
            ComputeApplication another(device);
        };
        filler.CallBack(filler.Fill(), kSubmitted, close);
        while (!isClosing) std::this_thread::yield();
        void* const signal = filler.MakeSignal();
        filler.CallBack(signal, kComplete, make);
        filler.Signal(signal);
        while (!isClosed) std::this_thread::yield();
    });
}

decltype(HostCallbacks::HostDestroyResource) hostDestroyResource = nullptr;
std::atomic<bool> isMemoryEnding = false, isMemoryLost = false;

/// The application has released everything while a callback runs. The library's thread then has the last
/// reference to the context, and releases its memory at the same time as the closing device, which once did
/// so twice.
TEST(ComputeEventCallbacks, MayHoldTheLastReferenceWhileTheDeviceCloses) {
    sim::Testbed bed({.chip = sim::kChip130});
    sim::Dx9Device& device = bed.OpenDx9();
    std::atomic<bool> isCalled = false, isReleased = false;
    std::function<void(int32_t)> callback = [&](int32_t) {
        isCalled = true;
        while (!isReleased) std::this_thread::yield();
    };
    Filler filler(device);
    void* const event = filler.Fill();
    filler.CallBack(event, kComplete, callback);
    while (!isCalled) std::this_thread::yield();
    filler.Release(event);
    isMemoryEnding = isMemoryLost = false;
    hostDestroyResource =
        std::exchange(Host().HostDestroyResource, [](HostHandle host, HostHandle resource, Ticket surface) {
            if (!isMemoryEnding.exchange(true)) {
                std::this_thread::sleep_for(std::chrono::milliseconds(50));  // the device begins to close
                isMemoryLost = !FindHostedObject(surface);
            }
            hostDestroyResource(host, resource, surface);
        });
    isReleased = true;
    while (!isMemoryEnding) std::this_thread::yield();
    device.CloseLibrary();
    EXPECT_FALSE(isMemoryLost) << "the closing device has also destroyed the surface";
}

/// Because of the first callback, the library's thread checks the event while the application requests the
/// second one.
TEST(ComputeEventCallbacks, MayReleaseTheirEventDuringTheRequestForTheCallback) {
    constexpr int kThreads = 8, kRounds = 1500;
    sim::Testbed bed({.chip = sim::kChip130});
    bed.journal.recording = false;
    Filler filler(bed.OpenDx9());
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < kThreads; ++thread)
        threads.emplace_back([&] {
            for (int round = 0; round < kRounds; ++round) {
                void* const event = filler.MakeSignal();
                std::atomic<bool> isReleased = false;
                std::function<void(int32_t)> none = [](int32_t) {};
                std::function<void(int32_t)> release = [&](int32_t) {
                    filler.ReleaseEvent(event);
                    isReleased = true;
                };
                filler.CallBack(event, kComplete, none);
                filler.Signal(event);
                filler.CallBack(event, kSubmitted, release);
                while (!isReleased) std::this_thread::yield();
            }
        });
}

/// The command waits for a signal, and its surface ends before that.
TEST(ComputeEventCallbacks, ReportAnErrorIfTheCommandsSurfaceIsDestroyed) {
    OnBothHosts([]<typename Device>(Device& device) {
        constexpr std::array<uint64_t, 3> kOrigin{}, kAll{64, 32, 1};
        constexpr std::array<float, 4> kWhite{1, 1, 1, 1};
        static std::atomic<int> failed;  // callbacks that got an error
        failed = 0;
        ComputeApplication app(device);
        void* const context = app.MakeContext();
        void* const queue = app.Make(ComputeCreateQueue::kCommand, context, kNone, kNone);
        void* signal = app.Make(ComputeCreateEvent::kCommand, context);
        void* event = nullptr;
        const sim::SurfaceHandle surface = device.CreateSurface({.width = 64, .height = 32});
        void* const image = app.ShareLuma(context, surface);
        ASSERT_EQ(app.Call(ComputeFillImage::kCommand, queue, image, &kWhite, kOrigin.data(), kAll.data(),
                           uint32_t{1}, &signal, &event),
                  0);
        using Callback = void (*)(void*, int32_t, void*);
        const Callback count = [](void*, int32_t reached, void*) { failed += reached < 0; };
        // A callback for each state. All of them get an error, a negative status.
        for (const int32_t status : {kSubmitted, kRunning, kComplete})
            ASSERT_EQ(app.Call(ComputeSetNotice::kCommand, event, status, count, kNone, kNone), 0);
        device.DestroySurface(surface);
        EXPECT_EQ(app.Call(ComputeSetEvent::kCommand, signal, kComplete), 0);
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
        while (failed < 3 && std::chrono::steady_clock::now() < end) std::this_thread::yield();
        EXPECT_EQ(failed, 3);
        device.CloseLibrary();
    });
}

/// The library's thread would otherwise check such events until the device closes.
TEST(ComputeEventCallbacks, DontKeepAnEventAliveThatNothingCanSignal) {
    OnBothHosts([]<typename Device>(Device& device) {
        std::atomic<int> called = 0;
        std::function<void(int32_t)> callback = [&](int32_t) { ++called; };
        Filler filler(device);
        void* const signal = filler.MakeSignal();
        for (const int32_t status : {kRunning, kComplete}) filler.CallBack(signal, status, callback);
        void* const next = filler.Fill();
        filler.ReleaseEvent(signal);
        filler.CallBack(next, kComplete, callback);  // has the thread check its events
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        while (Object::Find(signal) && std::chrono::steady_clock::now() < end) std::this_thread::yield();
        EXPECT_EQ(Object::Find(signal), nullptr);
        device.CloseLibrary();
        EXPECT_LE(called, 1) << "only the command's callback may run, not those of the event";
    });
}

/// Signals and callbacks come from several threads, and callbacks submit further commands.
TEST(ComputeEventCallbacks, RunExactlyOnceWhileSeveralThreadsSignalEvents) {
    OnBothHosts([]<typename Device>(Device& device) {
        constexpr int kThreads = 3, kRounds = 40;
        std::atomic<int> called = 0;
        Filler filler(device);
        // Each round has two commands: the callback of the first one enqueues the second.
        std::function<void(int32_t)> last = [&](int32_t) { ++called; };
        std::function<void(int32_t)> first = [&](int32_t) {
            filler.Flush();
            filler.CallBack(filler.Fill(), kComplete, last);
            ++called;
        };
        {
            std::vector<std::jthread> threads;
            for (int thread = 0; thread < kThreads; ++thread)
                threads.emplace_back([&] {
                    for (int round = 0; round < kRounds; ++round) {
                        void* const signal = filler.MakeSignal();
                        filler.CallBack(filler.Fill({signal}), kComplete, first);
                        if (round % 3 == 0) filler.Flush();
                        filler.Signal(signal);
                    }
                });
        }
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        while (called < 2 * kThreads * kRounds && std::chrono::steady_clock::now() < end)
            std::this_thread::yield();
        EXPECT_EQ(called, 2 * kThreads * kRounds);
        device.CloseLibrary();
    });
}

/// Each allocation of the call that requests the callback fails once. After a failed request, applications
/// release the data that the callback would use.
TEST(ComputeEventCallbacks, NeverRunIfTheRequestForThemFailed) {
    OnBothHosts([]<typename Device>(Device& device) {
        std::atomic<int> called = 0;
        std::function<void(int32_t)> callback = [&](int32_t) { ++called; };
        Filler filler(device);
        int refused = 0;      // failed requests; each other one must lead to one call
        bool isOver = false;  // all allocations of a request have failed once
        for (size_t nth = 1; !isOver; ++nth) {
            void* const signal = filler.MakeSignal();
            {
                const FailingHeap heap(nth);
                refused += filler.RequestCallback(signal, kComplete, callback) != 0;
                isOver = !heap.HasFailed();
            }
            filler.Signal(signal);
            const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
            while (called < int(nth) - refused && std::chrono::steady_clock::now() < end)
                std::this_thread::yield();
            EXPECT_EQ(called, int(nth) - refused) << nth;
        }
        EXPECT_GT(refused, 0);
        device.CloseLibrary();
    });
}

/// The library's thread that calls back has no memory for a moment.
TEST(ComputeEventCallbacks, StillRunAfterAFailedAllocation) {
    OnBothHosts([]<typename Device>(Device& device) {
        std::atomic<int> called = 0;
        std::function<void(int32_t)> first = [&](int32_t) {
            static thread_local std::optional<FailingHeap> heap;
            heap.emplace(1);  // the thread's next allocation fails
            ++called;
        };
        std::function<void(int32_t)> next = [&](int32_t) { ++called; };
        Filler filler(device);
        filler.CallBack(filler.Fill(), kComplete, first);
        while (called == 0) std::this_thread::yield();
        filler.CallBack(filler.Fill(), kComplete, next);
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(10);
        while (called < 2 && std::chrono::steady_clock::now() < end) std::this_thread::yield();
        EXPECT_EQ(called, 2);
        device.CloseLibrary();
    });
}

}  // namespace
}  // namespace mmd::compute::callbacks_test
