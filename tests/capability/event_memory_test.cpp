#include <cstdlib>
#include <gtest/gtest.h>
#include <set>

#include "capability/control_panel.h"
#include "capability/queue_pause.h"
#include "engine_computer.h"
#include "frontend/d3d11/dxx_device.h"
#include "mmd/event_records.h"
#include "module/power_state_block.h"
#include "power/decode_power_queue.h"
#include "support/failing_heap.h"

// Memory that runs out while the host tells of something.

namespace mmd::event_memory_test {
namespace {

constexpr uint32_t kPowerSetting = 9;

struct Change {
    const char* name;
    void (*post)(EngineComputer& computer);
};

template <typename Event>
void Post(EngineComputer& computer, uint32_t type, const Event& event) {
    computer.bed.Entries().PostEvent(&computer.device, type, &event);
}

constexpr Change kChanges[] = {
    {"power",
     [](EngineComputer& computer) {
         using Event = HostPowerEvent;
         Post(computer, HostEvent::Power, Event{.told = Event::kSaving, .saving = Event::kSavesPower});
     }},
    {"choices",
     [](EngineComputer& computer) { Post(computer, HostEvent::VideoSettings, HostVideoSettings()); }},
    {"displays",
     [](EngineComputer& computer) {
         constexpr HostDisplay kDisplay{.refreshRate = 60, .width = 3840, .height = 2160};
         Post(computer, HostEvent::Displays,
              HostDisplaysEvent{.count = 3, .displays = {kDisplay, kDisplay, kDisplay}});
     }},
    {"protection",
     [](EngineComputer& computer) {
         Post(computer, HostEvent::Protection, HostProtectionEvent{.state = HostProtectionEvent::kPlays});
     }},
    {"heat", [](EngineComputer& computer) { Post(computer, HostEvent::Heat, HostHeatEvent{.clock = 100}); }},
    {"power scheme",
     [](EngineComputer& computer) {
         Post(computer, kPowerSetting, PowerStateBlock{.acLine = 1, .videoPlaybackLevel = 1});
     }},
};

/// Plays a film while something changes.
class Player {
public:
    Player(const sim::HostDescription& description, bool isQueued) : computer_(description) {
        if (isQueued) computer_.manager.AddHoldReference();
        computer_.SetDisplays(1);
        computer_.manager.OpenDevice(computer_.device, true);
        computer_.manager.RegisterDecodeStream(computer_.device, kFilm, 1);
        computer_.manager.TouchDecodeStream(computer_.device, 1);
        Show();
        computer_.bed.ConnectDisplays({3, {3840, 2160, 32, 60, false}});
        for (const char* const row : {"DeNoise", "SRDeNoise"})
            if (computer_.bed.driver.FindFeature(row)) computer_.bed.driver.Choose(row, {.isOn = false});
    }

    /// Workers' requests run here, where memory runs out.
    void Tell(const Change& change) {
        computer_.manager.PauseQueue();
        change.post(computer_);
        computer_.adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &computer_.device);
        computer_.manager.ResumeQueue();
    }
    void Show() {
        { const BlitPause pause(computer_.device); }
        computer_.manager.SetStreamInfoDX9(computer_.device, Picture(1920, 1080, 64));
        computer_.adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &computer_.device);
    }

    /// All modes, what the control panel offers, and the last clocks.
    std::vector<uint32_t> Look() {
        std::vector<uint32_t> seen{static_cast<uint32_t>(computer_.adapter.PowerQueue().GetCurrentLevel())};
        for (size_t i = 0; i < kVqFeatureCount; ++i) {
            const auto feature = static_cast<VqFeature>(i);
            seen.insert(seen.end(),
                        {computer_.manager.QuerySupported(feature), computer_.manager.QueryAvailable(feature),
                         computer_.manager.QueryCurrent(feature)});
        }
        for (const ControlPanel::Row& row : computer_.adapter.Panel().GetRows()) {
            const auto shown = computer_.bed.driver.FindFeature(row.entry.name.data());
            seen.insert(seen.end(), {row.entry.flags, row.state.enabled, shown ? shown->flags : 0});
        }
        const EngineComputer::Clocks sent = computer_.SentClocks();
        if (!sent.empty()) clocks_ = sent.back();
        seen.insert(seen.end(), clocks_.begin(), clocks_.end());
        return seen;
    }

private:
    EngineComputer computer_;
    EngineComputer::Clocks::value_type clocks_{};
};

/// What runs, is offered and asked for is then as if nothing had been refused, from the next pictures on.
/// With MMD_EVERY_REQUEST set, each request is refused once.
TEST(EventMemory, RunsOutWithoutALossOfEvents) {
    const bool isThorough = std::getenv("MMD_EVERY_REQUEST") != nullptr;
    std::set<std::string> felt;
    for (const sim::Chip& chip : {sim::ChipFor(135, 1), sim::kChip141})
        for (const char* const strategy : {"2", "3"})
            for (const bool isQueued : {false, true})
                for (const Change& change : kChanges) {
                    const sim::HostDescription host{.chip = chip,
                                                    .settings = {{"QMXNextVideoSettings_NA", "1"},
                                                                 {"CameraShake_ENABLE_DEF", "1"},
                                                                 {"CmStrategyDecision", strategy}}};
                    Player undisturbed(host, isQueued);
                    const std::vector<uint32_t> before = undisturbed.Look();
                    undisturbed.Tell(change);
                    for (int i = 0; i < 2; ++i) undisturbed.Show();
                    const std::vector<uint32_t> wanted = undisturbed.Look();
                    if (wanted != before) felt.insert(change.name);

                    for (const auto fails : {FailingHeap::Fails::Once, FailingHeap::Fails::FromThereOn}) {
                        bool hasFailed = true;
                        for (size_t nth = 1; hasFailed; nth += isThorough ? 1 : 1 + nth / 2) {
                            Player player(host, isQueued);
                            player.Look();
                            {
                                const FailingHeap heap(nth, fails);
                                player.Tell(change);
                                player.Show();
                                hasFailed = heap.HasFailed();
                            }
                            for (int i = 0; i < 2; ++i) player.Show();
                            ASSERT_EQ(player.Look(), wanted) << change.name << ", request " << nth << " on "
                                                             << chip.family << ", strategy " << strategy;
                        }
                    }
                }
    EXPECT_EQ(felt.size(), std::size(kChanges)) << "the others changed nothing";
}

/// There each question to the driver takes memory.
TEST(EventMemory, RunsOutWithoutALossOfChoicesOnDirect3D11) {
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; ++nth) {
        sim::Testbed bed({.chip = sim::kChip141});
        GpuDevice& device = *bed.OpenDx11().Library();
        bed.driver.Choose("Preset", {.option = 1 << 4});
        {
            const FailingHeap heap(nth);
            const HostVideoSettings settings;
            EventDispatcher::Post(&device, HostEvent::VideoSettings, &settings);
            hasFailed = heap.HasFailed();
        }
        device.Adapter().Dispatcher().HandleQueued(device);  // as each blit does
        EXPECT_EQ(device.Adapter().Panel().GetStrengths().denoise, 80) << nth;
    }
}

}  // namespace
}  // namespace mmd::event_memory_test
