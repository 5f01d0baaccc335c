#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/adapter_records.h"
#include "mmd/caps_records.h"
#include "mmd/color_conversion.h"
#include "mmd/host_records.h"

#define MMD_EXPORT extern "C" __attribute__((visibility("default")))

namespace mmd {

class AdapterCore;
class MmdDeviceBase;

/// The host's answer to a call that it does not serve.
inline constexpr uint32_t kHostCallNotImplemented = 120;

/// The callbacks that the host hands over. A field that the library never calls has no more than its place.
struct MmdllHostRecord {
    using Unused = void (*)();
    using OverlayCall = uint32_t (*)(HostHandle device, void* record);

    Unused reserved0[2]{};
    MmdDeviceBase* (*HostDeviceFromHandle)(HostHandle device){};
    Unused reserved24[2]{};
    Unused kept40[4]{};
    HostHandle (*HostCreateResource)(HostHandle device, const HostCreateRecord* record){};
    void (*HostDestroyResource)(HostHandle device, HostHandle resource, Ticket surface){};
    /// Flags: 1 discard, 2 don't wait.
    void* (*HostLockAllocation)(HostHandle device, HostHandle resource, uint32_t subresource, uint32_t flags,
                                uint64_t zero){};
    void (*HostUnlockAllocation)(HostHandle device, HostHandle resource, uint32_t subresource,
                                 uint32_t flags){};
    uint32_t (*HostColorFill)(HostHandle device, const HostFillRecord* fill){};
    uint32_t (*HostBlt)(HostHandle device, const HostBltRecord* blit){};
    Unused reserved120{};
    void (*HostQueryAllocationInfo)(HostHandle device, HostHandle resource, uint32_t subresource,
                                    uint32_t query, void* answer){};
    uint32_t (*HostSetColorConversion)(HostHandle device, HostHandle resource, uint32_t subresource,
                                       const HostColorConversion* conversion){};
    void* (*HostAcquireCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords,
                                      uint32_t allocations){};
    void (*HostReleaseCommandBuffer)(HostHandle device, HostHandle context){};
    uint32_t (*HostAddAllocationRef)(HostHandle device, HostHandle context, void* position,
                                     HostHandle allocation, uint32_t value, uint32_t kind, uint32_t lastValue,
                                     uint32_t dword){};
    OverlayCall HostCreateOverlay{};
    OverlayCall HostDestroyOverlay{};
    OverlayCall HostUpdateOverlay{};
    OverlayCall HostFlipOverlay{};
    void (*HostCommitCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords){};
    HostHandle (*HostCreateContext)(HostHandle device, uint32_t kind, uint32_t zero){};
    uint32_t (*HostDestroyContext)(HostHandle device, HostHandle context){};
    Unused reserved224{};
    HostHandle (*HostCreateObject)(HostHandle device, uint32_t mask, uint32_t zero){};
    uint32_t (*HostDestroyObject)(HostHandle device, HostHandle object){};
    uint32_t (*HostReleaseObject)(HostHandle device, HostHandle context, uint32_t count,
                                  HostHandle* objects){};
    uint32_t (*HostAcquireObject)(HostHandle device, HostHandle context, uint32_t count,
                                  HostHandle* objects){};
    Unused HostSetStateWord{};
    Unused reserved272{};
    uint32_t (*HostEscape)(HostHandle device, const HostEscapeRecord* escape){};
    uint32_t (*HostSetAllocationProperty)(HostHandle device, HostHandle resource, uint32_t subresource,
                                          const HostAllocationProperty* property){};
    Unused reserved296[2]{};
    Unused kept312[2]{};
    uint32_t (*HostAddAllocationRefEx)(HostHandle device, const HostAllocationRef* reference){};
    uint32_t (*HostGetCommandBufferSize)(HostHandle device, HostHandle context){};
    uint32_t (*HostGetStateWord)(HostHandle device, uint32_t kind, void* answer){};
    uint32_t (*HostLockAllocationEx)(HostHandle device, const HostAccessRecord* access, void* output,
                                     MmdDeviceBase* caller){};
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
    uint32_t size = 0;
    uint32_t reserved4 = 0;
    AdapterCore* (*OpenAdapter)(void* ignored, const HostAdapterRecordA* a, const void* const* records){};
    void (*CloseAdapter)(AdapterCore* adapter){};
    uint32_t (*GetCaps)(AdapterCore* adapter, const HostCapsRequest* request){};
    void (*FillHostDeviceTable)(MmdDeviceBase* device, HostDeviceTable* table){};
    Ticket (*CreateSurface)(MmdDeviceBase* device, const HostCreateArguments* arguments, uint32_t subresource,
                            HostAllocationRecord* allocation){};
    void (*DestroySurface)(MmdDeviceBase* device, Ticket surface){};
    uint32_t (*IsOverlayFormat)(AdapterCore* adapter, uint32_t format, uint32_t resourceFlags){};
    uint32_t (*LockSurface)(MmdDeviceBase* device, Ticket surface, HostLockArguments* lock){};
    uint32_t (*UnlockSurface)(MmdDeviceBase* device, Ticket surface, const void* unlock){};
    MmdDeviceBase* (*CreateDevice)(HostHandle device, AdapterCore* adapter){};
    void (*DestroyDevice)(MmdDeviceBase* device){};
    uint32_t (*ReturnZero)(){};
    void (*GetSupportedEvents)(MmdDeviceBase* device, uint32_t* types){};
    void (*PostEvent)(MmdDeviceBase* device, uint32_t type, const void* data){};
    uint32_t (*ColorFillSurface)(MmdDeviceBase* device, const HostFillRequest* request,
                                 HostRequestResult* result){};
    uint32_t (*BltSurface)(MmdDeviceBase* device, const HostBltRequest* request, HostRequestResult* result){};
    uint32_t (*ReturnOne)(){};
    void (*QueryKernelValue)(MmdDeviceBase* device, const uint32_t* request, uint32_t* answer){};
    void (*SetSurfaceSize)(MmdDeviceBase* device, Ticket surface, uint64_t size){};
    void (*reserved160[8])(){};
};
static_assert(sizeof(MmdllEntryTable) == 224);
static_assert(offsetof(MmdllEntryTable, SetSurfaceSize) == 152);

}  // namespace mmd

/// Takes the host's callbacks, and hands out as much of the entry table as the caller's `table->size` has
/// room for. The host's overlay callbacks are replaced in its record by functions that forward to them.
MMD_EXPORT void mmdllInitUMDFuncs(mmd::MmdllHostRecord* record, mmd::MmdllEntryTable* table);
