#include "compute/create_object.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>

#include "compute/host_access.h"
#include "services/trace.h"

namespace mmd {
namespace {

using Order = ZupChannelOrder;

/// Where the object's memory shall lie. Empty for flags that contradict each other.
std::optional<SurfaceRequest> RequestFor(const ZupMemRequest& request) {
    constexpr uint64_t kAccess =
        ZupMemObject::kReadWrite | ZupMemObject::kWriteOnly | ZupMemObject::kReadOnly;
    constexpr uint64_t kHostAccess =
        ZupMemObject::kHostWriteOnly | ZupMemObject::kHostReadOnly | ZupMemObject::kHostNoAccess;
    constexpr uint64_t kOwnMemory = ZupMemObject::kUseHostPointer | ZupMemObject::kAllocateHostPointer;
    if (!std::has_single_bit(request.flags & kAccess) || std::popcount(request.flags & kHostAccess) > 1 ||
        request.flags & kOwnMemory || (request.flags & ZupMemObject::kCopyHostPointer && !request.data))
        return {};
    SurfaceRequest surface{.heapType = HeapType::Visible};
    if (request.surfaceOptions & 1) {
        surface.flags = SurfaceRequest::kSwizzle;
        surface.alignment = 64;
    }
    if (request.flags & ZupMemObject::kCpuVisible) {
        surface.heapType = HeapType::Cached;
        surface.kind = 2;
    }
    return surface;
}

/// Without a word about access, kernels may do both.
ZupMemRequest CompleteFlags(ZupMemRequest request) {
    if (!(request.flags & (ZupMemObject::kWriteOnly | ZupMemObject::kReadOnly)))
        request.flags |= ZupMemObject::kReadWrite;
    return request;
}

/// The planes of a new image. Those of video surfaces have formats of their own, and chroma half the size.
void DescribePlanes(ZupMemObject& image, const ZupImageFormat& format, uint64_t width, uint64_t height) {
    const bool hasChroma = format.order == Order::Nv12 || format.order == Order::P010;
    if (format.order == Order::Yuy2) width /= 2;  // an element holds two pixels
    for (ZupImagePlane& plane : image.Planes()) {
        const uint32_t half = hasChroma && plane.planeIndex != 0;
        plane.desc = ZupDescribePlane(*plane.plane, width >> half, height >> half);
        plane.format = format;
        if (format.order == Order::Yuy2) plane.format.order = Order::RGBA;
        if (hasChroma) plane.format.order = half ? Order::RG : Order::R;
    }
    image.desc = image.Planes().front().desc;
    image.format = format;
}

ZupStatus CheckView(const ZupContext* context, const ZupMemObject* object) {
    if (!object) return ZupStatus::InvalidMemObject;
    return context && context != &object->Context() ? ZupStatus::InvalidContext : ZupStatus::Success;
}

}  // namespace

ZupResult<ZupMemObject> ZupCreateImage(ZupContext* context, const ZupMemRequest& wanted,
                                       const ZupImageFormat* format, const ZupImageDesc* desc) {
    if (!context || !format || !desc) {
        TracePoint(TraceCategory::Compute);
        return context ? ZupStatus::InvalidValue : ZupStatus::InvalidContext;
    }
    const bool isLine = desc->type == ZupImageDesc::k1D;
    if ((desc->type != ZupImageDesc::k2D && !isLine) || desc->arraySize > 1)
        return ZupStatus::InvalidImageSize;
    const ZupMemRequest request = CompleteFlags(wanted);
    const std::optional<SurfaceRequest> surfaceRequest = RequestFor(request);
    if (!surfaceRequest) return ZupStatus::InvalidValue;
    const auto supported = ZupSupportedFormats();
    const auto row = std::ranges::find(supported, *format, &ZupSupportedFormat::format);
    if (row == supported.end()) return ZupStatus::ImageFormatNotSupported;

    const uint64_t height = isLine ? 1 : desc->height;
    OwnedSurface surface;
    if (desc->width > UINT32_MAX || height > UINT32_MAX ||
        CreateSurface(context->HostDevice(), surface, static_cast<uint32_t>(desc->width),
                      static_cast<uint32_t>(height), row->surface, *surfaceRequest) != Status::Ok)
        return ZupStatus::OutOfResources;
    auto image = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(*context, std::move(surface)));
    if (const ZupStatus status = image->AttachSurfacePlanes(); status != ZupStatus::Success) return status;
    DescribePlanes(*image, *format, desc->width, height);
    image->desc.type = desc->type;
    image->flags = request.flags;
    if (request.flags & ZupMemObject::kCopyHostPointer) {
        constexpr std::array<uint64_t, 3> kOrigin{};
        const std::array<uint64_t, 3> region{image->desc.width, image->desc.height, 1};
        if (!ZupTransferImage(*image, {.host = {.source = request.data},
                                       .origin = kOrigin.data(),
                                       .region = region.data(),
                                       .rowPitch = desc->rowPitch}))
            return ZupStatus::OutOfResources;
    }
    return image;
}

