#include <cstdlib>
#include <gtest/gtest.h>
#include <set>
#include <thread>

#include "capability/control_panel.h"
#include "capability/queue_pause.h"
#include "engine_computer.h"
#include "frontend/d3d11/dxx_device.h"
#include "mmd/event_records.h"
#include "module/power_state_block.h"
#include "power/decode_power_queue.h"
#include "support/failing_heap.h"

// Events of the host count for all devices, whichever device is told, and also if memory runs out at that
// moment. `EngineComputer` is a computer that selects features for videos, and `Picture` describes a video:
// its size, and the best method of deinterlacing that may run. `FailingHeap(nth)` has allocation number `nth`
// fail; `HasFailed` is false if there were fewer.

namespace mmd::event_memory_test {
namespace {

constexpr uint32_t kPowerSetting = 9;  // the event for a change of the power scheme
/// Power schemes, by how much they favour video: `PowerStateBlock::videoPlaybackLevel`.
constexpr int32_t kSavesMost = 1, kBestQuality = 3;
/// The engine clock of a hot GPU, in units of 10 kHz: just 1 MHz.
constexpr uint32_t kThrottledClock = 100;

/// A change that the host reports with an event.
struct Change {
    const char* name;
    void (*post)(sim::Testbed& bed, GpuDevice& device);  ///< sends the event to this device
};

template <typename Event>
void Post(sim::Testbed& bed, GpuDevice& device, uint32_t type, const Event& event) {
    bed.Entries().PostEvent(&device, type, &event);
}

constexpr Change kChanges[] = {
    {"power",
     [](sim::Testbed& bed, GpuDevice& device) {
         using Event = HostPowerEvent;
         Post(bed, device, HostEvent::Power, Event{.told = Event::kSaving, .saving = Event::kSavesPower});
     }},
    {"choices", [](sim::Testbed& bed,
                   GpuDevice& device) { Post(bed, device, HostEvent::VideoSettings, HostVideoSettings()); }},
    {"displays",
     [](sim::Testbed& bed, GpuDevice& device) {
         constexpr HostDisplay kDisplay{.refreshRate = 60, .width = 3840, .height = 2160};
         Post(bed, device, HostEvent::Displays,
              HostDisplaysEvent{.count = 3, .displays = {kDisplay, kDisplay, kDisplay}});
     }},
    {"protection",
     [](sim::Testbed& bed, GpuDevice& device) {
         Post(bed, device, HostEvent::Protection, HostProtectionEvent{.state = HostProtectionEvent::kPlays});
     }},
    {"heat",
     [](sim::Testbed& bed, GpuDevice& device) {
         Post(bed, device, HostEvent::Heat, HostHeatEvent{.clock = kThrottledClock});
     }},
    {"power scheme",
     [](sim::Testbed& bed, GpuDevice& device) {
         Post(bed, device, kPowerSetting, PowerStateBlock{.acLine = 1, .videoPlaybackLevel = kSavesMost});
     }},
};

/// Events of the same types as four of the above, which the host may send before them. With their usual
/// values, they report that nothing is special, so the library must not confuse them with the later ones.
constexpr Change kEarlier[] = {
    {"power",
     [](sim::Testbed& bed, GpuDevice& device) { Post(bed, device, HostEvent::Power, HostPowerEvent()); }},
    {"displays", [](sim::Testbed& bed,
                    GpuDevice& device) { Post(bed, device, HostEvent::Displays, HostDisplaysEvent()); }},
    {"protection",
     [](sim::Testbed& bed, GpuDevice& device) {
         Post(bed, device, HostEvent::Protection, HostProtectionEvent());
     }},
    {"power scheme",
     [](sim::Testbed& bed, GpuDevice& device) {
         Post(bed, device, kPowerSetting, PowerStateBlock{.acLine = 1, .videoPlaybackLevel = kBestQuality});
     }},
};

/// A computer whose user wants all features. Changes of the test machine's own power source don't affect it.
/// `strategy` says whether a worker thread (`kByWorker`) or the calling one (`kByCaller`) selects the
/// features.
sim::HostDescription ComputerWith(const sim::Chip& chip, const char* strategy) {
    return {.chip = chip,
            .settings = {kDetailedPanel,
                         {"CameraShake_ENABLE_DEF", "1"},
                         {"EnabledPowerServices", "0"},
                         {"CmStrategyDecision", strategy}}};
}

/// Plays an interlaced video while something changes. `isQueued`: a video processor exists, so events are
/// queued until the next picture. `decodes`: the GPU also decodes the video.
class Player {
public:
    Player(const sim::HostDescription& description, bool isQueued, bool decodes = true)
        : computer_(description) {
        if (isQueued) computer_.manager.AddVideoProcessor();
        computer_.SetDisplays(1);
        if (decodes) {
            computer_.manager.OpenDevice(computer_.device, /*aboveSd=*/true);
            computer_.manager.RegisterDecodeStream(computer_.device, kFilm, 1);
            computer_.manager.NoteDecodedPicture(computer_.device, 1);
        }
        Show();
        // The driver already knows of changes that the library only hears of by events: three large displays,
        // and a user who switches off noise reduction.
        computer_.bed.ConnectDisplays({3, {3840, 2160, 32, 60, false}});
        for (const char* const row : {"DeNoise", "SRDeNoise"})
            if (computer_.bed.driver.FindFeature(row)) computer_.bed.driver.Choose(row, {.isOn = false});
    }

