#pragma once

#include <mutex>

#include "module/device_base.h"
#include "module/object_registry.h"

namespace mmd {

/// Lives during work on a device that one thread does at a time, such as making a decoder. Others are told,
/// and can wait for its end.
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
    void Announce(bool begins) {
        notice_.flag = begins;
        if (ObjectRegistry* const registry = ObjectRegistry::Get()) registry->Publish(notice_);
    }

    const std::scoped_lock<platform::Mutex> lock_;
    RegistryNotice notice_;
};

}  // namespace mmd
