#include <array>
#include <chrono>
#include <future>
#include <gtest/gtest.h>
#include <memory>
#include <thread>
#include <vector>

#include "decode/codecs/codec_profiles.h"
#include "encode/framework/client_record.h"
#include "services/bytes.h"
#include "simulator/gpu/engines/video_engine.h"
#include "simulator/host/testbed.h"
#include "simulator/player/encoder_channel.h"
#include "support/packet_list.h"

namespace mmd::engine_jobs_test {
namespace {

/// An engine that does nothing: the tests look at the submissions in the journal.
struct SilentEngine final : sim::VideoEngine {
    void Run(sim::Work&) override {}
};

constexpr uint32_t kRegisters = 107;

/// An application that submits jobs to an engine through one of the interfaces.
class Application {
public:
    Application(uint32_t interfaceId, const sim::Chip& chip = sim::kChip143, sim::FaultPlan faults = {})
        : bed({.chip = chip, .faults = std::move(faults)}),
          device(bed.OpenDx11()),
          channel_(device, interfaceId) {
        EXPECT_TRUE(channel_);
        if (interfaceId != kRegisters)
            bed.gpu.SetEngine(sim::Engine::Packets, std::make_unique<SilentEngine>());
        for (sim::SurfaceHandle& surface : surfaces)
            surface = device.CreateSurface({.width = 64, .height = 64});
    }

    /// Returns the status in the record, or 1 if the interface has no such command.
    uint32_t Send(uint32_t number, size_t surfaceCount = 0) {
        Put(0, number);
        std::vector<sim::SurfaceHandle> sent;
        for (size_t i = 0; i < surfaceCount; ++i) sent.push_back(surfaces[i % surfaces.size()]);
        return channel_.Send(record_.data(), sent) == 0 ? Get<uint32_t>(16) : 1;
    }
    template <typename T>
    void Put(size_t offset, const T& value) {
        ClientRecord(record_.data()).Put(offset, value);
    }
    template <typename T>
    T Get(size_t offset) {
        return ClientRecord(record_.data()).Get<T>(offset);
    }

