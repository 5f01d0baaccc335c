#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/host_handle.h"

// Records of the callbacks that a Direct3D 9 host provides (`MmdllHostRecord`), and of its requests to
// create, lock, fill and copy surfaces. The library sets reserved fields of callback records to 0. In a
// resource, `subresource` is the index of a surface.

namespace mmd {

/// Argument of `HostCreateResource`: a surface that the library needs for itself.
struct HostCreateRecord {
    enum Flags : uint32_t {
        /// GPUs from family 141 on: `swizzle` is a memory layout of the GPU; other bits only matter to the
        /// host.
        kSwizzled = 0x1000
    };
    static constexpr size_t kHeaps = 4;

    uint32_t size = sizeof(HostCreateRecord);
    uint32_t flags = 0;
    uint32_t width = 0;      ///< elements in a row
    uint32_t height = 0;     ///< rows
    uint32_t format = 0;     ///< Direct3D 9 format number or FOURCC
    uint32_t count = 1;      ///< number of surfaces; always 1
    uint32_t heapCount = 0;  ///< number of `heaps`
    /// Where the memory may lie, the preferred heap first. 0: video memory that the CPU can access, 1: other
    /// video memory, 2: system memory, 3: system memory that is cached for the CPU.
    std::array<uint32_t, kHeaps> heaps{};
    /// Memory layout with `kSwizzled`, else an alignment; 0: linear, or the host's choice.
    uint32_t swizzle = 0;
    uint32_t reserved48[6]{};
    uint32_t word72 = 0;  ///< only the host knows its meaning
    uint32_t reserved76[19]{};
};
static_assert(sizeof(HostCreateRecord) == 152 && offsetof(HostCreateRecord, heapCount) == 24 &&
              offsetof(HostCreateRecord, swizzle) == 44 && offsetof(HostCreateRecord, word72) == 72);

/// An application's request for a resource. The host passes it to `CreateSurface` for each surface of the
/// resource.
struct HostCreateArguments {
    enum Flags : uint32_t {
        kDecodeTarget = 1 << 21,      ///< a decoder writes pictures there
        kCompressedBuffer = 1 << 22,  ///< a decoder's input buffer
        kOverlay = 1 << 26            ///< the surface is shown on the display's overlay
    };
    enum Pool : uint32_t { kSystemMemory = 1, kVideoMemory = 2, kUploadMemory = 4, kHostsChoice = 5 };

    uint32_t format = 0;  ///< Direct3D 9 format number or FOURCC; of a decoder's buffer, its type
    uint32_t pool = 0;    ///< a `Pool`; 3 is video memory, too, and others are refused
    uint32_t reserved8[10]{};
    HostHandle resource = 0;  ///< 0: the surface is the library's own (`HostCreateResource`)
    uint32_t flags = 0;       ///< `Flags`; the host has more
    uint32_t reserved60 = 0;
};
static_assert(sizeof(HostCreateArguments) == 64 && offsetof(HostCreateArguments, resource) == 48);

/// The host's description of one surface of a resource, with which it allocates memory after `CreateSurface`.
/// The library changes fields to say what memory it needs, and leaves all others to the host.
struct HostAllocationRecord {
    uint32_t reserved0 = 0;
    uint32_t flags = 0;
    uint32_t width = 0;  ///< elements in a row
    uint32_t height = 0;
    uint32_t format = 0;
    uint32_t reserved20 = 0;
    uint32_t heapCount = 0;  ///< number of `heaps`, which are those of `HostCreateRecord`
    std::array<uint32_t, HostCreateRecord::kHeaps> heaps{};
    uint32_t swizzle = 0;
    uint32_t reserved48[4]{};
    HostHandle resource = 0;  ///< handle of the resource that the surface belongs to
    /// Set if the library lays the surface out itself: the memory needs this alignment and `layoutSize`
    /// bytes. Else both are 0.
    uint32_t layoutAlignment = 0;
    uint32_t reserved76 = 0;
    uint64_t layoutSize = 0;
};
static_assert(sizeof(HostAllocationRecord) == 88 && offsetof(HostAllocationRecord, heapCount) == 24 &&
              offsetof(HostAllocationRecord, resource) == 64 &&
              offsetof(HostAllocationRecord, layoutSize) == 80);

/// Argument of `LockSurface` and `UnlockSurface`: an application accesses a surface whose memory the host
/// can't map itself, such as a decoded picture.
struct HostLockArguments {
    enum Flags : uint32_t {
        kReadOnly = 1,
        kWriteOnly = 2,
        kDiscard = 8,     ///< the old contents aren't needed
        kDoNotWait = 512  ///< fails while the GPU uses the surface
    };

