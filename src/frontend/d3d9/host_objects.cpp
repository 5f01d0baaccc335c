/*
 * Makes the engines of a surface take turns by acquiring and releasing two host objects, one for
 * each side. `TurnObjects::End` acquires the side's own object when its work is done, and `Begin`
 * releases the other side's before new work. `acquired_` pairs these calls, and `lock_` keeps them
 * from mixing.
 */
#include "frontend/d3d9/host_objects.h"

#include <mutex>
#include <new>

#include "module/process_state.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// A callback that is missing or refuses is noted and changes nothing else.
template <typename Callback, typename... Arguments>
bool CallHost(Callback callback, Arguments... arguments) {
    if (callback && callback(arguments...) != kHostCallNotImplemented) return true;
    TracePoint(TraceCategory::HostObjects);
    return false;
}

}  // namespace

std::unique_ptr<HostObjectHolder> HostObjectHolder::Create(HostHandle device) {
    constexpr uint32_t kObjectKind = 0x0FFFFFFF;  // known to the host alone
    std::unique_ptr<HostObjectHolder> holder(new (std::nothrow) HostObjectHolder(device));
    const auto create = Host().HostCreateObject;
    if (holder && create) holder->object_ = create(device, kObjectKind, 0);
    if (holder && holder->object_ != 0) return holder;
    TracePoint(TraceCategory::HostObjects);
    return nullptr;
}

HostObjectHolder::~HostObjectHolder() {
    // The destructor has no context to release with, so an acquisition still held isn't given back
    // separately.
    if (object_ != 0) CallHost(Host().HostDestroyObject, device_, object_);
}

void HostObjectHolder::Acquire(HostHandle context) {
    Release(context);
    Pass(Host().HostAcquireObject, context);
    acquired_ = true;
}

bool HostObjectHolder::Release(HostHandle context) {
    if (!acquired_) return false;
    Pass(Host().HostReleaseObject, context);
    acquired_ = false;
    return true;
}

void HostObjectHolder::Pass(PassCallback callback, HostHandle context) {
    const auto ask = [&] { return CallHost(callback, device_, context, 1, &object_); };
    // `||` asks again only if the first call failed; the result is dropped on purpose.
    ask() || ask();
}

std::shared_ptr<TurnObjects> TurnObjects::Create(HostHandle device) {
    std::shared_ptr<TurnObjects> pair(new (std::nothrow) TurnObjects);
    if (pair) pair->videoEngines_ = HostObjectHolder::Create(device);
    // Each step needs the one before. If this object fails, `pair` destroys the first one on
    // return.
    if (pair && pair->videoEngines_) pair->graphics_ = HostObjectHolder::Create(device);
    if (pair && pair->graphics_) return pair;
    TracePoint(TraceCategory::HostObjects);
    return nullptr;
}

void TurnObjects::Begin(TurnOf side, HostHandle context) {
    const std::scoped_lock lock(lock_);
    const bool isGraphics = side == TurnOf::Graphics;
    HostObjectHolder& own = isGraphics ? *graphics_ : *videoEngines_;
    HostObjectHolder& others = isGraphics ? *videoEngines_ : *graphics_;
    // After graphics ends, a video engine's `Begin` releases the graphics object. If graphics
    // begins again instead, the other side holds nothing, so graphics releases its own.
    if (!others.Release(context)) own.Release(context);
}

void TurnObjects::End(TurnOf side, HostHandle context) {
    const std::scoped_lock lock(lock_);
    (side == TurnOf::Graphics ? graphics_ : videoEngines_)->Acquire(context);
}

}  // namespace mmd
