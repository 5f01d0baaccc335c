#include "compute/sharing.h"

#include <algorithm>
#include <mutex>
#include <utility>

#include "gpu/surface_marks.h"
#include "module/device_base.h"
#include "module/process_state.h"

namespace mmd {
namespace {

constexpr ZupImageFormat kNv12Image{ZupChannelOrder::Nv12, ZupChannelType::UnormInt8};

struct SurfaceRow {
    SurfaceFormat surface;
    ZupImageFormat image;
};

constexpr SurfaceRow kSurfaces[] = {
    {SurfaceFormat::NV12, kNv12Image},
    {SurfaceFormat::NV12Tiled, kNv12Image},
    {SurfaceFormat::P010, {ZupChannelOrder::P010, ZupChannelType::UnormInt16}},
    {SurfaceFormat::YUY2, {ZupChannelOrder::Yuy2, ZupChannelType::UnormInt8}},
    {SurfaceFormat::ABGR8888, {ZupChannelOrder::RGBA, ZupChannelType::UnormInt8}},
    {SurfaceFormat::ABGR8888_SRGB, {ZupChannelOrder::RGBA, ZupChannelType::UnormInt8}},
    {SurfaceFormat::X32B32G32R32F, {ZupChannelOrder::RGBA, ZupChannelType::Float}},
    {SurfaceFormat::R16G16B16A16F, {ZupChannelOrder::RGBA, ZupChannelType::HalfFloat}},
    {SurfaceFormat::XRGB8888, {ZupChannelOrder::BGRA, ZupChannelType::UnormInt8}},
    {SurfaceFormat::ARGB8888, {ZupChannelOrder::BGRA, ZupChannelType::UnormInt8}},
    {SurfaceFormat::R32G32, {ZupChannelOrder::RG, ZupChannelType::UnsignedInt32}},
    {SurfaceFormat::XX88, {ZupChannelOrder::RG, ZupChannelType::UnormInt8}},
    {SurfaceFormat::X8, {ZupChannelOrder::R, ZupChannelType::UnormInt8}},
};

/// Programs that provide capabilities bring kernels of their own, which don't know the decoder's tiles.
bool NeedsCopy(const VideoSurface& surface) {
    return surface.GetFormat() == SurfaceFormat::NV12Tiled &&
           ProcessState::Get()->capabilityProvider.IsActive();
}

ZupResult<ZupMemObject> TakeCopy(ZupContext& context, VideoSurface& surface) {
    for (ZupMemObject* const made : context.Copies())
        if (made->IsCopyOf(surface) && made->RetainIfUsed()) return ZupRef<ZupMemObject>::Adopt(made);
    OwnedSurface copy;
    if (CreateSurface(context.HostDevice(), copy, surface.GetWidth(), surface.GetHeight(),
                      SurfaceFormat::NV12, {.heapType = HeapType::Visible}) != Status::Ok)
        return ZupStatus::OutOfResources;
    auto image = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(context, std::move(copy), surface));
    if (const ZupStatus status = image->AttachSurfacePlanes(); status != ZupStatus::Success) return status;
    for (ZupImagePlane& plane : image->Planes()) {
        plane.desc = ZupDescribePlane(*plane.plane, plane.plane->width, plane.plane->height);
        plane.format = {plane.planeIndex == 0 ? ZupChannelOrder::R : ZupChannelOrder::RG, kNv12Image.type};
    }
    image->format = kNv12Image;
    image->flags = ZupMemObject::kReadWrite;
    return image;
}

/// Each object writes the whole surface back, so all that show it must work on the same copy.
ZupResult<ZupMemObject> ShowCopy(ZupContext& context, VideoSurface& surface) {
    const std::scoped_lock recording(context.RecordingLock());
    const ZupResult<ZupMemObject> copy = TakeCopy(context, surface);
    if (!copy.object) return copy;
    return ZupRef<ZupMemObject>::Adopt(new ZupMemObject(*copy.object));
}

ZupResult<ZupMemObject> ShowSurface(ZupContext& context, VideoSurface& surface) {
    const auto row = std::ranges::find(kSurfaces, surface.GetFormat(), &SurfaceRow::surface);
    if (row == std::end(kSurfaces)) return ZupStatus::OutOfResources;
    auto image = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(context, surface));
    if (const ZupStatus status = image->AttachSurfacePlanes(); status != ZupStatus::Success) return status;
    for (ZupImagePlane& plane : image->Planes()) {
        const HwSurface& shown = *plane.plane;
        const bool hasOrder = IsOrderOf(shown.format, row->image.order);
        plane.format = {
            hasOrder ? row->image.order : FindUsualOrder(shown.format).value_or(ZupChannelOrder{}),
            row->image.type};
        plane.desc = ZupDescribePlane(shown, shown.width, shown.height);
    }
    image->format = row->image;
    return image;
}

/// Shows all planes, each with the surface's channels or those that are usual for it.
ZupResult<ZupMemObject> ShareSurface(ZupContext& context, VideoSurface& surface) {
    ZupResult<ZupMemObject> image =
        NeedsCopy(surface) ? ShowCopy(context, surface) : ShowSurface(context, surface);
    if (!image.object) return image;
    image.object->desc = image.object->Planes().front().desc;
    ZupMarkSurfacePrivateFlag(&surface);
    return image;
}

}  // namespace

ZupResult<ZupMemObject> ZupCreateMemFromD3D11Resource(ZupContext* context, VideoSurface* surface,
                                                      uint64_t resource) {
    if (!surface || resource == 0) return ZupStatus::InvalidD3d11Resource;
    if (!context) return ZupStatus::InvalidContext;
    ZupResult<ZupMemObject> image = ShareSurface(*context, *surface);
    if (image.object) image.object->hostResource = resource;
    return image;
}

ZupResult<ZupMemObject> ZupCreateMemFromDx9Surface(ZupContext* context, VideoSurface* surface,
                                                   uint64_t resource, uint64_t flags, uint32_t plane) {
    if (!context) return ZupStatus::InvalidContext;
    if (!surface || flags == 0) return ZupStatus::InvalidDx9Surface;
    const ZupResult<ZupMemObject> all = ShareSurface(*context, *surface);
    if (!all.object) return all.status;
    if (plane >= all.object->Planes().size()) return ZupStatus::InvalidValue;
    const ZupImagePlane& shown = all.object->Planes()[plane];
    auto image = ZupRef<ZupMemObject>::Adopt(new ZupMemObject(*all.object));
    image->SetPlane(shown);
    image->desc = shown.desc;
    image->format = shown.format;
    image->flags = flags;
    image->hostSurfaceInfo = resource;
    return image;
}

void ZupMarkSurfacePrivateFlag(VideoSurface* surface) {
    if (surface) PictureRecordOf(*surface)[kReadyByte] = std::byte{1};
}

}  // namespace mmd
