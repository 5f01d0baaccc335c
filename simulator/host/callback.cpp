/*
 * Maps each listed host callback to a printable name and to the value it returns when it fails.
 * Both come from one constant table, which `NameOf` and `RefusalOf` search through `Find`.
 * Callbacks without a row still get an answer from either function, so callers needn't check for
 * them. Nothing here changes at run time, so there is no state to guard and no order of calls to
 * keep.
 */
#include "simulator/host/callback.h"

#include <algorithm>
#include <iterator>
#include <ostream>

#include "mmd/host_interface.h"

namespace sim {
namespace {

/// A callback, its name, and what it returns if it fails.
struct CallbackRow {
    // The key of the search; each callback should have one row, since `Find` stops at the first
    // match.
    Callback callback;
    std::string_view name;
    // The raw return value. Its meaning depends on the callback: 0, `kNotServed` or `kDxxError`.
    uint32_t refusal;
};

// Also the answer of `RefusalOf` for callbacks that have no row.
constexpr uint32_t kNotServed = mmd::kHostCallNotImplemented;
/// E_FAIL, which Direct3D 11 callbacks return.
constexpr uint32_t kDxxError = 0x80004005;
// The order of rows doesn't matter, as they are found by their first field. `Host` rows refuse
// with 0 or `kNotServed`. `Dxx` rows refuse with `kDxxError`, except `DxxGetCommandBuffer`, which
// gives 0. A new callback needs a row here, or it goes by its number and refuses with
// `kNotServed`, even if it belongs to the `Dxx` group.
constexpr CallbackRow kRows[] = {
    {Callback::DeviceFromHandle, "HostDeviceFromHandle", 0},
    {Callback::CreateResource, "HostCreateResource", 0},
    {Callback::DestroyResource, "HostDestroyResource", 0},
    {Callback::LockAllocation, "HostLockAllocation", 0},
    {Callback::UnlockAllocation, "HostUnlockAllocation", 0},
    {Callback::ColorFill, "HostColorFill", 0},
    {Callback::Blt, "HostBlt", 0},
    {Callback::QueryAllocationInfo, "HostQueryAllocationInfo", 0},
    {Callback::SetColorConversion, "HostSetColorConversion", kNotServed},
    {Callback::AcquireCommandBuffer, "HostAcquireCommandBuffer", 0},
    {Callback::ReleaseCommandBuffer, "HostReleaseCommandBuffer", 0},
    {Callback::AddAllocationRef, "HostAddAllocationRef", 0},
    {Callback::CreateOverlay, "HostCreateOverlay", kNotServed},
    {Callback::DestroyOverlay, "HostDestroyOverlay", kNotServed},
    {Callback::UpdateOverlay, "HostUpdateOverlay", kNotServed},
    {Callback::FlipOverlay, "HostFlipOverlay", kNotServed},
    {Callback::CommitCommandBuffer, "HostCommitCommandBuffer", 0},
    {Callback::CreateContext, "HostCreateContext", 0},
    {Callback::DestroyContext, "HostDestroyContext", kNotServed},
    {Callback::CreateObject, "HostCreateObject", 0},
    {Callback::DestroyObject, "HostDestroyObject", kNotServed},
    {Callback::ReleaseObject, "HostReleaseObject", kNotServed},
    {Callback::AcquireObject, "HostAcquireObject", kNotServed},
    {Callback::Escape, "HostEscape", kNotServed},
    {Callback::SetAllocationProperty, "HostSetAllocationProperty", kNotServed},
    {Callback::AddAllocationRefEx, "HostAddAllocationRefEx", 0},
    {Callback::GetCommandBufferSize, "HostGetCommandBufferSize", 0},
    {Callback::GetStateWord, "HostGetStateWord", kNotServed},
    {Callback::LockAllocationEx, "HostLockAllocationEx", kNotServed},
    {Callback::QueryContextInfo, "HostQueryContextInfo", 0},
    {Callback::AddAllocationRefEx2, "HostAddAllocationRefEx2", 0},
    {Callback::CreateContextEx, "HostCreateContextEx", kNotServed},
    {Callback::BltEx, "HostBltEx", 0},
    {Callback::CreateSyncObject, "HostCreateSyncObject", kNotServed},
    {Callback::DestroySyncObject, "HostDestroySyncObject", kNotServed},
    {Callback::SendEngineValues, "HostSendEngineValues", kNotServed},
    {Callback::DxxEscape, "DxxEscape", kDxxError},
    {Callback::DxxQueryDeviceState, "DxxQueryDeviceState", kDxxError},
    {Callback::DxxAllocateMemory, "DxxAllocateMemory", kDxxError},
    {Callback::DxxFreeMemory, "DxxFreeMemory", kDxxError},
    {Callback::DxxCreateResource, "DxxCreateResource", kDxxError},
    {Callback::DxxDestroyResource, "DxxDestroyResource", kDxxError},
    {Callback::DxxLockAllocation, "DxxLockAllocation", kDxxError},
    {Callback::DxxUnlockAllocation, "DxxUnlockAllocation", kDxxError},
    {Callback::DxxCreateContext, "DxxCreateContext", kDxxError},
    {Callback::DxxDestroyContext, "DxxDestroyContext", kDxxError},
    {Callback::DxxReleaseCommandBuffer, "DxxReleaseCommandBuffer", kDxxError},
    {Callback::DxxPrepareCommandBuffer, "DxxPrepareCommandBuffer", kDxxError},
    {Callback::DxxGetCommandBuffer, "DxxGetCommandBuffer", 0},
    {Callback::DxxCommitCommandBuffer, "DxxCommitCommandBuffer", kDxxError},
    {Callback::DxxAddAllocationRef, "DxxAddAllocationRef", kDxxError},
    {Callback::DxxBlt, "DxxBlt", kDxxError},
    {Callback::DxxColorFill, "DxxColorFill", kDxxError},
    {Callback::DxxQueryContext, "DxxQueryContext", kDxxError},
    {Callback::DxxMakeResident, "DxxMakeResident", kDxxError},
    {Callback::DxxEvict, "DxxEvict", kDxxError},
    {Callback::DxxBltOnContext, "DxxBltOnContext", kDxxError},
    {Callback::DxxSetContextMode, "DxxSetContextMode", kDxxError},
    {Callback::DxxCreateSyncObject, "DxxCreateSyncObject", kDxxError},
    {Callback::DxxSignalSyncObject, "DxxSignalSyncObject", kDxxError},
    {Callback::DxxWaitSyncObject, "DxxWaitSyncObject", kDxxError},
    {Callback::DxxDestroySyncObject, "DxxDestroySyncObject", kDxxError},
    {Callback::DxxRegisterEngine, "DxxRegisterEngine", kDxxError},
    {Callback::DxxUnregisterEngine, "DxxUnregisterEngine", kDxxError},
    {Callback::DxxMapRange, "DxxMapRange", kDxxError},
    {Callback::DxxSendEngineValues, "DxxSendEngineValues", kDxxError},
};

// Compares the `callback` field of one row after another. The result points into the constant
// table, so it stays valid for the whole run; null means that there is no such row, and both
// callers must handle that.
const CallbackRow* Find(Callback callback) {
    const CallbackRow* row = std::ranges::find(kRows, callback, &CallbackRow::callback);
    return row == std::end(kRows) ? nullptr : row;
}

}  // namespace

// Falls back to the numeric value, so that a report can still tell unlisted callbacks apart: a
// value of 500 without a row becomes "callback at 500".
std::string NameOf(Callback callback) {
    const CallbackRow* row = Find(callback);
    return row ? std::string(row->name) : "callback at " + std::to_string(static_cast<size_t>(callback));
}

// Goes through `NameOf`, so streamed text and names in strings agree, also for callbacks without a
// row.
std::ostream& operator<<(std::ostream& out, Callback callback) { return out << NameOf(callback); }

// A result of 0 can come from a row, as for `CreateResource`, so it doesn't mean that the callback
// is unknown. An unlisted one gives `kNotServed`, the same as a listed one such as `Escape`; the
// two can't be told apart by this value.
uint32_t RefusalOf(Callback callback) {
    const CallbackRow* row = Find(callback);
    return row ? row->refusal : kNotServed;
}

}  // namespace sim
