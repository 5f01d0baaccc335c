#include "power/event_dispatcher.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <span>

#include "capability/control_panel.h"
#include "capability/quality_manager.h"
#include "mmd/adapter_records.h"
#include "mmd/event_records.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/object_registry.h"
#include "power/computer_state.h"
#include "power/decode_power_queue.h"
#include "services/settings.h"
#include "services/thread_pool.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The type of events that `PowerServices` sends, with a `PowerStateBlock`. `HostEvent` has the other types.
constexpr uint32_t kPowerSetting = 9;

/// The size of an event's data in bytes; 0 for a type that the library ignores. Only a list of displays
/// varies in size: the host may pass just as many as it counts in the list's header.
size_t DataSize(uint32_t type, const std::byte* data) {
    switch (type) {
        case HostEvent::Power: return sizeof(HostPowerEvent);
        case HostEvent::VideoSettings: return sizeof(HostVideoSettings);
        case HostEvent::Displays: {
            uint32_t count = 0;
            if (data) std::memcpy(&count, data + offsetof(HostDisplaysEvent, count), sizeof(count));
            if (count > HostDisplaysEvent::kMost) TraceFailure(TraceCategory::Arguments);
            return offsetof(HostDisplaysEvent, displays) +
                   sizeof(HostDisplay) * std::min<size_t>(count, HostDisplaysEvent::kMost);
        }
        case HostEvent::Protection: return sizeof(HostProtectionEvent);
        case HostEvent::Heat: return sizeof(HostHeatEvent);
        case kPowerSetting: return sizeof(PowerStateBlock);
        default: return 0;
    }
}

}  // namespace

/// An event with a copy of its data, as the host's record is only valid during the call.
struct EventDispatcher::Event {
    uint32_t type = 0;
    size_t size = 0;                            ///< of the data; 0 for a power event without any
    HostRecord<sizeof(HostPowerEvent)> data{};  ///< power events are the largest ones

    std::span<const std::byte> Bytes() const { return std::span(data.bytes).first(size); }
    /// Whether the contents are stored at once even if the event is queued: encode engines and the control
    /// panel use the power state and the user's choices without waiting for the quality manager.
    bool IsStoredAtOnce() const {
        return type == HostEvent::Power || type == HostEvent::VideoSettings || type == kPowerSetting;
    }
};

static_assert(sizeof(HostPowerEvent) >= sizeof(HostDisplaysEvent) &&
              sizeof(HostPowerEvent) >= sizeof(HostVideoSettings) &&
              sizeof(HostPowerEvent) >= sizeof(PowerStateBlock));

/// An event that waits on the thread pool. Running it finishes what `QueueEvent` has begun.
class EventDispatcher::QueuedEvent : public PoolTask {
public:
    QueuedEvent(EventDispatcher& dispatcher, GpuDevice& device, const Event& event)
        : PoolTask(&dispatcher), dispatcher_(dispatcher), device_(device), event_(event) {}

    void Run() override {
        dispatcher_.TryTo(event_.type, [this] {
            if (!event_.IsStoredAtOnce()) dispatcher_.Store(device_, event_);
            dispatcher_.NotifyManager(device_, event_);
        });
    }

private:
    EventDispatcher& dispatcher_;
    GpuDevice& device_;
    const Event event_;
};

/// Writes the types of events that the library wants from the host.
void EventDispatcher::GetSupportedEvents(GpuDevice* device, uint32_t* types) {
    if (!types) return;
    // The list's first element is its length.
    types[0] = 0;
    if (!device) return;
    const Settings& settings = device->Adapter().GetSettings();
    // With `Devazizev`, what chooses video features isn't notified of decoders and events.
    if (settings.IsOn(Setting::Devazizev) || !settings.IsOn(Setting::RegisterForSupportedEvents)) return;
    constexpr uint32_t kWanted[] = {HostEvent::Power, HostEvent::VideoSettings, HostEvent::Displays,
                                    HostEvent::Protection, HostEvent::Heat};
    types[0] = std::size(kWanted);
    std::ranges::copy(kWanted, types + 1);
}

/// Copies the event and hands it to the device's adapter. Only power events may come without data.
void EventDispatcher::Post(GpuDevice* device, uint32_t type, const void* data) {
    const auto* const bytes = static_cast<const std::byte*>(data);
    const size_t size = DataSize(type, bytes);
    if (!device || size == 0) return;

    Event event{.type = type};
    if (bytes) {
        event.size = size;
        std::memcpy(event.data.bytes.data(), bytes, size);
    } else if (type != HostEvent::Power) {
        TraceFailure(TraceCategory::Events);
        return;
    }
    device->Adapter().Dispatcher().Dispatch(*device, event);
}

