#include "power/decode_power_queue.h"

#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <thread>

#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "platform/clock.h"
#include "power/power_capability.h"
#include "services/thread_pool.h"
#include "simulator/host/testbed.h"

namespace mmd::decode_power_queue_test {
namespace {

using std::chrono::seconds;
using enum DecodePowerLevel;
using SettingTexts = std::vector<std::pair<std::string, std::string>>;

// Codes of requests to the kernel-mode driver.
constexpr uint32_t kSetLevel = 0x01001603;       ///< sets or releases a power level of the decode engine
constexpr uint32_t kQueryPower = 0x00C00001;     ///< asks whether clocks can be requested
constexpr uint32_t kEngineMessage = 0x00400160;  ///< requests clocks for an engine, or measures its activity
constexpr uint32_t kContextClocks = 0x00C00033;  ///< requests clocks for a context
constexpr uint32_t kPresentClocks = 0x00C00066;  ///< asks for the clocks that the GPU can sustain

// Offsets in `kEngineMessage`, in bytes.
constexpr size_t kMessageSize = 24, kMessageEngine = 36, kMessageKind = 40, kMessageClocks = 52;

/// The 32-bit value at this offset in bytes.
uint32_t WordAt(std::span<const std::byte> block, size_t offset) {
    uint32_t word = 0;
    std::memcpy(&word, block.subspan(offset).data(), sizeof(word));
    return word;
}

/// An answer of the driver with these values, each at its offset in bytes.
sim::FaultPlan::EscapeReply Words(std::vector<std::pair<size_t, uint32_t>> words) {
    return [=](std::span<const std::byte>, std::span<std::byte> output) {
        for (const auto& [offset, word] : words) std::memcpy(&output[offset], &word, sizeof(word));
        return 0u;
    };
}

/// A driver that supports power levels, but no clock requests.
sim::HostDescription WithLevels(SettingTexts settings = {}) {
    sim::HostDescription description{.settings = std::move(settings)};
    description.faults.Reply(kQueryPower, Words({}));
    return description;
}

/// A computer with one Direct3D 9 device.
struct Computer {
    explicit Computer(const sim::HostDescription& description) : bed(description) {}

    /// The levels that the driver was sent since the last call, from 1 (low) to 4 (highest): "+2-4" requests
    /// level 2 and releases level 4.
    std::string SentLevels() {
        adapter.Pool()->WaitIdle(WorkerKind::Power);
        std::string sent;
        for (const sim::EscapeCall& escape : bed.journal.escapes) {
            if (escape.code != kSetLevel) continue;
            constexpr size_t kIsRequested = 0, kLevel = 4;  // offsets
            sent += WordAt(escape.input, kIsRequested) != 0 ? '+' : '-';
            sent += std::to_string(WordAt(escape.input, kLevel) & 0xF);
        }
        bed.journal.escapes.clear();
        return sent;
    }

