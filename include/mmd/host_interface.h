#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/adapter_records.h"
#include "mmd/caps_records.h"
#include "mmd/color_conversion.h"
#include "mmd/host_records.h"

// How a Direct3D 9 host and the library work together; `example/direct3d9.cpp` is a host that does it.
// Entries return codes of host_result.h if nothing else is said.
//
// Order. The host loads the library, exchanges its callbacks for the library's entries (`mmdllInitUMDFuncs`),
// opens an adapter for each GPU, makes a library device for each of its own devices, and has the library add
// its entries to the table for applications' calls (`FillHostDeviceTable`). For each surface of an
// application it calls `CreateSurface`, allocates memory as the library wants it, and calls `SetSurfaceSize`.
//
// Threads. Decoders, video processors, compositions, encoders, surfaces and compute commands of a device work
// independently, each on any thread: none waits for another's GPU work, or fails because the host has refused
// another something. Calls for the same object must not overlap, and no call for a device may overlap its
// `DestroyDevice`. The display has one plane for video: the overlay or composition that gets it first keeps
// it until it ends. Devices are independent of each other, too, and any threads may open, query and close
// adapters. The library calls back on its callers' threads and on threads of its own, several at a time.
// Within a callback the host mustn't call entries, except `CreateSurface`, `SetSurfaceSize` and
// `DestroySurface` for the resource that the library creates or destroys there.
//
// Lifetimes. All records belong to the caller and needn't outlive the call; only the functions in the
// callback record must stay valid until the library is unloaded. An adapter may be closed before its devices.
// `DestroyDevice` ends everything that was made on the device, and no callback for it follows. Tickets of
// objects that have ended are refused, and never used again. The host mustn't destroy a surface during a call
// that works on it, such as the one that decodes into it. Encoders and compute commands may also use surfaces
// of earlier calls. The host needn't know of that: destroying such a surface waits for a use that is under
// way, which may still call the host for the surface, and later ones fail or do without it.
//
// End of the process. A process may end at any moment and on any thread, whatever is open; nothing has to be
// closed first. If the host unloads the library before it has closed all devices and adapters, the library
// stays in memory until the last of them is closed, and needs the host's functions until then.
//
// Events. The host reports displays, power supply and the user's choices with `PostEvent`, first when it has
// made a device: see event_records.h.
//
// Pictures. Decoding needs `DecodeBeginFrame` and `DecodeEndFrame` around each picture. A blit of a video
// processor needs neither `ExtensionBeginFrame` nor `ExtensionEndFrame`, but a target
// (`ExtensionSetRenderTarget`), which stays until another one is set. Entries return when the commands were
// submitted to the GPU; `HostLockAllocation` waits until the GPU has finished with the surface.

#define MMD_EXPORT extern "C" __attribute__((visibility("default")))

namespace mmd {

class AdapterCore;
class GpuDevice;

/// What a callback returns if the host doesn't serve the call.
inline constexpr uint32_t kHostCallNotImplemented = 120;

/// The callbacks that the host provides. Their first argument is the host's handle for a device. Fields of
/// the type `Unused` are never called and may be null. Callbacks that return a number return 0 for
/// success and `kHostCallNotImplemented` for failure, if nothing else is said. Context 0 is the device's own
/// one, for graphics. A missing callback (null) counts as a failure.
struct MmdllHostRecord {
    using Unused = void (*)();
    /// Takes the record of overlay_records.h that has the callback's name, such as `HostCreateOverlayRecord`.
    using OverlayCall = uint32_t (*)(HostHandle device, void* record);

