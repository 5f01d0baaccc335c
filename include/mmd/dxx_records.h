#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/caps_records.h"
#include "mmd/guid.h"
#include "mmd/host_records.h"

// Records of the entries and callbacks of dxx_interface.h. Nearly every record begins with its size in bytes,
// so that host and library may know older or newer forms of it. Reserved fields are 0.

namespace mmd {

/// Heaps in which a surface's memory may lie, the preferred one first. 1: video memory that the CPU can
/// access, 2: other video memory, 3: system memory, 4: system memory that is cached for the CPU.
struct DxxPlacement {
    static constexpr uint32_t kHeaps = 5;

    uint32_t size = 64;
    uint32_t count = 0;  ///< number of `heaps`
    std::array<uint32_t, kHeaps> heaps{};
    uint32_t reserved28[9]{};
};
static_assert(sizeof(DxxPlacement) == 64);

// Arguments and results of the library's entries for resources.

/// Argument of `DxxFunctionTable::CreateResource`: what a resource has to be like.
struct DxxResourceArguments {
    enum BindFlags : uint32_t {
        kDecodes = 0x200,  ///< a decoder writes pictures there
        kEncodes = 0x400   ///< an encoder reads pictures there
    };
    enum MiscFlags : uint32_t {
        kUnderlayA = 0x2,  ///< with `kUnderlayB`: a display's plane may show the surface
        kUnderlayB = 0x200,
        kProtected = 0x400  ///< the CPU and unprotected GPU work can't read it
    };

    uint32_t size = 192;
    uint32_t reserved4 = 0;
    HostHandle resource = 0;      ///< the host's handle
    HostHandle secondHandle = 0;  ///< not 0: an application's resource, which other devices may use, too
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t reserved32 = 0;
    uint32_t isBytes = 0;  ///< 1: if the library doesn't know the format, elements are single bytes
    /// A decoder's input buffer: its kind, as in `DxxBufferInfo::type`; else 0.
    uint32_t decoderBuffer = 0;
    uint32_t reserved44 = 0;
    uint32_t bindFlags = 0;  ///< `BindFlags`
    uint32_t reserved52 = 0;
    uint32_t miscFlags = 0;  ///< `MiscFlags`
    uint32_t reserved60[2]{};
    uint32_t slices = 1;  ///< number of slices; up to 2048
    uint32_t format = 0;  ///< DXGI format number, as all formats here
    uint32_t reserved76 = 0;
    DxxPlacement placement{};  ///< the host's choice
    uint32_t swizzle = 0;
    uint32_t reserved148[11]{};
};
static_assert(sizeof(DxxResourceArguments) == 192);
static_assert(offsetof(DxxResourceArguments, decoderBuffer) == 40);
static_assert(offsetof(DxxResourceArguments, miscFlags) == 56);
static_assert(offsetof(DxxResourceArguments, slices) == 68);
static_assert(offsetof(DxxResourceArguments, placement) == 80);

/// Result of `DxxFunctionTable::CreateResource`.
struct DxxResourceResult {
    enum Flags : uint32_t {
        kCreated = 0x1,        ///< always set
        kPhysicalAccess = 0x4  ///< engines access the memory by physical addresses
    };

