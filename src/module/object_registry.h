#pragma once

#include <array>
#include <vector>

#include "module/tracked_object.h"
#include "platform/sync.h"

namespace mmd {

/// Brings notices to whoever registered for them. It never owns what it lists: an owner unregisters before it
/// goes.
class ObjectRegistry {
public:
    /// The registry of the attached library; null before the first attach and after the last detach.
    static ObjectRegistry* Get();

    ObjectRegistry();
    ~ObjectRegistry();

    /// `item` is usually the device that the owner belongs to. An owner may register several.
    void Register(TrackedObject* owner, void* item, NoticeKind kind);
    void Unregister(TrackedObject* owner, void* item, NoticeKind kind);

    /// With an item, reaches every owner that registered it; without, every registration, with its own item
    /// filled in.
    void Publish(RegistryNotice notice);

private:
    struct Registration {
        TrackedObject* owner;
        void* item;
    };

    platform::Mutex lock_;
    std::array<std::vector<Registration>, kNoticeKindCount> registrations_;
};

}  // namespace mmd
