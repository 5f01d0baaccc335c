#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/gpu_job_fence.h"
#include "module/process_state.h"
#include "simulator/host/testbed.h"
#include "simulator/player/clip_file.h"
#include "simulator/player/clip_player.h"
#include "support/clock_requests.h"
#include "support/main_film.h"

namespace mmd::dx9_gpu_context_test {
namespace {

using sim::Callback;
using sim::Testbed;
using testing::AllOf;
using testing::ElementsAre;
using testing::Field;
using testing::Pair;

/// No GPU has this engine today. Its context would be a plain one, without a power state.
constexpr EngineKind kPlainEngine{3};
constexpr EngineKind kFirstEncoder{4};
constexpr EngineKind kOtherEncoder{10};
/// A decode engine that also encodes.
constexpr EngineKind kEncodingDecoder{12};

// If a test leaves objects behind at the host, the test bed fails it.

GpuJobContext& ContextOf(GpuDevice& device, EngineKind kind) {
    return device.GetEngineWriter(kind)->Context();
}

TEST(Direct3D9GpuContext, IsSharedByAllStreamsOfAnEngine) {
    for (const EngineKind kind :
         {EngineKind::Decode, EngineKind::Jpeg, kPlainEngine, kFirstEncoder, kEncodingDecoder}) {
        Testbed bed;
        GpuJobContext& context = ContextOf(*bed.OpenDx9().Library(), kind);
        EngineStream first;
        EngineStream second;
        ASSERT_EQ(context.Open({}, first), Status::Ok) << uint32_t(kind);
        ASSERT_EQ(context.Open({}, second), Status::Ok) << uint32_t(kind);
        EXPECT_NE(first.handle, second.handle) << uint32_t(kind);
        // The host's context ends with the last stream.
        context.Close(first);
        EXPECT_NE(context.GetContext(), 0u);
        context.Close(second);
        EXPECT_EQ(context.GetContext(), 0u);
        EXPECT_EQ(bed.journal.Count(Callback::CreateContextEx), 1u);
    }
}

TEST(Direct3D9GpuContext, GivesDecodeStreamsOfTwoDevicesDifferentHandles) {
    Testbed bed;
    GpuJobContext& one = ContextOf(*bed.OpenDx9().Library(), EngineKind::Decode);
    GpuJobContext& other = ContextOf(*bed.OpenDx9().Library(), EngineKind::Decode);
    EngineStream first;
    EngineStream second;
    ASSERT_EQ(one.Open({}, first), Status::Ok);
    ASSERT_EQ(other.Open({}, second), Status::Ok);
    EXPECT_NE(first.handle, 0u);
    EXPECT_NE(first.handle, second.handle);
    one.Close(first);
    other.Close(second);
}

TEST(Direct3D9GpuContext, OpensAgainAfterTheHostRefusedAContextOrFence) {
    struct Case {
        const char* what;
        EngineKind kind;
        void (*refuse)(sim::FaultPlan& faults);  ///< plans the refusal
    };
    constexpr uint32_t kOpenFence = 0x03004D03;  // encoders get their fences from the driver
    const Case cases[] = {
        {"decode context", EngineKind::Decode, [](auto& faults) { faults.Fail(Callback::CreateContextEx); }},
        {"decode fence", EngineKind::Decode, [](auto& faults) { faults.Fail(Callback::CreateSyncObject); }},
        {"encode context", kFirstEncoder, [](auto& faults) { faults.Fail(Callback::CreateContextEx); }},
        {"encode fence", kFirstEncoder, [](auto& faults) { faults.FailEscape(kOpenFence); }},
        {"plain context", kPlainEngine, [](auto& faults) { faults.Fail(Callback::CreateContextEx); }},
    };
    for (const Case& refused : cases) {
        Testbed bed;
        GpuJobContext& context = ContextOf(*bed.OpenDx9().Library(), refused.kind);
        refused.refuse(bed.faults);
        EngineStream stream;
        EXPECT_EQ(context.Open({}, stream), Status::Failed) << refused.what;
        // Until it is open, it takes no commands.
        EXPECT_EQ(context.GetContext(), 0u) << refused.what;
        EXPECT_EQ(context.AcquireBuffer(/*dwords=*/100, /*allocations=*/1), Status::Failed) << refused.what;
        EXPECT_EQ(context.Open({}, stream), Status::Ok) << refused.what;
        context.Close(stream);
    }
}

/// A context that forgot its stream would skip the programs that improve the video.
TEST(Direct3D9GpuContext, FindsItsStreamAddressAfterAFailedQuery) {
    Testbed bed;
    GpuJobContext& context = bed.OpenDx9().Library()->MainWriter()->Context();
    bed.faults.Fail(Callback::QueryContextInfo);
    ASSERT_EQ(context.AcquireBuffer(/*dwords=*/100, /*allocations=*/1), Status::Ok);
    EXPECT_NE(context.StreamAddress(), 0u);
    EXPECT_TRUE(context.ReleaseBuffer());
}

TEST(Direct3D9GpuContext, PassesItsPowerStateToTheHost) {
    constexpr uint32_t kPowerState = 0x00C00033;  // the request by which the driver creates a power state
    // Flags of a context. The power state is in bits 1 to 5.
    constexpr uint32_t kAlwaysSet = 0x80, kPowerState3 = 3 << 1, kEncoder = 0x40;
    // Despite its name, the setting gives each context a power state of its own if it is 0.
    Testbed bed({.settings = {{"Cm_EnableContextBasedPowerManagement", "0"}}});
    GpuJobContext& context = ContextOf(*bed.OpenDx9().Library(), EngineKind::Decode);
    // A decode context needs a power state from the driver, whose handle is at byte 12 of the answer.
    EngineStream stream;
    bed.faults.FailEscape(kPowerState);
    EXPECT_EQ(context.Open({}, stream), Status::Failed);
    ASSERT_EQ(context.Open({}, stream), Status::Ok);
    const auto handle = uint32_t(bed.journal.Last(kPowerState)->output.at(12));
    EXPECT_NE(handle, 0u);
    EXPECT_EQ(bed.journal.Last(Callback::CreateContextEx)->Record<HostContextRequest>().flags,
              kAlwaysSet | handle << 1);
    context.Close(stream);

    // An encode context gets the power state of its caller.
    GpuJobContext& encoder = ContextOf(*bed.OpenDx9().Library(), kOtherEncoder);
    ASSERT_EQ(encoder.Open({.powerState = 3}, stream), Status::Ok);
    EXPECT_EQ(bed.journal.Last(Callback::CreateContextEx)->Record<HostContextRequest>().flags,
              kAlwaysSet | kPowerState3 | kEncoder);
    encoder.Close(stream);
}

/// The requests have the engine and the memory clock, in units of 10 kHz. The driver answers the first one
/// with 500 and 600 MHz, which the second one then asks for.
TEST(Direct3D9GpuContext, RequestsClocksForItsEngine) {
    ExpectClockRequests({{sim::ChipFor(130, 80), EngineKind::Decode, {{0, 0}, {50'000, 60'000}}}},
                        [](Testbed& bed, EngineKind kind) -> GpuJobContext& {
                            return ContextOf(*bed.OpenDx9().Library(), kind);
                        });
}

TEST(Direct3D9GpuContext, SubmitsAgainAfterACommandBufferWasRefused) {
    Testbed bed;
    const auto writer = bed.OpenDx9().Library()->MainWriter();
    // Submits a command, and returns how many submissions the host got so far.
    const auto send = [&] {
        writer->BeginCommands(/*budget=*/100, /*wantPreamble=*/false);
        writer->WriteNop();
        writer->EndCommands();
        writer->SubmitCommitted();
        return bed.journal.submissions.size();
    };
    bed.faults.Fail(Callback::AcquireCommandBuffer);
    EXPECT_EQ(send(), 0u);
    EXPECT_EQ(send(), 1u);
}

TEST(Direct3D9GpuContext, ReferencesAllocationsThroughEachVersionOfTheHostCallback) {
    Testbed bed;
    GpuJobContext& context = ContextOf(*bed.OpenDx9().Library(), EngineKind::Graphics);
    // The command does nothing, but contains a GPU address in two halves, as its last two values. Each half
    // is reported with its value, its kind by the host's numbers, and its index in the command.
    constexpr uint32_t kNop = 0xC0021000, kLow = 0x100, kHigh = 3;
    constexpr uint32_t kLowHalf = 65, kHighHalf = 105;
    const uint32_t nop[] = {kNop, 0, kLow, kHigh};
    const Relocation relocation{.lowValue = kLow,
                                .lowKind = kLowHalf,
                                .lowDword = 2,
                                .highValue = kHigh,
                                .highKind = kHighHalf,
                                .highDword = 3};
    // Sends the command twice, the second time with a reference, and returns what the host got of that.
    const auto send = [&] {
        EXPECT_EQ(context.AcquireBuffer(/*dwords=*/100, /*allocations=*/2), Status::Ok);
        context.Append(nop);
        context.Commit();
        // Indices count from the next 32-bit value. As four were committed before, 2 and 3 become 6 and 7.
        context.AddAllocation(relocation);
        context.Append(nop);
        context.Commit();
        context.ReleaseBuffer();
        EXPECT_EQ(bed.journal.submissions.back().dwords.size(), 2 * std::size(nop));
        return bed.journal.submissions.back().references.at(0);
    };
    const auto isHalf = [](uint32_t value, uint32_t kind, uint32_t dword) {
        return AllOf(Field(&sim::AddressHalf::value, value), Field(&sim::AddressHalf::kind, kind),
                     Field(&sim::AddressHalf::dword, dword));
    };
    // Newer hosts have a callback for both halves, older ones for one half, and the oldest only for the low
    // half.
    for (const int forms : {3, 2, 1}) {
        if (forms < 3) Host().HostAddAllocationRefEx2 = nullptr;
        if (forms < 2) Host().HostAddAllocationRefEx = nullptr;
        const sim::Relocation sent = send();
        EXPECT_THAT(sent.low, isHalf(kLow, kLowHalf, 6)) << forms;
        EXPECT_THAT(sent.high, forms == 1 ? isHalf(0, 0, 0) : isHalf(kHigh, kHighHalf, 7)) << forms;
    }
}

TEST(Direct3D9GpuContext, DecodesWithHostsThatLack64BitReferences) {
    Testbed bed;
    bed.faults.Without(Callback::AddAllocationRefEx).Without(Callback::AddAllocationRefEx2);
    Host().HostAddAllocationRefEx = nullptr;
    Host().HostAddAllocationRefEx2 = nullptr;
    Host().queriesExtendedAddresses = false;
    sim::ClipPlayer player(bed.OpenDx9(), MainClip());
    EXPECT_EQ(player.DecodeNext(), 0u);
    const std::vector<sim::Frame> shown = player.Show();
    ASSERT_FALSE(shown.empty());
    EXPECT_TRUE(shown[0] == sim::LoadPictures("h264_main.h264")[0]);
}

TEST(Direct3D9GpuContext, SendsEngineHintsOnlyWhenTheyChange) {
    constexpr uint32_t kBusy = 7;  // number of the hint that the engine is busy
    // Hints choose among the clocks in a table of the host, so there must be one, and a setting allow its
    // use.
    Testbed bed({.settings = {{"EnableVCOPforclocks", "1"}}, .cachedClocks = true});
    sim::Dx9Device& dx9 = bed.OpenDx9();
    GpuJobContext& context = ContextOf(*dx9.Library(), EngineKind::Graphics);
    // Sends the hints that have changed, and returns how many messages the host got so far.
    const auto flush = [&] {
        context.FlushEngineValues();
        return bed.journal.Count(Callback::SendEngineValues);
    };
    // A hint for each number from 0 on. Number 0 isn't used, and those that stay 0 aren't sent.
    context.SetEngineValues({99, 0, 5, 0, 8});
    EXPECT_EQ(flush(), 1u);
    context.SetBusyHint(true);  // resets all other values to 0
    EXPECT_EQ(flush(), 2u);
    EXPECT_THAT(bed.contexts.GetEngineValues(dx9.GraphicsStream()),
                ElementsAre(Pair(2, 0), Pair(4, 0), Pair(kBusy, 1)));
    context.SetBusyHint(false);
    flush();
    context.SetBusyHint(false);
    EXPECT_EQ(flush(), 3u);
}

TEST(Direct3D9GpuContext, ReopensAHungJpegEngine) {
    Testbed bed;
    GpuJobContext& context = ContextOf(*bed.OpenDx9().Library(), EngineKind::Jpeg);
    EngineStream first;
    EngineStream second;
    ASSERT_EQ(context.Open({}, first), Status::Ok);
    EXPECT_TRUE(context.IsContextHealthy());
    // The engine hangs until the library destroys its context and makes a new one.
    bed.faults.Hang(sim::Engine::Jpeg);
    EXPECT_FALSE(context.IsContextHealthy());
    EXPECT_EQ(context.Reopen({}, second), Status::Ok);
    EXPECT_TRUE(context.IsContextHealthy());
    context.Close(first);
    EXPECT_NE(context.GetContext(), 0u) << "the second user is still there";
    context.Close(second);
    EXPECT_EQ(context.GetContext(), 0u);
}

TEST(Direct3D9GpuContext, StaysOpenForOtherStreamsIfReopeningFails) {
    Testbed bed;
    GpuJobContext& context = ContextOf(*bed.OpenDx9().Library(), EngineKind::Jpeg);
    EngineStream first;
    EngineStream second;
    EngineStream third;
    ASSERT_EQ(context.Open({}, first), Status::Ok);
    // Reopening asks the host twice for a new context.
    bed.faults.Fail(Callback::CreateContextEx);
    EXPECT_EQ(context.Reopen({}, second), Status::Ok);
    bed.faults.Fail(Callback::CreateContextEx, /*times=*/2);
    EXPECT_NE(context.Reopen({}, third), Status::Ok);
    EXPECT_EQ(context.Reopen({}, third), Status::Ok);
    context.Close(first);
    context.Close(second);
    EXPECT_NE(context.GetContext(), 0u) << "the third user is still there";
    context.Close(third);
    EXPECT_EQ(context.GetContext(), 0u);
}

TEST(Direct3D9GpuContext, StoresWorkloadAndFenceAtTheDriver) {
    Testbed bed;
    GpuJobContext& context = ContextOf(*bed.OpenDx9().Library(), EngineKind::Decode);
    EngineStream stream;
    ASSERT_EQ(context.Open({}, stream), Status::Ok);
    constexpr uint32_t kFence = 34, kWorkload = 12;
    EXPECT_EQ(context.SetWorkload({kFence, stream.syncObject}, kWorkload), 0u);
    EXPECT_EQ(bed.journal.escapes.back().extras.longWord, stream.syncObject) << "whose fence it is";
    uint32_t first = 0;
    uint32_t second = 0;
    EXPECT_EQ(context.QueryEngineWords(first, second), Status::Ok);
    EXPECT_EQ(std::pair(first, second), std::pair(kWorkload, kFence));
    context.Close(stream);
}

TEST(Direct3D9GpuContext, LabelsJobsInTheDriverLogIfTheSettingIsOn) {
    for (const char* setting : {"0", "1"}) {
        Testbed bed({.settings = {{"JobTagging", setting}}});
        GpuJobContext& context = ContextOf(*bed.OpenDx9().Library(), EngineKind::Graphics);
        const size_t before = bed.journal.escapes.size();
        // Two of these three are sent, as the empty one has nothing to report.
        SubmissionTag nothing;
        SubmissionTag tag{.words = {1, 2, 3, 4, 5}};
        constexpr uint64_t kSomePass = 0x10;  // a bit for each kind of pass
        context.SendPassTags(kSomePass);
        context.SendSubmissionTag(nothing);
        context.SendSubmissionTag(tag);
        EXPECT_EQ(bed.journal.escapes.size() - before, *setting == '0' ? 0u : 2u);
        EXPECT_EQ(tag.words[0], *setting == '0' ? 1u : 0u) << "cleared once the driver has it";
    }
}

}  // namespace
}  // namespace mmd::dx9_gpu_context_test
