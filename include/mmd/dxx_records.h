#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/caps_records.h"
#include "mmd/guid.h"
#include "mmd/host_records.h"

// What the library and a Direct3D 11 host tell each other. Nearly every record begins with its size, so that
// both may know older or newer forms of it.

namespace mmd {

/// The host's heaps for a surface, the preferred one first. Heaps count from 1.
struct DxxPlacement {
    static constexpr uint32_t kHeaps = 5;

    uint32_t size = 64;
    uint32_t count = 0;
    std::array<uint32_t, kHeaps> heaps{};
    uint32_t reserved28[9]{};
};
static_assert(sizeof(DxxPlacement) == 64);

// Resources: the host calls the library

/// What a resource is to be like.
struct DxxResourceArguments {
    enum BindFlags : uint32_t { kDecodes = 0x200, kEncodes = 0x400 };
    enum MiscFlags : uint32_t { kUnderlayA = 0x2, kUnderlayB = 0x200, kProtected = 0x400 };

    uint32_t size = 192;
    uint32_t reserved4 = 0;
    HostHandle resource = 0;
    HostHandle secondHandle = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t reserved32 = 0;
    uint32_t isBytes = 0;  ///< 1: formats that the library doesn't know are single bytes
    uint32_t decoderBuffer = 0;
    uint32_t reserved44 = 0;
    uint32_t bindFlags = 0;
    uint32_t reserved52 = 0;
    uint32_t miscFlags = 0;
    uint32_t reserved60[2]{};
    uint32_t slices = 1;
    uint32_t format = 0;
    uint32_t reserved76 = 0;
    DxxPlacement placement{};
    uint32_t swizzle = 0;
    uint32_t reserved148[11]{};
};
static_assert(sizeof(DxxResourceArguments) == 192);
static_assert(offsetof(DxxResourceArguments, decoderBuffer) == 40);
static_assert(offsetof(DxxResourceArguments, miscFlags) == 56);
static_assert(offsetof(DxxResourceArguments, slices) == 68);
static_assert(offsetof(DxxResourceArguments, placement) == 80);

struct DxxResourceResult {
    enum Flags : uint32_t { kCreated = 0x1, kPhysicalAccess = 0x4 };

    uint32_t size = 152;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    DxxPlacement placement{};
    uint32_t flags = 0;
    uint32_t reserved84[17]{};
};
static_assert(sizeof(DxxResourceResult) == 152);
static_assert(offsetof(DxxResourceResult, flags) == 80);

/// One slice of a resource, before the host takes its memory.
struct DxxSliceArguments {
    uint32_t size = 136;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    uint32_t slice = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t reserved28[4]{};
    uint32_t swizzleModes = 0;  ///< a bit for each that the host offers
    uint32_t reserved48[22]{};
};
static_assert(sizeof(DxxSliceArguments) == 136);
static_assert(offsetof(DxxSliceArguments, swizzleModes) == 44);

struct DxxSliceResult {
    uint32_t size = 32;
    uint32_t swizzleModes = 0;
    uint64_t alignment = 0;  ///< 0: the host's own layout
    uint64_t bytes = 0;
    uint64_t reserved24 = 0;
};
static_assert(sizeof(DxxSliceResult) == 32);

/// Where a slice lies from now on.
struct DxxSliceLayout {
    uint32_t size = 128;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    uint32_t slice = 0;
    uint32_t reserved20 = 0;
    HostHandle allocation = 0;
    uint64_t gpuAddress = 0;
    uint64_t reserved40 = 0;
    uint32_t pitch = 0;
    uint32_t allRows = 0;
    uint32_t reserved56 = 0;
    uint32_t chromaRow = 0;  ///< at which the second plane begins
    uint32_t allocationPitch = 0;
    uint32_t tileMode = 0;
    uint32_t tileSwizzle = 0;
    uint32_t word76 = 0;
    uint32_t allocationNumber = 0;  ///< for messages to the kernel-mode driver
    uint32_t swizzle = 0;
    uint32_t secondSwizzle = 0;
    uint32_t reserved92 = 0;
    uint32_t word96 = 0;
    uint32_t lumaRows = 0;
    uint32_t reserved104[6]{};
};
static_assert(sizeof(DxxSliceLayout) == 128);
static_assert(offsetof(DxxSliceLayout, pitch) == 48);
static_assert(offsetof(DxxSliceLayout, allocationNumber) == 80);
static_assert(offsetof(DxxSliceLayout, lumaRows) == 100);

struct DxxLockArguments {
    enum Flags : uint32_t { kDiscard = 0x1, kDoNotWait = 0x4 };