    uint64_t reserved0[5]{};
    void* data = nullptr;  ///< out: address of the pixels
    uint32_t pitch = 0;    ///< out: bytes from row to row
    uint32_t reserved52 = 0;
    uint32_t flags = 0;
    uint32_t reserved60 = 0;
};
static_assert(sizeof(HostLockArguments) == 64 && offsetof(HostLockArguments, data) == 40 &&
              offsetof(HostLockArguments, flags) == 56);

/// Argument of `HostLockAllocationEx`: the GPU is going to read or write a surface. There is no address for
/// the CPU.
struct HostAccessRecord {
    enum Flags : uint32_t { kRead = 1, kWrite = 2 };

    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t flags = 0;
};
static_assert(sizeof(HostAccessRecord) == 16);

/// Argument of `HostSetAllocationProperty`. `kLink` makes another surface stand in for this one until
/// `kPlain` ends it; a link to resource 0 ends it, too.
struct HostAllocationProperty {
    enum Kind : uint32_t { kPlain = 1, kLink = 2 };

    uint32_t size = sizeof(HostAllocationProperty);
    uint32_t kind = kPlain;
    HostHandle resource = 0;  ///< the other surface
    uint32_t subresource = 0;
    uint32_t reserved20[13]{};
};
static_assert(sizeof(HostAllocationProperty) == 72);

/// A rectangle in pixels. Right and bottom edge lie outside.
struct HostRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;
};

/// Argument of `HostEscape`: a message to the kernel-mode driver. The host passes everything on; codes and
/// blocks are in driver_codes.h and driver_answers.h.
struct HostEscapeRecord {
    enum Flags : uint32_t {
        kFlag = 1,        ///< an option of some messages
        kHasWord = 2,     ///< `word` is valid
        kHasLongWord = 4  ///< `longWord` is valid
    };

    uint32_t size = sizeof(HostEscapeRecord);
    uint32_t code = 0;
    uint32_t inputSize = 0;  ///< bytes at `input`
    uint32_t reserved12 = 0;
    const void* input = nullptr;
    uint32_t outputSize = 0;  ///< bytes at `output`, which the driver fills in
    uint32_t reserved28 = 0;
    void* output = nullptr;
    uint32_t flags = 0;
    uint32_t word = 0;      ///< engine that the message is about
    uint64_t longWord = 0;  ///< fence object that the message is about
    uint64_t reserved56[3]{};
};
static_assert(sizeof(HostEscapeRecord) == 80 && offsetof(HostEscapeRecord, flags) == 40);

/// What the library asks with `HostGetStateWord`. The answer is a `uint32_t` if nothing else is said.
enum class HostState : uint32_t {
    Exclusive = 1,  ///< 1: an application uses the display exclusively
    Display = 2,    ///< `HostDisplayState`
    Third = 3,      ///< known to the host only
};
struct HostDisplayState {
    enum Flags : uint32_t { kStereo = 0x40 };  ///< the display shows a picture for each eye

    uint32_t size = sizeof(HostDisplayState);
    uint32_t flags = 0;
    uint32_t reserved8[14]{};
};
static_assert(sizeof(HostDisplayState) == 64);

/// Argument of `HostCreateContextEx`: a context through which the library sends commands to an engine.
struct HostContextRequest {
    uint32_t flags = 0;   ///< 0x80 (always set), the power state in bits 1 to 5, and the kind of encoder
    uint32_t engine = 0;  ///< one that `adapter_b::kEngines` lists
    uint32_t reserved8[14]{};
};
/// Argument of `HostCreateSyncObject`: a fence of an engine whose fences the library counts itself.
struct HostSyncObjectRequest {
    uint32_t flags = 0;  ///< as in `HostContextRequest`
    uint32_t engine = 0;
    uint32_t value = 0;  ///< number of the fence; not 0
    uint32_t reserved12[13]{};
};
/// The answer to both.
struct HostCreatedObject {
    HostHandle handle = 0;
    uint64_t reserved8[7]{};
};
static_assert(sizeof(HostContextRequest) == 64 && sizeof(HostSyncObjectRequest) == 64 &&
              sizeof(HostCreatedObject) == 64);

/// What `HostQueryContextInfo` takes.
struct HostContextQuery {
    HostHandle context = 0;
    uint64_t reserved8[4]{};
};
/// What `HostQueryContextInfo` returns.
struct HostContextInfo {
    uint64_t streamStart = 0;    ///< CPU address of the memory that holds the command buffer
    uint64_t streamAddress = 0;  ///< GPU address of the same memory
    uint64_t hung = 0;           ///< not 0: the GPU hangs in the context's commands
    uint64_t reserved24[2]{};
};
static_assert(sizeof(HostContextQuery) == 40 && sizeof(HostContextInfo) == 40);

/// Argument of `HostAddAllocationRefEx`: says that a command contains one half of a GPU address, and in which
/// allocation that lies. If the host moves the allocation, it changes the command.
struct HostAllocationRef {
    enum Flags : uint32_t {
        kFirstHalf = 1  ///< this is the low half, and the next record has the high one
    };

