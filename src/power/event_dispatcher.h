#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "module/power_state_block.h"
#include "module/tracked_object.h"
#include "platform/sync.h"

namespace mmd {

class AdapterCore;

/// Hands what the host tells about the system - power, displays, the control panel - to the parts of the
/// adapter that react to it: at once, or later on the thread pool when the capability engine wants it so.
class EventDispatcher : public TrackedObject {
public:
    /// A display that shows something. The first words of the host's own record.
    struct DisplayEntry {
        uint32_t flags = 0;
        uint32_t refreshRate = 0;
        uint32_t width = 0;
        uint32_t height = 0;
    };
    static constexpr size_t kDisplayCount = 6;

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

    /// What the host told last. Displays beyond those that it named are all zero.
    std::array<DisplayEntry, kDisplayCount> Displays() const;
    bool GetFlag() const;
    /// The level of video playback that the user's power scheme asks for. The highest number stands for none.
    uint32_t GetPowerValue() const;
    /// Whether the computer runs on battery.
    bool IsStateWordClear() const;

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

    mutable platform::Mutex stateLock_;  ///< nothing is called while it is held
    std::array<DisplayEntry, kDisplayCount> displays_{};
    PowerStateBlock powerState_{.acLine = -1, .videoPlaybackLevel = -1};  ///< until somebody tells
    bool flag_ = false;
};

}  // namespace mmd