    uint32_t size = 40;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    uint32_t reserved16 = 0;
    uint32_t flags = 0;
    uint64_t reserved24[2]{};
};
static_assert(sizeof(DxxLockArguments) == 40);

/// What a lock gives, to the host as to the library.
struct DxxLockedMemory {
    void* data = nullptr;
    uint32_t pitch = 0;
    uint32_t reserved12 = 0;
};
static_assert(sizeof(DxxLockedMemory) == 16);

// Services: the host calls the library

/// For entries that answer with no more than their result.
struct DxxEmptyAnswer {
    uint32_t size = 36;
    uint32_t reserved4[8]{};
};
static_assert(sizeof(DxxEmptyAnswer) == 36);

/// The system's events that the library wants to hear of.
struct DxxEventList {
    uint32_t size = 60;
    uint32_t count = 0;
    std::array<uint32_t, 5> events{};
    uint32_t reserved28[8]{};
};
static_assert(sizeof(DxxEventList) == 60);

struct DxxEvent {
    uint32_t size = 48;
    uint32_t event = 0;          ///< a `HostEvent` (event_records.h)
    const void* data = nullptr;  ///< its record
    uint64_t reserved16[4]{};
};
static_assert(sizeof(DxxEvent) == 48);

/// The host is going to use a resource, or has done so.
struct DxxResourceNotice {
    enum Flags : uint32_t { kUses = 0x1, kReleases = 0x2 };

    uint32_t size = 80;
    uint32_t reserved4 = 0;
    Ticket resource = Ticket::None;
    uint32_t flags = 0;
    uint32_t reserved20[15]{};
};
static_assert(sizeof(DxxResourceNotice) == 80);

struct DxxQueryArguments {
    uint32_t size = 48;
    uint32_t reserved4[11]{};
};
static_assert(sizeof(DxxQueryArguments) == 48);

struct DxxQueryData {
    static constexpr uint32_t kIsDone = 4;

    uint32_t size = 64;
    uint32_t reserved4 = 0;
    Ticket query = Ticket::None;
    uint32_t* result = nullptr;
    uint32_t kind = kIsDone;
    uint32_t reserved28[9]{};
};
static_assert(sizeof(DxxQueryData) == 64);

// Decoding: the host calls the library. Objects are named by the place in the host's memory that holds them.

struct DxxDecoderDescription {
    Guid profile;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t format = 0;  ///< by its DXGI number, as all formats here
};
static_assert(sizeof(DxxDecoderDescription) == 28);

struct DxxDecoderArguments {
    DxxDecoderDescription description;
    HostDecodeConfig config;
};
static_assert(sizeof(DxxDecoderArguments) == 128);

struct DxxBufferInfo {
    uint32_t type = 0;  ///< that of `HostDecodeBuffer`, counted from 1
    uint32_t bytes = 0;
    uint32_t usage = 0;
};
static_assert(sizeof(DxxBufferInfo) == 12);

/// A part of a picture in one of the application's buffers.
struct DxxCompressedBuffer {
    const Ticket* resource = nullptr;
    uint32_t type = 0;  ///< as in `DxxBufferInfo`
    uint32_t slice = 0;
    uint32_t dataOffset = 0;
    uint32_t dataSize = 0;
    uint32_t word24 = 0;
    uint32_t macroblockCount = 0;
    uint32_t reserved32[12]{};
};
static_assert(sizeof(DxxCompressedBuffer) == 80);

struct DxxCompressedBuffer56 {
    const Ticket* resource = nullptr;
    uint32_t type = 0;
    uint32_t dataOffset = 0;
    uint32_t dataSize = 0;
    uint32_t reserved20[9]{};
};
static_assert(sizeof(DxxCompressedBuffer56) == 56);

struct DxxCompressedBuffer64 {
    const Ticket* resource = nullptr;
    uint32_t type = 0;
    uint32_t dataOffset = 0;
    uint32_t dataSize = 0;
    uint32_t reserved20[11]{};
};
static_assert(sizeof(DxxCompressedBuffer64) == 64);

struct DxxFrameArguments {
    const Ticket* outputView = nullptr;
    uint64_t reserved8[2]{};
};
static_assert(sizeof(DxxFrameArguments) == 24);

/// A picture that comes with buffers of the application's for the engine.
struct DxxFrameWithBuffers {
    struct Buffer {
        uint64_t offset = 0;
        const Ticket* resource = nullptr;
    };

