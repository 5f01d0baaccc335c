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

const SettingTexts kHandledAtOnce{{"EnableMMDQueues", "0"}};

EventData WithWords(std::initializer_list<std::pair<size_t, uint32_t>> words) {
    EventData data;
    for (const auto& [offset, word] : words) data.Put(offset, word);
    return data;
}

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

TEST(EventDispatcher, NamesTheEventsThatItWants) {
    struct Case {
        SettingTexts settings;
        std::vector<uint32_t> types;
    };
    const Case cases[] = {
        {{}, {5, 1, 2, 5, 6, 7}},
        {{{"RegisterForSupportedEvents", "0"}}, {0}},
        {{{"Devazizev", "1"}}, {0}},
    };
    for (const Case& expected : cases) {
        Computer computer(expected.settings);
        std::vector<uint32_t> types(6, 99);
        computer.bed.Entries().GetSupportedEvents(&computer.device, types.data());
        types.resize(expected.types.size());
        EXPECT_EQ(types, expected.types);
    }
}

TEST(EventDispatcher, HandlesEventsAtOnceWithoutQueues) {
    Computer computer(kHandledAtOnce);
    struct Case {
        uint32_t type;
        EventData data;
        const char* notes;
    };
    const Case cases[] = {
        {1, {}, "modes(A) publish(A) power(A) "},
        {2, {}, "read(A 128) refresh(A) publish(A) settings(A) "},
        {3, {}, ""},
        {5, {}, "displays(A) "},
        {6, {}, "state(A) "},
        {7, WithWords({{0, 64}, {4, 800}}), "heat(A 800) "},
        {7, WithWords({{0, 63}, {4, 800}}), ""},
        {7, WithWords({{0, 64}, {4, 0}}), ""},
        {9, WithWords({{16, 3}}), "policy(A 3) "},
        {0x80000001, {}, ""},
    };
    for (const Case& expected : cases) {
        computer.Post(expected.type, expected.data);
        EXPECT_EQ(computer.adapter.Notes(), expected.notes) << expected.type;
    }
    for (const uint32_t type : {2, 5, 6, 7, 9}) computer.Post(type, nullptr);
    EXPECT_EQ(computer.adapter.Notes(), "") << "without data there is no event";
    computer.Post(1, nullptr);
    EXPECT_EQ(computer.adapter.Notes(), "modes(A) publish(A) power(A) ")
        << "but for this one the old data will do";
}

TEST(EventDispatcher, KeepsWhatTheHostTold) {
    Computer computer(kHandledAtOnce);
    computer.Post(6, WithWords({{4, 2}}));
    EXPECT_TRUE(computer.adapter.Computer().IsProtected());
    computer.Post(6, WithWords({{4, 4}}));
    EXPECT_FALSE(computer.adapter.Computer().IsProtected());

    computer.Post(9, WithWords({{0, 1}, {16, 3}}));
    EXPECT_FALSE(computer.adapter.Computer().IsOnBattery());
    EXPECT_EQ(computer.adapter.Computer().PlaybackLevel(), 3u);

    // The host sets the count, which may be larger than the number of displays in the data.
    for (const uint32_t count : {9u, 0xFFFFFFFFu, 2u}) {
        EventData data = WithWords({{4, count}});
        for (uint32_t i = 0; i < 6; ++i) {
            data.Put(32 + 64 * i, HostDisplay{.flags = i, .refreshRate = 60, .width = 1920});
        }
        computer.Post(5, data);
        const auto displays = computer.adapter.Computer().Displays();
        for (uint32_t i = 0; i < displays.size(); ++i) {
            EXPECT_EQ(displays[i].refreshRate, i < count ? 60u : 0u) << count;
            EXPECT_EQ(displays[i].flags, i < count ? i : 0u) << count;
        }
    }
}

TEST(EventDispatcher, AsksTheEngineWhetherToQueue) {
    const EventData flagSet = WithWords({{4, 1}});
    for (const std::optional<bool> queues :
         {std::optional<bool>{}, std::optional(false), std::optional(true)}) {
        Computer computer({}, {.queuesHostEvents = queues});
        computer.Post(6, flagSet);
        EXPECT_EQ(computer.adapter.Notes(), queues == false ? "state(A) " : "");
        EXPECT_EQ(computer.adapter.Computer().IsProtected(), queues == false);
        computer.dispatcher.HandleQueuedEvents(computer.device);
        EXPECT_EQ(computer.adapter.Notes(), queues == true ? "state(A) " : "");
        EXPECT_EQ(computer.adapter.Computer().IsProtected(), queues.has_value())
            << "without an engine the event is lost";
    }
}

