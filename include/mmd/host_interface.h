#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/adapter_records.h"
#include "mmd/caps_records.h"
#include "mmd/color_conversion.h"
#include "mmd/host_records.h"

// How a Direct3D 9 host and the library work together; `example/` has a host that does it. Entries answer
// codes of host_result.h, unless they say otherwise.
//
// Order. The host loads the library, exchanges callbacks for entries (`mmdllInitUMDFuncs`), opens an adapter
// for each GPU, makes a device for each of its own and has the table for applications' calls filled in. For
// each surface of theirs it calls `CreateSurface`, gives it memory as wanted, and calls `SetSurfaceSize`.
//
// Threads. What was made on a device works side by side: decoders, video processors, compositions, encoders,
// surfaces and compute commands, each on any thread. None waits for another's GPU work or notices what the
// host refuses it. Calls for one and the same object come one after the other, and nothing else is called for
// a device while it ends. The display has one plane: whoever gets it first, an overlay or a composition,
// keeps the others from it until he ends. Devices work side by side as well, and any threads open, ask and
// close adapters. The library calls back on its callers' threads and on its own: callbacks serve several at a
// time. Within a callback the host calls no entry, but for `CreateSurface`, `SetSurfaceSize` and
// `DestroySurface` where the library makes or ends a resource.
//
// Lifetimes. All records belong to the caller and needn't outlive the call, the callback record and the
// adapter's included; the functions in it stay until the library is closed. An adapter may be closed before
// its devices. A device ends everything that was made on it and makes no callback after `DestroyDevice`.
// Tickets of what has ended are refused, and never stand for anything else.
//
// Ends. A process may end at any moment and on any thread, whatever is open; nothing needs to be closed for
// that. A library that is closed before its devices and adapters goes with the last of them, and needs the
// host's functions until then.
//
// Events. The host tells of displays, power and the user's choices, first as soon as there is a device:
// event_records.h says what, when and how.
//
// Pictures. A decode needs `DecodeBeginFrame` and `DecodeEndFrame`. A blit needs neither
// `ExtensionBeginFrame` nor `ExtensionEndFrame`, only a target (`ExtensionSetRenderTarget`), which stays.
// Entries return when the GPU has its commands; `HostLockAllocation` waits until it is done with a surface.

#define MMD_EXPORT extern "C" __attribute__((visibility("default")))

namespace mmd {

class AdapterCore;
class GpuDevice;

/// The host's answer to a call that it does not serve.
inline constexpr uint32_t kHostCallNotImplemented = 120;

/// The callbacks that the host hands over; the first argument is its name for a device. A field that the
/// library never calls has no more than its place. Those that return a number answer 0 when it is done and
/// `kHostCallNotImplemented` when not, unless they say otherwise. Context 0 is the device's own, for
/// graphics.
struct MmdllHostRecord {
    using Unused = void (*)();
    using OverlayCall = uint32_t (*)(HostHandle device, void* record);