    DxxFrameArguments frame;
    std::array<Buffer, 4> buffers{};
};
static_assert(sizeof(DxxFrameWithBuffers) == 88);

struct DxxOutputDescription {
    Guid reserved0{};
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t format = 0;
};
static_assert(sizeof(DxxOutputDescription) == 28);

struct DxxDecoderExtension {
    uint32_t function = 0;
    uint32_t reserved4 = 0;
    const void* input = nullptr;
    uint32_t inputSize = 0;
    uint32_t reserved20 = 0;
    void* output = nullptr;
    uint32_t outputSize = 0;
    uint32_t resourceCount = 0;
    const Ticket* const* resources = nullptr;
};
static_assert(sizeof(DxxDecoderExtension) == 48);

/// The slice of a resource that a decoder writes.
struct DxxOutputViewArguments {
    const Ticket* resource = nullptr;
    Guid profile;
    uint32_t word24 = 0;
    uint32_t slice = 0;
    uint32_t word32 = 0;
    uint32_t reserved36 = 0;
};
static_assert(sizeof(DxxOutputViewArguments) == 40);

// What can be asked of a codec besides. Each record is known by the number of its question.

/// Whether pictures can be scaled or converted while they are decoded.
struct DxxConversionQuery {
    static constexpr uint32_t kKind = 2;

    const DxxDecoderDescription* input = nullptr;
    uint32_t inputColorSpace = 0;
    uint32_t reserved12[5]{};
    const DxxOutputDescription* output = nullptr;
    uint32_t outputColorSpace = 0;
    uint32_t isSupported = 0;
    uint32_t isSupportedToo = 0;
    uint32_t reserved52 = 0;
};
static_assert(sizeof(DxxConversionQuery) == 56);

/// What the library would turn such pictures into.
struct DxxRecommendedOutput {
    static constexpr uint32_t kKind = 3;

    const DxxDecoderDescription* input = nullptr;
    uint32_t colorSpace = 0;
    uint32_t reserved12[5]{};
    DxxOutputDescription* output = nullptr;
    uint32_t outputColorSpace = 0;
    uint32_t reserved44 = 0;
};
static_assert(sizeof(DxxRecommendedOutput) == 48);

struct DxxScalingQuery {
    static constexpr uint32_t kKind = 4;
    enum Flags : uint32_t { kScales = 0x1, kInRealTime = 0x4, kUnknownStream = 0x8 };

    Guid profile;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t reserved24[6]{};
    uint32_t flags = 0;
    uint32_t reserved52 = 0;
};
static_assert(sizeof(DxxScalingQuery) == 56);

struct DxxOutputFormatQuery {
    static constexpr uint32_t kKind = 5;

    Guid profile;
    uint32_t format = 0;
    uint32_t isSupported = 0;
};
static_assert(sizeof(DxxOutputFormatQuery) == 24);

struct DxxDecoderCapsQuery {
    static constexpr uint32_t kKind = 6;

    Guid profile;
    uint32_t reserved16[3]{};
    uint32_t flags = 0;
    std::array<uint32_t, 2> words{};
};
static_assert(sizeof(DxxDecoderCapsQuery) == 40);

// The library calls the host

/// An escape travels as one block: a header of 128 bytes, the input, and behind it the output.
struct DxxEscapeRecord {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    void* block = nullptr;
    uint32_t blockSize = 0;
    uint32_t flag = 0;
    uint64_t longWord = 0;
    uint32_t flags32 = 0;
    uint32_t reserved36[9]{};
};
static_assert(sizeof(DxxEscapeRecord) == 72);

struct DxxEscapeHeader {
    static constexpr uint32_t kVersion = 0x10000;