    uint32_t size = 152;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;  ///< the library's ticket
    DxxPlacement placement{};        ///< the library's choice
    uint32_t flags = 0;
    uint32_t reserved84[17]{};
};
static_assert(sizeof(DxxResourceResult) == 152);
static_assert(offsetof(DxxResourceResult, flags) == 80);

/// Argument of `DxxFunctionTable::OpenSlice`: a slice whose memory the host is about to allocate.
struct DxxSliceArguments {
    uint32_t size = 136;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    uint32_t slice = 0;
    uint32_t width = 0;  ///< pixels
    uint32_t height = 0;
    uint32_t reserved28[4]{};
    uint32_t swizzleModes = 0;  ///< memory layouts that the host offers, a bit for each
    uint32_t reserved48[22]{};
};
static_assert(sizeof(DxxSliceArguments) == 136);
static_assert(offsetof(DxxSliceArguments, swizzleModes) == 44);

/// Result of `DxxFunctionTable::OpenSlice`: what memory the slice needs.
struct DxxSliceResult {
    uint32_t size = 32;
    uint32_t swizzleModes = 0;  ///< memory layouts that suit the library
    /// Of a layout that the library computes itself, with `bytes`; 0: the host's layout.
    uint64_t alignment = 0;
    uint64_t bytes = 0;
    uint64_t reserved24 = 0;
};
static_assert(sizeof(DxxSliceResult) == 32);

/// Argument of `DxxFunctionTable::SetSliceLayout`: where a slice lies from now on.
struct DxxSliceLayout {
    uint32_t size = 128;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    uint32_t slice = 0;
    uint32_t reserved20 = 0;
    HostHandle allocation = 0;  ///< handle by which commands reference the memory
    uint64_t gpuAddress = 0;
    uint64_t reserved40 = 0;
    uint32_t pitch = 0;    ///< bytes from row to row
    uint32_t allRows = 0;  ///< rows of all planes
    uint32_t reserved56 = 0;
    uint32_t chromaRow = 0;        ///< row at which the second plane begins
    uint32_t allocationPitch = 0;  ///< bytes in a row of the whole allocation
    uint32_t tileMode = 0;         ///< memory layout, up to family 135
    uint32_t tileSwizzle = 0;      ///< by how much banks of tiled memory are rotated
    uint32_t word76 = 0;
    uint32_t allocationNumber = 0;  ///< number of the memory in messages to the kernel-mode driver
    uint32_t swizzle = 0;           ///< memory layout, from family 141 on; else more about tiled memory
    uint32_t secondSwizzle = 0;     ///< the same for the second plane
    uint32_t reserved92 = 0;
    uint32_t word96 = 0;
    uint32_t lumaRows = 0;
    uint32_t reserved104[6]{};
};
static_assert(sizeof(DxxSliceLayout) == 128);
static_assert(offsetof(DxxSliceLayout, pitch) == 48);
static_assert(offsetof(DxxSliceLayout, allocationNumber) == 80);
static_assert(offsetof(DxxSliceLayout, lumaRows) == 100);

/// Argument of `DxxFunctionTable::LockResource` and `UnlockResource`.
struct DxxLockArguments {
    enum Flags : uint32_t {
        kDiscard = 0x1,   ///< the old contents aren't needed
        kDoNotWait = 0x4  ///< fails while the GPU uses the surface
    };

    uint32_t size = 40;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    uint32_t reserved16 = 0;
    uint32_t flags = 0;
    uint64_t reserved24[2]{};
};
static_assert(sizeof(DxxLockArguments) == 40);

/// Where the CPU finds a surface's pixels: result of the library's and of the host's locks.
struct DxxLockedMemory {
    void* data = nullptr;
    uint32_t pitch = 0;  ///< bytes from row to row
    uint32_t reserved12 = 0;
};
static_assert(sizeof(DxxLockedMemory) == 16);

// Arguments and results of the library's entries for events, notices and queries.

/// Result of entries that only return success or failure.
struct DxxEmptyAnswer {
    uint32_t size = 36;
    uint32_t reserved4[8]{};
};
static_assert(sizeof(DxxEmptyAnswer) == 36);

/// Result of `GetSupportedEvents`: the events that the library handles (event_records.h).
struct DxxEventList {
    uint32_t size = 60;
    uint32_t count = 0;
    std::array<uint32_t, 5> events{};
    uint32_t reserved28[8]{};
};
static_assert(sizeof(DxxEventList) == 60);

/// Argument of `PostEvent`.
struct DxxEvent {
    uint32_t size = 48;
    uint32_t event = 0;          ///< a `HostEvent::Type` (event_records.h)
    const void* data = nullptr;  ///< record of the event
    uint64_t reserved16[4]{};
};
static_assert(sizeof(DxxEvent) == 48);

/// Argument of `NotifyResourceUse`: the host is about to use a resource itself, or has finished. When it has
/// finished with a video surface, the library submits the commands that it has collected.
struct DxxResourceNotice {
    enum Flags : uint32_t { kUses = 0x1, kReleases = 0x2 };

