#pragma once

#include <array>
#include <vector>

#include "module/tracked_object.h"
#include "platform/sync.h"

namespace mmd {

/// Distributes notices among the objects that have registered for them. It doesn't own these: each
/// unregisters before it is destroyed. Any thread may use the registry.
class ObjectRegistry {
public:
    /// The attached library's registry. Null, and logged, before the first attach and after the last detach.
    static ObjectRegistry* Get();

    ObjectRegistry();
    ~ObjectRegistry();
    ObjectRegistry(const ObjectRegistry&) = delete;
    ObjectRegistry& operator=(const ObjectRegistry&) = delete;

    /// Registers `owner` for notices of a kind about a device. It may register for several devices; null
    /// stands for notices that concern none.
    void Register(TrackedObject* owner, GpuDevice* device, NoticeKind kind);
    void Unregister(TrackedObject* owner, GpuDevice* device, NoticeKind kind);

    /// Sends a notice to the owners that have registered for its device or, if it has none, to all that have
    /// registered for its kind, each with its own device. If the notice takes a device's lock, the registry
    /// isn't locked meanwhile; so the publisher has to keep the device alive.
    void Publish(RegistryNotice& notice);

private:
    struct Registration {
        TrackedObject* owner;
        GpuDevice* device;

        bool operator==(const Registration&) const = default;
    };

    /// The registrations for one kind of notice. Each kind has a lock of its own: an owner may wait for a
    /// device's lock, which a notice of another kind releases.
    struct Listeners {
        platform::Mutex lock;
        std::vector<Registration> registrations;
    };
    Listeners& ListenersFor(NoticeKind kind) { return listeners_[static_cast<uint32_t>(kind)]; }

    std::array<Listeners, kNoticeKindCount> listeners_;
};

}  // namespace mmd