    Unused reserved0[2]{};
    /// What `CreateDevice` has answered; null while there is none.
    GpuDevice* (*HostDeviceFromHandle)(HostHandle device){};
    Unused reserved24[2]{};
    Unused kept40[4]{};
    /// As for an application: the host calls `CreateSurface` and `SetSurfaceSize` on the way. 0: it can't.
    HostHandle (*HostCreateResource)(HostHandle device, const HostCreateRecord* record){};
    void (*HostDestroyResource)(HostHandle device, HostHandle resource, Ticket surface){};
    /// Flags: 1 discard, 2 don't wait. Answers the address of the pixels, or null.
    void* (*HostLockAllocation)(HostHandle device, HostHandle resource, uint32_t subresource, uint32_t flags,
                                uint64_t zero){};
    void (*HostUnlockAllocation)(HostHandle device, HostHandle resource, uint32_t subresource,
                                 uint32_t flags){};
    /// These two answer 0 when they can't.
    uint32_t (*HostColorFill)(HostHandle device, const HostFillRecord* fill){};
    uint32_t (*HostBlt)(HostHandle device, const HostBltRecord* blit){};
    Unused reserved120{};
    /// `query` is a `HostSurfaceQuery` (surface_query.h).
    void (*HostQueryAllocationInfo)(HostHandle device, HostHandle resource, uint32_t subresource,
                                    uint32_t query, void* answer){};
    uint32_t (*HostSetColorConversion)(HostHandle device, HostHandle resource, uint32_t subresource,
                                       const HostColorConversion* conversion){};
    /// Answers room for so many dwords of commands with so many references to allocations. They run once
    /// they are committed, in several parts if need be, until the buffer is released.
    void* (*HostAcquireCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords,
                                      uint32_t allocations){};
    void (*HostReleaseCommandBuffer)(HostHandle device, HostHandle context){};
    /// Says which allocation the address in a command belongs to, before the command is committed. Answers 0
    /// when there is no such allocation. Newer hosts have the other two forms.
    uint32_t (*HostAddAllocationRef)(HostHandle device, HostHandle context, void* position,
                                     HostHandle allocation, uint32_t value, uint32_t kind, uint32_t lastValue,
                                     uint32_t dword){};
    OverlayCall HostCreateOverlay{};
    OverlayCall HostDestroyOverlay{};
    OverlayCall HostUpdateOverlay{};
    OverlayCall HostFlipOverlay{};
    void (*HostCommitCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords){};
    /// `engine` is one of those that record B lists. Newer hosts have `HostCreateContextEx`.
    HostHandle (*HostCreateContext)(HostHandle device, uint32_t engine, uint32_t zero){};
    uint32_t (*HostDestroyContext)(HostHandle device, HostHandle context){};
    Unused reserved224{};
    /// Objects by which engines take turns at a surface. A context acquires one behind its work; whichever
    /// releases it then goes on after that work.
    HostHandle (*HostCreateObject)(HostHandle device, uint32_t mask, uint32_t zero){};
    uint32_t (*HostDestroyObject)(HostHandle device, HostHandle object){};
    uint32_t (*HostReleaseObject)(HostHandle device, HostHandle context, uint32_t count,
                                  HostHandle* objects){};
    uint32_t (*HostAcquireObject)(HostHandle device, HostHandle context, uint32_t count,
                                  HostHandle* objects){};
    Unused HostSetStateWord{};
    Unused reserved272{};
    /// Answers what the kernel-mode driver does.
    uint32_t (*HostEscape)(HostHandle device, const HostEscapeRecord* escape){};
    uint32_t (*HostSetAllocationProperty)(HostHandle device, HostHandle resource, uint32_t subresource,
                                          const HostAllocationProperty* property){};
    Unused reserved296[2]{};
    Unused kept312[2]{};
    uint32_t (*HostAddAllocationRefEx)(HostHandle device, const HostAllocationRef* reference){};
    /// How many dwords each buffer holds that is acquired before the next release.
    uint32_t (*HostGetCommandBufferSize)(HostHandle device, HostHandle context){};
    uint32_t (*HostGetStateWord)(HostHandle device, HostState kind, void* answer){};
    /// An application's surface is going to be used by the GPU.
    uint32_t (*HostLockAllocationEx)(HostHandle device, const HostAccessRecord* access, void* output,
                                     GpuDevice* caller){};
    /// `query` is 1. Answers 0 when it doesn't know the context.
    uint32_t (*HostQueryContextInfo)(HostHandle device, uint32_t query, const HostContextQuery* input,
                                     uint32_t inputSize, HostContextInfo* output, uint32_t outputSize){};
    uint32_t (*HostAddAllocationRefEx2)(HostHandle device, const HostAllocationRef64* reference){};
    uint32_t (*HostCreateContextEx)(HostHandle device, const HostContextRequest* input,
                                    HostCreatedObject* output){};
    uint32_t (*HostBltEx)(HostHandle device, const HostBltExRecord* record){};
    uint32_t (*HostCreateSyncObject)(HostHandle device, const HostSyncObjectRequest* input,
                                     HostCreatedObject* output){};
    uint32_t (*HostDestroySyncObject)(HostHandle device, HostHandle syncObject){};
    uint32_t (*HostSendEngineValues)(HostHandle device, const HostEngineValues* values){};
};
static_assert(sizeof(MmdllHostRecord) == 416);
static_assert(offsetof(MmdllHostRecord, HostCreateResource) == 72);
static_assert(offsetof(MmdllHostRecord, HostQueryAllocationInfo) == 128);
static_assert(offsetof(MmdllHostRecord, HostCommitCommandBuffer) == 200);
static_assert(offsetof(MmdllHostRecord, HostEscape) == 280);
static_assert(offsetof(MmdllHostRecord, HostAddAllocationRefEx) == 328);
static_assert(offsetof(MmdllHostRecord, HostSendEngineValues) == 408);

/// Places in the host's table of a device at which the library puts its own entries.
enum class DeviceEntry : size_t {
    CreateDecodeDevice = 69,
    DestroyDecodeDevice,
    SetDecodeRenderTarget,
    DecodeBeginFrame,
    DecodeEndFrame,
    DecodeExecute,
    DecodeExtensionExecute,
    CreateExtensionDevice,
    DestroyExtensionDevice,
    ExtensionBeginFrame,
    ExtensionEndFrame,
    ExtensionSetRenderTarget,
    ExtensionExecute,
    CreateOverlay = 85,
    UpdateOverlay,
    FlipOverlay,
    GetOverlayColorControls,
    SetOverlayColorControls,
    DestroyOverlay,
};

/// What the host calls on behalf of the applications that use a device. The library knows its own places
/// only.
struct HostDeviceTable {
    /// The argument is a record, or a handle where the entry needs no more.
    using Entry = uint32_t (*)(HostHandle device, void* argument);