    HostHandle context = 0;
    const void* position = nullptr;  ///< where the command begins in the buffer
    HostHandle allocation = 0;
    uint32_t value = 0;      ///< the half, as the command contains it
    uint32_t kind = 0;       ///< what the address is for, by the host's numbers
    uint32_t lastValue = 0;  ///< more about some kinds, such as the number of a colour target
    uint32_t dword = 0;      ///< index of the half, counted from `position`
    uint32_t flags = 0;
    uint32_t reserved44 = 0;
};
static_assert(sizeof(HostAllocationRef) == 48 && offsetof(HostAllocationRef, flags) == 40);

/// Argument of `HostAddAllocationRefEx2`: the same for both halves of an address.
struct HostAllocationRef64 {
    HostHandle context = 0;
    const void* position = nullptr;
    HostHandle allocation = 0;
    uint32_t lowValue = 0;
    uint32_t lowKind = 0;
    uint32_t lowDword = 0;
    uint32_t highValue = 0;
    uint32_t highKind = 0;  ///< 0: the host only wants the low half
    uint32_t highDword = 0;
    uint32_t lastValue = 0;
    uint32_t reserved52 = 0;
};
static_assert(sizeof(HostAllocationRef64) == 56 && offsetof(HostAllocationRef64, lastValue) == 48);

/// Argument of `HostSendEngineValues`: hints about an engine's next work, by which its clocks are chosen.
struct HostEngineValues {
    static constexpr uint32_t kCode = 223;

    HostHandle context = 0;
    uint32_t code = kCode;
    const uint32_t* values = nullptr;  ///< one for each bit that `mask` has, the lowest bit first
    uint32_t mask = 0;
};
static_assert(sizeof(HostEngineValues) == 32 && offsetof(HostEngineValues, values) == 16);

/// Argument of `HostColorFill`.
struct HostFillRecord {
    uint32_t size = sizeof(HostFillRecord);
    uint32_t reserved4 = 0;
    HostRect rect;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t color = 0;  ///< in the surface's format
};
static_assert(sizeof(HostFillRecord) == 40);

/// Argument of `HostBlt`: copies a rectangle, and scales or converts it if need be.
struct HostBltRecord {
    enum Flags : uint32_t {
        kFractionalSource = 16  ///< `fractionalSourceRect` is valid, and more exact than `sourceRect`
    };
    static constexpr uint32_t kSourceCopy = 0x00CC0020;

    uint32_t size = sizeof(HostBltRecord);
    uint32_t flags = 0;
    std::array<float, 4> fractionalSourceRect{};  ///< left, top, right, bottom
    HostRect sourceRect;
    HostRect destinationRect;
    uint32_t operation = kSourceCopy;  ///< raster operation; always a plain copy
    uint32_t reserved60[3]{};
    HostHandle source = 0;
    uint32_t sourceSubresource = 0;
    uint32_t reserved84 = 0;
    HostHandle destination = 0;
    uint32_t destinationSubresource = 0;
    uint32_t reserved100[21]{};
};
static_assert(sizeof(HostBltRecord) == 184 && offsetof(HostBltRecord, source) == 72 &&
              offsetof(HostBltRecord, destinationSubresource) == 96);

/// Argument of `HostBltEx`: repeats a copy that the host has prepared. The library got the fields from the
/// host, and only the host knows what they mean.
struct HostBltExRecord {
    uint32_t size = sizeof(HostBltExRecord);
    uint32_t reserved4 = 0;
    uint64_t longWord8 = 0;
    uint64_t longWord16 = 0;
    uint64_t reserved24 = 0;
    uint32_t word32 = 0;
    std::array<uint32_t, 4> block36{};
    std::array<uint32_t, 4> block52{};
    std::array<uint32_t, 4> block68{};
    uint32_t reserved84 = 0;
};
static_assert(sizeof(HostBltExRecord) == 88 && offsetof(HostBltExRecord, block68) == 68);

/// Argument of `ColorFillSurface`: the host asks whether the library fills a rectangle.
struct HostFillRequest {
    uint64_t reserved0 = 0;
    const HostRect* rect = nullptr;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t color = 0;  ///< in the surface's format
};
static_assert(sizeof(HostFillRequest) == 32);

/// Argument of `BltSurface`: the host asks whether the library copies a rectangle.
struct HostBltRequest {
    uint32_t reserved0 = 0;
    HostRect sourceRect;
    uint32_t reserved20 = 0;
    Ticket source = Ticket::None;
    HostRect destinationRect;
    Ticket destination = Ticket::None;
    /// Colours that RGB is converted to if the destination is NV12: 1 BT.709, 2 BT.601, 3 BT.2020; 0: BT.709
    /// or BT.601, by the size.
    uint32_t conversion = 0;
    uint32_t reserved60 = 0;
};
static_assert(sizeof(HostBltRequest) == 64 && offsetof(HostBltRequest, source) == 24 &&
              offsetof(HostBltRequest, conversion) == 56);

/// Outcome of a fill or copy that the library has taken over.
struct HostRequestResult {
    uint32_t reserved0 = 0;
    uint32_t result = 0;  ///< a code of host_result.h
};

}  // namespace mmd
