#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

namespace sim {

/// The host's callbacks, numbered by their byte offset in the record that the library gets. Those of Direct3D
/// 11 are in a record of their own, and start at `kDxxCallbacks`.
inline constexpr uint16_t kDxxCallbacks = 0x1000;
enum class Callback : uint16_t {
    DeviceFromHandle = 16,
    CreateResource = 72,
    DestroyResource = 80,
    LockAllocation = 88,
    UnlockAllocation = 96,
    ColorFill = 104,
    Blt = 112,
    QueryAllocationInfo = 128,
    SetColorConversion = 136,
    AcquireCommandBuffer = 144,
    ReleaseCommandBuffer = 152,
    AddAllocationRef = 160,
    CreateOverlay = 168,
    DestroyOverlay = 176,
    UpdateOverlay = 184,
    FlipOverlay = 192,
    CommitCommandBuffer = 200,
    CreateContext = 208,
    DestroyContext = 216,
    CreateObject = 232,
    DestroyObject = 240,
    ReleaseObject = 248,
    AcquireObject = 256,
    Escape = 280,
    SetAllocationProperty = 288,
    AddAllocationRefEx = 328,
    GetCommandBufferSize = 336,
    GetStateWord = 344,
    LockAllocationEx = 352,
    QueryContextInfo = 360,
    AddAllocationRefEx2 = 368,
    CreateContextEx = 376,
    BltEx = 384,
    CreateSyncObject = 392,
    DestroySyncObject = 400,
    SendEngineValues = 408,

    DxxEscape = kDxxCallbacks + 8,
    DxxQueryDeviceState = kDxxCallbacks + 24,
    DxxAllocateMemory = kDxxCallbacks + 48,
    DxxFreeMemory = kDxxCallbacks + 56,
    DxxCreateResource = kDxxCallbacks + 80,
    DxxDestroyResource = kDxxCallbacks + 88,
    DxxLockAllocation = kDxxCallbacks + 96,
    DxxUnlockAllocation = kDxxCallbacks + 104,
    DxxCreateContext = kDxxCallbacks + 112,
    DxxDestroyContext = kDxxCallbacks + 120,
    DxxReleaseCommandBuffer = kDxxCallbacks + 128,
    DxxPrepareCommandBuffer = kDxxCallbacks + 136,
    DxxGetCommandBuffer = kDxxCallbacks + 144,
    DxxCommitCommandBuffer = kDxxCallbacks + 152,
    DxxAddAllocationRef = kDxxCallbacks + 160,
    DxxBlt = kDxxCallbacks + 208,
    DxxColorFill = kDxxCallbacks + 216,
    DxxQueryContext = kDxxCallbacks + 224,
    DxxMakeResident = kDxxCallbacks + 248,
    DxxEvict = kDxxCallbacks + 256,
    DxxBltOnContext = kDxxCallbacks + 264,
    DxxSetContextMode = kDxxCallbacks + 272,
    DxxCreateSyncObject = kDxxCallbacks + 280,
    DxxSignalSyncObject = kDxxCallbacks + 288,
    DxxWaitSyncObject = kDxxCallbacks + 296,
    DxxDestroySyncObject = kDxxCallbacks + 304,
    DxxRegisterEngine = kDxxCallbacks + 312,
    DxxUnregisterEngine = kDxxCallbacks + 320,
    DxxMapRange = kDxxCallbacks + 328,
    DxxSendEngineValues = kDxxCallbacks + 336,
};

/// The callback's name, as in the record.
std::string NameOf(Callback callback);
std::ostream& operator<<(std::ostream& out, Callback callback);

/// What the callback returns if it fails: null, 0 or an error code, depending on its type.
uint32_t RefusalOf(Callback callback);

}  // namespace sim
