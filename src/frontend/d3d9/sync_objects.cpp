#include "frontend/d3d9/sync_objects.h"

#include <mutex>
#include <new>

#include "module/process_state.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Calls the host. Traces and returns false if it refuses, or lacks the callback.
template <typename Callback, typename... Arguments>
bool CallHost(Callback callback, Arguments... arguments) {
    if (callback && callback(arguments...) != kHostCallNotImplemented) return true;
    TraceFailure(TraceCategory::HostObjects);
    return false;
}

}  // namespace

std::unique_ptr<HostSyncObject> HostSyncObject::Create(HostHandle device) {
    constexpr uint32_t kObjectKind = 0x0FFFFFFF;  // the only kind needed; only the host knows its meaning
    std::unique_ptr<HostSyncObject> object(new (std::nothrow) HostSyncObject(device));
    const auto create = Host().HostCreateObject;
    if (object && create) object->object_ = create(device, kObjectKind, 0);
    if (object && object->object_ != 0) return object;
    TraceFailure(TraceCategory::HostObjects);
    return nullptr;
}

HostSyncObject::~HostSyncObject() {
    if (object_ != 0) CallHost(Host().HostDestroyObject, device_, object_);
}

void HostSyncObject::MarkUse(HostHandle context) {
    WaitForUse(context);  // releases the object, which can only be acquired once
    Pass(Host().HostAcquireObject, context);
    acquired_ = true;
}

bool HostSyncObject::WaitForUse(HostHandle context) {
    if (!acquired_) return false;
    Pass(Host().HostReleaseObject, context);  // a context that releases an object waits for its last user
    acquired_ = false;
    return true;
}

/// Calls the host's function for acquiring or releasing. If that fails, calls it once more, in case the host
/// only refused for a moment: nothing else makes engines wait for each other.
void HostSyncObject::Pass(PassCallback callback, HostHandle context) {
    const auto ask = [&] { return CallHost(callback, device_, context, 1, &object_); };
    if (!ask()) ask();
}

std::shared_ptr<SyncObjects> SyncObjects::Create(HostHandle device) {
    std::shared_ptr<SyncObjects> pair(new (std::nothrow) SyncObjects);
    if (pair) pair->videoEngines_ = HostSyncObject::Create(device);
    if (pair && pair->videoEngines_) pair->graphics_ = HostSyncObject::Create(device);
    if (pair && pair->graphics_) return pair;
    TraceFailure(TraceCategory::HostObjects);
    return nullptr;
}

/// Has the context's next commands wait for the last access to the surface.
void SyncObjects::BeginAccess(SyncSide side, HostHandle context) {
    const std::scoped_lock lock(lock_);
    const bool isGraphics = side == SyncSide::Graphics;
    HostSyncObject& own = isGraphics ? *graphics_ : *videoEngines_;
    HostSyncObject& others = isGraphics ? *videoEngines_ : *graphics_;
    // Wait for the other side's last access. If none is pending, wait for the last one of this side: all
    // video engines are one side, and another of them may have used the surface.
    if (!others.WaitForUse(context)) own.WaitForUse(context);
}

void SyncObjects::EndAccess(SyncSide side, HostHandle context) {
    const std::scoped_lock lock(lock_);
    (side == SyncSide::Graphics ? graphics_ : videoEngines_)->MarkUse(context);
}

}  // namespace mmd