void EventDispatcher::Register(GpuDevice& device) {
    if (!adapter_.GetSettings().IsOn(Setting::EnableEventDispatcher)) return;
    if (ObjectRegistry* registry = ObjectRegistry::Get())
        registry->Register(this, &device, NoticeKind::PowerSetting);
}

void EventDispatcher::Unregister(GpuDevice& device) {
    if (!adapter_.GetSettings().IsOn(Setting::EnableEventDispatcher)) return;
    if (ObjectRegistry* registry = ObjectRegistry::Get())
        registry->Unregister(this, &device, NoticeKind::PowerSetting);
}

void EventDispatcher::OnRegistryNotification(RegistryNotice& notice) {
    if (notice.kind != NoticeKind::PowerSetting) return;
    if (!notice.device || !notice.powerState) {
        TraceFailure(TraceCategory::Events);
        return;
    }
    Event event{.type = kPowerSetting, .size = sizeof(PowerStateBlock)};
    event.data.Put(0, *notice.powerState);
    // Unlike the host's events, this one also counts without a capability engine: encode engines need it.
    // Older ones that are still queued can't overwrite it, as they were stored at once.
    if (QueuesEvents().value_or(false)) {
        QueueEvent(*notice.device, event);
    } else {
        HandleEvent(*notice.device, event);
    }
}

/// Queues or handles an event of the host. Drops it if the quality manager has no capability engine, the part
/// that decides which video features run: nothing would react to the event.
void EventDispatcher::Dispatch(GpuDevice& device, const Event& event) {
    const std::scoped_lock lock(posting_);
    const std::optional<bool> queues = QueuesEvents();
    if (!queues) return;
    if (*queues) {
        QueueEvent(device, event);
    } else {
        HandleQueuedEvents(device);  // an older event would overwrite this one's contents later
        HandleEvent(device, event);
    }
}

/// Whether events are queued, as the capability engine wants while videos play. Empty if there is no engine.
std::optional<bool> EventDispatcher::QueuesEvents() const {
    if (!adapter_.Pool() || !adapter_.GetSettings().IsOn(Setting::EnableVistaQueuedEvents)) return false;
    const std::optional<bool> queues = adapter_.Quality().QueuesHostEvents();
    if (!queues) TraceFailure(TraceCategory::Events);
    return queues;
}

/// Queues an event for the thread pool. What other threads may read before it is handled is updated now.
void EventDispatcher::QueueEvent(GpuDevice& device, const Event& event) {
    std::unique_ptr<PoolTask> task(new (std::nothrow) QueuedEvent(*this, device, event));
    if (!task) {
        TraceFailure(TraceCategory::Queuing);
        HandleQueuedEvents(device);  // as in `Dispatch`
        HandleEvent(device, event);
        return;
    }
    TryTo(event.type, [&] {
        if (event.IsStoredAtOnce()) Store(device, event);
        // The underlay, a display plane below the desktop, is only announced after these two.
        if (event.type == HostEvent::Power || event.type == HostEvent::VideoSettings)
            adapter_.Panel().AnnounceUnderlayState(device);
        // Overlays may show their next picture before this event is handled, and need the new sizes for it.
        if (event.type == HostEvent::Displays) adapter_.Info().RefreshDisplays(device);
    });
    adapter_.Pool()->Push(WorkerKind::Events, std::move(task));
    // Blits deliver them. Devices that only decode or encode would keep all events until they end.
    constexpr size_t kMostQueued = 16;
    if (adapter_.Pool()->CountFor(WorkerKind::Events, this) >= kMostQueued) HandleQueuedEventsAsync();
}

/// Stores the event's contents in the adapter, and lets the quality manager react to them.
void EventDispatcher::HandleEvent(GpuDevice& device, const Event& event) {
    TryTo(event.type, [&] {
        Store(device, event);
        NotifyManager(device, event);
    });
}

/// Runs `reaction` to an event of this type. If memory runs out, `RetryFailed` repeats it later for events
/// about power and the user's choices. The quality manager repeats its reaction to the others itself.
template <typename Reaction>
void EventDispatcher::TryTo(uint32_t type, Reaction reaction) {
    try {
        reaction();
    } catch (const std::bad_alloc&) {
        TraceFailure(TraceCategory::Events);
        MarkFailed(type);
    }
}

