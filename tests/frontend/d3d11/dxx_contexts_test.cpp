#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include <utility>

#include "frontend/d3d11/dxx_device.h"
#include "gpu/packet_writer.h"
#include "mmd/adapter_fields.h"
#include "module/device_services.h"
#include "power/video_load_tracker.h"
#include "simulator/host/testbed.h"
#include "support/clock_requests.h"

namespace mmd::dxx_contexts_test {
namespace {

using sim::Callback;
using sim::Testbed;

constexpr uint32_t kClockRequest = 0x00400160, kClockQuery = 0x00C00028;  // messages to the driver

GpuJobContext& ContextOf(sim::Dx11Device& device, EngineKind kind) {
    return device.Library()->GetEngineWriter(kind)->Context();
}

/// Each case has a GPU, its engine, and the requested engine and memory clocks, in units of 10 kHz: for the
/// unused engine, always 1 GHz, and for the decode engine 0, which leaves the choice to the driver. Only the
/// decode engine is registered with the host.
TEST(Direct3D11EngineContext, RequestsClocksAfterTheEngineIsRegistered) {
    ExpectClockRequests(
        {{sim::kChip130, EngineKind::Unused3, {{100'000, 100'000}}},
         {sim::kChip130, EngineKind::Decode, {{0, 0}}}},
        [](Testbed& bed, EngineKind kind) -> GpuJobContext& { return ContextOf(bed.OpenDx11(), kind); },
        [](const Testbed& bed, EngineKind kind) {
            EXPECT_EQ(bed.journal.Count(Callback::DxxRegisterEngine), kind == EngineKind::Decode ? 1u : 0u);
        });
}

/// If one step fails, the steps before it are undone; otherwise the test bed reports a leak.
TEST(Direct3D11EngineContext, ReleasesContextAndStreamWhenOpeningFails) {
    struct Case {
        const char* what;
        EngineKind kind;
        void (*refuse)(sim::FaultPlan& faults);  // makes the first opening fail
    };
    const Case cases[] = {
        {"no context", EngineKind::Decode, [](auto& faults) { faults.Fail(Callback::DxxCreateContext); }},
        {"no stream", EngineKind::Decode, [](auto& faults) { faults.Fail(Callback::DxxRegisterEngine); }},
        {"the driver's clocks are unknown", EngineKind::EncodingDecode,
         [](auto& faults) { faults.FailEscape(kClockQuery); }},
        {"the driver refuses the clocks", EngineKind::Decode,
         [](auto& faults) {
             // Only the first answer is an error.
             const auto refusals = std::make_shared<uint8_t>(1);
             faults.Reply(kClockRequest, [refusals](auto, std::span<std::byte> answer) {
                 constexpr size_t kResult = 20;  // offset in the answer; other values than 0 are errors
                 answer[kResult] = std::byte{std::exchange(*refusals, uint8_t{0})};
                 return 0u;
             });
         }},
    };
    for (const auto& [what, kind, refuse] : cases) {
        SCOPED_TRACE(what);
        Testbed bed;
        GpuJobContext& context = ContextOf(bed.OpenDx11(), kind);
        refuse(bed.faults);
        EngineStream stream;
        EXPECT_EQ(context.Open({}, stream), Status::Failed);
        EXPECT_EQ(context.GetContext(), 0u);
        EXPECT_EQ(stream.handle, 0u);
        ASSERT_EQ(context.Open({}, stream), Status::Ok);
        context.Close(stream);
    }
}

TEST(Direct3D11EngineContext, AsksAgainWhenTheHostRefusesTheCommandAddress) {
    Testbed bed;
    GpuJobContext& context = bed.OpenDx11().Library()->MainWriter()->Context();
    bed.faults.Fail(Callback::DxxQueryContext);
    ASSERT_EQ(context.AcquireBuffer(/*dwords=*/100, /*allocations=*/1), Status::Ok);
    EXPECT_NE(context.StreamAddress(), 0u) << "the GPU address of the commands";
    EXPECT_TRUE(context.ReleaseBuffer());
}

TEST(Direct3D11EngineContext, OpensStreamsWhenTheHostHasNoUnregisterCallback) {
    Testbed bed({.faults = sim::FaultPlan().Without(Callback::DxxUnregisterEngine)});
    bed.onProblem = [](const std::string&) {};  // the streams are never ended
    GpuJobContext& context = ContextOf(bed.OpenDx11(), EngineKind::Decode);
    EngineStream stream;
    ASSERT_EQ(context.Open({}, stream), Status::Ok);
    EXPECT_NE(stream.syncObject, 0u);
    context.Close(stream);
}

TEST(Direct3D11EngineContext, ReportsEachGraphicsCommandBufferToTheHost) {
    // The host's records have a table of clocks. Only such hosts get these reports.
    Testbed bed({.cachedClocks = true});
    DxxDevice& device = *bed.OpenDx11().Library();
    // Take a command buffer twice, and give it back without commands.
    for (size_t buffers = 1; buffers <= 2; ++buffers) {
        device.MainWriter()->BeginCommands(/*dwords=*/100, /*wantPreamble=*/false);
        device.MainWriter()->EnsureRoom(1);
        device.MainWriter()->AbortCommands();
        EXPECT_EQ(bed.journal.Count(Callback::DxxSendEngineValues), buffers);
    }
    constexpr uint32_t kGraphicsWork = 5;  // which of the engine's values; 1 means that there is such work
    EXPECT_THAT(bed.contexts.GetEngineValues(device.GraphicsContext()),
                testing::ElementsAre(testing::Pair(kGraphicsWork, 1)));
}

/// Each encoder has a stream of its own, but they share the context of their engine, which stays until the
/// last one is closed.
TEST(Direct3D11EngineContext, StaysOpenUntilTheLastEncoderStreamCloses) {
    constexpr EngineKind kFirstEncoder = EngineKind::FirstEncode;
    Testbed bed;
    DxxDevice& device = *bed.OpenDx11().Library();
    VideoLoadTracker& loads = LoadsOf(device);
    EngineStream first, second;
    for (EngineStream* const stream : {&first, &second})
        ASSERT_EQ(loads.Open(device, kFirstEncoder, /*demand=*/0, {}, *stream), Status::Ok);
    EXPECT_NE(first.handle, second.handle);
    // The record that creates the context: its size, the host's number of the engine, the size of a command
    // buffer, and the most allocations and references to them in a buffer.
    const auto words = bed.journal.Last(Callback::DxxCreateContext)->Record<std::array<uint32_t, 16>>();
    EXPECT_THAT(std::span(words).first(5), testing::ElementsAre(64, 5, 4096, 5, 5));
    loads.Close(device, kFirstEncoder, first);
    EXPECT_NE(device.GetEngineWriter(kFirstEncoder)->Context().GetContext(), 0u);
    loads.Close(device, kFirstEncoder, second);
}

/// The driver waits for the engine when it closes a stream's fence. If the engine is busy, the library
/// doesn't ask for that, and the stream ends with its context.
TEST(Direct3D11EngineContext, DoesNotWaitForABusyEngineWhenAStreamCloses) {
    constexpr uint32_t kCloseFence = 0x03004E03;  // message to the driver
    for (const bool isBusy : {false, true}) {
        Testbed bed({.chip = sim::kChip146});
        // The host reports the end of each decode job. By that, the library knows whether the engine is busy.
        adapter_b::kEngineFlags.Put(bed.recordB, adapter_b::kMarksJobs);
        const auto writer = bed.OpenDx11().Library()->GetEngineWriter(EngineKind::NewDecode);
        EngineStream stream;
        ASSERT_EQ(writer->Context().Open({}, stream), Status::Ok);
        if (isBusy) bed.gpu.Hold();
        // Submit a small job, which stays pending while the GPU is held.
        writer->BeginCommands(/*dwords=*/100, /*wantPreamble=*/false);
        writer->WriteEngineData0(0);
        writer->EndCommands();
        writer->SubmitCommitted();
        writer->Context().Close(stream);
        EXPECT_EQ(bed.journal.Last(kCloseFence) != nullptr, !isBusy);
        if (isBusy) bed.gpu.Release();
    }
}

/// If `DxxPrepareCommandBuffer` fails, there is no command buffer. The next request must succeed.
TEST(Direct3D11EngineContext, GetsACommandBufferAfterTheHostRefusedOne) {
    Testbed bed;
    GpuJobContext& context = ContextOf(bed.OpenDx11(), EngineKind::Graphics);
    bed.faults.Fail(sim::Callback::DxxPrepareCommandBuffer);
    EXPECT_EQ(context.AcquireBuffer(/*dwords=*/100, /*allocations=*/4), Status::Failed);
    EXPECT_EQ(context.AcquireBuffer(/*dwords=*/100, /*allocations=*/4), Status::Ok);
    EXPECT_TRUE(context.ReleaseBuffer());
}

TEST(Direct3D11EngineContext, SendsTheStreamHandleWithItsWorkloadToTheDriver) {
    constexpr uint32_t kWork = 12;  // any value
    Testbed bed;
    GpuJobContext& context = ContextOf(bed.OpenDx11(), EngineKind::Decode);
    EngineStream stream;
    ASSERT_EQ(context.Open({}, stream), Status::Ok);
    EXPECT_EQ(context.SetWorkload(stream, kWork), 0u);
    std::array<uint32_t, 3> words{};
    std::memcpy(words.data(), bed.journal.escapes.back().input.data(), sizeof(words));
    constexpr uint32_t kRecordBytes = 64;
    EXPECT_EQ(words, (std::array<uint32_t, 3>{kRecordBytes, stream.handle, kWork}));
    context.Close(stream);
}

}  // namespace
}  // namespace mmd::dxx_contexts_test
