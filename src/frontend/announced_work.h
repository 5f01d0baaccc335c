#pragma once

#include <mutex>

#include "module/device_base.h"
#include "module/object_registry.h"

namespace mmd {

/// Announces work on a device while this object lives, such as creating a decoder. Its lock lets only one
/// thread at a time do each kind of work on a device. Objects that have registered for the kind are notified
/// when it begins and ends, and set the device's event for it. They do so before the lock is released, so the
/// lock alone would keep other threads away.
class AnnouncedWork {
public:
    AnnouncedWork(GpuDevice& device, NoticeKind kind)
        : lock_(device.LockOf(kind)), notice_{.kind = kind, .device = &device} {
        device.WaitEvent(kind);
        Announce(true);
    }
    AnnouncedWork(const AnnouncedWork&) = delete;
    AnnouncedWork& operator=(const AnnouncedWork&) = delete;
    ~AnnouncedWork() { Announce(false); }

private:
    /// Notifies the registered objects. `begins` is false when the work has ended.
    void Announce(bool begins) {
        notice_.flag = begins;
        if (ObjectRegistry* const registry = ObjectRegistry::Get()) registry->Publish(notice_);
    }

    const std::scoped_lock<platform::Mutex> lock_;
    RegistryNotice notice_;
};

}  // namespace mmd
