#include "compute/create_object.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "compute/host_access.h"
#include "module/device_services.h"
#include "services/trace.h"

namespace mmd::compute {
namespace {

using Order = ChannelOrder;

/// The object's kind of memory: video memory that the CPU can access or, with `kCpuVisible`, system memory
/// that is cached for the CPU. Nothing for contradicting flags, or for kinds of memory that the runtime
/// lacks.
std::optional<SurfaceRequest> RequestFor(const MemRequest& request) {
    constexpr uint64_t kAccess = MemObject::kReadWrite | MemObject::kWriteOnly | MemObject::kReadOnly;
    constexpr uint64_t kHostAccess =
        MemObject::kHostWriteOnly | MemObject::kHostReadOnly | MemObject::kHostNoAccess;
    constexpr uint64_t kUnsupported = MemObject::kUseHostPointer | MemObject::kAllocateHostPointer;
    const bool isConsistent =
        std::has_single_bit(request.flags & kAccess) && std::popcount(request.flags & kHostAccess) <= 1;
    const bool lacksData = request.flags & MemObject::kCopyHostPointer && !request.data;
    if (!isConsistent || lacksData || request.flags & kUnsupported) return {};
    SurfaceRequest surface{.heapType = HeapType::Visible, .cpuUse = CpuUse::Reads};
    if (request.surfaceOptions & 1) {  // a layout that suits the GPU
        surface.flags = SurfaceRequest::kUseLayout;
        surface.layoutOrAlignment = 64;  // a swizzle mode or, on GPUs without these, an alignment
    }
    if (request.flags & MemObject::kCpuVisible) {
        surface.heapType = HeapType::Cached;
        surface.cpuUse = CpuUse::Writes;
    }
    return surface;
}

/// Lets kernels read and write the object if the flags say neither.
MemRequest CompleteFlags(MemRequest request) {
    if (!(request.flags & (MemObject::kWriteOnly | MemObject::kReadOnly)))
        request.flags |= MemObject::kReadWrite;
    return request;
}

/// Describes a new image's planes. Those of video surfaces have own formats, and chroma half of luma's size.
void DescribePlanes(MemObject& image, const ImageFormat& format, uint64_t width, uint64_t height) {
    const bool hasChroma = format.order == Order::Nv12 || format.order == Order::P010;
    if (format.order == Order::Yuy2) width /= 2;  // an element holds two pixels
    for (ImagePlane& plane : image.Planes()) {
        const uint32_t half = hasChroma && plane.planeIndex != 0;
        plane.desc = DescribePlane(*plane.plane, width >> half, height >> half);
        plane.format = format;
        if (format.order == Order::Yuy2) plane.format.order = Order::RGBA;
        if (hasChroma) plane.format.order = half ? Order::RG : Order::R;
    }
    image.desc = image.Planes().front().desc;
    image.format = format;
}

/// Whether the GPU's image descriptor can hold the plane's size. Seen as bytes, 100 RGBA pixels are 400 wide.
bool HasKnownSize(const ImagePlane& plane) {
    const std::optional<ElementView> view = FindElementView(plane.format);
    return plane.plane
        ->DescribeImage({.format = view ? view->format : plane.plane->format,
                         .width = static_cast<uint32_t>(plane.desc.width),
                         .height = static_cast<uint32_t>(plane.desc.height)})
        .has_value();
}

/// Checks the object and the context for a view.
CallStatus CheckView(const Context* context, const MemObject* object) {
    if (!object) return CallStatus::InvalidMemObject;
    return context && context != &object->GetContext() ? CallStatus::InvalidContext : CallStatus::Success;
}

}  // namespace

Result<MemObject> CreateImage(Context* context, const MemRequest& wanted, const ImageFormat* format,
                              const ImageDesc* desc) {
    if (!context || !format || !desc) {
        TraceFailure(TraceCategory::Compute);
        return context ? CallStatus::InvalidValue : CallStatus::InvalidContext;
    }
    const bool isLine = desc->type == ImageDesc::k1D;
    if ((desc->type != ImageDesc::k2D && !isLine) || desc->arraySize > 1) return CallStatus::InvalidImageSize;
    const MemRequest request = CompleteFlags(wanted);
    const std::optional<SurfaceRequest> surfaceRequest = RequestFor(request);
    if (!surfaceRequest) return CallStatus::InvalidValue;
    const auto supported = SupportedFormats();
    const auto row = std::ranges::find(supported, *format, &SupportedFormat::format);
    if (row == supported.end()) return CallStatus::ImageFormatNotSupported;

    const uint64_t height = isLine ? 1 : desc->height;
    OwnedSurface surface;
    if (desc->width > UINT32_MAX || height > UINT32_MAX ||
        CreateSurface(context->HostDevice(), surface, static_cast<uint32_t>(desc->width),
                      static_cast<uint32_t>(height), row->surface, *surfaceRequest) != Status::Ok)
        return CallStatus::OutOfResources;
    auto image = Ref<MemObject>::Adopt(new MemObject(*context, std::move(surface)));
    if (const CallStatus status = image->AttachSurfacePlanes(); status != CallStatus::Success) return status;
    DescribePlanes(*image, *format, desc->width, height);
    if (!std::ranges::all_of(image->Planes(), HasKnownSize)) return CallStatus::InvalidImageSize;
    image->desc.type = desc->type;
    image->flags = request.flags;
    if (request.flags & MemObject::kCopyHostPointer) {
        constexpr std::array<uint64_t, 3> kOrigin{};
        const std::array<uint64_t, 3> region{image->desc.width, image->desc.height, 1};
        if (!TransferImage(*image, {.host = {.source = request.data},
                                    .origin = kOrigin.data(),
                                    .region = region.data(),
                                    .rowPitch = desc->rowPitch}))
            return CallStatus::OutOfResources;
    }
    return image;
}

/// Makes a buffer: a surface of bytes that is about as high as it is wide, in rows of whole KiB.
Result<MemObject> CreateBuffer(Context* context, const MemRequest& wanted, uint64_t size) {
    if (!context) {
        TraceFailure(TraceCategory::Compute);
        return CallStatus::InvalidContext;
    }
    const MemRequest request = CompleteFlags(wanted);
    const std::optional<SurfaceRequest> surfaceRequest = RequestFor(request);
    if (!surfaceRequest) return CallStatus::InvalidValue;
    if (size == 0 || size > UINT32_MAX) return CallStatus::OutOfResources;
    const auto root = static_cast<uint64_t>(std::sqrt(static_cast<float>(size)));
    const uint64_t width = (root + 1024) / 1024 * 1024, height = (size + width - 1) / width;
    OwnedSurface surface;
    if (CreateSurface(context->HostDevice(), surface, static_cast<uint32_t>(width),
                      static_cast<uint32_t>(height), SurfaceFormat::X8, *surfaceRequest) != Status::Ok)
        return CallStatus::OutOfResources;
    auto buffer = Ref<MemObject>::Adopt(new MemObject(*context, std::move(surface)));
    if (const CallStatus status = buffer->AttachSurfacePlanes(); status != CallStatus::Success) return status;
    buffer->BecomeBuffer();
    if (buffer->byteSize < size) return CallStatus::OutOfResources;  // hosts may give it less memory
    buffer->byteSize = size;
    buffer->flags = request.flags;
    if (request.flags & MemObject::kCopyHostPointer &&
        !TransferBuffer(*buffer, {.host = {.source = request.data}, .size = size}))
        return CallStatus::OutOfResources;
    return buffer;
}

Result<MemObject> CreatePlaneImage(const Context* context, MemObject* image, uint32_t plane) {
    if (const CallStatus status = CheckView(context, image); status != CallStatus::Success) return status;
    if (plane >= image->Planes().size()) return CallStatus::InvalidValue;
    auto view = Ref<MemObject>::Adopt(new MemObject(*image));
    view->SetPlane(image->Planes()[plane]);
    return view;
}

/// Shows the object's first plane with elements of another format.
Result<MemObject> CreateFormatView(const Context* context, MemObject* object, const ImageFormat* format) {
    if (const CallStatus status = CheckView(context, object); status != CallStatus::Success) return status;
    if (!format) return CallStatus::InvalidImageFormatDescriptor;
    const SurfaceUse use = object->Use();
    if (!use || !object->CanReinterpretFormat(*format)) return CallStatus::InvalidOperation;
    auto view = Ref<MemObject>::Adopt(new MemObject(*object));
    ImagePlane plane = object->Planes().front();
    RescalePlaneWidth(plane, *format);
    if (!HasKnownSize(plane)) return CallStatus::InvalidImageSize;
    view->SetPlane(plane);
    return view;
}

Result<MemObject> CreateBufferView(const Context* context, MemObject* object) {
    if (const CallStatus status = CheckView(context, object); status != CallStatus::Success) return status;
    auto view = Ref<MemObject>::Adopt(new MemObject(*object));
    view->BecomeBuffer();
    return view;
}

CallStatus ChangeFormat(MemObject* object, const ImageFormat* format) {
    const SurfaceUse use = object ? object->Use() : SurfaceUse();
    if (!use) return CallStatus::InvalidMemObject;
    if (!format || !object->CanReinterpretFormat(*format)) return CallStatus::InvalidOperation;
    ImagePlane plane = object->Planes().front();
    RescalePlaneWidth(plane, *format);
    if (!HasKnownSize(plane)) return CallStatus::InvalidImageSize;
    // Only these: commands on other threads may use the plane meanwhile.
    object->Planes().front().desc = object->desc = plane.desc;
    object->Planes().front().format = object->format = plane.format;
    return CallStatus::Success;
}

}  // namespace mmd::compute