    sim::Testbed bed;
    sim::Dx11Device& device;
    std::array<sim::SurfaceHandle, 11> surfaces;

private:
    const sim::EncoderChannel channel_;
    std::array<std::byte, 128> record_{};
};

namespace messages {

enum : uint32_t { kVersion = 1, kSend, kAsk, kOpen, kClose, kRun };
constexpr uint32_t kFailed = 0x80000000, kInvalid = 0x80000002, kOtherVersion = 0x80000006;

struct Entry {
    uint32_t kind;
    const void* data;
};

TEST(EngineJobs, RunByMessagesWithThreeSurfaces) {
    Application application(105);
    ASSERT_EQ(application.Send(kOpen), 0u);
    const auto job = application.Get<uint64_t>(24);
    const std::array<uint32_t, 4> numbers{0, 7, 8, 9};
    const auto run = [&](std::vector<Entry> entries, size_t surfaces) {
        application.Put(8, job);
        application.Put(24, static_cast<uint32_t>(entries.size()));
        application.Put(32, entries.data());
        return application.Send(kRun, surfaces);
    };
    EXPECT_EQ(run({{1, &numbers}, {3, nullptr}, {2, nullptr}, {4, nullptr}}, 3), 0u);
    const std::vector<uint32_t> words = application.bed.journal.submissions.back().dwords;
    const auto addressAt = [&](size_t dword) { return uint64_t{words[dword]} << 32 | words[dword + 1]; };
    ASSERT_EQ(words.size(), 14u);
    EXPECT_EQ((std::vector(words.begin() + 3, words.begin() + 8)),
              (std::vector<uint32_t>{44, 0x3000006, 7, 8, 9}));
    const auto address = [&](size_t i) { return application.device.Facts(application.surfaces[i]).address; };
    EXPECT_EQ(addressAt(8), address(1)) << "the second entry's surface comes first in the message";
    EXPECT_EQ(addressAt(10), address(0));
    EXPECT_EQ(addressAt(12), address(2));

    EXPECT_EQ(run({{2, nullptr}, {3, nullptr}}, 3), kInvalid) << "one surface too many";
    EXPECT_EQ(run({{2, nullptr}, {3, nullptr}, {4, nullptr}}, 2), kInvalid) << "one too few";
    EXPECT_EQ(run({{5, nullptr}}, 0), kInvalid);
    EXPECT_EQ(run({{2, nullptr}, {3, nullptr}}, 2), kFailed) << "the engine wants three";

    application.Put(24, job + 1);
    EXPECT_EQ(application.Send(kClose), kInvalid);
    application.Put(24, job);
    EXPECT_EQ(application.Send(kClose), 0u);
    application.Put(24, job);
    EXPECT_EQ(application.Send(kClose), kInvalid) << "twice";
    EXPECT_EQ(application.Send(7), 1u);

    std::vector<uint32_t> sent;
    for (const auto& [type, packets] : PacketsOf(application.bed.journal.submissions))
        sent.insert(sent.end(), packets.size(), type);
    EXPECT_EQ(sent, (std::vector<uint32_t>{3, 3, 3, 0x1000001, 0x2000001, 0x3000006}));
}

TEST(EngineJobs, AgreeOnAVersionAndPassValuesToTheDriver) {
    Application application(105);
    struct Case {
        uint32_t wanted, answer, status;
    };
    for (const Case& row :
         {Case{0x10000, 0x10000, 0}, {0x10001, 0x10000, kOtherVersion}, {0, 5, kOtherVersion}}) {
        uint32_t answer = 5;
        application.Put(24, &row.wanted);
        application.Put(32, &answer);
        EXPECT_EQ(application.Send(kVersion), row.status);
        EXPECT_EQ(answer, row.answer);
    }
    uint64_t seen = 0;
    application.bed.faults.Reply(0x03005603, [&](std::span<const std::byte> input, std::span<std::byte>) {
        seen = At<uint64_t>(input, 4) + At<uint32_t>(input, 12) + At<uint32_t>(input, 16);
        return 0u;
    });
    application.bed.faults.Reply(0x03005703,
                                 [](std::span<const std::byte> input, std::span<std::byte> output) {
                                     Put(output, 4, At<uint64_t>(input, 4) + 1);
                                     return 0u;
                                 });
    const uint32_t second = 20;
    const struct {
        uint64_t first = 100;
        const uint32_t* second;
        uint32_t third = 3;
    } values{.second = &second};
    application.Put(24, &values);
    EXPECT_EQ(application.Send(kSend), 0u);
    EXPECT_EQ(seen, 123u);
    uint64_t answer = 0;
    uint64_t* place = &answer;
    application.Put(32, &place);
    EXPECT_EQ(application.Send(kAsk), 0u);
    EXPECT_EQ(answer, 101u);
    place = nullptr;
    EXPECT_EQ(application.Send(kAsk), kFailed);
}

TEST(EngineJobs, LeaveNothingBehindWhenTheHostRefuses) {
    for (const sim::Callback refused :
         {sim::Callback::DxxCreateContext, sim::Callback::DxxGetCommandBuffer}) {
        SCOPED_TRACE(sim::NameOf(refused));
        Application application(105);
        application.bed.faults.Fail(refused);
        EXPECT_EQ(application.Send(kOpen), kFailed);
        EXPECT_EQ(application.Get<uint64_t>(24), 0u);
        EXPECT_EQ(application.Send(kOpen), 0u) << "and is left open";
    }
}

}  // namespace messages

namespace pictures {

enum : uint32_t { kOpen = 101, kInitialize = 104, kEncode };
constexpr uint32_t kFailed = 0x80000001;

/// Hosts may move memory, so they must be told which picture the engine reads, and until when.
TEST(EngineJobs, KeepPicturesToBeCodedInMemory) {
    using enum sim::Callback;
    Application application(104);
    ASSERT_EQ(application.Send(kOpen), 0u);
    application.Put(8, application.Get<uint64_t>(24));
    application.Put(32, std::array<uint32_t, 2>{64, 64});
    ASSERT_EQ(application.Send(kInitialize), 0u);
    uint64_t number = 0;
    application.Put(104, &number);
    const size_t before = application.bed.journal.calls.size();
    ASSERT_EQ(application.Send(kEncode, 3), 0u);
    std::vector<sim::Callback> told;
    for (const sim::HostCall& call : std::span(application.bed.journal.calls).subspan(before)) {
        const bool isCommit = call.callback == DxxReleaseCommandBuffer;
        const bool isResidency = call.callback == DxxMakeResident || call.callback == DxxEvict;
        if (isCommit || isResidency) told.push_back(call.callback);
        EXPECT_TRUE(!isResidency || call.Record<DxxResidency>().count == 1);
    }
    EXPECT_EQ(told, (std::vector{DxxMakeResident, DxxReleaseCommandBuffer, DxxEvict}));
    application.bed.faults.Fail(DxxMakeResident, 2);
    EXPECT_EQ(application.Send(kEncode, 3), kFailed);
    EXPECT_EQ(application.Send(kEncode, 3), 0u);
    EXPECT_EQ(number, 2u);
}

}  // namespace pictures

namespace registers {

enum : uint32_t { kVersion = 100, kOpen, kClose, kLimits, kRun, kNothing };
constexpr uint32_t kFailed = 0x80000001, kInvalid = 0x80000003, kOtherVersion = 0x8000000A;

TEST(EngineJobs, RunByRegisters) {
    Application application(kRegisters);
    ASSERT_EQ(application.Send(kOpen), 0u);
    const auto stream = application.Get<uint64_t>(24);
    application.Put(8, stream);
    std::array<uint32_t, 18> numbers;
    for (uint32_t i = 0; i < numbers.size(); ++i) numbers[i] = 16 * i;
    application.Put(24, numbers);
    EXPECT_EQ(application.Send(kRun, 10), kInvalid);
    ASSERT_EQ(application.Send(kRun, 11), 0u);

    const std::vector<uint32_t> words = application.bed.journal.submissions.back().dwords;
    ASSERT_EQ(words.size(), 83u * 2);
    std::map<uint32_t, std::vector<uint32_t>> written;
    for (size_t i = 0; i < words.size(); i += 2) written[words[i]].push_back(words[i + 1]);
    EXPECT_EQ(words[words.size() - 2], 0x40004040u) << "the start comes last";
    EXPECT_EQ(written[0x4044], (std::vector<uint32_t>{0x10000 | 8 * 16}));
    EXPECT_EQ(written[0x4066], (std::vector<uint32_t>{13 << 16 | 12}));
    EXPECT_EQ(written[0x4062], (std::vector<uint32_t>{128, 128, 128, 64, 192, 64, 192, 0}));
    EXPECT_EQ(written[0x4063], (std::vector<uint32_t>{0, 4, 8, 18, 22, 26, 30, 1}));
    EXPECT_EQ(written[0x33004065], (std::vector<uint32_t>{1, 1, 1, 1, 1, 1, 1, 15}));
    const auto address = [&](size_t i) { return application.device.Facts(application.surfaces[i]).address; };
    EXPECT_EQ(written[0x40F2].back(), static_cast<uint32_t>(address(0)));
    EXPECT_EQ(written[0x40F4].back(), static_cast<uint32_t>(address(8)));
    EXPECT_EQ(written[0x4105].back(), static_cast<uint32_t>(address(10) >> 32));

    for (const auto callback : {sim::Callback::DxxAddAllocationRef, sim::Callback::DxxCommitCommandBuffer}) {
        application.bed.faults.Fail(callback);
        EXPECT_EQ(application.Send(kRun, 11), kFailed) << callback;
    }
    application.bed.faults.Fail(sim::Callback::DxxLockAllocation);
    EXPECT_EQ(application.Send(kRun, 11), 0u) << "it has run, whoever may read the results";

    std::array<uint32_t, 4> limits{};
    application.Put(24, &limits);
    EXPECT_EQ(application.Send(kLimits), 0u);
    EXPECT_EQ(limits, (std::array<uint32_t, 4>{0, 1920, 1080, 30}));
    application.Put(24, 0x20001u);
    EXPECT_EQ(application.Send(kVersion), kOtherVersion);
    application.Put(24, stream);
    EXPECT_EQ(application.Send(kClose), 0u);
    EXPECT_EQ(application.Send(kNothing), kInvalid) << "without its stream";
    EXPECT_EQ(application.Send(106), 1u);
}

TEST(EngineJobs, RunByRegistersWhileOthersUseTheDevice) {
    Application application(kRegisters);
    ASSERT_EQ(application.Send(kOpen), 0u);
    application.Put(8, application.Get<uint64_t>(24));
    sim::Gpu& gpu = application.bed.gpu;
    gpu.StandStill();
    std::thread job([&] { EXPECT_EQ(application.Send(kRun, 11), 0u); });
    constexpr uint64_t kFirstWork = 1;
    while (gpu.IsDone(kFirstWork)) std::this_thread::yield();  // until the job is submitted
    const auto other = std::async(std::launch::async, [&device = application.device] {
        device.DestroySurface(device.CreateSurface({.width = 64, .height = 64}));
    });
    EXPECT_EQ(other.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    gpu.Release();
    job.join();
}

TEST(EngineJobs, DontRunByRegistersOnGpusWithoutSuchWrites) {
    Application application(107, sim::kChip130);
    ASSERT_EQ(application.Send(kOpen), 0u);
    application.Put(8, application.Get<uint64_t>(24));
    EXPECT_EQ(application.Send(kRun, 11), kFailed);
}

}  // namespace registers

}  // namespace
}  // namespace mmd::engine_jobs_test