    uint32_t size = 80;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    uint32_t flags = 0;
    uint32_t reserved20[15]{};
};
static_assert(sizeof(DxxResourceNotice) == 80);

/// Argument of `CreateQuery`.
struct DxxQueryArguments {
    uint32_t size = 48;
    uint32_t reserved4[11]{};
};
static_assert(sizeof(DxxQueryArguments) == 48);

/// Argument of `GetQueryData`.
struct DxxQueryData {
    static constexpr uint32_t kIsDone = 4;  ///< the only kind of query: whether earlier GPU work is done

    uint32_t size = 64;
    uint32_t reserved4 = 0;
    Ticket query = Ticket::None;
    uint32_t* result = nullptr;  ///< gets 1 or 0
    uint32_t kind = kIsDone;
    uint32_t reserved28[9]{};
};
static_assert(sizeof(DxxQueryData) == 64);

// Arguments and results of the library's entries for decoders. A `const Ticket*` is the address in the host's
// memory at which an object's ticket lies; null: there is no object.

/// The stream for which an application wants a decoder.
struct DxxDecoderDescription {
    Guid profile;        ///< codec and profile (decoder_names.h)
    uint32_t width = 0;  ///< pixels
    uint32_t height = 0;
    uint32_t format = 0;  ///< DXGI format of the targets; 0: the decoder's own
};
static_assert(sizeof(DxxDecoderDescription) == 28);

/// Argument of `CreateDecoder`.
struct DxxDecoderArguments {
    DxxDecoderDescription description;
    HostDecodeConfig config;
};
static_assert(sizeof(DxxDecoderArguments) == 128);

/// How large a kind of input buffer has to be.
struct DxxBufferInfo {
    uint32_t type = 0;  ///< a `HostDecodeBuffer`, counted from 1: 1 is `Parameters`
    uint32_t bytes = 0;
    uint32_t usage = 0;  ///< Direct3D 11 usage; always 3, staging
};
static_assert(sizeof(DxxBufferInfo) == 12);

/// Data of a picture in one of the application's buffers.
struct DxxCompressedBuffer {
    const Ticket* resource = nullptr;
    uint32_t type = 0;  ///< ignored: the buffer's resource says it
    uint32_t slice = 0;
    uint32_t dataOffset = 0;  ///< bytes from the start of the buffer
    uint32_t dataSize = 0;    ///< bytes
    uint32_t word24 = 0;
    uint32_t macroblockCount = 0;  ///< for decoders whose application parses the stream
    uint32_t reserved32[12]{};
};
static_assert(sizeof(DxxCompressedBuffer) == 80);

/// The form of newer hosts, with 56 bytes. Buffers have a single slice.
struct DxxCompressedBuffer56 {
    const Ticket* resource = nullptr;
    uint32_t type = 0;
    uint32_t dataOffset = 0;
    uint32_t dataSize = 0;
    uint32_t reserved20[9]{};
};
static_assert(sizeof(DxxCompressedBuffer56) == 56);

/// The form of the newest hosts, with 64 bytes.
struct DxxCompressedBuffer64 {
    const Ticket* resource = nullptr;
    uint32_t type = 0;
    uint32_t dataOffset = 0;
    uint32_t dataSize = 0;
    uint32_t reserved20[11]{};
};
static_assert(sizeof(DxxCompressedBuffer64) == 64);

/// Argument of `DecoderBeginFrame`.
struct DxxFrameArguments {
    const Ticket* outputView = nullptr;  ///< the target
    uint64_t reserved8[2]{};
};
static_assert(sizeof(DxxFrameArguments) == 24);

/// Argument of `DecoderBeginFrameWithBuffers`: a picture with further buffers of the application's, which the
/// engine uses.
struct DxxFrameWithBuffers {
    struct Buffer {
        uint64_t offset = 0;  ///< bytes from the start of the resource
        const Ticket* resource = nullptr;
    };

