#include "power/event_dispatcher.h"

#include <chrono>
#include <gtest/gtest.h>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "mmd/adapter_records.h"
#include "module/object_registry.h"
#include "module/recording_adapter.h"
#include "platform/clock.h"
#include "power/computer_state.h"
#include "services/thread_pool.h"

namespace mmd::event_dispatcher_test {
namespace {

using sim::Testbed;

using SettingTexts = std::vector<std::pair<std::string, std::string>>;
using EventData = HostRecord<532>;

/// Without queues, events are handled during the host's call.
const SettingTexts kHandledAtOnce{{"EnableMMDQueues", "0"}};

// Types of events, and offsets of fields in their records.
constexpr uint32_t kPower = 1, kVideoSettings = 2, kUnknownType = 3, kDisplays = 5, kProtection = 6,
                   kHeat = 7;
constexpr uint32_t kPowerSetting = 9;  ///< from the system, not from the host
constexpr size_t kProtectionState = 4;
constexpr size_t kHeatKind = 0, kHeatClock = 4;
constexpr size_t kAcLine = 0, kPlaybackLevel = 16;  ///< of a power setting
constexpr size_t kDisplayCount = 4, kFirstDisplay = 32, kRefreshRate = 4, kWidth = 8;
constexpr uint32_t kSlower = 64;  ///< kind of heat event: the GPU was slowed down

/// An event's record with these 32-bit values, each at its offset in bytes.
EventData WithWords(std::initializer_list<std::pair<size_t, uint32_t>> words) {
    EventData data;
    for (const auto& [offset, word] : words) data.Put(offset, word);
    return data;
}

/// An adapter with two devices, A and B. `adapter.Notes()` returns the calls that events have caused since it
/// was last called, each with its device and perhaps a value, such as "heat(A 800) ".
///
/// The control panel reads the states of features ("read") and the user's choices ("refresh"), and publishes
/// what it offers ("publish") and whether videos may use the display plane below the desktop ("broadcast").
/// The capability engine, which chooses the video features that run, chooses anew ("modes"), or reacts to one
/// type of event: "power", "settings", "displays", "state" (of protection), "heat" or "policy" (of the power
/// scheme).
struct Computer {
    explicit Computer(const SettingTexts& settings, RecordingAdapter::Answers answers = {})
        : bed({.settings = settings}), adapter(bed, answers) {}

    void Post(uint32_t type, const EventData& data = {}) { Post(type, &data.bytes); }
    void Post(uint32_t type, const void* data) { bed.Entries().PostEvent(&device, type, data); }

