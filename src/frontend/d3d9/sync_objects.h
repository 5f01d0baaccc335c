#pragma once

#include <memory>

#include "mmd/host_interface.h"
#include "module/gpu_job_context.h"
#include "platform/sync.h"

namespace mmd {

/// An object of the host by which engines take turns, as `SyncSide` explains.
class HostSyncObject {
public:
    /// Null when the host makes none.
    static std::unique_ptr<HostSyncObject> Create(HostHandle device);
    ~HostSyncObject();
    HostSyncObject(const HostSyncObject&) = delete;
    HostSyncObject& operator=(const HostSyncObject&) = delete;

    /// Gives an earlier acquisition back first: there is one at most.
    void Acquire(HostHandle context);
    /// False when there was none.
    bool Release(HostHandle context);

private:
    using PassCallback = decltype(MmdllHostRecord::HostAcquireObject);

    explicit HostSyncObject(HostHandle device) : device_(device) {}
    /// Nothing else has engines wait for each other, so a host that refuses is asked twice.
    void Pass(PassCallback callback, HostHandle context);

    const HostHandle device_;
    HostHandle object_ = 0;
    bool acquired_ = false;
};

/// Those of a surface, one for each side.
class SyncObjects {
public:
    /// Null unless the host makes both.
    static std::shared_ptr<SyncObjects> Create(HostHandle device);

    void BeginAccess(SyncSide side, HostHandle context);
    void EndAccess(SyncSide side, HostHandle context);

private:
    SyncObjects() = default;

    platform::Mutex lock_;  ///< engines have threads of their own
    std::unique_ptr<HostSyncObject> videoEngines_;
    std::unique_ptr<HostSyncObject> graphics_;
};

}  // namespace mmd
