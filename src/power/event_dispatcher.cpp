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

/// Made from the registry's notice.
constexpr uint32_t kPowerSetting = 9;

/// How many bytes the host hands over with an event. 0 for a type that the library ignores.
size_t DataSize(uint32_t type, const std::byte* data) {
    switch (type) {
        case HostEvent::Power:
            return sizeof(HostPowerEvent);
        case HostEvent::VideoSettings:
            return sizeof(HostVideoSettings);
        case HostEvent::Displays: {
            uint32_t count = 0;
            if (data) std::memcpy(&count, data + offsetof(HostDisplaysEvent, count), sizeof(count));
            if (count > HostDisplaysEvent::kMost) TracePoint(TraceCategory::Arguments);
            return offsetof(HostDisplaysEvent, displays) +
                   sizeof(HostDisplay) * std::min<size_t>(count, HostDisplaysEvent::kMost);
        }
        case HostEvent::Protection:
            return sizeof(HostProtectionEvent);
        case HostEvent::Heat:
            return sizeof(HostHeatEvent);
        case kPowerSetting:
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
    HostRecord<sizeof(HostPowerEvent)> data{};  ///< the largest

    std::span<const std::byte> Bytes() const { return std::span(data.bytes).first(size); }
    /// Whether the adapter learns its contents at once even when the event is queued.
    bool IsKeptAtOnce() const {
        return type == HostEvent::Power || type == HostEvent::VideoSettings || type == kPowerSetting;
    }
};

class EventDispatcher::QueuedEvent : public PoolTask {
public:
    QueuedEvent(EventDispatcher& dispatcher, GpuDevice& device, const Event& event)
        : PoolTask(&dispatcher), dispatcher_(dispatcher), device_(device), event_(event) {}

    void Run() override {
        dispatcher_.React(event_.type, [this] {
            if (!event_.IsKeptAtOnce()) dispatcher_.Keep(device_, event_);
            dispatcher_.NotifyManager(device_, event_);
        });
    }

private:
    EventDispatcher& dispatcher_;
    GpuDevice& device_;
    const Event event_;
};

void EventDispatcher::GetSupportedEvents(GpuDevice* device, uint32_t* types) {
    if (!types) return;
    types[0] = 0;
    if (!device) return;
    const Settings& settings = device->Adapter().GetSettings();
    if (settings.IsOn(Setting::Devazizev) || !settings.IsOn(Setting::RegisterForSupportedEvents)) return;
    constexpr uint32_t kWanted[] = {HostEvent::Power, HostEvent::VideoSettings, HostEvent::Displays,
                                    HostEvent::Protection, HostEvent::Heat};
    types[0] = std::size(kWanted);
    std::ranges::copy(kWanted, types + 1);
}

void EventDispatcher::Post(GpuDevice* device, uint32_t type, const void* data) {
    const auto* const bytes = static_cast<const std::byte*>(data);
    const size_t size = DataSize(type, bytes);
    if (!device || size == 0) return;

    Event event{.type = type};
    if (bytes) {
        event.size = size;
        std::memcpy(event.data.bytes.data(), bytes, size);
    } else if (type != HostEvent::Power) {
        TracePoint(TraceCategory::Events);
        return;
    }
    device->Adapter().Dispatcher().Dispatch(*device, event);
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
    Event event{.type = kPowerSetting, .size = sizeof(PowerStateBlock)};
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
        HandleQueued(device);  // older ones would put what they tell in place of this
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
        HandleQueued(device);  // as in `Dispatch`
        HandleEvent(device, event);
        return;
    }
    // The manager reacts on delivery. What follows from the new contents alone is brought up to date now.
    React(event.type, [&] {
        if (event.IsKeptAtOnce()) Keep(device, event);
        if (event.type == HostEvent::Power || event.type == HostEvent::VideoSettings)
            adapter_.Panel().AnnounceUnderlayState(device);
        // Overlays of any device fill the displays from now on.
        if (event.type == HostEvent::Displays) adapter_.Info().RefreshDisplays(device);
    });
    adapter_.Pool()->Push(WorkerKind::Events, std::move(task));
}

