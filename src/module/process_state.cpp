#include "module/process_state.h"

#include <mutex>
#include <new>

#include "module/library_entry.h"
#include "platform/machine.h"
#include "services/pooled_memory.h"

namespace mmd {
namespace {

constinit std::mutex attachLock;     // guards the two counts
constinit uint32_t attachCount = 0;  // attaches without a detach
constinit uint32_t users = 0;        // `ProcessUse` objects
constinit std::atomic<ProcessState*> processState = nullptr;

}  // namespace

ProcessState* ProcessState::Get() { return processState.load(std::memory_order_acquire); }

/// Keeps the shared state, if there is any.
ProcessUse::ProcessUse() {
    const std::scoped_lock lock(attachLock);
    isTaken_ = ProcessState::Get() != nullptr;
    users += isTaken_;
}

ProcessUse::~ProcessUse() {
    const std::scoped_lock lock(attachLock);
    users -= isTaken_;
}

/// Creates the shared state with the first attach. Returns false if there is no memory for it.
bool ProcessAttach() {
    const std::scoped_lock lock(attachLock);
    if (!ProcessState::Get()) {
        platform::AttachPlatform();
        auto* state = new (std::nothrow) ProcessState;
        if (!state) {
            platform::DetachPlatform();
            return false;
        }
        processState.store(state, std::memory_order_release);
    }
    ++attachCount;
    return true;
}

/// Destroys the shared state with the last detach, unless it is still in use.
void ProcessDetach() {
    const std::scoped_lock lock(attachLock);
    if (attachCount == 0 || --attachCount != 0) return;
    // Users keep the library loaded, so the process is ending. Other threads may still use the state.
    if (users != 0) return ProcessState::Get()->logger.Flush();
    delete processState.exchange(nullptr, std::memory_order_acq_rel);
    FreePooledMemory();
    platform::DetachPlatform();
}

/// Takes over the callbacks that the record has; for the others, those of an earlier record stay. Where one
/// callback decides for a group, the group comes from the same record, even those that it leaves null. Three
/// others are replaced even by null, too, and callers check for that.
void HostCallbacks::TakeFrom(const MmdllHostRecord& record) {
    // Only write what changes, as devices may be calling these functions.
    const auto take = [](auto& kept, auto given) {
        if (kept != given) kept = given;
    };
    using Record = MmdllHostRecord;
    const auto takeIfSet = [&](auto... callbacks) {
        (..., (record.*callbacks ? take(this->*callbacks, record.*callbacks) : void()));
    };

    take(HostDeviceFromHandle, record.HostDeviceFromHandle);
    takeIfSet(&Record::HostCreateResource, &Record::HostDestroyResource, &Record::HostLockAllocation,
              &Record::HostUnlockAllocation, &Record::HostColorFill, &Record::HostBlt);
    if (record.HostQueryAllocationInfo) {
        take(HostQueryAllocationInfo, record.HostQueryAllocationInfo);
        // Hosts with this callback also answer the query `ExtendedAddress`, which surfaces then use.
        take(queriesExtendedAddresses, record.HostAddAllocationRefEx != nullptr);
    }
    takeIfSet(&Record::HostSetColorConversion, &Record::HostAcquireCommandBuffer,
              &Record::HostReleaseCommandBuffer, &Record::HostAddAllocationRef,
              &Record::HostCommitCommandBuffer, &Record::HostCreateContext);
    if (record.HostDestroyContext) {
        take(HostDestroyContext, record.HostDestroyContext);
        take(HostAcquireObject, record.HostAcquireObject);
    }
    takeIfSet(&Record::HostCreateObject, &Record::HostDestroyObject, &Record::HostReleaseObject);
    take(HostEscape, record.HostEscape);
    takeIfSet(&Record::HostSetAllocationProperty, &Record::HostAddAllocationRefEx,
              &Record::HostGetCommandBufferSize);
    take(HostGetStateWord, record.HostGetStateWord);
    takeIfSet(&Record::HostLockAllocationEx);
    if (record.HostQueryContextInfo) {
        take(HostQueryContextInfo, record.HostQueryContextInfo);
        take(HostCreateSyncObject, record.HostCreateSyncObject);
        take(HostDestroySyncObject, record.HostDestroySyncObject);
    }
    takeIfSet(&Record::HostAddAllocationRefEx2, &Record::HostCreateContextEx, &Record::HostBltEx,
              &Record::HostSendEngineValues);
}

/// Keeps the earlier host's functions for those that this one doesn't have.
DxxRuntimeCallbacks DxxCallbacks::Merge(const DxxRuntimeCallbacks& record) {
    using Record = DxxRuntimeCallbacks;
    const std::scoped_lock lock(lock_);
    const Record earlier = std::exchange(kept_, record);
    const auto keep = [&](auto... members) {
        (..., (kept_.*members ? void() : void(kept_.*members = earlier.*members)));
    };
    keep(&Record::QueryContext, &Record::SetContextMode, &Record::CreateSyncObject, &Record::SignalSyncObject,
         &Record::WaitSyncObject, &Record::DestroySyncObject, &Record::RegisterEngine,
         &Record::UnregisterEngine, &Record::SendEngineValues);
    return kept_;
}

}  // namespace mmd