    platform::ManualClock clock;
    sim::Testbed bed;
    GpuDevice& device = *bed.OpenDx9().Library();
    AdapterCore& adapter = device.Adapter();
    DecodePowerQueue& queue = adapter.PowerQueue();
};

TEST(DecodePowerLevels, RiseAtOnceAndDropAfterADelay) {
    struct Step {
        const char* what;
        DecodePowerLevel level;
        int delay;         ///< of a lower level, in seconds
        int wait;          ///< after the request, in seconds
        const char* sent;  ///< see `SentLevels`
    };
    // Without a higher or another lower level in between, a lower level is sent 30 seconds after its request.
    const Step steps[] = {
        {"first level", Highest, 30, 0, "+4"},
        {"lower, before its delay ends", Middle, 30, 29, ""},
        {"the same level again doesn't restart the delay", Middle, 30, 1, "+2-4"},
        {"still lower", Low, 30, 29, ""},
        {"a higher level cancels the pending one", High, 30, 60, "+3-2"},
        {"lower", Middle, 30, 20, ""},
        {"another lower level restarts the delay", Low, 30, 29, ""},
        {"the last requested level is sent", Low, 30, 1, "+1-3"},
        {"higher", Middle, 30, 0, "+2-1"},
        {"lower, to be cancelled by the next request", Low, 30, 0, ""},
        {"a request for the current level cancels the pending one", Middle, 30, 60, ""},
        {"lower without a delay", Low, 0, 0, "+1-2"},
        {"no level is needed", None, 30, 0, "-1"},
    };
    // Requests are sent on the thread pool, or on the caller's thread.
    for (const char* queued : {"1", "0"}) {
        Computer computer(WithLevels({{"EnableWimPowerQueue", queued}}));
        EXPECT_EQ(computer.queue.GetCurrentLevel(), None);
        for (const Step& step : steps) {
            EXPECT_EQ(computer.queue.Post(computer.device, step.level, seconds(step.delay)), Status::Ok);
            computer.clock.Advance(seconds(step.wait));
            EXPECT_EQ(computer.SentLevels(), step.sent) << step.what;
        }
    }
}

/// An adapter that counts how often it decides which video features run.
class DecidingAdapter : public AdapterCore {
public:
    explicit DecidingAdapter(const sim::Testbed& bed) { Initialize(bed.recordA, bed.recordB); }
    int decisions = 0;

private:
    struct Manager : QualityManager {
        explicit Manager(int& count) : decisions(count) {}
        void UpdateAvailableModes(GpuDevice&) override { ++decisions; }
        int& decisions;
    };
    std::unique_ptr<QualityManager> CreateQualityManager() override {
        return std::make_unique<Manager>(decisions);
    }
};

/// A device whose driver accepts either every call or none.
struct RefusingDevice : GpuDevice {
    using GpuDevice::GpuDevice;
    uint32_t Escape(uint32_t, std::span<const std::byte>, std::span<std::byte>, EscapeOptions) override {
        return refuses;  // 0 is success
    }
    bool refuses = false;
};

/// The delay of one level (Middle) ends while the driver is still busy with another one (High). A third level
/// (Low) that is requested then must still wait for its own whole delay.
TEST(DecodePowerLevels, DropOnlyAfterTheWholeDelayIfTheDriverIsSlow) {
    // "0" sends each request during the call.
    Computer computer(WithLevels({{"EnableWimPowerQueue", "0"}}));
    computer.queue.Post(computer.device, Highest, seconds(0));
    computer.queue.Post(computer.device, Middle, seconds(30));

    // While the driver handles High, the clock advances until the delay of Middle is over.
    std::jthread time;
    const int64_t due = platform::Ticks() + 30 * platform::kTicksPerSecond;
    computer.bed.faults.Reply(kSetLevel, [&](std::span<const std::byte>, std::span<std::byte>) {
        if (!time.joinable()) time = std::jthread([&] { computer.clock.Advance(seconds(30)); });
        while (platform::Ticks() < due) std::this_thread::yield();
        std::this_thread::sleep_for(platform::ms(10));  // long enough for the timer to fire
        return 0u;
    });
    computer.queue.Post(computer.device, High, seconds(0));
    computer.queue.Post(computer.device, Low, seconds(30));
    time.join();
    EXPECT_EQ(computer.queue.GetCurrentLevel(), High);
    computer.clock.Advance(seconds(30));
    EXPECT_EQ(computer.queue.GetCurrentLevel(), Low);
}

TEST(DecodePowerLevels, AreComparedWithTheQueuedLevelNotTheCurrentOne) {
    Computer computer(WithLevels());
    ThreadPool& pool = *computer.adapter.Pool();
    pool.Pause(WorkerKind::Power);
    // While the queue is paused, none of these requests is sent. The second one must see that the first one
    // waits, and the third one that it asks for a lower level, which needs its delay.
    for (const DecodePowerLevel level : {High, High, Middle}) {
        EXPECT_EQ(computer.queue.Post(computer.device, level, seconds(30)), Status::Ok);
    }
    pool.Resume(WorkerKind::Power);
    EXPECT_EQ(computer.SentLevels(), "+3");
    computer.clock.Advance(seconds(30));
    EXPECT_EQ(computer.SentLevels(), "+2-3");
}

TEST(DecodePowerLevels, StayUnchangedWhenTheDriverRefusesARequest) {
    // Without queues, `Post` sends the request itself and returns the driver's answer.
    sim::Testbed bed({.settings = {{"EnableMMDQueues", "0"}}});
    DecidingAdapter adapter(bed);
    RefusingDevice device(adapter);
    DecodePowerQueue& queue = adapter.PowerQueue();
    EXPECT_EQ(queue.GetCurrentLevel(), High) << "before a device could request a level";
    queue.AttachDevice(device);
    // Each change of the level lets the adapter decide again which video features run.
    EXPECT_EQ(queue.Post(device, Low, seconds(0)), Status::Ok);
    device.refuses = true;
    EXPECT_EQ(queue.Post(device, High, seconds(30)), Status::Failed);
    EXPECT_EQ(queue.GetCurrentLevel(), Low);
    EXPECT_EQ(adapter.decisions, 1);
    device.refuses = false;
    EXPECT_EQ(queue.Post(device, High, seconds(30)), Status::Ok);
    EXPECT_EQ(queue.Post(device, High, seconds(30)), Status::Ok);  // already set, so nothing is decided again
    EXPECT_EQ(queue.GetCurrentLevel(), High);
    EXPECT_EQ(adapter.decisions, 2);
}

TEST(DecodePowerLevels, AreNotSentToDriversThatTakeClockRequests) {
    Computer computer({});  // by default, the simulated driver takes clock requests
    for (const DecodePowerLevel level : {Highest, Low}) {
        EXPECT_EQ(computer.queue.Post(computer.device, level, seconds(30)), Status::Ok);
        computer.clock.Advance(seconds(30));
    }
    EXPECT_EQ(computer.SentLevels(), "");
}

TEST(DecodePowerLevels, DropPendingRequestsOfClosedDevices) {
    Computer computer(WithLevels());
    sim::Dx9Device& second = computer.bed.OpenDx9();
    // A device requests the highest level, and then a low one, for which it has to wait when it's closed.
    computer.queue.Post(*second.Library(), Highest, seconds(30));
    computer.queue.Post(*second.Library(), Low, seconds(30));
    computer.bed.CloseDx9(second);
    computer.clock.Advance(seconds(30));
    EXPECT_EQ(computer.SentLevels(), "+4") << "the level that waited for its delay isn't sent";

    sim::Dx9Device& third = computer.bed.OpenDx9();
    computer.queue.Post(*third.Library(), Low, seconds(30));
    computer.queue.Post(computer.device, Low, seconds(30));
    computer.bed.CloseDx9(third);
    computer.clock.Advance(seconds(30));
    EXPECT_EQ(computer.SentLevels(), "+1-4") << "the first device has requested the same level";
}

/// Closing a device waits for this device's own tasks only. The worker has 500 tasks of other devices, one
/// after another, when the device is closed.
TEST(DecodePowerLevels, LetADeviceCloseWhileOthersKeepTheWorkerBusy) {
    static constexpr int kTasks = 500;
    /// A task of 2 ms that queues its successor until none are left.
    struct Busy : PoolTask {
        Busy(ThreadPool& workers, std::atomic<int>& left) : PoolTask(&left), pool(workers), rest(left) {}
        void Run() override {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            if (--rest > 0) pool.Push(WorkerKind::Power, std::make_unique<Busy>(pool, rest));
        }
        ThreadPool& pool;
        std::atomic<int>& rest;
    };
    Computer computer(WithLevels());
    sim::Dx9Device& second = computer.bed.OpenDx9();
    std::atomic<int> left = kTasks;
    computer.adapter.Pool()->Push(WorkerKind::Power, std::make_unique<Busy>(*computer.adapter.Pool(), left));
    computer.bed.CloseDx9(second);
    // Some tasks must still be left. Setting their number to 1 ends the test early: the present task is the
    // last.
    EXPECT_GT(left.exchange(1), 1) << "closing has waited for the tasks of other devices";
    computer.adapter.Pool()->WaitIdle(WorkerKind::Power);
}

TEST(DecodePowerLevels, MayBeRequestedWhileDevicesOpenAndClose) {
    Computer computer(WithLevels());
    computer.bed.journal.recording = false;
    const DecodePowerLevel levels[] = {Low, Middle, High, Highest};
    // Three devices request changing levels, each from a thread of its own.
    std::vector<std::thread> threads;
    std::vector<sim::Dx9Device*> devices;
    for (int i = 0; i < 3; ++i) devices.push_back(&computer.bed.OpenDx9());
    for (size_t i = 0; i < devices.size(); ++i) {
        threads.emplace_back([&, i] {
            // All four levels take turns, at once or with a delay of a second.
            for (size_t n = 0; n < 200; ++n) {
                computer.queue.Post(*devices[i]->Library(), levels[(n * 7 + i) % 4], seconds(n % 2));
            }
        });
    }
    // Meanwhile delays end, and another device opens and closes.
    for (int i = 0; i < 50; ++i) {
        computer.clock.Advance(seconds(1));
        computer.bed.CloseDx9(computer.bed.OpenDx9());
    }
    for (std::thread& thread : threads) thread.join();
    for (sim::Dx9Device* device : devices) computer.bed.CloseDx9(*device);

    // In the end, a request still takes effect.
    computer.queue.Post(computer.device, Highest, seconds(0));
    computer.adapter.Pool()->WaitIdle(WorkerKind::Power);
    EXPECT_EQ(computer.queue.GetCurrentLevel(), Highest);
}

/// Clocks in units of 10 kHz, and a load. The driver must get these values unchanged.
constexpr ClockRequest kClocks{.engine = 70000, .memory = 100000, .decode = 30000, .load = 7};

TEST(ClockRequests, NameEnginesByTheDriversNumbers) {
    Computer computer({});
    // {the library's number of the engine, the driver's}: graphics, decoding, fast encoding, JPEG, and a
    // decode engine that also encodes.
    const std::pair<uint32_t, uint32_t> kEngines[] = {{0, 0}, {1, 3}, {5, 10}, {8, 20}, {12, 22}};
    for (const auto& [engine, code] : kEngines) {
        EXPECT_EQ(
            computer.queue.RequestDecodeClocks(computer.device, kClocks, /*mode=*/1, EngineKind{engine}),
            Status::Ok);
        const sim::EscapeCall& sent = *computer.bed.journal.Last(kEngineMessage);
        EXPECT_EQ(WordAt(sent.input, kMessageSize), 92u);  // bytes of the whole message
        EXPECT_EQ(WordAt(sent.input, kMessageEngine), code) << engine;
        EXPECT_EQ(WordAt(sent.input, kMessageKind), 2u) << "a request in mode 0 is of kind 1, in mode 1 of 2";
        EXPECT_EQ(std::memcmp(&sent.input[kMessageClocks], &kClocks, sizeof(kClocks)), 0);
    }

    // Limits are sent by the same request, but in other fields.
    computer.queue.SendEngineLevelRequest(
        computer.device,
        {.lowestEngineClock = 1, .fewestUnits = 2, .highestVideoClock = 3, .highestDecodeClock = 4},
        /*mode=*/0, {});
    const sim::EscapeCall& limits = *computer.bed.journal.Last(kEngineMessage);
    constexpr size_t kLowestEngineClock = 52, kReserved = 56, kHighestVideoClock = 68,
                     kHighestDecodeClock = 76, kFewestUnits = 84;
    const std::pair<size_t, uint32_t> kWords[] = {{kMessageKind, 1},        {kLowestEngineClock, 1},
                                                  {kReserved, 0},           {kHighestVideoClock, 3},
                                                  {kHighestDecodeClock, 4}, {kFewestUnits, 2}};
    for (const auto& [offset, word] : kWords)
        EXPECT_EQ(WordAt(limits.input, offset), word) << "offset " << offset;
}

/// Decode engines get the offered clocks. Capability engines treat an offer as a failure.
TEST(ClockRequests, ReturnOtherClocksThatTheDriverOffers) {
    Computer computer({});
    struct Case {
        uint32_t result;  // of the driver
        Status decode;    // of `RequestDecodeClocks`
        Status system;    // of `RequestSystemClocks`, which capability engines use
    };
    constexpr uint32_t kDone = 0, kOffersOthers = 20, kFailed = 5;
    constexpr size_t kResult = 20, kOfferedEngineClock = 28, kOfferedMemoryClock = 32;  // offsets
    for (const Case& c :
         {Case{kDone, Status::Ok, Status::Ok}, Case{kOffersOthers, Status::Adjusted, Status::Failed},
          Case{kFailed, Status::Failed, Status::Failed}}) {
        computer.bed.faults.Reply(
            kEngineMessage,
            Words({{kResult, c.result}, {kOfferedEngineClock, 600}, {kOfferedMemoryClock, 800}}));
        EngineClocks offered;
        EXPECT_EQ(computer.queue.RequestDecodeClocks(computer.device, kClocks, /*mode=*/0, {}, &offered),
                  c.decode);
        EXPECT_EQ(offered.memory, c.decode == Status::Adjusted ? 800u : 0u);
        EXPECT_EQ(computer.queue.RequestSystemClocks(computer.device, kClocks, /*mode=*/0, {}), c.system);
    }
    computer.bed.faults.FailEscape(kEngineMessage);
    EXPECT_EQ(computer.queue.RequestDecodeClocks(computer.device, kClocks, /*mode=*/0, {}), Status::Ok)
        << "if the driver can't be reached, the engine still runs, with its current clocks";
}

TEST(ClockRequests, AreSentOnlyIfTheDriverAndTheSettingsTakeThem) {
    struct Case {
        const char* what;
        sim::HostDescription description;
        uint32_t mode;  // 0 and 1 are known
        Status status;
        bool isSent;  // a request that isn't sent counts as successful, unless its mode is unknown
    };
    // Requests are only for GPUs that don't raise their clocks themselves. Those of family 143 and later do,
    // and so does family 142 with the revisions 145 to 254. The setting
    // "Cm_EnableContextBasedPowerManagement" means the opposite of its name: with "0", clocks are requested
    // for contexts, and none for engines.
    const Case cases[] = {
        {"known mode", {}, 0, Status::Ok, true},
        {"unknown mode", {}, 2, Status::NotSupported, false},
        {"newer GPU", {.chip = sim::kChip143}, 0, Status::Ok, false},
        {"newer revision", {.chip = sim::ChipFor(142, 145)}, 0, Status::Ok, false},
        {"older revision", {.chip = sim::ChipFor(142, 1)}, 0, Status::Ok, true},
        {"newer GPU, but a setting enables requests",
         {.chip = sim::kChip143, .settings = {{"EnableClkRqstOstra10Above", "1"}}},
         0,
         Status::Ok,
         true},
        {"clocks are requested for contexts instead",
         {.settings = {{"Cm_EnableContextBasedPowerManagement", "0"}}},
         0,
         Status::Ok,
         false},
        {"the host's record has a table of clocks", {.cachedClocks = true}, 0, Status::Ok, false},
    };
    for (const Case& c : cases) {
        Computer computer(c.description);
        computer.bed.journal.escapes.clear();
        EXPECT_EQ(computer.queue.RequestDecodeClocks(computer.device, kClocks, c.mode, {}), c.status)
            << c.what;
        EXPECT_EQ(computer.bed.journal.Last(kEngineMessage) != nullptr, c.isSent) << c.what;
    }
}

TEST(ClockRequests, ForContextsReuseTheirPowerStateHandle) {
    // "0" lets clocks be requested for contexts, despite the setting's name.
    Computer computer({.settings = {{"Cm_EnableContextBasedPowerManagement", "0"}}});
    uint32_t handle = 0;
    EXPECT_EQ(RequestContextPowerState(computer.device, {.engine = 500, .memory = 600}, handle), Status::Ok);
    const uint32_t first = handle;
    EXPECT_NE(first, 0u);
    // The driver names the power state in its first answer. Later requests change the same one.
    EXPECT_EQ(RequestContextPowerState(computer.device, {.engine = 700, .memory = 800}, handle), Status::Ok);
    EXPECT_EQ(handle, first);
    const sim::EscapeCall& sent = *computer.bed.journal.Last(kContextClocks);
    constexpr size_t kKind = 24, kHandle = 28, kReserved8 = 32, kLowestEngineClock = 36,
                     kLowestMemoryClock = 40, kReserved48 = 72;
    constexpr uint32_t kContext = 3;
    // The reserved fields have fixed values for contexts.
    const std::pair<size_t, uint32_t> kWords[] = {{kKind, kContext},         {kHandle, first},
                                                  {kReserved8, 3},           {kLowestEngineClock, 700},
                                                  {kLowestMemoryClock, 800}, {kReserved48, 1}};
    for (const auto& [offset, word] : kWords) EXPECT_EQ(WordAt(sent.input, offset), word) << offset;

    computer.bed.faults.FailEscape(kContextClocks);
    EXPECT_EQ(RequestContextPowerState(computer.device, {}, handle), Status::Failed);
    EXPECT_EQ(handle, first);
}

TEST(SustainableClocks, AreReadFromBothFormsOfTheDriversAnswer) {
    struct Case {
        const char* what;
        std::vector<std::pair<size_t, uint32_t>> answer;  // {offset, value}
        std::optional<std::array<uint32_t, 3>> clocks;    // engine clock in MHz, compute units, memory clock
    };
    // Drivers fill in either the first two values or the other three. Clocks are in units of 10 kHz.
    constexpr size_t kEngine = 8, kUnits = 12, kOtherEngine = 16, kOtherMemory = 20, kOtherUnits = 24;
    const Case cases[] = {
        {"both forms",
         {{kEngine, 90000}, {kUnits, 16}, {kOtherEngine, 1}, {kOtherMemory, 2}, {kOtherUnits, 3}},
         {{900, 16, 0}}},
        {"second form",
         {{kEngine, 99}, {kUnits, 0}, {kOtherEngine, 80000}, {kOtherMemory, 70000}, {kOtherUnits, 8}},
         {{800, 8, 700}}},
        // Without compute units, the first form isn't complete. The second one lacks its engine clock.
        {"first form without units", {{kEngine, 90000}, {kUnits, 0}, {kOtherUnits, 8}}, {}},
        {"clock below 1 MHz", {{kEngine, 0}, {kUnits, 0}, {kOtherEngine, 99}, {kOtherUnits, 8}}, {}},
    };
    Computer computer({});
    for (const Case& c : cases) {
        computer.bed.faults.Reply(kPresentClocks, Words(c.answer));
        const auto clocks = computer.queue.QuerySustainableClocks(computer.device);
        ASSERT_EQ(clocks.has_value(), c.clocks.has_value()) << c.what;
        if (!clocks) continue;
        EXPECT_EQ((std::array{clocks->engine, clocks->units, clocks->memory}), *c.clocks) << c.what;
    }
    computer.bed.faults.FailEscape(kPresentClocks);
    EXPECT_FALSE(computer.queue.QuerySustainableClocks(computer.device));

    // If the host's record has a table of clocks, the driver isn't asked. The table begins with 12/20 of the
    // GPU's highest clock, 1200 MHz.
    Computer withTable({.cachedClocks = true});
    withTable.bed.journal.escapes.clear();
    EXPECT_EQ(withTable.queue.QuerySustainableClocks(withTable.device)->engine, 1200u * 12 / 20);
    EXPECT_EQ(withTable.bed.journal.Last(kPresentClocks), nullptr);
}

TEST(GpuActivity, IsMeasuredAndReportedByTheDriver) {
    using enum ActivityQuery;
    constexpr size_t kFilled = 4, kTotalLoad = 8, kVideoClock = 32, kStart = 36, kEnd = 44;  // of the answer
    constexpr uint32_t kStartActivity = 3, kReadActivity = 5;                                // kinds
    Computer computer({});
    // The answer's size in bytes (`kFilled`) is 64 unless the driver writes another one.
    computer.bed.faults.Reply(
        kEngineMessage,
        Words({{kTotalLoad, 50}, {kVideoClock, 400}, {kStart, 1}, {kStart + 4, 2}, {kEnd, 3}}));
    EngineActivity activity;
    EXPECT_EQ(computer.queue.QueryEngineState(computer.device, Start), Status::Ok);
    EXPECT_EQ(WordAt(computer.bed.journal.Last(kEngineMessage)->input, kMessageKind), kStartActivity);
    EXPECT_EQ(computer.queue.QueryEngineState(computer.device, Read, &activity), Status::Ok);
    EXPECT_EQ(WordAt(computer.bed.journal.Last(kEngineMessage)->input, kMessageKind), kReadActivity);
    EXPECT_EQ(activity.total, 50u);
    EXPECT_EQ(activity.videoClock, 400u);
    EXPECT_EQ(activity.start, 0x2'0000'0001u);  // times have 64 bits, the lower half first
    EXPECT_EQ(activity.end, 3u);

    computer.bed.faults.Reply(kEngineMessage, Words({{kFilled, 52}, {kTotalLoad, 60}}));
    EXPECT_EQ(computer.queue.QueryEngineState(computer.device, Stop, &activity), Status::Ok);
    EXPECT_EQ(activity.total, 50u) << "an answer with fewer than 56 filled bytes isn't used";
    computer.bed.faults.FailEscape(kEngineMessage);
    EXPECT_EQ(computer.queue.QueryEngineState(computer.device, Read), Status::Failed);
}

}  // namespace
}  // namespace mmd::decode_power_queue_test
