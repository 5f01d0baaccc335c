#pragma once

#include <atomic>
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
    static void GetSupportedEvents(GpuDevice* device, uint32_t* types);
    static void Post(GpuDevice* device, uint32_t type, const void* data);

    explicit EventDispatcher(AdapterCore& adapter) : adapter_(adapter) {}

    /// Subscribes to the power settings on behalf of a device.
    void Register(GpuDevice& device);
    void Unregister(GpuDevice& device);
    void OnRegistryNotification(RegistryNotice& notice) override;

    /// Queued events wait until they are delivered, or handled before any device starts to work: they tell of
    /// the computer, whichever device the host told. They are handled as well before a device goes.
    void DeliverQueued();
    void HandleQueued(GpuDevice& device);
    /// Drops queued events unhandled.
    void PurgeAll();

private:
    struct Event;
    class QueuedEvent;

    void Dispatch(GpuDevice& device, const Event& event);
    /// Whether events wait on the thread pool; empty when there is no engine to ask.
    std::optional<bool> QueuesEvents() const;
    void QueueEvent(GpuDevice& device, const Event& event);
    void HandleEvent(GpuDevice& device, const Event& event);
    /// What memory lacks for, or the driver has no time for, follows before the next work of any device.
    template <typename Reaction>
    void React(uint32_t type, Reaction reaction);
    void ReactToMissed(GpuDevice& device);
    void Miss(uint32_t type) { missed_ |= 1u << type; }

    /// Takes an event's contents over into the adapter.
    void Keep(GpuDevice& device, const Event& event);
    /// Brings up to date what follows from the contents alone. False when the driver refuses its part.
    bool UpdateDependents(GpuDevice& device, uint32_t type);
    void NotifyManager(GpuDevice& device, const Event& event);

    AdapterCore& adapter_;
    platform::Mutex posting_;           ///< events keep the order in which they were posted
    std::atomic<uint32_t> missed_ = 0;  ///< types of events, a bit each
};

}  // namespace mmd