    DxxFrameArguments frame;
    std::array<Buffer, 4> buffers{};
};
static_assert(sizeof(DxxFrameWithBuffers) == 88);

/// What a decoder converts its pictures to.
struct DxxOutputDescription {
    Guid reserved0{};
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t format = 0;
};
static_assert(sizeof(DxxOutputDescription) == 28);

/// Argument of `DecoderExtension`: a call whose meaning only the application and the library know, such as a
/// private device's command.
struct DxxDecoderExtension {
    uint32_t function = 0;  ///< `kReportStatus` (decoder_names.h), or the command
    uint32_t reserved4 = 0;
    const void* input = nullptr;
    uint32_t inputSize = 0;  ///< bytes
    uint32_t reserved20 = 0;
    void* output = nullptr;
    uint32_t outputSize = 0;
    uint32_t resourceCount = 0;
    const Ticket* const* resources = nullptr;  ///< surfaces that the command is about
};
static_assert(sizeof(DxxDecoderExtension) == 48);

/// Argument of `CreateOutputView`: the slice of a resource that a decoder writes.
struct DxxOutputViewArguments {
    const Ticket* resource = nullptr;
    Guid profile;
    uint32_t word24 = 0;
    uint32_t slice = 0;
    uint32_t word32 = 0;
    uint32_t reserved36 = 0;
};
static_assert(sizeof(DxxOutputViewArguments) == 40);

// Records of `GetDecoderCaps`. `kKind` is the number by which the entry knows each.

/// Asks whether a decoder can scale or convert its pictures.
struct DxxConversionQuery {
    static constexpr uint32_t kKind = 2;

    const DxxDecoderDescription* input = nullptr;
    uint32_t inputColorSpace = 0;
    uint32_t reserved12[5]{};
    const DxxOutputDescription* output = nullptr;
    uint32_t outputColorSpace = 0;
    uint32_t isSupported = 0;     ///< out: 1 or 0
    uint32_t isSupportedToo = 0;  ///< out: the same
    uint32_t reserved52 = 0;
};
static_assert(sizeof(DxxConversionQuery) == 56);

/// Asks which output suits a stream.
struct DxxRecommendedOutput {
    static constexpr uint32_t kKind = 3;

    const DxxDecoderDescription* input = nullptr;
    uint32_t colorSpace = 0;
    uint32_t reserved12[5]{};
    DxxOutputDescription* output = nullptr;  ///< gets size and format
    uint32_t outputColorSpace = 0;
    uint32_t reserved44 = 0;
};
static_assert(sizeof(DxxRecommendedOutput) == 48);

/// Asks whether a decoder can scale its pictures.
struct DxxScalingQuery {
    static constexpr uint32_t kKind = 4;
    enum Flags : uint32_t {
        kScales = 0x1,
        kInRealTime = 0x4,    ///< fast enough for playback
        kUnknownStream = 0x8  ///< the GPU can't decode such a stream
    };

    Guid profile;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t reserved24[6]{};
    uint32_t flags = 0;  ///< out
    uint32_t reserved52 = 0;
};
static_assert(sizeof(DxxScalingQuery) == 56);

/// Asks whether a decoder can convert its pictures to a format.
struct DxxOutputFormatQuery {
    static constexpr uint32_t kKind = 5;

    Guid profile;
    uint32_t format = 0;
    uint32_t isSupported = 0;  ///< out: 1 or 0
};
static_assert(sizeof(DxxOutputFormatQuery) == 24);

/// Asks for further abilities of a decoder, as Direct3D's flags.
struct DxxDecoderCapsQuery {
    static constexpr uint32_t kKind = 6;

    Guid profile;
    uint32_t reserved16[3]{};
    uint32_t flags = 0;  ///< out, as `words`
    std::array<uint32_t, 2> words{};
};
static_assert(sizeof(DxxDecoderCapsQuery) == 40);

// Arguments and results of the host's callbacks.

/// Argument of `Escape`: a message to the kernel-mode driver. Its block has a `DxxEscapeHeader`, then the
/// input, and then space for the output.
struct DxxEscapeRecord {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    void* block = nullptr;
    uint32_t blockSize = 0;  ///< bytes
    uint32_t flag = 0;       ///< an option of some messages
    uint64_t longWord = 0;   ///< context or fence that the message is about; 0: none
    uint32_t flags32 = 0;    ///< 1: the message is about an engine's fence
    uint32_t reserved36[9]{};
};
static_assert(sizeof(DxxEscapeRecord) == 72);

/// The start of an escape's block.
struct DxxEscapeHeader {
    static constexpr uint32_t kVersion = 0x10000;

