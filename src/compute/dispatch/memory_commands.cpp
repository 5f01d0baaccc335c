#include <algorithm>

#include "compute/copy_fill.h"
#include "compute/create_object.h"
#include "compute/dispatch/call.h"
#include "compute/dispatch/dispatcher.h"
#include "compute/host_access.h"

// OpenCL's calls for buffers and images: making them, questions about them, copies, fills and maps.

namespace mmd::compute {
namespace {

using enum ComputeStatus;

Result<MemObject> CreateBuffer(Context* context, uint64_t flags, uint64_t size, const void* data) {
    return CreateBuffer(context, {.flags = flags, .data = data}, size);
}
Result<MemObject> CreateImage(Context* context, uint64_t flags, const ImageFormat* format,
                              const ImageDesc* desc, const void* data) {
    return CreateImage(context, {.flags = flags, .data = data}, format, desc);
}
Result<MemObject> CreateImageWithOptions(Context* context, uint64_t flags, const ImageFormat* format,
                                         const ImageDesc* desc, uint32_t options, const void* data) {
    return CreateImage(context, {.flags = flags, .surfaceOptions = options, .data = data}, format, desc);
}

/// Lists the formats that images can have. `entries`: how many `formats` has room for.
CallStatus GetSupportedImageFormats(const Context* context, uint64_t /*flags*/, uint32_t /*type*/,
                                    uint32_t entries, ImageFormat* formats, uint32_t* count) {
    if (!context) return InvalidContext;
    if (entries == 0 && formats) return InvalidValue;
    const std::span<const SupportedFormat> supported = SupportedFormats();
    if (count) *count = static_cast<uint32_t>(supported.size());
    if (formats)
        std::ranges::transform(supported.first(std::min<size_t>(entries, supported.size())), formats,
                               &SupportedFormat::format);
    return Success;
}

CallStatus GetMemObjectInfo(const MemObject* object, const InfoQuery& query) {
    constexpr uint32_t kType = 0x1100, kFlags = 0x1101, kSize = 0x1102, kHostPointer = 0x1103,
                       kMapCount = 0x1104, kReferenceCount = 0x1105, kContext = 0x1106, kAssociated = 0x1107,
                       kOffset = 0x1108, kDx9Surface = 0x2029, kD3d11Resource = 0x401E;
    constexpr uint32_t kBuffer = 0x10F0;  // also the answer for images, for which OpenCL has other codes
    if (!object) return InvalidMemObject;
    switch (query.parameter) {
        case kType: return query.Answer(kBuffer);
        case kFlags: return query.Answer(object->flags);
        case kSize: return query.Answer(object->GetSize());
        case kMapCount: return query.Answer(object->CountMaps());
        case kReferenceCount: return query.Answer(object->GetRefCount());
        case kContext: return query.Answer(&object->GetContext());
        case kHostPointer:
        case kAssociated:
        case kOffset: return query.Answer(uint64_t{});
        case kDx9Surface: return query.Answer(object->hostSurfaceInfo);
        case kD3d11Resource: return query.Answer(object->hostResource);
        default: return InvalidValue;
    }
}

/// The answer to how an image is tiled: 0 if it is linear, 1 for one of the host's tile modes, else `kOther`.
uint32_t TilingOf(const MemObject& image) {
    constexpr uint32_t kKnownTiling = 7, kOther = 0x80000000;
    const HwSurface& plane = *image.Planes().front().plane;
    if (plane.IsLinear()) return 0;
    return plane.GetHostTileMode() == kKnownTiling ? 1 : kOther;
}

/// Answers a question about an image. The numbers of the questions are OpenCL's, but for `kTiling`.
CallStatus GetImageInfo(const MemObject* image, const InfoQuery& query) {
    constexpr uint32_t kFormat = 0x1110, kElementSize = 0x1111, kRowPitch = 0x1112, kSlicePitch = 0x1113,
                       kWidth = 0x1114, kHeight = 0x1115, kDepth = 0x1116, kArraySize = 0x1117,
                       kBuffer = 0x1118, kMipLevels = 0x1119, kSamples = 0x111A, kD3d11Subresource = 0x401F,
                       kTiling = 0x22001;
    const SurfaceUse use = image ? image->Use() : SurfaceUse();
    if (!use) return InvalidMemObject;
    const ImageDesc& desc = image->desc;
    switch (query.parameter) {
        case kFormat: return query.Answer(image->format);
        case kElementSize: return query.Answer(uint64_t{ImageElementSize(image->format)});
        case kRowPitch: return query.Answer(desc.rowPitch);
        case kSlicePitch: return query.Answer(desc.slicePitch);
        case kWidth: return query.Answer(desc.width);
        case kHeight: return query.Answer(desc.height);
        case kDepth: return query.Answer(desc.depth);
        case kArraySize: return query.Answer(desc.arraySize);
        case kBuffer: return query.Answer(desc.buffer);
        case kMipLevels: return query.Answer(desc.mipLevels);
        case kSamples: return query.Answer(desc.samples);
        case kD3d11Subresource:
            return query.Answer(image->hostResource);  // the image doesn't know its subresource
        case kTiling: return query.Answer(TilingOf(*image));
        default: return InvalidValue;
    }
}

/// The application's memory as the destination of a read, or as the source of a write.
template <bool kIsRead>
HostMemory HostMemoryAt(void* pointer) {
    return kIsRead ? HostMemory{.destination = pointer} : HostMemory{.source = pointer};
}

template <bool kIsRead>
CallStatus TransferBuffer(CommandQueue* queue, MemObject* buffer, uint32_t blocking, uint64_t offset,
                          uint64_t size, void* pointer, const WaitList& wait) {
    return EnqueueBufferTransfer(queue, buffer, {HostMemoryAt<kIsRead>(pointer), offset, size}, blocking == 1,
                                 wait);
}

template <bool kIsRead>
CallStatus TransferImage(CommandQueue* queue, MemObject* image, uint32_t blocking, const uint64_t* origin,
                         const uint64_t* region, uint64_t rowPitch, uint64_t slicePitch, void* pointer,
                         const WaitList& wait) {
    return EnqueueImageTransfer(queue, image,
                                {HostMemoryAt<kIsRead>(pointer), origin, region, rowPitch, slicePitch},
                                blocking == 1, wait);
}

CallStatus FillBuffer(CommandQueue* queue, MemObject* buffer, const void* pattern, uint64_t patternSize,
                      uint64_t offset, uint64_t size, const WaitList& wait) {
    return buffer ? EnqueueFillBuffer(*buffer, queue, pattern, patternSize, offset, size, wait)
                  : InvalidMemObject;
}

CallStatus CopyBufferRect(CommandQueue* queue, MemObject* source, MemObject* target,
                          const uint64_t* sourceOrigin, const uint64_t* targetOrigin, const uint64_t* region,
                          uint64_t sourceRowPitch, uint64_t sourceSlicePitch, uint64_t targetRowPitch,
                          uint64_t targetSlicePitch, const WaitList& wait) {
    return EnqueueCopyBufferRect(queue, {source, sourceOrigin, sourceRowPitch, sourceSlicePitch},
                                 {target, targetOrigin, targetRowPitch, targetSlicePitch}, region, wait);
}

CallStatus FillImage(CommandQueue* queue, MemObject* image, const void* color, const uint64_t* origin,
                     const uint64_t* region, const WaitList& wait) {
    return image ? EnqueueFillImage(*image, queue, color, origin, region, wait) : InvalidMemObject;
}

/// Maps a buffer or an image. The block begins with the answer, the map's address; then come parameters.
template <typename Map, auto kEnqueue>
void MapObject(void* memory) {
    DispatchBlock block(memory, sizeof(void*));
    auto* const queue = block.Take<CommandQueue*>();
    auto* const object = block.Take<MemObject*>();
    const bool blocking = block.Take<uint32_t>() == 1;
    const auto map = block.Take<Map>();
    const auto wait = block.Take<WaitList>();
    auto* const status = block.Take<CallStatus*>();
    Mapped mapped;
    try {
        mapped = !object                           ? Mapped{nullptr, InvalidMemObject}
                 : !AreOfOneContext(queue, object) ? Mapped{nullptr, InvalidContext}
                                                   : kEnqueue(queue, *object, map, blocking, wait);
    } catch (const std::bad_alloc&) {
        mapped.status = OutOfHostMemory;
    }
    if (status) *status = mapped.status;
    block.Answer(mapped.address);
}

// Of OpenCL's calls that the runtime lacks, `Refuse` returns an error, `AnswerWithNull` null for an object.
constexpr CommandRow kMemoryCommands[] = {
    RowOf<ComputeCreateBuffer, &CreateBuffer>(),
    {0x60001, AnswerWithNull},  // clCreateSubBuffer
    RowOf<ComputeCreateImage, &CreateImage>(),
    {ComputeUse::kRetainMemory, Call<&Retain<InvalidMemObject>>::Run},
    {ComputeUse::kReleaseMemory, Call<&Release<InvalidMemObject>>::Run},
    RowOf<ComputeImageFormats, &GetSupportedImageFormats>(),
    RowOf<ComputeMemoryInfo, &GetMemObjectInfo>(),
    RowOf<ComputeImageInfo, &GetImageInfo>(),
    {0x60008, Refuse},  // clSetMemObjectDestructorCallback
    RowOf<ComputeReadBuffer, &TransferBuffer<true>>(),
    {0xD0001, Refuse},  // clEnqueueReadBufferRect
    RowOf<ComputeWriteBuffer, &TransferBuffer<false>>(),
    {0xD0003, Refuse},  // clEnqueueWriteBufferRect
    RowOf<ComputeFillBuffer, &FillBuffer>(),
    RowOf<ComputeCopyBuffer, &EnqueueCopyBuffer>(),
    RowOf<ComputeCopyRect, &CopyBufferRect>(),
    RowOf<ComputeReadImage, &TransferImage<true>>(),
    RowOf<ComputeWriteImage, &TransferImage<false>>(),
    RowOf<ComputeFillImage, &FillImage>(),
    RowOf<ComputeCopyImage, &EnqueueCopyImage>(),
    RowOf<ComputeCopyToBuffer, &EnqueueCopyImageToBuffer>(),
    RowOf<ComputeCopyToImage, &EnqueueCopyBufferToImage>(),
    {ComputeMapBuffer::kCommand, MapObject<BufferMap, EnqueueMapBuffer>},
    {ComputeMapImage::kCommand, MapObject<ImageMap, EnqueueMapImage>},
    RowOf<ComputeUnmap, &EnqueueUnmap>(),
    {0xD0010, Refuse},  // clEnqueueMigrateMemObjects
    RowOf<ComputeCreatePlane, &CreatePlaneImage>(),
    RowOf<ComputeCreateFormatView, &CreateFormatView>(),
    RowOf<ComputeCreateBufferView, &CreateBufferView>(),
    RowOf<ComputeChangeFormat, &ChangeFormat>(),
    RowOf<ComputeCreateLaidOutImage, &CreateImageWithOptions>(),
};

}  // namespace

constinit const std::span<const CommandRow> kMemoryRows = kMemoryCommands;

}  // namespace mmd::compute
