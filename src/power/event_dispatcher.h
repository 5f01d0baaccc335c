#pragma once

#include <cstdint>
#include <optional>

#include "module/tracked_object.h"
#include "platform/sync.h"

namespace mmd {

class AdapterCore;

/// Hands what the host tells about the system - power, displays, the control panel - to the parts of the
/// adapter that keep it or react to it: at once, or later on the thread pool when the capability engine wants
/// it so.
class EventDispatcher : public TrackedObject {
public:
    /// The host's entries. The first answers with the number of types that the library wants, then the types.
    static void GetSupportedEvents(MmdDeviceBase* device, uint32_t* types);
    static void Post(MmdDeviceBase* device, uint32_t type, const void* data);

    explicit EventDispatcher(AdapterCore& adapter) : adapter_(adapter) {}

    /// Subscribes to the power settings on behalf of a device.
    void Register(MmdDeviceBase& device);
    void Unregister(MmdDeviceBase& device);
    void OnRegistryNotification(RegistryNotice& notice) override;

    /// Queued events wait until they are delivered, or handled for one device before it starts to work.
    void DeliverQueued();
    void FlushEventsOf(MmdDeviceBase& device);
    /// Drops queued events unhandled. A device's own must go before it does.
    void PurgeEventsOf(MmdDeviceBase& device);
    void PurgeAll();

private:
    struct Event;
    class QueuedEvent;

    void Dispatch(MmdDeviceBase& device, const Event& event);
    /// Whether events wait on the thread pool; empty when there is no engine to ask.
    std::optional<bool> QueuesEvents() const;
    void QueueEvent(MmdDeviceBase& device, const Event& event);
    void HandleEvent(MmdDeviceBase& device, const Event& event);

    /// Takes an event's contents over into the adapter.
    void Keep(MmdDeviceBase& device, const Event& event);
    void NotifyManager(MmdDeviceBase& device, const Event& event);

    AdapterCore& adapter_;
    platform::Mutex posting_;  ///< events keep the order in which they were posted
};

}  // namespace mmd