    uint32_t size = 128;
    uint32_t version = kVersion;
    uint32_t code = 0;
    uint32_t reserved12[15]{};
    uint32_t status = 0;  ///< the driver's answer
    uint32_t reserved76[13]{};
};
static_assert(sizeof(DxxEscapeHeader) == 128);
static_assert(offsetof(DxxEscapeHeader, status) == 72);

struct DxxDeviceState {
    enum Flags : uint32_t { kStereo = 0x1, kExclusive = 0x2 };

    uint32_t size = 64;
    uint32_t flags = 0;
    uint32_t reserved8[14]{};
};
static_assert(sizeof(DxxDeviceState) == 64);

/// A surface that the library wants for itself.
struct DxxCreateRecord {
    uint32_t size = 148;
    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t reserved16 = 0;
    uint32_t word20 = 1;
    uint32_t word24 = 3;
    uint32_t usage = 0;
    uint32_t flags = 0;
    DxxPlacement placement{};
    uint32_t swizzle = 0;
    uint32_t extra = 0;
    uint32_t reserved108[10]{};
};
static_assert(sizeof(DxxCreateRecord) == 148);
static_assert(offsetof(DxxCreateRecord, swizzle) == 100);

struct DxxCreatedSurface {
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    Ticket surface = Ticket::None;
    uint64_t reserved16[3]{};
};
static_assert(sizeof(DxxCreatedSurface) == 40);

/// Memory without a resource around it.
struct DxxMemoryRequest {
    /// Hosts know another one, 0x8, for a wish about the place that nobody in the library has.
    enum Flags : uint32_t { kRange = 0x10 };

    uint32_t size = 128;
    uint32_t flags = 0;
    uint32_t bytes = 0;
    uint32_t reserved12 = 0;
    DxxPlacement placement{};
    uint32_t reserved80[12]{};
};
static_assert(sizeof(DxxMemoryRequest) == 128);

struct DxxMemory {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    HostHandle allocation = 0;
    uint64_t gpuAddress = 0;
    uint64_t reserved24[6]{};
};
static_assert(sizeof(DxxMemory) == 72);

struct DxxMemoryRelease {
    uint64_t zero = 0;
    HostHandle allocation = 0;
    uint64_t reserved16[3]{};
};
static_assert(sizeof(DxxMemoryRelease) == 40);

/// Pieces of memory that follow each other in a range of addresses.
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

/// Slices are named by the allocation of the first one and their index.
struct DxxLockRequest {
    enum Flags : uint32_t { kDiscard = 0x2, kDoNotWait = 0x4 };

    uint32_t size = 72;
    uint32_t reserved4 = 0;
    HostHandle allocation = 0;
    uint32_t slice = 0;
    uint32_t flags = 0;
    uint64_t reserved24[6]{};
};
static_assert(sizeof(DxxLockRequest) == 72);

struct DxxUnlockRequest {
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    HostHandle allocation = 0;
    uint32_t slice = 0;
    uint32_t reserved20[5]{};
};
static_assert(sizeof(DxxUnlockRequest) == 40);

struct DxxContextRequest {
    uint32_t size = 64;
    uint32_t engine = 0;
    uint32_t commandSize = 0;
    uint32_t allocationCount = 0;
    uint32_t patchCount = 0;
    uint32_t flags = 0;
    uint32_t reserved24[10]{};
};
static_assert(sizeof(DxxContextRequest) == 64);

struct DxxCreatedObject {
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    HostHandle handle = 0;
    uint64_t reserved16[3]{};
};
static_assert(sizeof(DxxCreatedObject) == 40);

/// Names a context, or an engine's registration, that ends.
struct DxxObjectRecord {
    uint32_t size = 40;
    uint32_t reserved4 = 0;
    HostHandle handle = 0;
    uint64_t reserved16[3]{};
};
static_assert(sizeof(DxxObjectRecord) == 40);

/// A GPU address in the commands that are written next. Dwords count from the last commit.
struct DxxAllocationRef {
    enum Flags : uint32_t { kHasHigh = 0x1 };

