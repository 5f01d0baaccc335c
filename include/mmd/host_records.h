#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/host_handle.h"

// The records that the Direct3D 9 host's callbacks take, and those of its fill and copy requests. Bytes
// without a name are 0.

namespace mmd {

/// What the library asks the host for when it wants a surface of its own.
struct HostCreateRecord {
    enum Flags : uint32_t { kSwizzled = 0x1000 };
    static constexpr size_t kHeaps = 4;

    uint32_t size = sizeof(HostCreateRecord);
    uint32_t flags = 0;
    uint32_t width = 0;  ///< in elements
    uint32_t height = 0;
    uint32_t format = 0;  ///< Direct3D 9 format number or FOURCC
    uint32_t count = 1;
    uint32_t heapCount = 0;
    std::array<uint32_t, kHeaps> heaps{};  ///< the host's numbers, the preferred heap first
    uint32_t swizzle = 0;                  ///< a swizzle code, or an alignment where there are no such codes
    uint32_t reserved48[6]{};
    uint32_t word72 = 0;
    uint32_t reserved76[19]{};
};
static_assert(sizeof(HostCreateRecord) == 152 && offsetof(HostCreateRecord, heapCount) == 24 &&
              offsetof(HostCreateRecord, swizzle) == 44 && offsetof(HostCreateRecord, word72) == 72);

/// The application's request for a resource, as the host hands it on for each of the resource's surfaces.
struct HostCreateArguments {
    enum Flags : uint32_t { kDecodeTarget = 1 << 21, kCompressedBuffer = 1 << 22, kOverlay = 1 << 26 };
    enum Pool : uint32_t { kSystemMemory = 1, kVideoMemory = 2, kUploadMemory = 4, kHostsChoice = 5 };

    uint32_t format = 0;  ///< Direct3D 9 format number or FOURCC; of a decoder's buffer, its type
    uint32_t pool = 0;
    uint32_t reserved8[10]{};
    HostHandle resource = 0;
    uint32_t flags = 0;
    uint32_t reserved60 = 0;
};
static_assert(sizeof(HostCreateArguments) == 64 && offsetof(HostCreateArguments, resource) == 48);

/// The host's own record of one surface of a resource. The library changes it to say how the memory has to
/// be; fields that it leaves alone are the host's choice.
struct HostAllocationRecord {
    uint32_t reserved0 = 0;
    uint32_t flags = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t format = 0;
    uint32_t reserved20 = 0;
    uint32_t heapCount = 0;
    std::array<uint32_t, HostCreateRecord::kHeaps> heaps{};
    uint32_t swizzle = 0;
    uint32_t reserved48[4]{};
    HostHandle resource = 0;
    uint32_t layoutAlignment = 0;  ///< of a layout that the library computed; else both are 0
    uint32_t reserved76 = 0;
    uint64_t layoutSize = 0;
};
static_assert(sizeof(HostAllocationRecord) == 88 && offsetof(HostAllocationRecord, heapCount) == 24 &&
              offsetof(HostAllocationRecord, resource) == 64 &&
              offsetof(HostAllocationRecord, layoutSize) == 80);

/// An application's lock of a surface whose memory the host can't map itself, and its end.
struct HostLockArguments {
    enum Flags : uint32_t { kReadOnly = 1, kWriteOnly = 2, kDiscard = 8, kDoNotWait = 512 };

    uint64_t reserved0[5]{};
    void* data = nullptr;  ///< out
    uint32_t pitch = 0;    ///< out
    uint32_t reserved52 = 0;
    uint32_t flags = 0;
    uint32_t reserved60 = 0;
};
static_assert(sizeof(HostLockArguments) == 64 && offsetof(HostLockArguments, data) == 40 &&
              offsetof(HostLockArguments, flags) == 56);

/// Announces how a surface is going to be used, without an address for the CPU.
struct HostAccessRecord {
    enum Flags : uint32_t { kRead = 1, kWrite = 2 };

    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t flags = 0;
};
static_assert(sizeof(HostAccessRecord) == 16);

/// A state of a surface that the host keeps: none, or the link to another surface.
struct HostAllocationProperty {
    enum Kind : uint32_t { kPlain = 1, kLink = 2 };

    uint32_t size = sizeof(HostAllocationProperty);
    uint32_t kind = kPlain;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t reserved20[13]{};
};
static_assert(sizeof(HostAllocationProperty) == 72);

/// In pixels.
struct HostRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;
};

/// A message to the kernel-mode driver.
struct HostEscapeRecord {
    enum Flags : uint32_t { kFlag = 1, kHasWord = 2, kHasLongWord = 4 };

    uint32_t size = sizeof(HostEscapeRecord);
    uint32_t code = 0;
    uint32_t inputSize = 0;
    uint32_t reserved12 = 0;
    const void* input = nullptr;
    uint32_t outputSize = 0;
    uint32_t reserved28 = 0;
    void* output = nullptr;
    uint32_t flags = 0;
    uint32_t word = 0;
    uint64_t longWord = 0;
    uint64_t reserved56[3]{};
};
static_assert(sizeof(HostEscapeRecord) == 80 && offsetof(HostEscapeRecord, flags) == 40);

