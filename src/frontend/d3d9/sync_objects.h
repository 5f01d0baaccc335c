#pragma once

#include <memory>

#include "mmd/host_interface.h"
#include "module/gpu_job_context.h"
#include "platform/sync.h"

namespace mmd {

/// A synchronisation object of the host, by which engines use a surface in turn. It isn't a lock: acquiring
/// signals the end of a context's commands so far, and releasing has the next commands wait for that signal.
class HostSyncObject {
public:
    /// Returns null if the host can't make one.
    static std::unique_ptr<HostSyncObject> Create(HostHandle device);
    ~HostSyncObject();
    HostSyncObject(const HostSyncObject&) = delete;
    HostSyncObject& operator=(const HostSyncObject&) = delete;

    /// Acquires the object after the context's commands so far.
    void MarkUse(HostHandle context);
    /// Has the context's next commands wait for those before the last `MarkUse`. False if no use is marked.
    bool WaitForUse(HostHandle context);

private:
    using PassCallback = decltype(MmdllHostRecord::HostAcquireObject);

    explicit HostSyncObject(HostHandle device) : device_(device) {}
    void Pass(PassCallback callback, HostHandle context);

    const HostHandle device_;
    HostHandle object_ = 0;
    bool acquired_ = false;
};

/// The two synchronisation objects of a surface that graphics and video engines share, one for each side.
class SyncObjects {
public:
    /// Returns null if the host can't make both.
    static std::shared_ptr<SyncObjects> Create(HostHandle device);

    /// Called around each access. `context` is the accessing engine's.
    void BeginAccess(SyncSide side, HostHandle context);
    void EndAccess(SyncSide side, HostHandle context);

private:
    SyncObjects() = default;

    platform::Mutex lock_;  ///< guards both objects, as each engine has its own thread
    std::unique_ptr<HostSyncObject> videoEngines_;
    std::unique_ptr<HostSyncObject> graphics_;
};

}  // namespace mmd