    /// Sends the event. Requests that workers would run later are run here, where memory runs out.
    void Tell(const Change& change) {
        computer_.manager.PauseQueue();
        change.post(computer_.bed, computer_.device);
        computer_.adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &computer_.device);
        computer_.manager.ResumeQueue();
    }
    /// While this device shows pictures, another one is open for a moment. Either of them gets the event.
    std::vector<uint32_t> TellAsOtherCloses(const Change& change, bool tellsOther) {
        {
            sim::Dx9Device& other = computer_.bed.OpenDx9();
            const BlitPause pause(computer_.device);
            change.post(computer_.bed, tellsOther ? *other.Library() : computer_.device);
            computer_.bed.CloseDx9(other);
        }
        Show();
        return Look();
    }
    /// The event comes right before the first picture of a video, which must take it into account.
    std::vector<uint32_t> TellAsFilmBegins(const Change& change, bool tellsOther) {
        GpuDevice& other = *computer_.bed.OpenDx9().Library();
        computer_.clock.Advance(std::chrono::seconds(5));  // the clocks drop after 2 seconds
        const QueuePause pause(computer_.device);  // the worker doesn't handle the event before the picture
        change.post(computer_.bed, tellsOther ? other : computer_.device);
        const BlitPause blit(computer_.device);
        computer_.manager.SetStreamInfoDX9(computer_.device, Picture(1280, 720, deint::kFiveFields));
        return Look();
    }
    /// Sends each event through a device that is closed at once, with `onThreads` in parallel, while this
    /// device shows pictures.
    std::vector<uint32_t> TellOfAll(bool onThreads) {
        std::vector<std::jthread> threads;
        for (const Change& earlier : kEarlier) {
            // Sends the earlier event to this device, and the one that counts to another.
            const auto tell = [&] {
                const Change& last =
                    *std::ranges::find(kChanges, std::string_view(earlier.name), &Change::name);
                for (int i = 0; i < 5; ++i) {
                    sim::Dx9Device& other = computer_.bed.OpenDx9();
                    earlier.post(computer_.bed, computer_.device);
                    last.post(computer_.bed, *other.Library());
                    computer_.bed.CloseDx9(other);
                }
            };
            if (onThreads)
                threads.emplace_back(tell);
            else
                tell();
        }
        for (int i = 0; i < 10; ++i) Show();
        threads.clear();
        Show();
        return Look();
    }
    void Show() {
        { const BlitPause pause(computer_.device); }  // handles queued events, as the start of a blit does
        computer_.manager.SetStreamInfoDX9(computer_.device, Picture(1920, 1080, deint::kFiveFields));
        computer_.adapter.Pool()->Flush(WorkerKind::CapabilityRequests, &computer_.device);
    }

