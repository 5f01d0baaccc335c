#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>

namespace sim {

/// The host's Direct3D 9 callbacks, by their place in the record that the library gets.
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
};

std::string NameOf(Callback callback);
std::ostream& operator<<(std::ostream& out, Callback callback);

/// What the callback answers when it refuses. Some succeed with 0, others with anything else.
uint32_t RefusalOf(Callback callback);

}  // namespace sim