    Entry& operator[](DeviceEntry place) { return entries[static_cast<size_t>(place)]; }

    std::array<Entry, 128> entries{};
};

/// The library's entries. Every adapter and device pointer in them is one that an earlier entry returned.
struct MmdllEntryTable {
    uint32_t size = 0;  ///< the host sets it to the bytes that it has room for
    uint32_t reserved4 = 0;
    /// `records[1]` is the adapter's `HostAdapterRecordB`; the first place isn't read. Null when the library
    /// doesn't drive the GPU.
    AdapterCore* (*OpenAdapter)(void* ignored, const HostAdapterRecordA* a, const void* const* records){};
    void (*CloseAdapter)(AdapterCore* adapter){};
    uint32_t (*GetCaps)(AdapterCore* adapter, const HostCapsRequest* request){};
    /// Changes the places of `DeviceEntry` and no others.
    void (*FillHostDeviceTable)(GpuDevice* device, HostDeviceTable* table){};
    /// `allocation` says how large the surface is, and then how the library wants its memory.
    Ticket (*CreateSurface)(GpuDevice* device, const HostCreateArguments* arguments, uint32_t subresource,
                            HostAllocationRecord* allocation){};
    void (*DestroySurface)(GpuDevice* device, Ticket surface){};
    /// 1 or 0.
    uint32_t (*IsOverlayFormat)(AdapterCore* adapter, uint32_t format, uint32_t resourceFlags){};
    uint32_t (*LockSurface)(GpuDevice* device, Ticket surface, HostLockArguments* lock){};
    uint32_t (*UnlockSurface)(GpuDevice* device, Ticket surface, const void* unlock){};
    /// The host finds `device` in its callbacks from now on. Null when there can't be one.
    GpuDevice* (*CreateDevice)(HostHandle device, AdapterCore* adapter){};
    void (*DestroyDevice)(GpuDevice* device){};
    uint32_t (*ReturnZero)(){};
    /// Writes the number of events that the library wants to hear of, and then their types: room for six.
    void (*GetSupportedEvents)(GpuDevice* device, uint32_t* types){};
    /// `type` is a `HostEvent`, and `data` its record (event_records.h).
    void (*PostEvent)(GpuDevice* device, uint32_t type, const void* data){};
    /// These two answer 1 when the host has to do it itself; else the result tells how it went.
    uint32_t (*ColorFillSurface)(GpuDevice* device, const HostFillRequest* request,
                                 HostRequestResult* result){};
    uint32_t (*BltSurface)(GpuDevice* device, const HostBltRequest* request, HostRequestResult* result){};
    uint32_t (*ReturnOne)(){};
    void (*QueryKernelValue)(GpuDevice* device, const uint32_t* request, uint32_t* answer){};
    void (*SetSurfaceSize)(GpuDevice* device, Ticket surface, uint64_t size){};
    void (*reserved160[8])(){};
};
static_assert(sizeof(MmdllEntryTable) == 224);
static_assert(offsetof(MmdllEntryTable, SetSurfaceSize) == 152);

}  // namespace mmd

/// Takes the host's callbacks, and hands out as much of the entry table as the caller's `table->size` has
/// room for. Functions of the library replace the record's overlay callbacks, so each load wants a new one.
MMD_EXPORT void mmdllInitUMDFuncs(mmd::MmdllHostRecord* record, mmd::MmdllEntryTable* table);