void EventDispatcher::HandleEvent(GpuDevice& device, const Event& event) {
    React(event.type, [&] {
        Keep(device, event);
        NotifyManager(device, event);
    });
}

template <typename Reaction>
void EventDispatcher::React(uint32_t type, Reaction reaction) {
    try {
        reaction();
    } catch (const std::bad_alloc&) {
        TracePoint(TraceCategory::Events);
        Miss(type);
    }
}

/// Their contents have arrived, as that takes no memory. A driver that refuses again is asked with the next
/// event.
void EventDispatcher::ReactToMissed(GpuDevice& device) {
    const uint32_t missed = missed_.exchange(0);
    for (const uint32_t type :
         {uint32_t{HostEvent::Power}, uint32_t{HostEvent::VideoSettings}, kPowerSetting}) {
        if ((missed >> type & 1) == 0) continue;
        React(type, [&] {
            UpdateDependents(device, type);
            adapter_.Panel().AnnounceUnderlayState(device);
            NotifyManager(device, {.type = type});
        });
    }
}

void EventDispatcher::Keep(GpuDevice& device, const Event& event) {
    ComputerState& computer = adapter_.Computer();
    bool isDone = true;
    switch (event.type) {
        case HostEvent::Power:
            // Without data the last one still holds.
            if (event.size != 0) computer.TakePowerEvent(event.data.At<HostPowerEvent>(0));
            isDone = UpdateDependents(device, event.type);
            break;
        case HostEvent::VideoSettings:
            adapter_.Panel().TakeSettings(event.Bytes());
            isDone = UpdateDependents(device, event.type);
            break;
        case HostEvent::Displays: {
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
    if (!isDone) Miss(event.type);
}

bool EventDispatcher::UpdateDependents(GpuDevice& device, uint32_t type) {
    ControlPanel& panel = adapter_.Panel();
    bool isTold = true;
    if (type == HostEvent::VideoSettings) {
        isTold = panel.ReadFeatureStates(device);
        panel.ReloadProfile(device);
    } else {
        // Loads have a level of their own for full power, which they leave at once without it.
        adapter_.PowerQueue().Loads().Refresh(device);
    }
    // On battery the control panel may offer less, even where the GPU could run it.
    if (type == HostEvent::Power) adapter_.Quality().UpdateAvailableModesNow(device);
    return type == kPowerSetting || (panel.PublishFeatures(device) == Status::Ok && isTold);
}

void EventDispatcher::NotifyManager(GpuDevice& device, const Event& event) {
    QualityManager& manager = adapter_.Quality();
    switch (event.type) {
        case HostEvent::Power:
            manager.OnPower(device);
            break;
        case HostEvent::VideoSettings:
            manager.OnUserChoices(device);
            break;
        case HostEvent::Displays:
            manager.OnDisplays(device);
            // Overlays fill them from now on, though a worker may decide later.
            adapter_.Info().RefreshDisplays(device);
            break;
        case HostEvent::Protection:
            manager.OnProtection(device);
            break;
        case HostEvent::Heat: {
            const auto heat = event.data.At<HostHeatEvent>(0);
            if (heat.kind == HostHeatEvent::kSlower && heat.clock != 0) manager.OnHeat(device, heat.clock);
            break;
        }
        case kPowerSetting:
            manager.OnPowerPolicy(device);
            break;
    }
}

void EventDispatcher::DeliverQueued() {
    if (ThreadPool* pool = adapter_.Pool()) pool->Wake(WorkerKind::Events);
}

void EventDispatcher::HandleQueued(GpuDevice& device) {
    if (ThreadPool* pool = adapter_.Pool()) pool->Flush(WorkerKind::Events, this);
    if (missed_ != 0) ReactToMissed(device);
}

void EventDispatcher::PurgeAll() {
    if (ThreadPool* pool = adapter_.Pool()) pool->PurgeAll(WorkerKind::Events);
}

}  // namespace mmd