/// A buffer is a surface of bytes that is about as high as it is wide.
ZupResult<ZupMemObject> ZupCreateBuffer(ZupContext* context, const ZupMemRequest& wanted, uint64_t size) {
    if (!context) {
        TracePoint(TraceCategory::Compute);
        return ZupStatus::InvalidContext;
    }
    const ZupMemRequest request = CompleteFlags(wanted);
    const std::optional<SurfaceRequest> surfaceRequest = RequestFor(request);
    if (!surfaceRequest) return ZupStatus::InvalidValue;
    if (size == 0 || size > UINT32_MAX) return ZupStatus::OutOfResources;
    const auto root = static_cast<uint64_t>(std::sqrt(static_cast<float>(size)));
    const uint64_t width = (root + 1024) / 1024 * 1024, height = (size + width - 1) / width;
    OwnedSurface surface;
    if (CreateSurface(context->HostDevice(), surface, static_cast<uint32_t>(width),
                      static_cast<uint32_t>(height), SurfaceFormat::X8, *surfaceRequest) != Status::Ok)
        return ZupStatus::OutOfResources;
    auto buffer = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(*context, std::move(surface)));
    if (const ZupStatus status = buffer->AttachSurfacePlanes(); status != ZupStatus::Success) return status;
    buffer->BecomeBuffer();
    if (buffer->byteSize < size) return ZupStatus::OutOfResources;
    buffer->byteSize = size;
    buffer->flags = request.flags;
    if (request.flags & ZupMemObject::kCopyHostPointer &&
        !ZupTransferBuffer(*buffer, {.host = {.source = request.data}, .size = size}))
        return ZupStatus::OutOfResources;
    return buffer;
}

ZupResult<ZupMemObject> ZupCreatePlaneImage(const ZupContext* context, ZupMemObject* image, uint32_t plane) {
    if (const ZupStatus status = CheckView(context, image); status != ZupStatus::Success) return status;
    if (plane >= image->Planes().size()) return ZupStatus::InvalidValue;
    auto view = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(*image));
    view->SetPlane(image->Planes()[plane]);
    return view;
}

ZupResult<ZupMemObject> ZupCreateFormatView(const ZupContext* context, ZupMemObject* object,
                                            const ZupImageFormat* format) {
    if (const ZupStatus status = CheckView(context, object); status != ZupStatus::Success) return status;
    if (!format) return ZupStatus::InvalidImageFormatDescriptor;
    if (!object->CanReinterpretFormat(*format)) return ZupStatus::InvalidOperation;
    auto view = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(*object));
    ZupImagePlane plane = object->Planes().front();
    ZupRescalePlaneWidth(plane, *format);
    view->SetPlane(plane);
    return view;
}

ZupResult<ZupMemObject> ZupCreateBufferView(const ZupContext* context, ZupMemObject* object) {
    if (const ZupStatus status = CheckView(context, object); status != ZupStatus::Success) return status;
    auto view = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(*object));
    view->BecomeBuffer();
    return view;
}

ZupStatus ZupChangeFormat(ZupMemObject* object, const ZupImageFormat* format) {
    if (!object) return ZupStatus::InvalidMemObject;
    if (!format || !object->CanReinterpretFormat(*format)) return ZupStatus::InvalidOperation;
    ZupImagePlane& plane = object->Planes().front();
    ZupRescalePlaneWidth(plane, *format);
    object->desc = plane.desc;
    object->format = plane.format;
    return ZupStatus::Success;
}

}  // namespace mmd