TEST(EventDispatcher, QueuedEventsPrepareTheirDecisions) {
    Computer computer({}, {.queuesHostEvents = true});
    computer.Post(1);
    EXPECT_EQ(computer.adapter.Notes(), "modes(A) publish(A) broadcast(A) ");
    computer.Post(2);
    EXPECT_EQ(computer.adapter.Notes(), "read(A 128) refresh(A) publish(A) broadcast(A) ");
    computer.Post(9, WithWords({{16, 2}}));
    EXPECT_EQ(computer.adapter.Computer().PlaybackLevel(), 2u);
    computer.Post(7, WithWords({{0, 64}, {4, 800}}));
    EXPECT_EQ(computer.adapter.Notes(), "");

    computer.dispatcher.HandleQueuedEventsAsync();
    computer.adapter.Pool()->WaitIdle(WorkerKind::Events);
    EXPECT_EQ(computer.adapter.Notes(), "power(A) settings(A) policy(A 2) heat(A 800) ");
}

/// No blit processes the queued events.
TEST(EventDispatcher, KeepsFewQueuedEvents) {
    Computer computer({}, {.queuesHostEvents = true});
    ThreadPool& pool = *computer.adapter.Pool();
    const auto count = [&] { return pool.CountFor(WorkerKind::Events, &computer.dispatcher); };
    for (int i = 0; i < 5; ++i) computer.Post(6, WithWords({{4, 1}}));
    EXPECT_EQ(count(), 5u);
    for (int i = 0; i < 11; ++i) computer.Post(6, WithWords({{4, 1}}));
    EXPECT_TRUE(platform::WaitUntil([&] { return count() == 0; }, std::chrono::minutes(1)));
    pool.WaitIdle(WorkerKind::Events);
    EXPECT_TRUE(computer.adapter.Computer().IsProtected());
}

TEST(EventDispatcher, NewsGoBeforeWhatWasQueued) {
    Computer computer({}, {.queuesHostEvents = true});
    computer.Post(6, WithWords({{4, 1}}));
    computer.adapter.SetQueuesHostEvents(false);
    computer.Post(6);
    computer.dispatcher.HandleQueuedEvents(computer.device);
    EXPECT_EQ(computer.adapter.Notes(), "state(A) state(A) ");
    EXPECT_FALSE(computer.adapter.Computer().IsProtected()) << "as the host told last";
}

/// The host tells one device, while videos play on another. The first device may be closed by then.
TEST(EventDispatcher, TellsAllDevicesWhatOneWasTold) {
    Computer computer({}, {.queuesHostEvents = true});
    computer.Post(6, WithWords({{4, 1}}));
    computer.dispatcher.HandleQueuedEvents(computer.other);
    EXPECT_EQ(computer.adapter.Notes(), "state(A) ");
    EXPECT_TRUE(computer.adapter.Computer().IsProtected());

    computer.Post(6);
    computer.adapter.OnDeviceDestroyed(computer.device);
    EXPECT_FALSE(computer.adapter.Computer().IsProtected());
    EXPECT_EQ(computer.adapter.Notes(), "state(A) ");
    computer.dispatcher.HandleQueuedEvents(computer.other);
    EXPECT_EQ(computer.adapter.Notes(), "") << "of a device that is gone";

    computer.Post(6);
    computer.dispatcher.PurgeAll();
    computer.dispatcher.HandleQueuedEvents(computer.device);
    EXPECT_EQ(computer.adapter.Notes(), "");
}

TEST(EventDispatcher, HearsOfPowerSettingsForItsDevices) {
    const PowerStateBlock onBattery{.acLine = 0, .videoPlaybackLevel = 1};
    RegistryNotice notice{.kind = NoticeKind::PowerSetting, .powerState = &onBattery};
    for (const bool queues : {false, true}) {
        // Without the system's own notifications.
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
    Computer computer(SettingTexts{{"EnableEventDispatcher", "0"}, {"EnableMMDQueues", "0"}});
    computer.dispatcher.Register(computer.device);
    ObjectRegistry::Get()->Publish(notice);
    EXPECT_EQ(computer.adapter.Notes(), "");
}

TEST(EventDispatcher, TakesEventsFromSeveralThreads) {
    Computer computer({}, {.queuesHostEvents = true});
    std::vector<std::thread> threads;
    for (NamedDevice* device : {&computer.device, &computer.other}) {
        threads.emplace_back([&, device] {
            for (uint32_t i = 1; i <= 100; ++i) {
                const EventData displays = WithWords({{4, 1}, {36, i}, {40, i}});
                for (const uint32_t type : {1, 2, 5, 6, 9}) EventDispatcher::Post(device, type, &displays);
                computer.dispatcher.HandleQueuedEventsAsync();
                const auto display = computer.adapter.Computer().Displays()[0];
                EXPECT_EQ(display.refreshRate, display.width) << "never half of a record";
                if (i % 10 == 0) computer.dispatcher.HandleQueuedEvents(*device);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    computer.adapter.Pool()->WaitIdle(WorkerKind::Events);
}

}  // namespace
}  // namespace mmd::event_dispatcher_test