    Unused reserved0[2]{};
    /// Returns what `CreateDevice` has returned for this device; null if there is none.
    GpuDevice* (*HostDeviceFromHandle)(HostHandle device){};
    Unused reserved24[2]{};
    Unused kept40[4]{};
    /// Creates a surface for the library. Before it returns, the host calls `CreateSurface` and
    /// `SetSurfaceSize` as for an application's surface. Returns the resource; 0: failure.
    HostHandle (*HostCreateResource)(HostHandle device, const HostCreateRecord* record){};
    /// Destroys such a surface; the host calls `DestroySurface` before it returns. `surface` is the library's
    /// ticket, or `None` if creating it has failed.
    void (*HostDestroyResource)(HostHandle device, HostHandle resource, Ticket surface){};
    /// Returns the address of a surface's pixels; null: failure. Waits until the GPU has finished with them.
    /// Flags: 1: the old contents aren't needed; 2: fail instead of waiting.
    void* (*HostLockAllocation)(HostHandle device, HostHandle resource, uint32_t subresource, uint32_t flags,
                                uint64_t zero){};
    /// Ends the access.
    void (*HostUnlockAllocation)(HostHandle device, HostHandle resource, uint32_t subresource,
                                 uint32_t flags){};
    /// These two return 0 for failure, and other values for success.
    uint32_t (*HostColorFill)(HostHandle device, const HostFillRecord* fill){};
    uint32_t (*HostBlt)(HostHandle device, const HostBltRecord* blit){};
    Unused reserved120{};
    /// Writes to `answer` what the library asks about a surface's memory. `query` is a `HostSurfaceQuery`
    /// (surface_query.h).
    void (*HostQueryAllocationInfo)(HostHandle device, HostHandle resource, uint32_t subresource,
                                    uint32_t query, void* answer){};
    /// Sets how the host converts the surface's YUV into RGB when it copies it; null: its default.
    uint32_t (*HostSetColorConversion)(HostHandle device, HostHandle resource, uint32_t subresource,
                                       const HostColorConversion* conversion){};
    /// Returns memory for that many dwords of commands, which may reference that many allocations; null:
    /// failure. The library may commit the commands in several parts, until it releases the buffer.
    void* (*HostAcquireCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords,
                                      uint32_t allocations){};
    /// Submits the committed commands to the GPU, and ends the use of the buffer.
    void (*HostReleaseCommandBuffer)(HostHandle device, HostHandle context){};
    /// Says in which allocation an address in a command lies, before the command is committed; the arguments
    /// are those of `HostAllocationRef`. Returns 0 if there is no such allocation. Newer hosts have
    /// `HostAddAllocationRefEx` or `HostAddAllocationRefEx2`.
    uint32_t (*HostAddAllocationRef)(HostHandle device, HostHandle context, void* position,
                                     HostHandle allocation, uint32_t value, uint32_t kind, uint32_t lastValue,
                                     uint32_t dword){};
    OverlayCall HostCreateOverlay{};
    OverlayCall HostDestroyOverlay{};
    OverlayCall HostUpdateOverlay{};
    OverlayCall HostFlipOverlay{};
    /// Adds the next `dwords` of the buffer to the commands that will run.
    void (*HostCommitCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords){};
    /// Makes a context for an engine, which is one that `adapter_b::kEngines` lists. Returns 0 for failure.
    /// Newer hosts have `HostCreateContextEx`.
    HostHandle (*HostCreateContext)(HostHandle device, uint32_t engine, uint32_t zero){};
    uint32_t (*HostDestroyContext)(HostHandle device, HostHandle context){};
    Unused reserved224{};
    /// Synchronisation objects, by which engines use a surface in turn. A context acquires an object after
    /// its commands. The context that releases the object next has its own commands wait for these.
    HostHandle (*HostCreateObject)(HostHandle device, uint32_t mask, uint32_t zero){};
    uint32_t (*HostDestroyObject)(HostHandle device, HostHandle object){};
    uint32_t (*HostReleaseObject)(HostHandle device, HostHandle context, uint32_t count,
                                  HostHandle* objects){};
    uint32_t (*HostAcquireObject)(HostHandle device, HostHandle context, uint32_t count,
                                  HostHandle* objects){};
    Unused HostSetStateWord{};
    Unused reserved272{};
    /// Sends a message to the kernel-mode driver, and returns the driver's result.
    uint32_t (*HostEscape)(HostHandle device, const HostEscapeRecord* escape){};
    /// Stores a property with a surface, such as a link to another one.
    uint32_t (*HostSetAllocationProperty)(HostHandle device, HostHandle resource, uint32_t subresource,
                                          const HostAllocationProperty* property){};
    Unused reserved296[2]{};
    Unused kept312[2]{};
    /// As `HostAddAllocationRef`; these two also return 0 for failure.
    uint32_t (*HostAddAllocationRefEx)(HostHandle device, const HostAllocationRef* reference){};
    /// Returns how many dwords the context's buffer holds.
    uint32_t (*HostGetCommandBufferSize)(HostHandle device, HostHandle context){};
    /// Writes a state of the device to `answer`.
    uint32_t (*HostGetStateWord)(HostHandle device, HostState kind, void* answer){};
    /// Called before the GPU reads or writes an application's surface. `output` has 128 bytes for the host.
    uint32_t (*HostLockAllocationEx)(HostHandle device, const HostAccessRecord* access, void* output,
                                     GpuDevice* caller){};
    /// `query` is always 1. Returns 0 if the host doesn't know the context.
    uint32_t (*HostQueryContextInfo)(HostHandle device, uint32_t query, const HostContextQuery* input,
                                     uint32_t inputSize, HostContextInfo* output, uint32_t outputSize){};
    /// As `HostAddAllocationRef`, for both halves of an address.
    uint32_t (*HostAddAllocationRefEx2)(HostHandle device, const HostAllocationRef64* reference){};
    uint32_t (*HostCreateContextEx)(HostHandle device, const HostContextRequest* input,
                                    HostCreatedObject* output){};
    /// Repeats a copy that the host has prepared. Returns 0 for failure.
    uint32_t (*HostBltEx)(HostHandle device, const HostBltExRecord* record){};
    /// Makes a fence for an engine whose fences the library counts.
    uint32_t (*HostCreateSyncObject)(HostHandle device, const HostSyncObjectRequest* input,
                                     HostCreatedObject* output){};
    uint32_t (*HostDestroySyncObject)(HostHandle device, HostHandle syncObject){};
    /// Passes on hints about an engine's next work.
    uint32_t (*HostSendEngineValues)(HostHandle device, const HostEngineValues* values){};
};
static_assert(sizeof(MmdllHostRecord) == 416);
static_assert(offsetof(MmdllHostRecord, HostCreateResource) == 72);
static_assert(offsetof(MmdllHostRecord, HostQueryAllocationInfo) == 128);
static_assert(offsetof(MmdllHostRecord, HostCommitCommandBuffer) == 200);
static_assert(offsetof(MmdllHostRecord, HostEscape) == 280);
static_assert(offsetof(MmdllHostRecord, HostAddAllocationRefEx) == 328);
static_assert(offsetof(MmdllHostRecord, HostSendEngineValues) == 408);

/// Indices of the library's entries in the host's table of a device. The host calls them for applications.
/// decode_records.h, extension_records.h and overlay_records.h have their arguments.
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

/// The host's table of functions for a device, which applications' calls go through. The library fills in the
/// entries of `DeviceEntry`, and leaves all others alone.
struct HostDeviceTable {
    /// `argument` is a record, or the handle itself where the entry needs nothing else (`Destroy...`,
    /// `ExtensionBeginFrame`).
    using Entry = uint32_t (*)(HostHandle device, void* argument);