/// The states of a device that the library asks for. The answer has one word, but for `Display`.
enum class HostState : uint32_t {
    Exclusive = 1,  ///< 1: the application has the display for itself
    Display = 2,    ///< the answer is a `HostDisplayState`
    Third = 3,      ///< the host's business
};
struct HostDisplayState {
    enum Flags : uint32_t { kStereo = 0x40 };  ///< the display shows a picture for each eye

    uint32_t size = sizeof(HostDisplayState);
    uint32_t flags = 0;
    uint32_t reserved8[14]{};
};
static_assert(sizeof(HostDisplayState) == 64);

struct HostContextRequest {
    uint32_t flags = 0;
    uint32_t engine = 0;
    uint32_t reserved8[14]{};
};
struct HostSyncObjectRequest {
    uint32_t flags = 0;
    uint32_t engine = 0;
    uint32_t value = 0;
    uint32_t reserved12[13]{};
};
/// What the host answers to both.
struct HostCreatedObject {
    HostHandle handle = 0;
    uint64_t reserved8[7]{};
};
static_assert(sizeof(HostContextRequest) == 64 && sizeof(HostSyncObjectRequest) == 64 &&
              sizeof(HostCreatedObject) == 64);

struct HostContextQuery {
    HostHandle context = 0;
    uint64_t reserved8[4]{};
};
struct HostContextInfo {
    uint64_t streamStart = 0;    ///< CPU address of the allocation that holds the command buffer
    uint64_t streamAddress = 0;  ///< the GPU's address of it
    uint64_t hung = 0;
    uint64_t reserved24[2]{};
};
static_assert(sizeof(HostContextQuery) == 40 && sizeof(HostContextInfo) == 40);

/// Names the allocation behind an address in a command.
struct HostAllocationRef {
    enum Flags : uint32_t { kFirstHalf = 1 };  ///< the next record holds the address's high half

    HostHandle context = 0;
    const void* position = nullptr;  ///< in the command buffer; the dword counts from here
    HostHandle allocation = 0;
    uint32_t value = 0;
    uint32_t kind = 0;
    uint32_t lastValue = 0;
    uint32_t dword = 0;
    uint32_t flags = 0;
    uint32_t reserved44 = 0;
};
static_assert(sizeof(HostAllocationRef) == 48 && offsetof(HostAllocationRef, flags) == 40);

/// The same for both halves at once.
struct HostAllocationRef64 {
    HostHandle context = 0;
    const void* position = nullptr;
    HostHandle allocation = 0;
    uint32_t lowValue = 0;
    uint32_t lowKind = 0;
    uint32_t lowDword = 0;
    uint32_t highValue = 0;
    uint32_t highKind = 0;
    uint32_t highDword = 0;
    uint32_t lastValue = 0;
    uint32_t reserved52 = 0;
};
static_assert(sizeof(HostAllocationRef64) == 56 && offsetof(HostAllocationRef64, lastValue) == 48);

/// Hints for an engine.
struct HostEngineValues {
    static constexpr uint32_t kCode = 223;

    HostHandle context = 0;
    uint32_t code = kCode;
    const uint32_t* values = nullptr;  ///< one for each bit of the mask, the lowest first
    uint32_t mask = 0;
};
static_assert(sizeof(HostEngineValues) == 32 && offsetof(HostEngineValues, values) == 16);

struct HostFillRecord {
    uint32_t size = sizeof(HostFillRecord);
    uint32_t reserved4 = 0;
    HostRect rect;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t color = 0;
};
static_assert(sizeof(HostFillRecord) == 40);

struct HostBltRecord {
    enum Flags : uint32_t { kFractionalSource = 16 };
    static constexpr uint32_t kSourceCopy = 0x00CC0020;

    uint32_t size = sizeof(HostBltRecord);
    uint32_t flags = 0;
    std::array<float, 4> fractionalSourceRect{};
    HostRect sourceRect;
    HostRect destinationRect;
    uint32_t operation = kSourceCopy;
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

/// A copy on a context that the host keeps.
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

/// The host asks the library to fill a rectangle of a surface.
struct HostFillRequest {
    uint64_t reserved0 = 0;
    const HostRect* rect = nullptr;
    HostHandle resource = 0;
    uint32_t subresource = 0;
    uint32_t color = 0;
};
static_assert(sizeof(HostFillRequest) == 32);

/// The host asks the library to copy a rectangle of a surface into another.
struct HostBltRequest {
    uint32_t reserved0 = 0;
    HostRect sourceRect;
    uint32_t reserved20 = 0;
    Ticket source = Ticket::None;
    HostRect destinationRect;
    Ticket destination = Ticket::None;
    uint32_t conversion = 0;
    uint32_t reserved60 = 0;
};
static_assert(sizeof(HostBltRequest) == 64 && offsetof(HostBltRequest, source) == 24 &&
              offsetof(HostBltRequest, conversion) == 56);

/// Where the host reads how a request went that the library handled.
struct HostRequestResult {
    uint32_t reserved0 = 0;
    uint32_t result = 0;
};

}  // namespace mmd
