#include "module/object_registry.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>

#include "services/trace.h"

namespace mmd {
namespace {

constinit std::atomic<ObjectRegistry*> attachedRegistry = nullptr;

}  // namespace

ObjectRegistry* ObjectRegistry::Get() {
    ObjectRegistry* const registry = attachedRegistry.load(std::memory_order_acquire);
    if (!registry) TraceFailure(TraceCategory::Arguments);
    return registry;
}

ObjectRegistry::ObjectRegistry() { attachedRegistry.store(this, std::memory_order_release); }

ObjectRegistry::~ObjectRegistry() { attachedRegistry.store(nullptr, std::memory_order_release); }

/// Adds a registration. Without memory for it, only logs that. A null device is logged, too, though notices
/// that concern no device need it.
void ObjectRegistry::Register(TrackedObject* owner, GpuDevice* device, NoticeKind kind) {
    if (!device) TraceFailure(TraceCategory::Arguments);
    if (!owner) return;
    auto& [kindLock, registrations] = ListenersFor(kind);
    const std::scoped_lock lock(kindLock);
    // Keep an owner's registrations together, so that it gets its devices' notices one after the other.
    const auto last =
        std::ranges::find(registrations.rbegin(), registrations.rend(), owner, &Registration::owner);
    try {
        registrations.insert(last == registrations.rend() ? registrations.end() : last.base(),
                             {owner, device});
    } catch (const std::bad_alloc&) {
        TraceFailure(TraceCategory::Arguments);
    }
}

/// Removes one registration of the owner for this device.
void ObjectRegistry::Unregister(TrackedObject* owner, GpuDevice* device, NoticeKind kind) {
    if (!device) TraceFailure(TraceCategory::Arguments);
    auto& [kindLock, registrations] = ListenersFor(kind);
    const std::scoped_lock lock(kindLock);
    const auto found = std::ranges::find(registrations, Registration{owner, device});
    if (found != registrations.end()) registrations.erase(found);
}

/// Calls each owner with the registry locked, except for notices that take a device's lock.
void ObjectRegistry::Publish(RegistryNotice& notice) {
    auto& [kindLock, registrations] = ListenersFor(notice.kind);
    std::unique_lock lock(kindLock);
    GpuDevice* const concerned = notice.device;
    if (notice.kind == NoticeKind::Device && concerned) {
        const auto found = std::ranges::find(registrations, concerned, &Registration::device);
        if (found == registrations.end()) return;
        // The device may have to wait for its lock. The thread that has it needs the registry to release it.
        TrackedObject* const owner = found->owner;
        lock.unlock();
        owner->OnRegistryNotification(notice);
        return;
    }
    for (const Registration& registration : registrations) {
        if (concerned && registration.device != concerned) continue;
        notice.device = registration.device;
        registration.owner->OnRegistryNotification(notice);
    }
    notice.device = concerned;
}

}  // namespace mmd