    uint32_t size = 128;
    uint32_t version = kVersion;
    uint32_t code = 0;  ///< codes and records are in driver_codes.h and driver_answers.h
    uint32_t reserved12[15]{};
    uint32_t status = 0;  ///< out: the driver's result; 0: success
    uint32_t reserved76[13]{};
};
static_assert(sizeof(DxxEscapeHeader) == 128);
static_assert(offsetof(DxxEscapeHeader, status) == 72);

/// Result of `QueryDeviceState`.
struct DxxDeviceState {
    enum Flags : uint32_t {
        kStereo = 0x1,    ///< the display shows a picture for each eye
        kExclusive = 0x2  ///< an application uses the display exclusively
    };

    uint32_t size = 64;
    uint32_t flags = 0;
    uint32_t reserved8[14]{};
};
static_assert(sizeof(DxxDeviceState) == 64);

/// Argument of `DxxRuntimeCallbacks::CreateResource`: a surface that the library needs for itself.
struct DxxCreateRecord {
    uint32_t size = 148;
    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t reserved16 = 0;
    uint32_t word20 = 1;
    uint32_t word24 = 3;
    uint32_t usage = 0;  ///< 0: the CPU doesn't access it; 2: it writes; 3: it reads and writes
    uint32_t flags = 0;
    DxxPlacement placement{};
    uint32_t swizzle = 0;  ///< memory layout; 0: linear, or the host's choice
    uint32_t extra = 0;    ///< only the host knows its meaning
    uint32_t reserved108[10]{};
};
static_assert(sizeof(DxxCreateRecord) == 148);
static_assert(offsetof(DxxCreateRecord, swizzle) == 100);

/// Result of `DxxRuntimeCallbacks::CreateResource`.
struct DxxCreatedSurface {
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    Ticket surface = Ticket::None;  ///< the ticket that the library's `CreateResource` has returned
    uint64_t reserved16[3]{};
};
static_assert(sizeof(DxxCreatedSurface) == 40);

/// Argument of `AllocateMemory`.
struct DxxMemoryRequest {
    enum Flags : uint32_t {
        /// Only a range of GPU addresses, to which `MapRange` maps memory; hosts have a further flag, 0x8,
        /// that the library doesn't use.
        kRange = 0x10
    };

    uint32_t size = 128;
    uint32_t flags = 0;
    uint32_t bytes = 0;
    uint32_t reserved12 = 0;
    DxxPlacement placement{};
    uint32_t reserved80[12]{};
};
static_assert(sizeof(DxxMemoryRequest) == 128);

/// Result of `AllocateMemory`.
struct DxxMemory {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    HostHandle allocation = 0;
    uint64_t gpuAddress = 0;
    uint64_t reserved24[6]{};
};
static_assert(sizeof(DxxMemory) == 72);

/// Argument of `FreeMemory`.
struct DxxMemoryRelease {
    uint64_t zero = 0;
    HostHandle allocation = 0;
    uint64_t reserved16[3]{};
};
static_assert(sizeof(DxxMemoryRelease) == 40);

/// Argument of `MapRange`: pieces of memory that follow each other in a range of addresses.
struct DxxRangeMapping {
    struct Piece {
        uint32_t size = 40;
        uint32_t reserved4 = 0;
        uint64_t gpuAddress = 0;
        HostHandle allocation = 0;
        uint64_t reserved24 = 0;
        uint32_t bytes = 0;
        uint32_t reserved36 = 0;
    };

    uint32_t size = 32;
    uint32_t reserved4 = 0;
    uint64_t reserved8 = 0;
    uint32_t count = 0;
    uint32_t reserved20 = 0;
    const Piece* pieces = nullptr;
};
static_assert(sizeof(DxxRangeMapping) == 32);
static_assert(sizeof(DxxRangeMapping::Piece) == 40);

/// Argument of `LockAllocation`. A slice is identified by the allocation of the resource's first slice, and
/// its index.
struct DxxLockRequest {
    enum Flags : uint32_t {
        kDiscard = 0x2,   ///< the old contents aren't needed; the host may return other memory
        kDoNotWait = 0x4  ///< fails while the GPU uses the slice
    };