/// Repeats the reaction to events for which memory ran out or which the driver refused. Their contents are
/// stored already, as that takes no memory. If the driver refuses again, only a new event repeats it.
void EventDispatcher::RetryFailed(GpuDevice& device) {
    const uint32_t failed = failed_.exchange(0);
    for (const uint32_t type :
         {uint32_t{HostEvent::Power}, uint32_t{HostEvent::VideoSettings}, kPowerSetting}) {
        if ((failed >> type & 1) == 0) continue;
        TryTo(type, [&] {
            UpdateDependents(device, type);
            adapter_.Panel().AnnounceUnderlayState(device);
            NotifyManager(device, {.type = type});
        });
    }
}

/// Stores the event and updates what depends on it. What the driver refuses, `RetryFailed` repeats later.
void EventDispatcher::Store(GpuDevice& device, const Event& event) {
    ComputerState& computer = adapter_.Computer();
    bool isDone = true;
    switch (event.type) {
        case HostEvent::Power:
            // A power event without data leaves the last one valid.
            if (event.size != 0) computer.TakePowerEvent(event.data.At<HostPowerEvent>(0));
            isDone = UpdateDependents(device, event.type);
            break;
        case HostEvent::VideoSettings:
            adapter_.Panel().TakeSettings(event.Bytes());
            isDone = UpdateDependents(device, event.type);
            break;
        case HostEvent::Displays: {
            // The event has only as many displays as there are; the others stay 0.
            constexpr size_t kFirst = offsetof(HostDisplaysEvent, displays);
            ComputerState::DisplayList displays{};
            std::memcpy(&displays, &event.data.bytes[kFirst], event.size - kFirst);
            computer.TakeDisplays(displays);
            break;
        }
        case HostEvent::Protection:
            computer.TakeProtection(
                (event.data.At<HostProtectionEvent>(0).state & HostProtectionEvent::kPlays) != 0);
            break;
        case kPowerSetting: {
            const bool hadFullPower = computer.HasFullPower();
            computer.TakePowerState(event.data.At<PowerStateBlock>(0));
            if (computer.HasFullPower() != hadFullPower) isDone = UpdateDependents(device, event.type);
            break;
        }
    }
    if (!isDone) MarkFailed(event.type);
}

/// Updates what depends on the contents of an event that were just stored: the control panel's choices after
/// `VideoSettings`, the clocks of encode engines after others, and which features the panel offers. After a
/// power setting, the capability engine publishes these itself (`OnPowerPolicy`). False if the driver
/// refuses.
bool EventDispatcher::UpdateDependents(GpuDevice& device, uint32_t type) {
    ControlPanel& panel = adapter_.Panel();
    bool hasChoices = true;
    if (type == HostEvent::VideoSettings) {
        hasChoices = panel.ReadFeatureStates(device);
        panel.ReloadProfile(device);
    } else {
        // Encode engines request other clocks with full power than without.
        adapter_.PowerQueue().Loads().Refresh(device);
    }
    // On battery, the control panel may offer fewer features than the GPU could run.
    if (type == HostEvent::Power) adapter_.Quality().UpdateAvailableModesNow(device);
    return type == kPowerSetting || (panel.PublishFeatures(device) == Status::Ok && hasChoices);
}

/// Lets the quality manager decide anew which video features run.
void EventDispatcher::NotifyManager(GpuDevice& device, const Event& event) {
    QualityManager& manager = adapter_.Quality();
    switch (event.type) {
        case HostEvent::Power: manager.OnPower(device); break;
        case HostEvent::VideoSettings: manager.OnUserChoices(device); break;
        case HostEvent::Displays:
            manager.OnDisplays(device);
            // The manager may decide later, on a worker, but overlays have to fill the new displays now.
            adapter_.Info().RefreshDisplays(device);
            break;
        case HostEvent::Protection: manager.OnProtection(device); break;
        case HostEvent::Heat: {
            // Only a GPU that was slowed down matters, and only if the host reports its new clock.
            const auto heat = event.data.At<HostHeatEvent>(0);
            if (heat.kind == HostHeatEvent::kSlower && heat.clock != 0) manager.OnHeat(device, heat.clock);
            break;
        }
        case kPowerSetting: manager.OnPowerPolicy(device); break;
    }
}

void EventDispatcher::HandleQueuedEventsAsync() {
    if (ThreadPool* pool = adapter_.Pool()) pool->Wake(WorkerKind::Events);
}

void EventDispatcher::HandleQueuedEvents(GpuDevice& device) {
    if (ThreadPool* pool = adapter_.Pool()) pool->Flush(WorkerKind::Events, this);
    if (failed_ != 0) RetryFailed(device);
}

void EventDispatcher::PurgeAll() {
    if (ThreadPool* pool = adapter_.Pool()) pool->PurgeAll(WorkerKind::Events);
}

}  // namespace mmd
