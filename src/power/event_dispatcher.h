#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "module/tracked_object.h"
#include "platform/sync.h"

namespace mmd {

class AdapterCore;

/// Receives events about the computer: power, displays, protected videos, heat, and the user's choices in the
/// control panel, from the host (`Post`) or the `PowerServices` (`OnRegistryNotification`). It stores them in
/// the adapter, and the `QualityManager` decides anew what runs: at once, or on the thread pool.
class EventDispatcher : public TrackedObject {
public:
    // Entries that the host calls.
    /// Writes the number of event types that the library wants to `types`, then the types.
    static void GetSupportedEvents(GpuDevice* device, uint32_t* types);
    /// Takes an event. `data` is the type's record from `mmd/event_records.h`.
    static void Post(GpuDevice* device, uint32_t type, const void* data);

    explicit EventDispatcher(AdapterCore& adapter) : adapter_(adapter) {}

    /// Subscribes to changes of the system's power settings for a device.
    void Register(GpuDevice& device);
    void Unregister(GpuDevice& device);
    void OnRegistryNotification(RegistryNotice& notice) override;

    /// Lets the thread pool handle the queued events.
    void HandleQueuedEventsAsync();
    /// Handles the queued events now, and repeats what has failed before. Called before any device of the
    /// adapter starts to work, whichever the host posted them to, and before a device is destroyed.
    void HandleQueuedEvents(GpuDevice& device);
    /// Drops the queued events without handling them.
    void PurgeAll();

private:
    struct Event;
    class QueuedEvent;

    void Dispatch(GpuDevice& device, const Event& event);
    std::optional<bool> QueuesEvents() const;
    void QueueEvent(GpuDevice& device, const Event& event);
    void HandleEvent(GpuDevice& device, const Event& event);
    template <typename Reaction>
    void TryTo(uint32_t type, Reaction reaction);
    void RetryFailed(GpuDevice& device);
    void MarkFailed(uint32_t type) { failed_ |= 1u << type; }

    void Store(GpuDevice& device, const Event& event);
    bool UpdateDependents(GpuDevice& device, uint32_t type);
    void NotifyManager(GpuDevice& device, const Event& event);

    AdapterCore& adapter_;
    platform::Mutex posting_;           ///< keeps the host's events in the order in which they were posted
    std::atomic<uint32_t> failed_ = 0;  ///< bit n: handling an event of type n has failed, and is repeated
};

}  // namespace mmd
