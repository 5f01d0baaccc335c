#include <atomic>
#include <cstring>
#include <gtest/gtest.h>

#include "encode/film.h"
#include "encode/framework/interface_handler.h"
#include "frontend/d3d11/dxx_device.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "platform/dynamic_library.h"
#include "platform/machine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/video_encoder.h"
#include "support/failing_heap.h"

namespace mmd::external_encoder_test {
namespace {

using sim::ApplicationRecord;

void Count(void* context, uint64_t number) { *static_cast<std::atomic<uint64_t>*>(context) = number; }

struct Bridge {
    explicit Bridge(const sim::Chip& chip, const platform::Machine& machine = {})
        : bed({.chip = chip, .machine = machine}), device(*bed.OpenDx9().Library()) {}
    /// Opens a Direct3D 11 device on a host with these faults.
    Bridge(const sim::Chip& chip, const sim::FaultPlan& faults)
        : bed({.chip = chip, .faults = faults}), device(*bed.OpenDx11().Library()) {}

    uint32_t Call(uint32_t number, const void* first = nullptr, const void* second = nullptr,
                  std::span<VideoSurface* const> surfaces = {}) {
        ApplicationRecord command(24, {{0, number}});
        command.Put(8, first).Put(16, second).Put(0, number);
        bridge->Execute(ClientRecord(command.Address()), surfaces);
        return command.Get(4);
    }

    /// Opens a session that counts finished work in `done`. Returns 0 if there is none.
    uint64_t Open(std::atomic<uint64_t>& done) {
        ApplicationRecord wanted(24);
        wanted.Put(0, 0u).Put(4, 1u).Put(8, &done).Put(16, &Count);
        uint64_t session = 0;
        return Call(3, wanted.Address(), &session) == 0 ? session : 0;
    }

    /// A submission of four 32-bit values for the engine.
    ApplicationRecord Submission() const {
        ApplicationRecord submission(24);
        submission.Put(0, commands.data()).Put(8, static_cast<uint32_t>(sizeof(commands)));
        return submission;
    }

