#include <algorithm>

#include "compute/copy_fill.h"
#include "compute/create_object.h"
#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/host_access.h"
#include "compute/info_query.h"

// Buffers and images: what they are, and copies, fills and maps.

namespace mmd {
namespace {

using enum ZupStatus;

ZupResult<ZupMemObject> CreateBuffer(ZupContext* context, uint64_t flags, uint64_t size, const void* data) {
    return ZupCreateBuffer(context, {.flags = flags, .data = data}, size);
}
ZupResult<ZupMemObject> CreateImage(ZupContext* context, uint64_t flags, const ZupImageFormat* format,
                                    const ZupImageDesc* desc, const void* data) {
    return ZupCreateImage(context, {.flags = flags, .data = data}, format, desc);
}
ZupResult<ZupMemObject> CreateImageWithOptions(ZupContext* context, uint64_t flags,
                                               const ZupImageFormat* format, const ZupImageDesc* desc,
                                               uint32_t options, const void* data) {
    return ZupCreateImage(context, {.flags = flags, .surfaceOptions = options, .data = data}, format, desc);
}

ZupStatus GetSupportedImageFormats(const ZupContext* context, uint64_t /*flags*/, uint32_t /*type*/,
                                   uint32_t entries, ZupImageFormat* formats, uint32_t* count) {
    if (!context) return InvalidContext;
    if (entries == 0 && formats) return InvalidValue;
    const std::span<const ZupSupportedFormat> supported = ZupSupportedFormats();
    if (count) *count = static_cast<uint32_t>(supported.size());
    if (formats)
        std::ranges::transform(supported.first(std::min<size_t>(entries, supported.size())), formats,
                               &ZupSupportedFormat::format);
    return Success;
}

ZupStatus GetMemObjectInfo(const ZupMemObject* object, const ZupInfoQuery& query) {
    enum : uint32_t {
        kType = 0x1100,
        kFlags,
        kSize,
        kHostPointer,
        kMapCount,
        kReferenceCount,
        kContext,
        kAssociated,
        kOffset,
        kDx9Surface = 0x2029,
        kD3d11Resource = 0x401E
    };
    constexpr uint32_t kBuffer = 0x10F0;  // images answer so, too
    if (!object) return InvalidMemObject;
    switch (query.parameter) {
        case kType:
            return query.Answer(kBuffer);
        case kFlags:
            return query.Answer(object->flags);
        case kSize:
            return query.Answer(object->GetSize());
        case kMapCount:
            return query.Answer(object->mapCount.load());
        case kReferenceCount:
            return query.Answer(object->GetRefCount());
        case kContext:
            return query.Answer(&object->Context());
        case kHostPointer:
        case kAssociated:
        case kOffset:
            return query.Answer(uint64_t{});
        case kDx9Surface:
            return query.Answer(object->hostSurfaceInfo);
        case kD3d11Resource:
            return query.Answer(object->hostResource);
        default:
            return InvalidValue;
    }
}

/// 0 for rows that lie one after the other.
uint32_t TilingOf(const ZupMemObject& image) {
    constexpr uint32_t kKnownTiling = 7, kOther = 0x80000000;
    const HwSurface& plane = *image.Planes().front().plane;
    if (ZupIsLinear(plane)) return 0;
    return plane.tileMode == kKnownTiling ? 1 : kOther;
}

ZupStatus GetImageInfo(const ZupMemObject* image, const ZupInfoQuery& query) {
    enum : uint32_t {
        kFormat = 0x1110,
        kElementSize,
        kRowPitch,
        kSlicePitch,
        kWidth,
        kHeight,
        kDepth,
        kArraySize,
        kBuffer,
        kMipLevels,
        kSamples,
        kD3d11Subresource = 0x401F,
        kTiling = 0x22001
    };
    if (!image) return InvalidMemObject;
    const ZupImageDesc& desc = image->desc;
    switch (query.parameter) {
        case kFormat:
            return query.Answer(image->format);
        case kElementSize:
            return query.Answer(uint64_t{ZupImageElementSize(image->format)});
        case kRowPitch:
            return query.Answer(desc.rowPitch);
        case kSlicePitch:
            return query.Answer(desc.slicePitch);
        case kWidth:
            return query.Answer(desc.width);
        case kHeight:
            return query.Answer(desc.height);
        case kDepth:
            return query.Answer(desc.depth);
        case kArraySize:
            return query.Answer(desc.arraySize);
        case kBuffer:
            return query.Answer(desc.buffer);
        case kMipLevels:
            return query.Answer(desc.mipLevels);
        case kSamples:
            return query.Answer(desc.samples);
        case kD3d11Subresource:
            return query.Answer(image->hostResource);
        case kTiling:
            return query.Answer(TilingOf(*image));
        default:
            return InvalidValue;
    }
}

template <bool kIsRead>
ZupHostMemory HostMemoryAt(void* pointer) {
    return kIsRead ? ZupHostMemory{.destination = pointer} : ZupHostMemory{.source = pointer};
}

template <bool kIsRead>
ZupStatus TransferBuffer(ZupCommandQueue* queue, ZupMemObject* buffer, uint32_t blocking, uint64_t offset,
                         uint64_t size, void* pointer, const ZupWaitList& wait) {
    return ZupEnqueueBufferTransfer(queue, buffer, {HostMemoryAt<kIsRead>(pointer), offset, size},
                                    blocking == 1, wait);
}

template <bool kIsRead>
ZupStatus TransferImage(ZupCommandQueue* queue, ZupMemObject* image, uint32_t blocking,
                        const uint64_t* origin, const uint64_t* region, uint64_t rowPitch,
                        uint64_t slicePitch, void* pointer, const ZupWaitList& wait) {
    return ZupEnqueueImageTransfer(queue, image,
                                   {HostMemoryAt<kIsRead>(pointer), origin, region, rowPitch, slicePitch},
                                   blocking == 1, wait);
}

ZupStatus FillBuffer(ZupCommandQueue* queue, ZupMemObject* buffer, const void* pattern, uint64_t patternSize,
                     uint64_t offset, uint64_t size, const ZupWaitList& wait) {
    return buffer ? ZupEnqueueFillBuffer(*buffer, queue, pattern, patternSize, offset, size, wait)
                  : InvalidMemObject;
}

ZupStatus CopyBufferRect(ZupCommandQueue* queue, ZupMemObject* source, ZupMemObject* target,
                         const uint64_t* sourceOrigin, const uint64_t* targetOrigin, const uint64_t* region,
                         uint64_t sourceRowPitch, uint64_t sourceSlicePitch, uint64_t targetRowPitch,
                         uint64_t targetSlicePitch, const ZupWaitList& wait) {
    return ZupEnqueueCopyBufferRect(queue, {source, sourceOrigin, sourceRowPitch, sourceSlicePitch},
                                    {target, targetOrigin, targetRowPitch, targetSlicePitch}, region, wait);
}

ZupStatus FillImage(ZupCommandQueue* queue, ZupMemObject* image, const void* color, const uint64_t* origin,
                    const uint64_t* region, const ZupWaitList& wait) {
    return image ? ZupEnqueueFillImage(*image, queue, color, origin, region, wait) : InvalidMemObject;
}

/// A mapped address takes the place of a new object.
template <typename Map>
void AnswerMapped(ZupDispatchBlock& block, Map map) {
    auto* const status = block.Take<ZupStatus*>();
    ZupMapped mapped{nullptr, OutOfHostMemory};
    try {
        mapped = map();
    } catch (const std::bad_alloc&) {
    }
    if (status) *status = mapped.status;
    block.Answer(mapped.address);
}

void MapBuffer(void* memory) {
    ZupDispatchBlock block(memory, sizeof(void*));
    auto* const queue = block.Take<ZupCommandQueue*>();
    auto* const buffer = block.Take<ZupMemObject*>();
    const bool blocking = block.Take<uint32_t>() == 1;
    const auto map = block.Take<ZupBufferMap>();
    const auto wait = block.Take<ZupWaitList>();
    AnswerMapped(block, [&] {
        return buffer ? ZupEnqueueMapBuffer(queue, *buffer, map, blocking, wait)
                      : ZupMapped{nullptr, InvalidMemObject};
    });
}

void MapImage(void* memory) {
    ZupDispatchBlock block(memory, sizeof(void*));
    auto* const queue = block.Take<ZupCommandQueue*>();
    auto* const image = block.Take<ZupMemObject*>();
    const bool blocking = block.Take<uint32_t>() == 1;
    const auto map = block.Take<ZupImageMap>();
    const auto wait = block.Take<ZupWaitList>();
    AnswerMapped(block, [&] {
        return image ? ZupEnqueueMapImage(queue, *image, map, blocking, wait)
                     : ZupMapped{nullptr, InvalidMemObject};
    });
}

ZupStatus Unmap(ZupCommandQueue* queue, ZupMemObject* object, const void* /*address*/,
                const ZupWaitList& wait) {
    return ZupEnqueueUnmap(queue, object, wait);
}

constexpr ZupCommandRow kMemoryCommands[] = {
    {0x60000, ZupCall<&CreateBuffer>::Run},
    {0x60001, ZupMakeNothing},
    {0x60002, ZupCall<&CreateImage>::Run},
    {0x60003, ZupCall<&ZupRetain<InvalidMemObject>>::Run},
    {0x60004, ZupCall<&ZupRelease<InvalidMemObject>>::Run},
    {0x60005, ZupCall<&GetSupportedImageFormats>::Run},
    {0x60006, ZupCall<&GetMemObjectInfo>::Run},
    {0x60007, ZupCall<&GetImageInfo>::Run},
    {0x60008, ZupRefuse},
    {0xD0000, ZupCall<&TransferBuffer<true>>::Run},
    {0xD0001, ZupRefuse},
    {0xD0002, ZupCall<&TransferBuffer<false>>::Run},
    {0xD0003, ZupRefuse},
    {0xD0004, ZupCall<&FillBuffer>::Run},
    {0xD0005, ZupCall<&ZupEnqueueCopyBuffer>::Run},
    {0xD0006, ZupCall<&CopyBufferRect>::Run},
    {0xD0007, ZupCall<&TransferImage<true>>::Run},
    {0xD0008, ZupCall<&TransferImage<false>>::Run},
    {0xD0009, ZupCall<&FillImage>::Run},
    {0xD000A, ZupCall<&ZupEnqueueCopyImage>::Run},
    {0xD000B, ZupCall<&ZupEnqueueCopyImageToBuffer>::Run},
    {0xD000C, ZupCall<&ZupEnqueueCopyBufferToImage>::Run},
    {0xD000D, MapBuffer},
    {0xD000E, MapImage},
    {0xD000F, ZupCall<&Unmap>::Run},
    {0xD0010, ZupRefuse},
    {0x13880002, ZupCall<&ZupCreatePlaneImage>::Run},
    {0x13880003, ZupCall<&ZupCreateFormatView>::Run},
    {0x13880004, ZupCall<&ZupCreateBufferView>::Run},
    {0x13880005, ZupCall<&ZupChangeFormat>::Run},
    {0x13880006, ZupCall<&CreateImageWithOptions>::Run},
};

}  // namespace

constinit const std::span<const ZupCommandRow> kZupMemoryCommands = kMemoryCommands;

}  // namespace mmd