    Entry& operator[](DeviceEntry place) { return entries[static_cast<size_t>(place)]; }

    std::array<Entry, 128> entries{};
};

/// The library's entries. Each adapter and device pointer that the host passes must come from an earlier
/// entry.
struct MmdllEntryTable {
    uint32_t size = 0;  ///< in: bytes of the host's table; out: bytes that the library has
    uint32_t reserved4 = 0;
    /// Opens an adapter for a GPU. `records[1]` is its `HostAdapterRecordB`; `records[0]` isn't read. Returns
    /// null if the library doesn't support the GPU, a necessary field (adapter_fields.h) is missing, or
    /// memory runs out.
    AdapterCore* (*OpenAdapter)(void* ignored, const HostAdapterRecordA* a, const void* const* records){};
    void (*CloseAdapter)(AdapterCore* adapter){};
    /// Answers what the adapter can do: caps_records.h.
    uint32_t (*GetCaps)(AdapterCore* adapter, const HostCapsRequest* request){};
    /// Puts the library's entries into the device's table, at the indices of `DeviceEntry`.
    void (*FillHostDeviceTable)(GpuDevice* device, HostDeviceTable* table){};
    /// Makes the library's half of a surface, before the host allocates memory. `allocation` says how large
    /// the surface is; the library changes it to say which memory it needs. Returns `None` for failure.
    Ticket (*CreateSurface)(GpuDevice* device, const HostCreateArguments* arguments, uint32_t subresource,
                            HostAllocationRecord* allocation){};
    /// Ends the library's half of a surface, and submits commands that still use it.
    void (*DestroySurface)(GpuDevice* device, Ticket surface){};
    /// Whether the display's overlay can show the format: 1 or 0. `resourceFlags` are those of
    /// `HostCreateArguments`.
    uint32_t (*IsOverlayFormat)(AdapterCore* adapter, uint32_t format, uint32_t resourceFlags){};
    /// Gives an application access to a surface that the host can't map itself.
    uint32_t (*LockSurface)(GpuDevice* device, Ticket surface, HostLockArguments* lock){};
    /// Ends the access, and writes back what the application has changed.
    uint32_t (*UnlockSurface)(GpuDevice* device, Ticket surface, const void* unlock){};
    /// Makes the library's half of a device. `HostDeviceFromHandle` must return it from now on. Null:
    /// failure.
    GpuDevice* (*CreateDevice)(HostHandle device, AdapterCore* adapter){};
    void (*DestroyDevice)(GpuDevice* device){};
    uint32_t (*ReturnZero)(){};
    /// Writes the number of event types that the library handles to `types`, and then the types. There must
    /// be room for six values.
    void (*GetSupportedEvents)(GpuDevice* device, uint32_t* types){};
    /// Reports an event. `type` is a `HostEvent`, and `data` its record (event_records.h).
    void (*PostEvent)(GpuDevice* device, uint32_t type, const void* data){};
    /// Offer the library a fill or copy. They return 1 if the host has to do it itself; else the library has
    /// taken it over, and `result` holds the outcome.
    uint32_t (*ColorFillSurface)(GpuDevice* device, const HostFillRequest* request,
                                 HostRequestResult* result){};
    uint32_t (*BltSurface)(GpuDevice* device, const HostBltRequest* request, HostRequestResult* result){};
    uint32_t (*ReturnOne)(){};
    /// Writes the number of decoders that the kernel-mode driver counts to `answer[1]`. The first value of
    /// both blocks is their size, at least 64.
    void (*QueryKernelValue)(GpuDevice* device, const uint32_t* request, uint32_t* answer){};
    /// Tells the library how many bytes the host has allocated for a surface, for its statistics.
    void (*SetSurfaceSize)(GpuDevice* device, Ticket surface, uint64_t size){};
    void (*reserved160[8])(){};
};
static_assert(sizeof(MmdllEntryTable) == 224);
static_assert(offsetof(MmdllEntryTable, SetSurfaceSize) == 152);

}  // namespace mmd

/// The first call of a host. Takes its callbacks, and fills in as many entries as fit into `table->size`
/// bytes. Also replaces the overlay callbacks in `record` by functions of the library, so a host that loads
/// the library again needs a new record. Does nothing if an argument is null or memory runs out.
MMD_EXPORT void mmdllInitUMDFuncs(mmd::MmdllHostRecord* record, mmd::MmdllEntryTable* table);
