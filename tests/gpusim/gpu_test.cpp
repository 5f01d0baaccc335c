#include "simulator/gpu/gpu.h"

#include <chrono>
#include <cstring>
#include <future>
#include <gtest/gtest.h>
#include <thread>
#include <utility>
#include <vector>

namespace sim::gpu_test {
namespace {

TEST(SimulatedGpu, RunsHeldWorkInOrderOnRequest) {
    Gpu gpu({});
    std::vector<int> ran;
    const auto submit = [&](int tag) {
        Submission work;
        work.done = [&ran, tag] { ran.push_back(tag); };
        return gpu.Submit(std::move(work));
    };
    EXPECT_TRUE(gpu.IsDone(submit(0)));

    gpu.Hold();
    // From here on, work waits until the test runs it, waits for it or releases the GPU.
    const uint64_t first = submit(1), second = submit(2), third = submit(3);
    submit(4);
    EXPECT_FALSE(gpu.IsDone(first));
    EXPECT_TRUE(gpu.RunNext());
    EXPECT_TRUE(gpu.IsDone(first));
    EXPECT_FALSE(gpu.IsDone(second));
    gpu.Wait(third);
    EXPECT_EQ(ran, (std::vector{0, 1, 2, 3}));

    gpu.Release();
    EXPECT_FALSE(gpu.RunNext());
    EXPECT_TRUE(gpu.IsDone(submit(5)));
    EXPECT_EQ(ran, (std::vector{0, 1, 2, 3, 4, 5}));
}

/// A delay of an hour stands for a slow decode engine. The work of each context stays in order, and work that
/// depends on other work runs after it.
TEST(SimulatedGpu, RunsDelayedWorkOnceOtherWorkDependsOnIt) {
    constexpr uint64_t kDrawing = 1, kDecoding = 2, kEncoding = 3;
    Gpu gpu({});
    std::vector<uint64_t> ran;
    gpu.Delay({Engine::Decode}, std::chrono::hours{1});
    std::vector<uint64_t> numbers;
    const auto add = [&](Engine engine, uint64_t context, std::vector<uint64_t> after = {}) {
        Submission work{.engine = engine, .context = context, .after = std::move(after)};
        work.done = [&ran, place = numbers.size()] { ran.push_back(place); };
        numbers.push_back(gpu.Submit(std::move(work)));
    };
    // Only the fourth submission depends on another one, the first decoded picture. `ran` gets the indexes of
    // those that have run: at once, only those that don't wait for the decode engine.
    add(Engine::Decode, kDecoding);
    add(Engine::Decode, kDecoding);
    add(Engine::Graphics, kDrawing);
    add(Engine::Graphics, kDrawing, {numbers[0]});
    add(Engine::Packets, kEncoding);
    EXPECT_EQ(ran, (std::vector<uint64_t>{2, 4}));
    gpu.Wait(numbers[3]);
    EXPECT_EQ(ran, (std::vector<uint64_t>{2, 4, 0, 3}));
    EXPECT_FALSE(gpu.IsDone(numbers[1]));
    gpu.Delay({Engine::Decode});
    while (!gpu.IsDone(numbers[1])) std::this_thread::yield();  // the CPU may poll for it
}

/// The owner of the memory that the work uses may be gone by then.
TEST(SimulatedGpu, DropsDelayedWorkWhenItIsDestroyed) {
    bool ran = false;
    {
        Gpu gpu({});
        gpu.Delay({Engine::Decode}, std::chrono::hours{1});
        Submission work{.engine = Engine::Decode};
        work.done = [&] { ran = true; };
        gpu.Submit(std::move(work));
        for (const int hours : {2, 3}) {  // by the second time, the GPU has noticed
            std::this_thread::sleep_for(std::chrono::milliseconds{10});
            gpu.Delay({Engine::Decode}, std::chrono::hours{hours});
        }
        std::this_thread::sleep_for(std::chrono::milliseconds{10});
    }
    EXPECT_FALSE(ran);
}

TEST(SimulatedGpu, DoesNotBlockWaitsForFinishedWorkWhenItHangs) {
    Gpu gpu({});
    const uint64_t done = gpu.Submit({});
    gpu.StandStill();
    std::future<void> waiting = std::async(std::launch::async, [&] { gpu.Wait(done); });
    EXPECT_EQ(waiting.wait_for(std::chrono::seconds{20}), std::future_status::ready);
    gpu.Release();
}

TEST(SimulatedGpu, RunsSubmissionsOfSeveralThreadsOneAtATime) {
    Gpu gpu({});
    const Allocation counter = gpu.GetMemory().Allocate(4);
    uint32_t completed = 0;
    // If two submissions ran at the same time, `completed` would miss some of them.
    const auto count = [&] {
        for (int i = 0; i < 100; ++i) {
            const Allocation chunk = gpu.GetMemory().Allocate(4096);
            const uint32_t low(counter.address), high(counter.address >> 32);
            // A packet that copies the counter onto itself.
            constexpr uint32_t kCopyData = 0xC0044000, kMemoryToMemory = 0x100101;
            const uint32_t words[] = {kCopyData, kMemoryToMemory, low, high, low, high};
            std::memcpy(chunk.bytes.data(), words, sizeof(words));
            Submission work;
            work.address = work.streamAddress = chunk.address;
            work.dwords = std::size(words);
            work.relocations = {{counter.id, {0, /*kind: only used*/ 149, 0}}};
            work.done = [&completed] { ++completed; };
            EXPECT_TRUE(gpu.IsDone(gpu.Submit(std::move(work))));
            gpu.GetMemory().Free(chunk.id);
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(count);
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(completed, 400u);
    EXPECT_TRUE(gpu.TakeFaults().empty());
}

TEST(SimulatedGpu, KeepsFreedMemoryUntilHeldWorkHasRun) {
    Gpu gpu({});
    const Allocation chunk = gpu.GetMemory().Allocate(4096), data = gpu.GetMemory().Allocate(4096);
    // A packet that writes 7 to the data.
    constexpr uint32_t kWriteData = 0xC0033700, kToMemory = 0x100100;
    const uint32_t words[] = {kWriteData, kToMemory, uint32_t(data.address), uint32_t(data.address >> 32), 7};
    std::memcpy(chunk.bytes.data(), words, sizeof(words));
    gpu.Hold();
    Submission work;
    work.address = work.streamAddress = chunk.address;
    work.dwords = std::size(words);
    constexpr uint32_t kLowAddress = 65, kHighAddress = 105;  // kinds of references, for dwords 2 and 3
    work.relocations = {{data.id, {words[2], kLowAddress, 2}, {words[3], kHighAddress, 3}}};
    gpu.Submit(std::move(work));
    gpu.GetMemory().Free(data.id);
    gpu.GetMemory().Free(chunk.id);
    gpu.Release();
    EXPECT_TRUE(gpu.TakeFaults().empty()) << "the work has found its memory";
}

}  // namespace
}  // namespace sim::gpu_test
