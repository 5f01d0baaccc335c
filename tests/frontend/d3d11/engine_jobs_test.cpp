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

// The library's private interfaces for jobs of single engines.
constexpr uint32_t kSimpleEncodeInterface = 104, kMessageInterface = 105, kRegisterInterface = 107;

// Offsets in the record of a command, in bytes. `kData` and `kOutput` hold the command's arguments.
constexpr size_t kNumber = 0, kJob = 8, kStatus = 16, kData = 24, kOutput = 32;

/// An application that submits jobs to an engine through one of the interfaces.
class Application {
public:
    Application(uint32_t interfaceId, const sim::Chip& chip = sim::kChip143, sim::FaultPlan faults = {})
        : bed({.chip = chip, .faults = std::move(faults)}),
          device(bed.OpenDx11()),
          channel_(device, interfaceId) {
        EXPECT_TRUE(channel_);
        if (interfaceId != kRegisterInterface)
            bed.gpu.SetEngine(sim::Engine::Packets, std::make_unique<SilentEngine>());
        for (sim::SurfaceHandle& surface : surfaces)
            surface = device.CreateSurface({.width = 64, .height = 64});
    }

    static constexpr uint32_t kNoSuchCommand = 1;

    /// Sends command `number` with the first surfaces. Returns the status in the record, or `kNoSuchCommand`.
    uint32_t Send(uint32_t number, size_t surfaceCount = 0) {
        Put(kNumber, number);
        std::vector<sim::SurfaceHandle> sent;
        for (size_t i = 0; i < surfaceCount; ++i) sent.push_back(surfaces[i % surfaces.size()]);
        return channel_.Send(record_.data(), sent) == 0 ? Get<uint32_t>(kStatus) : kNoSuchCommand;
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

enum : uint32_t { kExchangeVersions = 1, kSendValues, kAskForValue, kOpen, kClose, kRun };
constexpr uint32_t kFailed = 0x80000000, kInvalid = 0x80000002, kWrongVersion = 0x80000006;

/// An argument of a run: numbers, or one of the surfaces that come with the command.
struct Entry {
    uint32_t kind;
    const void* data;
};
constexpr uint32_t kNumbers = 1, kFirstSurface = 2, kSecondSurface = 3, kThirdSurface = 4;

TEST(GpuEngineJobsByMessage, SendNumbersAndThreeSurfaceAddressesToTheEngine) {
    Application application(kMessageInterface);
    ASSERT_EQ(application.Send(kOpen), 0u);
    const auto job = application.Get<uint64_t>(kData);
    const std::array<uint32_t, 4> numbers{0, 7, 8, 9};  // the first one is reserved
    // Runs the job with these entries, and sends this many surfaces with the command.
    const auto run = [&](std::vector<Entry> entries, size_t surfaces) {
        application.Put(kJob, job);
        application.Put(kData, static_cast<uint32_t>(entries.size()));
        application.Put(kOutput, entries.data());
        return application.Send(kRun, surfaces);
    };
    EXPECT_EQ(run({{kNumbers, &numbers},
                   {kSecondSurface, nullptr},
                   {kFirstSurface, nullptr},
                   {kThirdSurface, nullptr}},
                  3),
              0u);

    // The engine's message has a header of three dwords, the size of the rest in bytes, the message's type,
    // the numbers, and the addresses with their high halves first.
    constexpr uint32_t kOpenMessage = 0x1000001, kCloseMessage = 0x2000001, kRunMessage = 0x3000006;
    const std::vector<uint32_t> words = application.bed.journal.submissions.back().dwords;
    const auto addressAt = [&](size_t dword) { return uint64_t{words[dword]} << 32 | words[dword + 1]; };
    ASSERT_EQ(words.size(), 14u);
    EXPECT_EQ((std::vector(words.begin() + 3, words.begin() + 8)),
              (std::vector<uint32_t>{44, kRunMessage, 7, 8, 9}));
    const auto address = [&](size_t i) { return application.device.Facts(application.surfaces[i]).address; };
    EXPECT_EQ(addressAt(8), address(1)) << "kFirstSurface was the second of the surfaces";
    EXPECT_EQ(addressAt(10), address(0));
    EXPECT_EQ(addressAt(12), address(2));

    // Runs whose entries don't match the surfaces are refused.
    EXPECT_EQ(run({{kFirstSurface, nullptr}, {kSecondSurface, nullptr}}, 3), kInvalid)
        << "one surface too many";
    EXPECT_EQ(run({{kFirstSurface, nullptr}, {kSecondSurface, nullptr}, {kThirdSurface, nullptr}}, 2),
              kInvalid)
        << "one surface too few";
    constexpr uint32_t kUnknownKind = 5;
    EXPECT_EQ(run({{kUnknownKind, nullptr}}, 0), kInvalid);
    EXPECT_EQ(run({{kFirstSurface, nullptr}, {kSecondSurface, nullptr}}, 2), kFailed)
        << "the engine needs three surfaces";

    application.Put(kData, job + 1);
    EXPECT_EQ(application.Send(kClose), kInvalid) << "a handle of no job";
    application.Put(kData, job);
    EXPECT_EQ(application.Send(kClose), 0u);
    application.Put(kData, job);
    EXPECT_EQ(application.Send(kClose), kInvalid) << "closed twice";
    constexpr uint32_t kUnknownCommand = 7;
    EXPECT_EQ(application.Send(kUnknownCommand), Application::kNoSuchCommand);

    // All that the engine got: opening, one run and closing. Each message begins with a packet of type 3.
    std::vector<uint32_t> sent;
    for (const auto& [type, packets] : PacketsOf(application.bed.journal.submissions))
        sent.insert(sent.end(), packets.size(), type);
    EXPECT_EQ(sent, (std::vector<uint32_t>{3, 3, 3, kOpenMessage, kCloseMessage, kRunMessage}));
}

TEST(GpuEngineJobsByMessage, NegotiateTheVersionAndPassValuesToTheKernelDriver) {
    Application application(kMessageInterface);
    // The library's version is 1.0: the major one is in the high half. It isn't told to applications
    // before 1.0.
    constexpr uint32_t kVersion1_0 = 0x10000, kVersion1_1 = 0x10001, kUnchanged = 5;
    struct Case {
        uint32_t wanted, answer, status;
    };
    for (const Case& row : {Case{kVersion1_0, kVersion1_0, 0},
                            {kVersion1_1, kVersion1_0, kWrongVersion},
                            {0, kUnchanged, kWrongVersion}}) {
        uint32_t answer = kUnchanged;
        application.Put(kData, &row.wanted);
        application.Put(kOutput, &answer);
        EXPECT_EQ(application.Send(kExchangeVersions), row.status);
        EXPECT_EQ(answer, row.answer);
    }

    // The simulated kernel-mode driver adds up the three values that it gets, and answers a question with its
    // number plus 1. The values lie at the offsets 4, 12 and 16 of a message, and an answer at 4.
    constexpr uint32_t kSendValuesEscape = 0x03005603, kAskForValueEscape = 0x03005703;
    uint64_t seen = 0;
    application.bed.faults.Reply(
        kSendValuesEscape, [&](std::span<const std::byte> input, std::span<std::byte>) {
            seen = At<uint64_t>(input, 4) + At<uint32_t>(input, 12) + At<uint32_t>(input, 16);
            return 0u;
        });
    application.bed.faults.Reply(kAskForValueEscape,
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
    application.Put(kData, &values);
    EXPECT_EQ(application.Send(kSendValues), 0u);
    EXPECT_EQ(seen, 123u) << "100 + 20 + 3";
    uint64_t answer = 0;
    uint64_t* place = &answer;
    application.Put(kOutput, &place);
    EXPECT_EQ(application.Send(kAskForValue), 0u);
    EXPECT_EQ(answer, 101u) << "the question was 100";
    place = nullptr;
    EXPECT_EQ(application.Send(kAskForValue), kFailed) << "without a place for the answer";
}

TEST(GpuEngineJobsByMessage, OpenOnTheSecondTryAfterTheHostRefusedTheFirst) {
    for (const sim::Callback refused :
         {sim::Callback::DxxCreateContext, sim::Callback::DxxGetCommandBuffer}) {
        SCOPED_TRACE(sim::NameOf(refused));
        Application application(kMessageInterface);
        application.bed.faults.Fail(refused);
        EXPECT_EQ(application.Send(kOpen), kFailed);
        EXPECT_EQ(application.Get<uint64_t>(kData), 0u) << "no handle";
        EXPECT_EQ(application.Send(kOpen), 0u) << "this job is left open, and ends with the interface";
    }
}

}  // namespace messages

namespace pictures {

// Command `kInitialize` has the size of the pictures, and `kEncode` where their numbers are written.
enum : uint32_t { kOpen = 101, kInitialize = 104, kEncode };
constexpr size_t kPictureSize = 32, kNumberAddress = 104;  // offsets
constexpr size_t kSurfaces = 3;                            // that come with `kEncode`
constexpr uint32_t kFailed = 0x80000001;

/// Hosts may move memory, so they must be told which picture the engine reads, and until when.
TEST(PicturesToEncode, StayResidentInGpuMemoryUntilTheirJobIsSubmitted) {
    using enum sim::Callback;
    Application application(kSimpleEncodeInterface);
    ASSERT_EQ(application.Send(kOpen), 0u);
    application.Put(kJob, application.Get<uint64_t>(kData));
    application.Put(kPictureSize, std::array<uint32_t, 2>{/*width=*/64, /*height=*/64});
    ASSERT_EQ(application.Send(kInitialize), 0u);
    uint64_t number = 0;
    application.Put(kNumberAddress, &number);

    // The host is told to keep the picture in GPU memory before the commands are submitted, and to let it go
    // after that.
    const size_t before = application.bed.journal.calls.size();
    ASSERT_EQ(application.Send(kEncode, kSurfaces), 0u);
    std::vector<sim::Callback> told;
    for (const sim::HostCall& call : std::span(application.bed.journal.calls).subspan(before)) {
        const bool isCommit = call.callback == DxxReleaseCommandBuffer;
        const bool isResidency = call.callback == DxxMakeResident || call.callback == DxxEvict;
        if (isCommit || isResidency) told.push_back(call.callback);
        EXPECT_TRUE(!isResidency || call.Record<DxxResidency>().count == 1);
    }
    EXPECT_EQ(told, (std::vector{DxxMakeResident, DxxReleaseCommandBuffer, DxxEvict}));

    // If the host has no GPU memory for a picture, it isn't encoded and gets no number. The library asks a
    // second time after a refusal, so the host refuses twice.
    application.bed.faults.Fail(DxxMakeResident, /*times=*/2);
    EXPECT_EQ(application.Send(kEncode, kSurfaces), kFailed);
    EXPECT_EQ(application.Send(kEncode, kSurfaces), 0u);
    EXPECT_EQ(number, 2u) << "one picture was encoded before";
}

}  // namespace pictures

namespace registers {

enum : uint32_t { kExchangeVersions = 100, kOpen, kClose, kGetLimits, kRun, kDoNothing };
constexpr uint32_t kFailed = 0x80000001, kInvalid = 0x80000003, kWrongVersion = 0x8000000A;
constexpr size_t kJobSurfaces = 11;  // eight pictures that the engine reads, and three results

TEST(GpuEngineJobsByRegister, WriteNumbersAndSurfaceAddressesToTheRegisters) {
    Application application(kRegisterInterface);
    ASSERT_EQ(application.Send(kOpen), 0u);
    const auto job = application.Get<uint64_t>(kData);
    application.Put(kJob, job);
    std::array<uint32_t, 18> numbers;
    // Multiples of 16, as the registers have no space for the lowest 4 bits of some numbers.
    for (uint32_t i = 0; i < numbers.size(); ++i) numbers[i] = 16 * i;
    application.Put(kData, numbers);
    EXPECT_EQ(application.Send(kRun, kJobSurfaces - 1), kInvalid) << "one surface too few";
    ASSERT_EQ(application.Send(kRun, kJobSurfaces), 0u);

    // The commands are pairs of a register and its value. A register's highest byte says what to do with the
    // value: 0 writes it, 0x33 waits for it, and 0x40 starts the engine.
    const std::vector<uint32_t> words = application.bed.journal.submissions.back().dwords;
    constexpr size_t kPairs = 83;
    ASSERT_EQ(words.size(), kPairs * 2);
    std::map<uint32_t, std::vector<uint32_t>> written;
    for (size_t i = 0; i < words.size(); i += 2) written[words[i]].push_back(words[i + 1]);
    EXPECT_EQ(words[words.size() - 2], 0x40004040u) << "the start comes last";
    // The application's numbers 8, 12 and 13, in the engine's bit fields. 0x10000 says that number 8 isn't 0.
    EXPECT_EQ(written[0x4044], (std::vector<uint32_t>{0x10000 | 8 * 16}));
    EXPECT_EQ(written[0x4066], (std::vector<uint32_t>{13 << 16 | 12}));
    // For each of the eight pictures, two registers say how the engine uses it. Only the engine knows what
    // the values select. A third one is waited for, until the engine has the picture's address.
    constexpr uint32_t kDistance = 0x4062, kPlace = 0x4063, kWaitUntilDone = 0x33004065;
    EXPECT_EQ(written[kDistance], (std::vector<uint32_t>{128, 128, 128, 64, 192, 64, 192, 0}));
    EXPECT_EQ(written[kPlace], (std::vector<uint32_t>{0, 4, 8, 18, 22, 26, 30, 1}));
    EXPECT_EQ(written[kWaitUntilDone], (std::vector<uint32_t>{1, 1, 1, 1, 1, 1, 1, 15}));
    // Addresses of the last picture, which is the first surface, of the first result, and of the last one.
    constexpr uint32_t kPictureAddress = 0x40F2, kFirstResultAddress = 0x40F4,
                       kLastResultAddressHigh = 0x4105;
    const auto address = [&](size_t i) { return application.device.Facts(application.surfaces[i]).address; };
    EXPECT_EQ(written[kPictureAddress].back(), static_cast<uint32_t>(address(0)));
    EXPECT_EQ(written[kFirstResultAddress].back(), static_cast<uint32_t>(address(8)));
    EXPECT_EQ(written[kLastResultAddressHigh].back(), static_cast<uint32_t>(address(10) >> 32));

    // A job fails if the host refuses its commands, but not if it refuses to lock the results afterwards.
    for (const auto callback : {sim::Callback::DxxAddAllocationRef, sim::Callback::DxxCommitCommandBuffer}) {
        application.bed.faults.Fail(callback);
        EXPECT_EQ(application.Send(kRun, kJobSurfaces), kFailed) << callback;
    }
    application.bed.faults.Fail(sim::Callback::DxxLockAllocation);
    EXPECT_EQ(application.Send(kRun, kJobSurfaces), 0u) << "the engine has run the job";

    // The remaining commands.
    std::array<uint32_t, 4> limits{};
    application.Put(kData, &limits);
    EXPECT_EQ(application.Send(kGetLimits), 0u);
    EXPECT_EQ(limits, (std::array<uint32_t, 4>{0, 1920, 1080, 30}))
        << "reserved, width, height, pictures a second";
    constexpr uint32_t kVersion2_1 = 0x20001, kUnknownCommand = 106;
    application.Put(kData, kVersion2_1);
    EXPECT_EQ(application.Send(kExchangeVersions), kWrongVersion);
    application.Put(kData, job);
    EXPECT_EQ(application.Send(kClose), 0u);
    EXPECT_EQ(application.Send(kDoNothing), kInvalid) << "the job is closed";
    EXPECT_EQ(application.Send(kUnknownCommand), Application::kNoSuchCommand);
}

TEST(GpuEngineJobsByRegister, LetOtherThreadsCreateSurfacesWhileTheyRun) {
    Application application(kRegisterInterface);
    ASSERT_EQ(application.Send(kOpen), 0u);
    application.Put(kJob, application.Get<uint64_t>(kData));
    sim::Gpu& gpu = application.bed.gpu;
    gpu.StandStill();  // the job can't end before `Release`
    std::thread job([&] { EXPECT_EQ(application.Send(kRun, kJobSurfaces), 0u); });
    constexpr uint64_t kFirstWork = 1;
    while (gpu.IsDone(kFirstWork)) std::this_thread::yield();  // until the job is submitted
    const auto other = std::async(std::launch::async, [&device = application.device] {
        device.DestroySurface(device.CreateSurface({.width = 64, .height = 64}));
    });
    EXPECT_EQ(other.wait_for(std::chrono::seconds(5)), std::future_status::ready);
    gpu.Release();
    job.join();
}

TEST(GpuEngineJobsByRegister, FailOnOldGpusWithoutRegisterWrites) {
    Application application(kRegisterInterface, sim::kChip130);
    ASSERT_EQ(application.Send(kOpen), 0u);
    application.Put(kJob, application.Get<uint64_t>(kData));
    EXPECT_EQ(application.Send(kRun, kJobSurfaces), kFailed);
}

}  // namespace registers

}  // namespace
}  // namespace mmd::engine_jobs_test
