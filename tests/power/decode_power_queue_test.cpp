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

constexpr uint32_t kSetLevel = 0x01001603;
constexpr uint32_t kQueryPower = 0x00C00001;
constexpr uint32_t kEngineMessage = 0x00400160;
constexpr uint32_t kPresentClocks = 0x00C00066;

uint32_t WordAt(std::span<const std::byte> block, size_t offset) {
    uint32_t word = 0;
    std::memcpy(&word, block.subspan(offset).data(), sizeof(word));
    return word;
}

/// An answer with these values, each at its offset.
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

struct Computer {
    explicit Computer(const sim::HostDescription& description) : bed(description) {}

    /// The levels that the driver was given since the last call: "+" for each new one, "-" for the one it
    /// replaces.
    std::string SentLevels() {
        adapter.Pool()->WaitIdle(WorkerKind::Power);
        std::string sent;
        for (const sim::EscapeCall& escape : bed.journal.escapes) {
            if (escape.code != kSetLevel) continue;
            sent += WordAt(escape.input, 0) != 0 ? '+' : '-';
            sent += std::to_string(WordAt(escape.input, 4) & 0xF);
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

TEST(DecodePowerQueue, RaisesAtOnceAndLowersLater) {
    struct Step {
        const char* what;
        DecodePowerLevel level;
        int delay;
        int wait;  ///< afterwards, in seconds
        const char* sent;
    };
    const Step steps[] = {
        {"first", Highest, 30, 0, "+4"},
        {"down", Middle, 30, 29, ""},
        {"the same again doesn't start anew", Middle, 30, 1, "+2-4"},
        {"down again", Low, 30, 29, ""},
        {"up ends the wait", High, 30, 60, "+3-2"},
        {"down", Middle, 30, 20, ""},
        {"another one waits anew", Low, 30, 29, ""},
        {"the last one counts", Low, 30, 1, "+1-3"},
        {"up again", Middle, 30, 0, "+2-1"},
        {"the present level ends the wait", Low, 30, 0, ""},
        {"", Middle, 30, 60, ""},
        {"down without delay", Low, 0, 0, "+1-2"},
        {"nothing", None, 30, 0, "-1"},
    };
    // On the thread pool, and on the caller's thread.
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

/// An adapter that counts how often features are decided again.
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
struct PlainDevice : GpuDevice {
    using GpuDevice::GpuDevice;
    uint32_t Escape(uint32_t, std::span<const std::byte>, std::span<std::byte>, EscapeOptions) override {
        return refuses;
    }
    bool refuses = false;
};

/// The timer of one level fires while the driver is still busy with another one. The third level must wait
/// for its whole delay after that.
TEST(DecodePowerQueue, WaitsTheWholeDelayBehindASlowDriver) {
    Computer computer(WithLevels({{"EnableWimPowerQueue", "0"}}));
    computer.queue.Post(computer.device, Highest, seconds(0));
    computer.queue.Post(computer.device, Middle, seconds(30));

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

TEST(DecodePowerQueue, CountsFromTheLevelThatIsOnItsWay) {
    Computer computer(WithLevels());
    ThreadPool& pool = *computer.adapter.Pool();
    pool.Pause(WorkerKind::Power);
    for (const DecodePowerLevel level : {High, High, Middle}) {
        EXPECT_EQ(computer.queue.Post(computer.device, level, seconds(30)), Status::Ok);
    }
    pool.Resume(WorkerKind::Power);
    EXPECT_EQ(computer.SentLevels(), "+3");
    computer.clock.Advance(seconds(30));
    EXPECT_EQ(computer.SentLevels(), "+2-3");
}

TEST(DecodePowerQueue, KeepsTheLevelThatTheDriverRefusesToChange) {
    sim::Testbed bed({.settings = {{"EnableMMDQueues", "0"}}});
    DecidingAdapter adapter(bed);
    PlainDevice device(adapter);
    DecodePowerQueue& queue = adapter.PowerQueue();
    EXPECT_EQ(queue.GetCurrentLevel(), High) << "before anybody could ask for one";
    queue.AttachDevice(device);
    EXPECT_EQ(queue.Post(device, Low, seconds(0)), Status::Ok);
    device.refuses = true;
    EXPECT_EQ(queue.Post(device, High, seconds(30)), Status::Failed);
    EXPECT_EQ(queue.GetCurrentLevel(), Low);
    EXPECT_EQ(adapter.decisions, 1);
    device.refuses = false;
    EXPECT_EQ(queue.Post(device, High, seconds(30)), Status::Ok);
    EXPECT_EQ(queue.Post(device, High, seconds(30)), Status::Ok);
    EXPECT_EQ(queue.GetCurrentLevel(), High);
    EXPECT_EQ(adapter.decisions, 2);
}

TEST(DecodePowerQueue, SendsNoLevelsToADriverThatTakesClocks) {
    Computer computer({});
    for (const DecodePowerLevel level : {Highest, Low}) {
        EXPECT_EQ(computer.queue.Post(computer.device, level, seconds(30)), Status::Ok);
        computer.clock.Advance(seconds(30));
    }
    EXPECT_EQ(computer.SentLevels(), "");
}

TEST(DecodePowerQueue, ForgetsADeviceThatLeaves) {
    Computer computer(WithLevels());
    sim::Dx9Device& second = computer.bed.OpenDx9();
    computer.queue.Post(*second.Library(), Highest, seconds(30));
    computer.queue.Post(*second.Library(), Low, seconds(30));
    computer.bed.CloseDx9(second);
    computer.clock.Advance(seconds(30));
    EXPECT_EQ(computer.SentLevels(), "+4") << "what was posted is done, what waits is not";

    sim::Dx9Device& third = computer.bed.OpenDx9();
    computer.queue.Post(*third.Library(), Low, seconds(30));
    computer.queue.Post(computer.device, Low, seconds(30));
    computer.bed.CloseDx9(third);
    computer.clock.Advance(seconds(30));
    EXPECT_EQ(computer.SentLevels(), "+1-4") << "others' requests stay";
}

/// Other devices keep the worker busy.
TEST(DecodePowerQueue, LetsADeviceGoWhileOthersPlay) {
    static constexpr int kTasks = 500;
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
    EXPECT_GT(left.exchange(1), 1);
    computer.adapter.Pool()->WaitIdle(WorkerKind::Power);
}

TEST(DecodePowerQueue, ServesDevicesThatComeAndGo) {
    Computer computer(WithLevels());
    computer.bed.journal.recording = false;
    const DecodePowerLevel levels[] = {Low, Middle, High, Highest};
    std::vector<std::thread> threads;
    std::vector<sim::Dx9Device*> devices;
    for (int i = 0; i < 3; ++i) devices.push_back(&computer.bed.OpenDx9());
    for (size_t i = 0; i < devices.size(); ++i) {
        threads.emplace_back([&, i] {
            for (size_t n = 0; n < 200; ++n) {
                computer.queue.Post(*devices[i]->Library(), levels[(n * 7 + i) % 4], seconds(n % 2));
            }
        });
    }
    for (int i = 0; i < 50; ++i) {
        computer.clock.Advance(seconds(1));
        computer.bed.CloseDx9(computer.bed.OpenDx9());
    }
    for (std::thread& thread : threads) thread.join();
    for (sim::Dx9Device* device : devices) computer.bed.CloseDx9(*device);

    computer.queue.Post(computer.device, Highest, seconds(0));
    computer.adapter.Pool()->WaitIdle(WorkerKind::Power);
    EXPECT_EQ(computer.queue.GetCurrentLevel(), Highest);
}

constexpr ClockRequest kClocks{.engine = 70000, .memory = 100000, .decode = 30000, .load = 7};

TEST(ClockRequests, ReachTheEnginesOfTheDriver) {
    Computer computer({});
    const std::pair<uint32_t, uint32_t> kEngines[] = {{0, 0}, {1, 3}, {5, 10}, {8, 20}, {12, 22}};
    for (const auto& [engine, code] : kEngines) {
        EXPECT_EQ(computer.queue.RequestDecodeClocks(computer.device, kClocks, 1, EngineKind{engine}),
                  Status::Ok);
        const sim::EscapeCall& sent = *computer.bed.journal.Last(kEngineMessage);
        EXPECT_EQ(WordAt(sent.input, 24), 92u);
        EXPECT_EQ(WordAt(sent.input, 36), code) << engine;
        EXPECT_EQ(WordAt(sent.input, 40), 2u);
        EXPECT_EQ(std::memcmp(&sent.input[52], &kClocks, sizeof(kClocks)), 0);
    }

    computer.queue.SendEngineLevelRequest(
        computer.device,
        {.lowestEngineClock = 1, .fewestUnits = 2, .highestVideoClock = 3, .highestDecodeClock = 4}, 0, {});
    const sim::EscapeCall& limits = *computer.bed.journal.Last(kEngineMessage);
    const std::pair<size_t, uint32_t> kWords[] = {{40, 1}, {52, 1}, {56, 0}, {68, 3}, {76, 4}, {84, 2}};
    for (const auto& [offset, word] : kWords) EXPECT_EQ(WordAt(limits.input, offset), word) << offset;
}

TEST(ClockRequests, PassTheDriversAnswerOn) {
    Computer computer({});
    struct Case {
        uint32_t result;
        Status decode, system;
    };
    for (const Case& c : {Case{0, Status::Ok, Status::Ok}, Case{20, Status::Adjusted, Status::Failed},
                          Case{5, Status::Failed, Status::Failed}}) {
        computer.bed.faults.Reply(kEngineMessage, Words({{20, c.result}, {28, 600}, {32, 800}}));
        EngineClocks offered;
        EXPECT_EQ(computer.queue.RequestDecodeClocks(computer.device, kClocks, 0, {}, &offered), c.decode);
        EXPECT_EQ(offered.memory, c.decode == Status::Adjusted ? 800u : 0u);
        EXPECT_EQ(computer.queue.RequestSystemClocks(computer.device, kClocks, 0, {}), c.system);
    }
    computer.bed.faults.FailEscape(kEngineMessage);
    EXPECT_EQ(computer.queue.RequestDecodeClocks(computer.device, kClocks, 0, {}), Status::Ok)
        << "work goes on with the clocks that there are";
}

TEST(ClockRequests, AreSentOnlyWhereTheyCount) {
    struct Case {
        const char* what;
        sim::HostDescription description;
        uint32_t mode;
        Status status;
        bool isSent;
    };
    const Case cases[] = {
        {"known mode", {}, 0, Status::Ok, true},
        {"unknown mode", {}, 2, Status::NotSupported, false},
        {"newer GPU", {.chip = sim::kChip143}, 0, Status::Ok, false},
        {"newer revision", {.chip = sim::ChipFor(142, 145)}, 0, Status::Ok, false},
        {"older revision", {.chip = sim::ChipFor(142, 1)}, 0, Status::Ok, true},
        {"newer GPU by setting",
         {.chip = sim::kChip143, .settings = {{"EnableClkRqstOstra10Above", "1"}}},
         0,
         Status::Ok,
         true},
        {"by context", {.settings = {{"Cm_EnableContextBasedPowerManagement", "0"}}}, 0, Status::Ok, false},
        {"clock table of the host", {.cachedClocks = true}, 0, Status::Ok, false},
    };
    for (const Case& c : cases) {
        Computer computer(c.description);
        computer.bed.journal.escapes.clear();
        EXPECT_EQ(computer.queue.RequestDecodeClocks(computer.device, kClocks, c.mode, {}), c.status)
            << c.what;
        EXPECT_EQ(computer.bed.journal.Last(kEngineMessage) != nullptr, c.isSent) << c.what;
    }
}

TEST(ClockRequests, OfContextsKeepTheirPowerState) {
    Computer computer({.settings = {{"Cm_EnableContextBasedPowerManagement", "0"}}});
    uint32_t handle = 0;
    EXPECT_EQ(RequestContextPowerState(computer.device, {.engine = 500, .memory = 600}, handle), Status::Ok);
    const uint32_t first = handle;
    EXPECT_NE(first, 0u);
    EXPECT_EQ(RequestContextPowerState(computer.device, {.engine = 700, .memory = 800}, handle), Status::Ok);
    EXPECT_EQ(handle, first);
    const sim::EscapeCall& sent = *computer.bed.journal.Last(0x00C00033);
    const std::pair<size_t, uint32_t> kWords[] = {{24, 3},   {28, first}, {32, 3},
                                                  {36, 700}, {40, 800},   {72, 1}};
    for (const auto& [offset, word] : kWords) EXPECT_EQ(WordAt(sent.input, offset), word) << offset;

    computer.bed.faults.FailEscape(0x00C00033);
    EXPECT_EQ(RequestContextPowerState(computer.device, {}, handle), Status::Failed);
    EXPECT_EQ(handle, first);
}

TEST(DecodePowerQueue, FindsTheClocksThatLast) {
    struct Case {
        const char* what;
        std::vector<std::pair<size_t, uint32_t>> answer;
        std::optional<std::array<uint32_t, 3>> clocks;
    };
    const Case cases[] = {
        {"all", {{8, 90000}, {12, 16}, {16, 1}, {20, 2}, {24, 3}}, {{900, 16, 0}}},
        {"others", {{8, 99}, {12, 0}, {16, 80000}, {20, 70000}, {24, 8}}, {{800, 8, 700}}},
        {"no units", {{8, 90000}, {12, 0}, {24, 8}}, {}},
        {"no clock", {{8, 0}, {12, 0}, {16, 99}, {24, 8}}, {}},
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

    Computer withTable({.cachedClocks = true});
    withTable.bed.journal.escapes.clear();
    EXPECT_EQ(withTable.queue.QuerySustainableClocks(withTable.device)->engine, 1200u * 12 / 20);
    EXPECT_EQ(withTable.bed.journal.Last(kPresentClocks), nullptr);
}

TEST(DecodePowerQueue, ReadsTheActivityOfTheGpu) {
    using enum ActivityQuery;
    Computer computer({});
    computer.bed.faults.Reply(kEngineMessage, Words({{8, 50}, {32, 400}, {36, 1}, {40, 2}, {44, 3}}));
    EngineActivity activity;
    EXPECT_EQ(computer.queue.QueryEngineState(computer.device, Start), Status::Ok);
    EXPECT_EQ(WordAt(computer.bed.journal.Last(kEngineMessage)->input, 40), 3u);
    EXPECT_EQ(computer.queue.QueryEngineState(computer.device, Read, &activity), Status::Ok);
    EXPECT_EQ(WordAt(computer.bed.journal.Last(kEngineMessage)->input, 40), 5u);
    EXPECT_EQ(activity.total, 50u);
    EXPECT_EQ(activity.videoClock, 400u);
    EXPECT_EQ(activity.start, 0x2'0000'0001u);
    EXPECT_EQ(activity.end, 3u);

    computer.bed.faults.Reply(kEngineMessage, Words({{4, 52}, {8, 60}}));
    EXPECT_EQ(computer.queue.QueryEngineState(computer.device, Stop, &activity), Status::Ok);
    EXPECT_EQ(activity.total, 50u) << "an answer too short to hold it";
    computer.bed.faults.FailEscape(kEngineMessage);
    EXPECT_EQ(computer.queue.QueryEngineState(computer.device, Read), Status::Failed);
}

}  // namespace
}  // namespace mmd::decode_power_queue_test