    const std::array<uint32_t, 4> commands{1, 2, 3, 4};
    sim::Testbed bed;
    GpuDevice& device;
    std::unique_ptr<InterfaceHandler> bridge = InterfaceHandler::Create(device, 201);
};

TEST(ExternalEncoder, PassesCommandsOnAndTellsWhenTheyAreDone) {
    Bridge bridge(sim::kChip142);
    std::atomic<uint64_t> done = 0;
    const uint64_t session = bridge.Open(done);
    ASSERT_NE(session, 0u);

    OwnedSurface picture;
    ASSERT_EQ(CreateSurface(bridge.device, picture, 64, 32, SurfaceFormat::NV12, PictureRequest(false)),
              Status::Ok);
    VideoSurface* const surfaces[] = {picture.get()};
    const std::array<uint32_t, 6> resource{0, 0, 0, 0, 77, 5};
    ApplicationRecord submission = bridge.Submission();
    submission.Put(12, 1u).Put(16, resource.data());
    const auto* const handle = reinterpret_cast<const void*>(session);
    for (uint64_t i = 1; i <= 12; ++i) {
        ASSERT_EQ(bridge.Call(5, handle, submission.Address(), surfaces), 0u);
        const sim::SentWork& sent = bridge.bed.journal.submissions.back();
        ASSERT_EQ(sent.dwords.size(), 22u);
        EXPECT_EQ(sent.dwords[3], 88u);
        EXPECT_EQ(sent.dwords[11], 77u);
        EXPECT_EQ(sent.dwords[12], static_cast<uint32_t>(picture->MainPlane()->GetGpuAddress()));
        encode_test::AwaitCount(done, i);
        EXPECT_EQ(done, i);
    }
    submission.Put(12, 2u);
    EXPECT_NE(bridge.Call(5, handle, submission.Address(), surfaces), 0u) << "more records than surfaces";
    EXPECT_EQ(bridge.Call(4, handle), 0u);
    EXPECT_NE(bridge.Call(4, handle), 0u) << "the session has ended";
}

/// The memory of the commands is reused once they are reported as done.
TEST(ExternalEncoder, TellsNothingAsDoneBeforeItIs) {
    using enum sim::Callback;
    const sim::FaultPlan plans[] = {sim::FaultPlan(), sim::FaultPlan().Without(DxxCreateSyncObject),
                                    sim::FaultPlan().Without(DxxSignalSyncObject),
                                    sim::FaultPlan().Without(DxxWaitSyncObject),
                                    sim::FaultPlan().Fail(DxxWaitSyncObject)};
    for (const sim::FaultPlan& faults : plans) {
        SCOPED_TRACE(&faults - plans);
        Bridge bridge(sim::kChip142, faults);
        std::atomic<uint64_t> done = 0;
        const uint64_t session = bridge.Open(done);
        ASSERT_NE(session, 0u);
        ApplicationRecord submission = bridge.Submission();
        bridge.bed.gpu.Hold();
        ASSERT_EQ(bridge.Call(5, reinterpret_cast<const void*>(session), submission.Address()), 0u);
        encode_test::AwaitCount(done, 1);
        EXPECT_EQ(done, 1u);
        EXPECT_TRUE(bridge.bed.gpu.IsDone(bridge.bed.journal.submissions.back().number));
        bridge.bed.gpu.Release();
    }
}

/// Without fences, the library asks the host about the memory of the commands.
TEST(ExternalEncoder, AsksAgainWhatIsDoneWhereTheHostRefuses) {
    Bridge bridge(sim::kChip142);
    std::atomic<uint64_t> done = 0;
    const uint64_t session = bridge.Open(done);
    ASSERT_NE(session, 0u);
    ApplicationRecord submission = bridge.Submission();
    // after the lock with which the commands are written
    bridge.bed.faults.Fail(sim::Callback::LockAllocation, 3, 1);
    ASSERT_EQ(bridge.Call(5, reinterpret_cast<const void*>(session), submission.Address()), 0u);
    encode_test::AwaitCount(done, 1);
    EXPECT_EQ(done, 1u);
    EXPECT_FALSE(bridge.bed.faults.TakeFailure(sim::Callback::LockAllocation));
}

/// Accepted commands reach the engine and are reported. Refused ones never reach it.
TEST(ExternalEncoder, LosesNoNoticeWhenMemoryRunsShort) {
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; ++nth) {
        SCOPED_TRACE(nth);
        Bridge bridge(sim::kChip142);
        std::atomic<uint64_t> done = 0;
        const uint64_t session = bridge.Open(done);
        ASSERT_NE(session, 0u);
        ApplicationRecord submission = bridge.Submission();
        ApplicationRecord command(24, {{0, 5}});
        command.Put(8, session).Put(16, submission.Address());
        const size_t before = bridge.bed.journal.submissions.size();
        {
            const FailingHeap heap(nth);
            bridge.bridge->Execute(ClientRecord(command.Address()), {});
            hasFailed = heap.HasFailed();
        }
        const uint64_t accepted = command.Get(4) == 0;
        EXPECT_EQ(bridge.bed.journal.submissions.size() - before, accepted);
        EXPECT_EQ(bridge.Call(5, reinterpret_cast<const void*>(session), submission.Address()), 0u);
        encode_test::AwaitCount(done, accepted + 1);
        EXPECT_EQ(done, accepted + 1);
    }
}

/// Stands for an encoder library of the application, which knows the engine's commands.
uint32_t WriteCommands(uint32_t picture, uint32_t* commands) {
    for (uint32_t i = 0; i < 4; ++i) commands[i] = picture << 8 | i;
    return 16;
}

TEST(ExternalEncoder, ServesTheLibraryOfAnApplication) {
    constexpr const char* kLibrary = "vyrenc64.dll";
    platform::Machine machine;
    machine.libraries[kLibrary]["WriteCommands"] = reinterpret_cast<void*>(&WriteCommands);
    Bridge bridge(sim::kChip143, machine);
    uint64_t library = 0;
    ASSERT_EQ(bridge.Call(6, &library), 0u);
    ASSERT_NE(library, 0u);
    const auto loaded = platform::DynamicLibrary::Open(kLibrary);
    ASSERT_TRUE(loaded);
    const auto write = reinterpret_cast<decltype(&WriteCommands)>(loaded->Find("WriteCommands"));

    std::atomic<uint64_t> done = 0;
    const uint64_t session = bridge.Open(done);
    ASSERT_NE(session, 0u);
    const auto* const handle = reinterpret_cast<const void*>(session);
    for (uint32_t picture = 1; picture <= 3; ++picture) {
        std::array<uint32_t, 4> commands{};
        ApplicationRecord submission(24);
        submission.Put(8, write(picture, commands.data())).Put(0, commands.data());
        ASSERT_EQ(bridge.Call(5, handle, submission.Address()), 0u);
        // The packets hold the address of the commands.
        const std::vector<uint32_t>& packets = bridge.bed.journal.submissions.back().dwords;
        ASSERT_EQ(packets.size(), 9u);
        const uint64_t address = packets[6] | uint64_t{packets[7]} << 32;
        const auto memory = bridge.bed.gpu.GetMemory().Resolve(address, packets[8]);
        ASSERT_EQ(memory.size(), sizeof commands);
        EXPECT_EQ(std::memcmp(memory.data(), commands.data(), memory.size()), 0);
    }
    encode_test::AwaitCount(done, 3);
    EXPECT_EQ(done, 3u);
    EXPECT_EQ(bridge.Call(4, handle), 0u);
    EXPECT_EQ(bridge.Call(7, reinterpret_cast<const void*>(library)), 0u);
}

TEST(KelLibrary, IsLoadedForItsApplication) {
    platform::Machine machine;
    machine.libraries["vyrkel64.dll"]["WriteCommands"] = reinterpret_cast<void*>(&WriteCommands);
    for (const bool isThere : {true, false}) {
        Bridge bridge(sim::kChip143, isThere ? machine : platform::Machine{});
        const auto loader = InterfaceHandler::Create(bridge.device, 1);
        ApplicationRecord answer(16), command(24);
        command.Put(0, 1u).Put(16, answer.Address());
        EXPECT_TRUE(loader->Execute(ClientRecord(command.Address()), {}));
        EXPECT_EQ(command.Get(4), isThere ? 0u : 0x80000000u);
        EXPECT_EQ(answer.Get<uint64_t>(8) != 0, isThere);
        command.Put(0, 2u);
        EXPECT_FALSE(loader->Execute(ClientRecord(command.Address()), {}));
        EXPECT_EQ(command.Get(4), 0x80000004u);
    }
}

TEST(ExternalEncoder, RefusesWhatItCannotServe) {
    Bridge old(sim::kChip141);
    std::array<uint32_t, 32> report{};
    EXPECT_EQ(old.Call(2, report.data()), 0u);
    EXPECT_EQ(report[3], 0u) << "no engines";
    ApplicationRecord wanted(24);
    wanted.Put(4, 1u).Put(16, &Count);
    uint64_t session = 0;
    EXPECT_EQ(old.Call(3, wanted.Address(), &session), 0x80000002u);
    EXPECT_EQ(old.Call(12), 0x80000002u);
    EXPECT_EQ(old.Call(7), 0x80000002u);
}

}  // namespace
}  // namespace mmd::external_encoder_test