    uint32_t size = 72;
    uint32_t reserved4 = 0;
    HostHandle allocation = 0;
    uint32_t slice = 0;
    uint32_t flags = 0;
    uint64_t reserved24[6]{};
};
static_assert(sizeof(DxxLockRequest) == 72);

/// Argument of `UnlockAllocation`.
struct DxxUnlockRequest {
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    HostHandle allocation = 0;
    uint32_t slice = 0;
    uint32_t reserved20[5]{};
};
static_assert(sizeof(DxxUnlockRequest) == 40);

/// Argument of `CreateContext`.
struct DxxContextRequest {
    uint32_t size = 64;
    uint32_t engine = 0;           ///< the host's number for the type of engine
    uint32_t commandSize = 0;      ///< size of a command buffer; encoders give it in bytes
    uint32_t allocationCount = 0;  ///< most allocations that a buffer references
    uint32_t patchCount = 0;       ///< most references to them
    uint32_t flags = 0;  ///< 0x80 (always set), the power state in bits 1 to 5, and the kind of encoder
    uint32_t reserved24[10]{};
};
static_assert(sizeof(DxxContextRequest) == 64);

/// Result of `CreateContext` and `RegisterEngine`.
struct DxxCreatedObject {
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    HostHandle handle = 0;
    uint64_t reserved16[3]{};
};
static_assert(sizeof(DxxCreatedObject) == 40);

/// Argument of `DestroyContext` and `UnregisterEngine`.
struct DxxObjectRecord {
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    HostHandle handle = 0;
    uint64_t reserved16[3]{};
};
static_assert(sizeof(DxxObjectRecord) == 40);

/// Argument of `AddAllocationRef`: says that the next commands contain a GPU address, and in which allocation
/// that lies. If the host moves the allocation, it changes the commands.
struct DxxAllocationRef {
    enum Flags : uint32_t {
        kHasHigh = 0x1  ///< the fields for the high half are valid
    };

    uint32_t size = 136;
    uint32_t zero = 0;
    HostHandle context = 0;
    HostHandle allocation = 0;
    uint32_t lastValue = 0;  ///< more about some kinds, such as the number of a colour target
    uint32_t lowValue = 0;   ///< lower half of the address, as the commands contain it
    uint32_t lowKind = 0;    ///< what the address is for, by the host's numbers
    uint32_t lowDword = 0;   ///< index in the commands, counted from the last commit
    uint32_t highValue = 0;
    uint32_t highKind = 0;
    uint32_t highDword = 0;
    uint32_t flags = 0;
    uint64_t reserved56[10]{};
};
static_assert(sizeof(DxxAllocationRef) == 136);

/// Argument of `QueryContext`.
struct DxxContextQuery {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    HostHandle context = 0;
    uint64_t reserved16[7]{};
};
static_assert(sizeof(DxxContextQuery) == 72);

/// Result of `QueryContext`: where the command buffer lies.
struct DxxContextInfo {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    uint64_t streamStart = 0;    ///< CPU address of the memory that holds the command buffer
    uint64_t streamAddress = 0;  ///< GPU address of the same memory
    uint64_t reserved24[6]{};
};
static_assert(sizeof(DxxContextInfo) == 72);

/// Argument of `RegisterEngine`: a fence of an engine whose fences the library counts itself.
struct DxxEngineRegistration {
    uint32_t size = 64;
    uint32_t engine = 0;
    uint32_t value = 0;  ///< number of the fence
    uint32_t flags = 0;  ///< as in `DxxContextRequest`
    uint32_t reserved16[12]{};
};
static_assert(sizeof(DxxEngineRegistration) == 64);

/// Argument of `SendEngineValues`: hints about an engine's next work, by which its clocks are chosen.
struct DxxEngineValues {
    static constexpr uint32_t kCode = 223;