    /// All that events change: the decoder's power level, all features, what the control panel offers, and
    /// the last requested clocks.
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

/// After memory ran out once, features, control panel and clocks must be as without the failure, from the
/// next pictures on. With MMD_EVERY_REQUEST set, each allocation fails once.
TEST(HostEvents, TakeEffectAfterEachFailedAllocation) {
    const bool isThorough = std::getenv("MMD_EVERY_REQUEST") != nullptr;
    std::set<std::string> felt;  // events that changed something
    for (const sim::Chip& chip : {sim::ChipFor(135, 1), sim::kChip141})
        for (const char* const strategy : {kByWorker, kByCaller})
            for (const bool isQueued : {false, true})
                for (const Change& change : kChanges) {
                    // What the event changes if no allocation fails.
                    const sim::HostDescription host = ComputerWith(chip, strategy);
                    Player undisturbed(host, isQueued);
                    const std::vector<uint32_t> before = undisturbed.Look();
                    undisturbed.Tell(change);
                    for (int i = 0; i < 2; ++i) undisturbed.Show();
                    const std::vector<uint32_t> wanted = undisturbed.Look();
                    if (wanted != before) felt.insert(change.name);

                    // The same event on further computers, where a later allocation fails each time.
                    for (const auto fails : {FailingHeap::Fails::Once, FailingHeap::Fails::FromThereOn}) {
                        bool hasFailed = true;
                        for (size_t nth = 1; hasFailed; nth += isThorough ? 1 : 1 + nth / 2) {
                            Player player(host, isQueued);
                            player.Look();
                            // The event comes while memory runs out, and two more pictures follow.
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
    EXPECT_EQ(felt.size(), std::size(kChanges)) << "each event must change features, panel or clocks";
}

/// Whether the device that shows a video gets the event or another one, the outcome must be the same.
TEST(HostEvents, ApplyToAllDevicesOfAnAdapter) {
    for (const sim::Chip& chip : {sim::kChip120, sim::kChip130, sim::kChip135, sim::kChip141})
        for (const char* const strategy : {kByWorker, kByCaller})
            for (const bool isQueued : {false, true})
                for (const Change& change : kChanges)
                    for (const auto tell : {&Player::TellAsOtherCloses, &Player::TellAsFilmBegins}) {
                        // What has changed after an event for this device, or for another one.
                        const auto lookAfter = [&](bool tellsOther) {
                            Player player(ComputerWith(chip, strategy), isQueued, /*decodes=*/false);
                            return (player.*tell)(change, tellsOther);
                        };
                        const std::vector<uint32_t> wanted = lookAfter(/*tellsOther=*/false);
                        EXPECT_EQ(lookAfter(/*tellsOther=*/true), wanted)
                            << change.name << " on " << chip.family << ", strategy " << strategy
                            << (tell == &Player::TellAsFilmBegins ? ", a video begins"
                                                                  : ", the other device closes");
                    }
}

TEST(HostEvents, ApplyWhenSentToSeveralDevicesInParallel) {
    for (const sim::Chip& chip : sim::kChipOfEachFamily)
        for (const char* const strategy : {kByWorker, kByCaller})
            for (const bool isQueued : {false, true}) {
                const auto lookAfter = [&](bool onThreads) {
                    return Player(ComputerWith(chip, strategy), isQueued, /*decodes=*/false)
                        .TellOfAll(onThreads);
                };
                const std::vector<uint32_t> wanted = lookAfter(/*onThreads=*/false);
                EXPECT_EQ(lookAfter(/*onThreads=*/true), wanted) << chip.family << ", strategy " << strategy;
            }
}

/// On Direct3D 11, each query to the driver allocates memory.
TEST(HostEvents, UpdateUserChoicesOnDirect3D11AfterEachFailedAllocation) {
    bool hasFailed = true;
    for (size_t nth = 1; hasFailed; ++nth) {
        sim::Testbed bed({.chip = sim::kChip141});
        GpuDevice& device = *bed.OpenDx11().Library();
        constexpr uint32_t kStrong = 1 << 4;  // a preset with a noise reduction of 80 %
        bed.driver.Choose("Preset", {.option = kStrong});
        {
            const FailingHeap heap(nth);
            const HostVideoSettings settings;
            EventDispatcher::Post(&device, HostEvent::VideoSettings, &settings);
            hasFailed = heap.HasFailed();
        }
        device.Adapter().Dispatcher().HandleQueuedEvents(device);  // as each blit does
        EXPECT_EQ(device.Adapter().Panel().GetStrengths().denoise, 80) << nth;
    }
}

}  // namespace
}  // namespace mmd::event_memory_test
