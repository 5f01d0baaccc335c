#include "compute/sharing.h"

#include <algorithm>
#include <mutex>
#include <new>
#include <utility>

#include "module/device_base.h"
#include "module/process_state.h"

// Lets kernels work on surfaces that the host's applications see, too. Most are used as they are. Decoded
// pictures in tiles need a linear copy for some applications, which is kept in step with the surface.

namespace mmd::compute {
namespace {

constexpr ImageFormat kNv12Image{ChannelOrder::Nv12, ChannelType::UnormInt8};

struct SurfaceRow {
    SurfaceFormat surface;
    ImageFormat image;
};

constexpr SurfaceRow kSurfaces[] = {
    {SurfaceFormat::NV12, kNv12Image},
    {SurfaceFormat::NV12Tiled, kNv12Image},
    {SurfaceFormat::P010, {ChannelOrder::P010, ChannelType::UnormInt16}},
    {SurfaceFormat::YUY2, {ChannelOrder::Yuy2, ChannelType::UnormInt8}},
    {SurfaceFormat::ABGR8888, {ChannelOrder::RGBA, ChannelType::UnormInt8}},
    {SurfaceFormat::ABGR8888_SRGB, {ChannelOrder::RGBA, ChannelType::UnormInt8}},
    {SurfaceFormat::X32B32G32R32F, {ChannelOrder::RGBA, ChannelType::Float}},
    {SurfaceFormat::R16G16B16A16F, {ChannelOrder::RGBA, ChannelType::HalfFloat}},
    {SurfaceFormat::XRGB8888, {ChannelOrder::BGRA, ChannelType::UnormInt8}},
    {SurfaceFormat::ARGB8888, {ChannelOrder::BGRA, ChannelType::UnormInt8}},
    {SurfaceFormat::R32G32, {ChannelOrder::RG, ChannelType::UnsignedInt32}},
    {SurfaceFormat::XX88, {ChannelOrder::RG, ChannelType::UnormInt8}},
    {SurfaceFormat::X8, {ChannelOrder::R, ChannelType::UnormInt8}},
};

/// Whether kernels need a linear copy of a tiled decode target: while a program of the process chooses the
/// library's features, as its capability provider. Otherwise, kernels use the decode target itself.
bool NeedsCopy(const VideoSurface& surface) {
    return surface.GetFormat() == SurfaceFormat::NV12Tiled &&
           ProcessState::Get()->capabilityProvider.IsActive();
}

/// The object that works on a copy of the surface. There is one for each surface.
Result<MemObject> TakeCopy(Context& context, VideoSurface& surface) {
    for (MemObject* const made : context.Copies())
        if (made->IsCopyOf(surface) && made->RetainIfUsed()) return Ref<MemObject>::Adopt(made);
    OwnedSurface copy;
    if (CreateSurface(context.HostDevice(), copy, surface.GetWidth(), surface.GetHeight(),
                      SurfaceFormat::NV12,
                      {.heapType = HeapType::Visible, .cpuUse = CpuUse::Reads}) != Status::Ok)
        return CallStatus::OutOfResources;
    auto image = Ref<MemObject>::Adopt(new MemObject(context, std::move(copy), surface));
    if (const CallStatus status = image->AttachSurfacePlanes(); status != CallStatus::Success) return status;
    for (ImagePlane& plane : image->Planes()) {
        plane.desc = DescribePlane(*plane.plane, plane.plane->width, plane.plane->height);
        plane.format = {plane.planeIndex == 0 ? ChannelOrder::R : ChannelOrder::RG, kNv12Image.type};
    }
    image->format = kNv12Image;
    image->flags = MemObject::kReadWrite;
    return image;
}

/// Shows the copy of a surface. Its objects share one copy, as each writes the whole surface back.
Result<MemObject> ShowCopy(Context& context, VideoSurface& surface) {
    const std::scoped_lock recording(context.HostDevice().GraphicsLock());
    const Result<MemObject> copy = TakeCopy(context, surface);
    if (!copy.object) return copy;
    return Ref<MemObject>::Adopt(new MemObject(*copy.object));
}

/// Shows the surface itself. Each plane has the surface's order of channels, or the one that is usual for it.
Result<MemObject> ShowSurface(Context& context, VideoSurface& surface) {
    const auto row = std::ranges::find(kSurfaces, surface.GetFormat(), &SurfaceRow::surface);
    if (row == std::end(kSurfaces)) return CallStatus::OutOfResources;
    auto image = Ref<MemObject>::Adopt(new MemObject(context, surface));
    if (const CallStatus status = image->AttachSurfacePlanes(); status != CallStatus::Success) return status;
    for (ImagePlane& plane : image->Planes()) {
        const HwSurface& shown = *plane.plane;
        const bool hasOrder = IsOrderOf(shown.format, row->image.order);
        plane.format = {
            hasOrder ? row->image.order : FindUsualChannelOrder(shown.format).value_or(ChannelOrder{}),
            row->image.type};
        plane.desc = DescribePlane(shown, shown.width, shown.height);
    }
    image->format = row->image;
    return image;
}

/// Makes an object with all planes of a surface, or of its copy.
Result<MemObject> ShareSurface(Context& context, VideoSurface& surface) {
    if (&surface.Device() != &context.HostDevice()) return CallStatus::InvalidContext;
    Result<MemObject> image = NeedsCopy(surface) ? ShowCopy(context, surface) : ShowSurface(context, surface);
    if (!image.object) return image;
    image.object->desc = image.object->Planes().front().desc;
    return image;
}

}  // namespace

Result<MemObject> CreateMemFromD3D11Resource(Context* context, VideoSurface* surface, uint64_t resource) try {
    if (!surface || resource == 0) return CallStatus::InvalidD3d11Resource;
    if (!context) return CallStatus::InvalidContext;
    Result<MemObject> image = ShareSurface(*context, *surface);
    if (image.object) image.object->hostResource = resource;
    return image;
} catch (const std::bad_alloc&) {
    return CallStatus::OutOfResources;
}

Result<MemObject> CreateMemFromDx9Surface(Context* context, VideoSurface* surface, uint64_t resource,
                                          uint64_t flags, uint32_t plane) try {
    if (!context) return CallStatus::InvalidContext;
    if (!surface || flags == 0) return CallStatus::InvalidDx9Surface;
    const Result<MemObject> all = ShareSurface(*context, *surface);
    if (!all.object) return all.status;
    if (plane >= all.object->Planes().size()) return CallStatus::InvalidValue;
    auto image = Ref<MemObject>::Adopt(new MemObject(*all.object));
    image->SetPlane(all.object->Planes()[plane]);
    image->flags = flags;
    image->hostSurfaceInfo = resource;
    return image;
} catch (const std::bad_alloc&) {
    return CallStatus::OutOfResources;
}

}  // namespace mmd::compute