    uint32_t size = 64;
    uint32_t reserved4 = 0;
    HostHandle context = 0;
    uint32_t code = kCode;
    uint32_t reserved20 = 0;
    const uint32_t* values = nullptr;  ///< one for each bit that `mask` has, the lowest bit first
    uint32_t mask = 0;
    uint32_t reserved36[7]{};
};
static_assert(sizeof(DxxEngineValues) == 64);

/// Argument of `SetContextMode`.
struct DxxContextMode {
    uint32_t size = 88;
    uint32_t reserved4 = 0;
    HostHandle context = 0;
    uint8_t mode = 0;  ///< 1: the next commands work on protected surfaces
    uint8_t reserved17[71]{};
};
static_assert(sizeof(DxxContextMode) == 88);

/// Result of `CreateSyncObject`.
struct DxxSyncObject {
    uint32_t size = 88;
    uint32_t handle = 0;
    uint64_t reserved8[10]{};
};
static_assert(sizeof(DxxSyncObject) == 88);

/// Argument of `SignalSyncObject`.
struct DxxSyncSignal {
    uint32_t size = 88;
    uint32_t reserved4 = 0;
    HostHandle context = 0;
    uint32_t handle = 0;
    uint32_t value = 0;
    uint64_t reserved24[8]{};
};
static_assert(sizeof(DxxSyncSignal) == 88);

/// Argument of `WaitSyncObject`.
struct DxxSyncWait {
    uint32_t size = 80;
    uint32_t handle = 0;
    uint32_t value = 0;
    uint32_t reserved12[17]{};
};
static_assert(sizeof(DxxSyncWait) == 80);

/// A part of a surface, in pixels. Right, bottom and back edge lie outside.
struct DxxBox {
    uint32_t left = 0, top = 0, front = 0;
    uint32_t right = 0, bottom = 0, back = 1;
};
static_assert(sizeof(DxxBox) == 24);

/// Argument of `Blt`: copies a part of a slice, and scales or converts it if need be. Slices are identified
/// as in `DxxLockRequest`.
struct DxxBltRecord {
    struct Side {
        HostHandle allocation = 0;
        uint32_t slice = 0;
        uint32_t reserved12 = 0;
        const DxxBox* box = nullptr;
    };

    uint32_t size = 80;
    uint32_t reserved4 = 0;
    Side destination;
    Side source;
    uint64_t reserved56[3]{};
};
static_assert(sizeof(DxxBltRecord) == 80);

/// Argument of `ColorFill`.
struct DxxFillRecord {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    HostHandle allocation = 0;
    uint32_t slice = 0;
    uint32_t zero = 0;
    const DxxBox* box = nullptr;
    std::array<float, 4> color{};  ///< red, green, blue and alpha, from 0 to 1
    uint32_t flags = 0;
    uint32_t reserved52[5]{};
};
static_assert(sizeof(DxxFillRecord) == 72);

/// Argument of `BltOnContext`: repeats a copy that the host has prepared. The library got `data` and `value`
/// from the host, and only the host knows what they mean.
struct DxxContextBltRecord {
    uint32_t size = 128;
    uint32_t reserved4 = 0;
    HostHandle second = 0;  ///< allocation of the source
    uint64_t reserved16 = 0;
    HostHandle first = 0;  ///< allocation of the destination
    uint64_t reserved32[2]{};
    std::array<const void*, 3> data{};
    uint32_t value = 0;
    uint32_t reserved76[13]{};
};
static_assert(sizeof(DxxContextBltRecord) == 128);

/// Argument of `MakeResident` and `Evict`: surfaces that have to be in GPU memory while an engine works, or
/// no longer.
struct DxxResidency {
    struct Entry {
        uint64_t size = 64;
        HostHandle allocation = 0;
        uint64_t slice = 0;
        uint64_t value = 0;  ///< number of slices that are used; only the host knows more
        uint64_t flag = 0;   ///< 1: the engine only reads the surface
        uint64_t reserved40[3]{};
    };

    uint32_t size = 64;
    uint32_t reserved4 = 0;
    uint32_t engine = 0;  ///< the host's number for the type of engine
    uint32_t reserved12 = 0;
    uint64_t count = 0;
    const Entry* entries = nullptr;
    uint64_t reserved32[4]{};
};
static_assert(sizeof(DxxResidency) == 64);
static_assert(sizeof(DxxResidency::Entry) == 64);

}  // namespace mmd
