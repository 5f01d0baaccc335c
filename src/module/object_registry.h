#pragma once

#include <array>
#include <vector>

#include "module/tracked_object.h"
#include "platform/sync.h"

namespace mmd {

/// Brings notices to whoever registered for them. It never owns what it lists: an owner unregisters before it
/// goes. Any thread may use it.
class ObjectRegistry {
public:
    /// The registry of the attached library; null before the first attach and after the last detach.
    static ObjectRegistry* Get();

    ObjectRegistry();
    ~ObjectRegistry();
    ObjectRegistry(const ObjectRegistry&) = delete;
    ObjectRegistry& operator=(const ObjectRegistry&) = delete;

    /// An owner may register for several devices, or for none in particular.
    void Register(TrackedObject* owner, GpuDevice* device, NoticeKind kind);
    void Unregister(TrackedObject* owner, GpuDevice* device, NoticeKind kind);

    /// With a device, reaches every owner that registered for it; without, every registration, each with its
    /// own device filled in.
    /// A notice that takes a device's lock reaches the device without the registry's own: the publisher keeps
    /// it alive.
    void Publish(RegistryNotice& notice);

private:
    struct Registration {
        TrackedObject* owner;
        GpuDevice* device;

        bool operator==(const Registration&) const = default;
    };

    /// Each kind has its own lock: who hears of one may wait for a device's lock, which a notice of another
    /// kind gives back.
    struct Listeners {
        platform::Mutex lock;
        std::vector<Registration> registrations;
    };
    Listeners& ListenersFor(NoticeKind kind) { return listeners_[static_cast<uint32_t>(kind)]; }

    std::array<Listeners, kNoticeKindCount> listeners_;
};

}  // namespace mmd
