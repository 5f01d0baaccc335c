#include "power/event_dispatcher.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <span>

#include "capability/control_panel.h"
#include "capability/quality_manager.h"
#include "mmd/adapter_records.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "module/object_registry.h"
#include "power/computer_state.h"
#include "power/decode_power_queue.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The events that the library handles. It ignores all others.
enum EventType : uint32_t {
    kPowerEvent = 1,
    kVideoSettingsEvent = 2,
    kDisplaysEvent = 5,
    kStateEvent = 6,
    kHeatPaceEvent = 7,
    kPowerSettingEvent = 9,  ///< made from the registry's notice
};

constexpr size_t kDisplayRecords = 32;
constexpr size_t kDisplayRecordSize = 64;

/// How many bytes the host hands over with an event. 0 for a type that the library ignores.
size_t DataSize(uint32_t type, const std::byte* data) {
    switch (type) {
        case kPowerEvent:
            return ComputerState::kPowerEventSize;
        case kVideoSettingsEvent:
            return 128;
        case kDisplaysEvent: {
            uint32_t count = 0;
            if (data) std::memcpy(&count, data + 4, sizeof(count));
            if (count > ComputerState::kDisplayCount) TracePoint(TraceCategory::Arguments);
            return kDisplayRecords +
                   kDisplayRecordSize * std::min<size_t>(count, ComputerState::kDisplayCount);
        }
        case kStateEvent:
        case kHeatPaceEvent:
            return 64;
        case kPowerSettingEvent:
            return sizeof(PowerStateBlock);
        default:
            return 0;
    }
}

}  // namespace

/// An event with its data, out of the host's reach.
struct EventDispatcher::Event {
    uint32_t type = 0;
    size_t size = 0;
    HostRecord<ComputerState::kPowerEventSize> data{};

    std::span<const std::byte> Bytes() const { return std::span(data.bytes).first(size); }
    /// Whether the adapter learns its contents at once even when the event is queued.
    bool IsKeptAtOnce() const {
        return type == kPowerEvent || type == kVideoSettingsEvent || type == kPowerSettingEvent;
    }
};

class EventDispatcher::QueuedEvent : public PoolTask {
public:
    /// `isRest`: of one for which memory ran out.
    QueuedEvent(EventDispatcher& dispatcher, GpuDevice& device, const Event& event, bool isRest = false)
        : PoolTask(&device), dispatcher_(dispatcher), device_(device), event_(event), isRest_(isRest) {}

    void Run() override {
        if (!event_.IsKeptAtOnce()) dispatcher_.Keep(device_, event_);
        dispatcher_.NotifyManager(device_, event_);
        if (isRest_) dispatcher_.adapter_.FeatureTable().PublishFeatures(device_);
    }

private:
    EventDispatcher& dispatcher_;
    GpuDevice& device_;
    const Event event_;
    const bool isRest_;
};

void EventDispatcher::GetSupportedEvents(GpuDevice* device, uint32_t* types) {
    if (!types) return;
    types[0] = 0;
    if (!device) return;
    const Settings& settings = device->Adapter().GetSettings();
    if (settings.IsOn(Setting::Devazizev) || !settings.IsOn(Setting::RegisterForSupportedEvents)) return;
    constexpr uint32_t kWanted[] = {kPowerEvent, kVideoSettingsEvent, kDisplaysEvent, kStateEvent,
                                    kHeatPaceEvent};
    types[0] = std::size(kWanted);
    std::ranges::copy(kWanted, types + 1);
}

void EventDispatcher::Post(GpuDevice* device, uint32_t type, const void* data) try {
    const auto* const bytes = static_cast<const std::byte*>(data);
    const size_t size = DataSize(type, bytes);
    if (!device || size == 0) return;

    Event event{.type = type};
    if (bytes) {
        event.size = size;
        std::memcpy(event.data.bytes.data(), bytes, size);
    } else if (type != kPowerEvent) {
        TracePoint(TraceCategory::Events);
        return;
    }
    device->Adapter().Dispatcher().Dispatch(*device, event);
} catch (const std::bad_alloc&) {
    TracePoint(TraceCategory::Events);
}

void EventDispatcher::Register(GpuDevice& device) {
    if (!adapter_.GetSettings().IsOn(Setting::EnableEventDispatcher)) return;
    if (ObjectRegistry* registry = ObjectRegistry::Get()) {
        registry->Register(this, &device, NoticeKind::PowerSetting);
    }
}

void EventDispatcher::Unregister(GpuDevice& device) {
    if (!adapter_.GetSettings().IsOn(Setting::EnableEventDispatcher)) return;
    if (ObjectRegistry* registry = ObjectRegistry::Get()) {
        registry->Unregister(this, &device, NoticeKind::PowerSetting);
    }
}

void EventDispatcher::OnRegistryNotification(RegistryNotice& notice) {
    if (notice.kind != NoticeKind::PowerSetting) return;
    if (!notice.device || !notice.powerState) {
        TracePoint(TraceCategory::Events);
        return;
    }
    Event event{.type = kPowerSettingEvent, .size = sizeof(PowerStateBlock)};
    event.data.Put(0, *notice.powerState);
    if (QueuesEvents().value_or(false)) {
        QueueEvent(*notice.device, event);
    } else {
        HandleEvent(*notice.device, event);
    }
}