    Testbed bed;
    RecordingAdapter adapter;
    NamedDevice device{adapter, 'A'};
    NamedDevice other{adapter, 'B'};
    EventDispatcher& dispatcher = adapter.Dispatcher();
};

TEST(HostEvents, SupportedTypesAreReportedToTheHost) {
    struct Case {
        SettingTexts settings;
        std::vector<uint32_t> types;  // their number, then the types
    };
    const Case cases[] = {
        {{}, {5, kPower, kVideoSettings, kDisplays, kProtection, kHeat}},
        {{{"RegisterForSupportedEvents", "0"}}, {0}},
        {{{"Devazizev", "1"}}, {0}},  // turns off all that would react to events
    };
    for (const Case& expected : cases) {
        Computer computer(expected.settings);
        std::vector<uint32_t> types(6, 99);  // 99: not written
        computer.bed.Entries().GetSupportedEvents(&computer.device, types.data());
        types.resize(expected.types.size());
        EXPECT_EQ(types, expected.types);
    }
}

TEST(HostEvents, AreHandledDuringTheCallWhenQueuesAreOff) {
    Computer computer(kHandledAtOnce);
    struct Case {
        uint32_t type;
        EventData data;
        const char* notes;  // recorded calls, each with its device and value
    };
    const Case cases[] = {
        {kPower, {}, "modes(A) publish(A) power(A) "},
        // 128 is the size of the event's data.
        {kVideoSettings, {}, "read(A 128) refresh(A) publish(A) settings(A) "},
        {kUnknownType, {}, ""},
        {kDisplays, {}, "displays(A) "},
        {kProtection, {}, "state(A) "},
        {kHeat, WithWords({{kHeatKind, kSlower}, {kHeatClock, 800}}), "heat(A 800) "},
        {kHeat, WithWords({{kHeatKind, 63}, {kHeatClock, 800}}), ""},     // another kind of heat event
        {kHeat, WithWords({{kHeatKind, kSlower}, {kHeatClock, 0}}), ""},  // no clock
        {kPowerSetting, WithWords({{kPlaybackLevel, 3}}), "policy(A 3) "},
        {0x80000001, {}, ""},  // unknown type
    };
    for (const Case& expected : cases) {
        computer.Post(expected.type, expected.data);
        EXPECT_EQ(computer.adapter.Notes(), expected.notes) << expected.type;
    }
    for (const uint32_t type : {kVideoSettings, kDisplays, kProtection, kHeat, kPowerSetting})
        computer.Post(type, nullptr);
    EXPECT_EQ(computer.adapter.Notes(), "") << "events without their record are ignored";
    computer.Post(kPower, nullptr);
    EXPECT_EQ(computer.adapter.Notes(), "modes(A) publish(A) power(A) ")
        << "power events without a record use the last one";
}

TEST(HostEvents, UpdateTheStateOfProtectionPowerAndDisplays) {
    Computer computer(kHandledAtOnce);
    computer.Post(kProtection, WithWords({{kProtectionState, 2}}));  // protected video plays
    EXPECT_TRUE(computer.adapter.Computer().IsProtected());
    computer.Post(kProtection, WithWords({{kProtectionState, 4}}));  // none does
    EXPECT_FALSE(computer.adapter.Computer().IsProtected());

    computer.Post(kPowerSetting, WithWords({{kAcLine, 1}, {kPlaybackLevel, 3}}));
    EXPECT_FALSE(computer.adapter.Computer().IsOnBattery());
    EXPECT_EQ(computer.adapter.Computer().PlaybackLevel(), 3u);

    // The host sets the count, which may be larger than the number of displays in the data: six.
    for (const uint32_t count : {9u, 0xFFFFFFFFu, 2u}) {
        EventData data = WithWords({{kDisplayCount, count}});
        for (uint32_t i = 0; i < 6; ++i) {
            data.Put(kFirstDisplay + sizeof(HostDisplay) * i,
                     HostDisplay{.flags = i, .refreshRate = 60, .width = 1920});
        }
        computer.Post(kDisplays, data);
        const auto displays = computer.adapter.Computer().Displays();
        for (uint32_t i = 0; i < displays.size(); ++i) {
            EXPECT_EQ(displays[i].refreshRate, i < count ? 60u : 0u) << count;
            EXPECT_EQ(displays[i].flags, i < count ? i : 0u) << count;
        }
    }
}

TEST(HostEvents, AreQueuedOnlyIfTheCapabilityEngineWantsIt) {
    const EventData protectedVideoPlays = WithWords({{kProtectionState, 1}});
    // No value: there is no capability engine.
    for (const std::optional<bool> queues :
         {std::optional<bool>{}, std::optional(false), std::optional(true)}) {
        Computer computer({}, {.queuesHostEvents = queues});
        // An event is handled at once, or later by `HandleQueuedEvents`, or never.
        computer.Post(kProtection, protectedVideoPlays);
        EXPECT_EQ(computer.adapter.Notes(), queues == false ? "state(A) " : "");
        EXPECT_EQ(computer.adapter.Computer().IsProtected(), queues == false);
        computer.dispatcher.HandleQueuedEvents(computer.device);
        EXPECT_EQ(computer.adapter.Notes(), queues == true ? "state(A) " : "");
        EXPECT_EQ(computer.adapter.Computer().IsProtected(), queues.has_value())
            << "without an engine the event is lost";
    }
}

TEST(HostEvents, InTheQueueUpdateTheControlPanelAtOnce) {
    Computer computer({}, {.queuesHostEvents = true});
    // These calls let the control panel show the new state. Those of the capability engine are missing.
    computer.Post(kPower);
    EXPECT_EQ(computer.adapter.Notes(), "modes(A) publish(A) broadcast(A) ");
    computer.Post(kVideoSettings);
    EXPECT_EQ(computer.adapter.Notes(), "read(A 128) refresh(A) publish(A) broadcast(A) ");
    computer.Post(kPowerSetting, WithWords({{kPlaybackLevel, 2}}));
    EXPECT_EQ(computer.adapter.Computer().PlaybackLevel(), 2u);
    computer.Post(kHeat, WithWords({{kHeatKind, kSlower}, {kHeatClock, 800}}));
    EXPECT_EQ(computer.adapter.Notes(), "");

    // The capability engine reacts once the thread pool handles the events.
    computer.dispatcher.HandleQueuedEventsAsync();
    computer.adapter.Pool()->WaitIdle(WorkerKind::Events);
    EXPECT_EQ(computer.adapter.Notes(), "power(A) settings(A) policy(A 2) heat(A 800) ");
}

/// Usually a blit handles the queued events. Here there is none, as on devices that only decode.
TEST(HostEvents, AreHandledOnceSixteenAreQueued) {
    Computer computer({}, {.queuesHostEvents = true});
    ThreadPool& pool = *computer.adapter.Pool();
    const auto count = [&] { return pool.CountFor(WorkerKind::Events, &computer.dispatcher); };
    for (int i = 0; i < 5; ++i) computer.Post(kProtection, WithWords({{kProtectionState, 1}}));
    EXPECT_EQ(count(), 5u);  // they wait for a blit
    // The last of these is the sixteenth.
    for (int i = 0; i < 11; ++i) computer.Post(kProtection, WithWords({{kProtectionState, 1}}));
    EXPECT_TRUE(platform::WaitUntil([&] { return count() == 0; }, std::chrono::minutes(1)));
    pool.WaitIdle(WorkerKind::Events);
    EXPECT_TRUE(computer.adapter.Computer().IsProtected());
}

TEST(HostEvents, OlderQueuedOnesDoNotOverwriteNewerOnes) {
    Computer computer({}, {.queuesHostEvents = true});
    computer.Post(kProtection, WithWords({{kProtectionState, 1}}));
    // A protected video has begun while events are queued. It ends when they are handled at once again: the
    // empty record says that none plays.
    computer.adapter.SetQueuesHostEvents(false);
    computer.Post(kProtection);
    computer.dispatcher.HandleQueuedEvents(computer.device);
    EXPECT_EQ(computer.adapter.Notes(), "state(A) state(A) ");
    EXPECT_FALSE(computer.adapter.Computer().IsProtected()) << "the state of the last event";
}

/// The host posts an event to one device while videos play on another. The first device may be closed before
/// the event is handled.
TEST(HostEvents, QueuedForOneDeviceAreHandledWhenAnotherOneWorks) {
    Computer computer({}, {.queuesHostEvents = true});
    computer.Post(kProtection, WithWords({{kProtectionState, 1}}));
    computer.dispatcher.HandleQueuedEvents(computer.other);
    EXPECT_EQ(computer.adapter.Notes(), "state(A) ");
    EXPECT_TRUE(computer.adapter.Computer().IsProtected());

    // An event that waits is handled when its device is destroyed: protection has ended.
    computer.Post(kProtection);
    computer.adapter.OnDeviceDestroyed(computer.device);
    EXPECT_FALSE(computer.adapter.Computer().IsProtected());
    EXPECT_EQ(computer.adapter.Notes(), "state(A) ");
    computer.dispatcher.HandleQueuedEvents(computer.other);
    EXPECT_EQ(computer.adapter.Notes(), "") << "the event was handled before its device was destroyed";

    // Purged events are never handled.
    computer.Post(kProtection);
    computer.dispatcher.PurgeAll();
    computer.dispatcher.HandleQueuedEvents(computer.device);
    EXPECT_EQ(computer.adapter.Notes(), "");
}

TEST(PowerSettingChanges, ReachEachRegisteredDevice) {
    // The playback level 1 is the value in "policy(A 1)".
    const PowerStateBlock onBattery{.acLine = 0, .videoPlaybackLevel = 1};
    RegistryNotice notice{.kind = NoticeKind::PowerSetting, .powerState = &onBattery};
    for (const bool queues : {false, true}) {
        // The setting turns off the system's own notifications.
        Computer computer({{"EnabledPowerServices", "0"}}, {.queuesHostEvents = queues});
        computer.dispatcher.Register(computer.device);
        computer.dispatcher.Register(computer.other);
        ObjectRegistry::Get()->Publish(notice);
        computer.dispatcher.HandleQueuedEvents(computer.device);
        computer.dispatcher.HandleQueuedEvents(computer.other);
        EXPECT_EQ(computer.adapter.Notes(), "policy(A 1) policy(B 1) ");
        EXPECT_TRUE(computer.adapter.Computer().IsOnBattery());

        computer.dispatcher.Unregister(computer.device);
        computer.dispatcher.Unregister(computer.other);
        ObjectRegistry::Get()->Publish(notice);
        computer.dispatcher.HandleQueuedEvents(computer.device);
        EXPECT_EQ(computer.adapter.Notes(), "");
    }
    // With the dispatcher disabled, devices aren't notified.
    Computer computer(SettingTexts{{"EnableEventDispatcher", "0"}, {"EnableMMDQueues", "0"}});
    computer.dispatcher.Register(computer.device);
    ObjectRegistry::Get()->Publish(notice);
    EXPECT_EQ(computer.adapter.Notes(), "");
}

TEST(HostEvents, MayBePostedBySeveralThreads) {
    Computer computer({}, {.queuesHostEvents = true});
    // Two threads post events of all types, with a display whose refresh rate and width are equal, while
    // events are handled on the thread pool and, after every tenth round, on the posting thread.
    std::vector<std::thread> threads;
    for (NamedDevice* device : {&computer.device, &computer.other}) {
        threads.emplace_back([&, device] {
            for (uint32_t i = 1; i <= 100; ++i) {
                const EventData displays = WithWords(
                    {{kDisplayCount, 1}, {kFirstDisplay + kRefreshRate, i}, {kFirstDisplay + kWidth, i}});
                for (const uint32_t type : {kPower, kVideoSettings, kDisplays, kProtection, kPowerSetting})
                    EventDispatcher::Post(device, type, &displays);
                computer.dispatcher.HandleQueuedEventsAsync();
                const auto display = computer.adapter.Computer().Displays()[0];
                EXPECT_EQ(display.refreshRate, display.width) << "both are from the same event";
                if (i % 10 == 0) computer.dispatcher.HandleQueuedEvents(*device);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    computer.adapter.Pool()->WaitIdle(WorkerKind::Events);
}

}  // namespace
}  // namespace mmd::event_dispatcher_test