    uint32_t size = 136;
    uint32_t zero = 0;
    HostHandle context = 0;
    HostHandle allocation = 0;
    uint32_t lastValue = 0;
    uint32_t lowValue = 0;
    uint32_t lowKind = 0;
    uint32_t lowDword = 0;
    uint32_t highValue = 0;
    uint32_t highKind = 0;
    uint32_t highDword = 0;
    uint32_t flags = 0;
    uint64_t reserved56[10]{};
};
static_assert(sizeof(DxxAllocationRef) == 136);

struct DxxContextQuery {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    HostHandle context = 0;
    uint64_t reserved16[7]{};
};
static_assert(sizeof(DxxContextQuery) == 72);

struct DxxContextInfo {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    uint64_t streamStart = 0;    ///< CPU address of the allocation that holds the command buffer
    uint64_t streamAddress = 0;  ///< the GPU's address of it
    uint64_t reserved24[6]{};
};
static_assert(sizeof(DxxContextInfo) == 72);

/// An engine whose fences the library counts itself hears of each stream.
struct DxxEngineRegistration {
    uint32_t size = 64;
    uint32_t engine = 0;
    uint32_t value = 0;
    uint32_t flags = 0;
    uint32_t reserved16[12]{};
};
static_assert(sizeof(DxxEngineRegistration) == 64);

struct DxxEngineValues {
    static constexpr uint32_t kCode = 223;

    uint32_t size = 64;
    uint32_t reserved4 = 0;
    HostHandle context = 0;
    uint32_t code = kCode;
    uint32_t reserved20 = 0;
    const uint32_t* values = nullptr;
    uint32_t mask = 0;
    uint32_t reserved36[7]{};
};
static_assert(sizeof(DxxEngineValues) == 64);

struct DxxContextMode {
    uint32_t size = 88;
    uint32_t reserved4 = 0;
    HostHandle context = 0;
    uint8_t mode = 0;
    uint8_t reserved17[71]{};
};
static_assert(sizeof(DxxContextMode) == 88);

/// A synchronisation object as its maker gets it.
struct DxxSyncObject {
    uint32_t size = 88;
    uint32_t handle = 0;
    uint64_t reserved8[10]{};
};
static_assert(sizeof(DxxSyncObject) == 88);

struct DxxSyncSignal {
    uint32_t size = 88;
    uint32_t reserved4 = 0;
    HostHandle context = 0;
    uint32_t handle = 0;
    uint32_t value = 0;
    uint64_t reserved24[8]{};
};
static_assert(sizeof(DxxSyncSignal) == 88);

struct DxxSyncWait {
    uint32_t size = 80;
    uint32_t handle = 0;
    uint32_t value = 0;
    uint32_t reserved12[17]{};
};
static_assert(sizeof(DxxSyncWait) == 80);

struct DxxBox {
    uint32_t left = 0, top = 0, front = 0;
    uint32_t right = 0, bottom = 0, back = 1;
};
static_assert(sizeof(DxxBox) == 24);

/// Each side names a slice as locks do.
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

struct DxxFillRecord {
    uint32_t size = 72;
    uint32_t reserved4 = 0;
    HostHandle allocation = 0;
    uint32_t slice = 0;
    uint32_t zero = 0;
    const DxxBox* box = nullptr;
    std::array<float, 4> color{};  ///< red, green, blue, alpha
    uint32_t flags = 0;
    uint32_t reserved52[5]{};
};
static_assert(sizeof(DxxFillRecord) == 72);

/// A copy on a context of the library's own. The host alone knows what the data mean.
struct DxxContextBltRecord {
    uint32_t size = 128;
    uint32_t reserved4 = 0;
    HostHandle second = 0;
    uint64_t reserved16 = 0;
    HostHandle first = 0;
    uint64_t reserved32[2]{};
    std::array<const void*, 3> data{};
    uint32_t value = 0;
    uint32_t reserved76[13]{};
};
static_assert(sizeof(DxxContextBltRecord) == 128);

/// What has to lie in GPU memory while an engine works, or no longer has to.
struct DxxResidency {
    struct Entry {
        uint64_t size = 64;
        HostHandle allocation = 0;
        uint64_t slice = 0;
        uint64_t value = 0;
        uint64_t flag = 0;
        uint64_t reserved40[3]{};
    };

    uint32_t size = 64;
    uint32_t reserved4 = 0;
    uint32_t engine = 0;
    uint32_t reserved12 = 0;
    uint64_t count = 0;
    const Entry* entries = nullptr;
    uint64_t reserved32[4]{};
};
static_assert(sizeof(DxxResidency) == 64);
static_assert(sizeof(DxxResidency::Entry) == 64);

}  // namespace mmd