void EventDispatcher::Dispatch(GpuDevice& device, const Event& event) {
    const std::scoped_lock lock(posting_);
    const std::optional<bool> queues = QueuesEvents();
    if (!queues) return;
    if (*queues) {
        QueueEvent(device, event);
    } else {
        FlushEventsOf(device);  // older ones would put what they tell in place of this
        HandleEvent(device, event);
    }
}

std::optional<bool> EventDispatcher::QueuesEvents() const {
    if (!adapter_.Pool() || !adapter_.GetSettings().IsOn(Setting::EnableVistaQueuedEvents)) return false;
    const std::optional<bool> queues = adapter_.Quality().QueuesHostEvents();
    if (!queues) TracePoint(TraceCategory::Events);
    return queues;
}

void EventDispatcher::QueueEvent(GpuDevice& device, const Event& event) {
    std::unique_ptr<PoolTask> task(new (std::nothrow) QueuedEvent(*this, device, event));
    if (!task) {
        TracePoint(TraceCategory::Queuing);
        return;
    }
    if (event.IsKeptAtOnce()) Keep(device, event);
    // The manager reacts on delivery. What follows from the new contents alone is brought up to date now.
    if (event.type == kPowerEvent || event.type == kVideoSettingsEvent) {
        adapter_.FeatureTable().BroadcastStreamState(device);
    }
    adapter_.Pool()->Push(WorkerKind::Events, std::move(task));
}

/// What memory lacks for follows before the device's next work.
void EventDispatcher::HandleEvent(GpuDevice& device, const Event& event) {
    std::unique_ptr<PoolTask> rest(new (std::nothrow) QueuedEvent(*this, device, event, true));
    try {
        Keep(device, event);
        NotifyManager(device, event);
    } catch (const std::bad_alloc&) {
        TracePoint(TraceCategory::Events);
        ThreadPool* const pool = adapter_.Pool();
        if (pool && rest) pool->Push(WorkerKind::Events, std::move(rest));
    }
}

void EventDispatcher::Keep(GpuDevice& device, const Event& event) {
    ComputerState& computer = adapter_.Computer();
    switch (event.type) {
        case kPowerEvent:
            computer.TakePowerEvent(event.Bytes());
            adapter_.PowerQueue().Loads().Refresh(device);
            // On battery the control panel may offer less, even where the GPU could run it.
            adapter_.Quality().UpdateAvailableModesNow(device);
            adapter_.FeatureTable().PublishFeatures(device);
            break;
        case kVideoSettingsEvent: {
            ControlPanel& features = adapter_.FeatureTable();
            features.SetSettingsBlock(event.Bytes());
            features.ReadFeatureStates(device);
            features.RefreshVideoSettingHandler(device);
            features.PublishFeatures(device);
            break;
        }
        case kDisplaysEvent: {
            ComputerState::DisplayList displays{};
            for (size_t i = 0; kDisplayRecords + i * kDisplayRecordSize < event.size; ++i) {
                displays[i] = event.data.At<ComputerState::Display>(kDisplayRecords + i * kDisplayRecordSize);
            }
            computer.TakeDisplays(displays);
            break;
        }
        case kStateEvent:
            computer.TakeProtection((event.data.At<uint8_t>(4) & 3) != 0);
            break;
        case kPowerSettingEvent: {
            const bool hadFullPower = computer.HasFullPower();
            computer.TakePowerState(event.data.At<PowerStateBlock>(0));
            if (computer.HasFullPower() != hadFullPower) adapter_.PowerQueue().Loads().Refresh(device);
            break;
        }
    }
}

void EventDispatcher::NotifyManager(GpuDevice& device, const Event& event) {
    QualityManager& manager = adapter_.Quality();
    switch (event.type) {
        case kPowerEvent:
            manager.NotifyPowerEvent(device);
            break;
        case kVideoSettingsEvent:
            manager.OnUserChoices(device);
            break;
        case kDisplaysEvent:
            manager.OnDisplays(device);
            break;
        case kStateEvent:
            manager.NotifyProtectionEvent(device);
            break;
        case kHeatPaceEvent: {
            constexpr uint32_t kClockChange = 64;
            const auto clock = event.data.At<uint32_t>(4);
            const bool isClockChange = event.data.At<uint32_t>(0) == kClockChange;
            if (isClockChange && clock != 0) manager.OnHeat(device, clock);
            break;
        }
        case kPowerSettingEvent:
            manager.NotifyPowerPolicyEvent(device, event.data.At<PowerStateBlock>(0).videoPlaybackLevel);
            break;
    }
}

void EventDispatcher::DeliverQueued() {
    if (ThreadPool* pool = adapter_.Pool()) pool->Wake(WorkerKind::Events);
}

void EventDispatcher::FlushEventsOf(GpuDevice& device) {
    if (ThreadPool* pool = adapter_.Pool()) pool->Flush(WorkerKind::Events, &device);
}

void EventDispatcher::PurgeEventsOf(GpuDevice& device) {
    if (ThreadPool* pool = adapter_.Pool()) pool->Purge(WorkerKind::Events, &device);
}

void EventDispatcher::PurgeAll() {
    if (ThreadPool* pool = adapter_.Pool()) pool->PurgeAll(WorkerKind::Events);
}

}  // namespace mmd
