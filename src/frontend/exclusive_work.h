#pragma once

#include <mutex>

#include "module/device_base.h"
#include "module/object_registry.h"

namespace mmd {

/// Lets only one thread at a time do a kind of work on a device, such as creating a decoder, while this
/// object lives. A lock ensures that. Objects that have registered for the kind are also notified when the
/// work begins and ends, and keep an event of the device up to date. Only this constructor waits for the
/// event, which is always set by then, as the constructor has the lock.
class ExclusiveWork {
public:
    ExclusiveWork(GpuDevice& device, NoticeKind kind)
        : lock_(device.LockOf(kind)), notice_{.kind = kind, .device = &device} {
        device.WaitForOtherWork(kind);
        Announce(true);
    }
    ExclusiveWork(const ExclusiveWork&) = delete;
    ExclusiveWork& operator=(const ExclusiveWork&) = delete;
    ~ExclusiveWork() {
        Announce(false);
        notice_.device->OnWorkNotice(notice_);  // a listener may have unregistered since the beginning
    }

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
