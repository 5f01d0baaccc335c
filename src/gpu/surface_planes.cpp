// How the planes of a surface follow from its format and from the layout that the host has given its memory.

#include <new>

#include "gpu/surface_layout_policy.h"
#include "gpu/video_surface.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The elements of a plane, and how many pixels each of them covers horizontally and vertically.
struct PlaneRule {
    HwFormat format = HwFormat::None;
    uint8_t columns = 1;
    uint8_t rows = 1;
};

/// The planes of a format, and whether its lines can belong to two fields.
struct FormatRule {
    std::array<PlaneRule, 3> planes{};
    bool hasFields = false;
};

constexpr FormatRule OnePlane(HwFormat format) { return {.planes = {{{format}}}}; }

/// Returns the planes of a format: the elements of each, and the columns and rows of pixels that an element
/// covers. Formats without planes are those that no surface has, or whose layout the library computes.
constexpr FormatRule RuleOf(SurfaceFormat format) {
    using enum SurfaceFormat;
    if (IsDecoderInput(format)) return OnePlane(HwFormat::R8G8B8A8);  // data, in elements of four bytes
    switch (format) {
        case XRGB8888:
        case ARGB8888:
        case AYUV8888:
        case ARGB8888_SRGB:
        case ABGR8888:
        case ABGR8888_SRGB: return OnePlane(HwFormat::R8G8B8A8);
        case RGB565: return OnePlane(HwFormat::R5G6B5);
        case ARGB1555: return OnePlane(HwFormat::A1R5G5B5);
        case RGB2101010:
        case RGB2101010_XR_BIAS: return OnePlane(HwFormat::R10G10B10A2);
        case X8: return OnePlane(HwFormat::R8);
        case XX88: return OnePlane(HwFormat::R8G8);
        case X32B32G32R32F: return OnePlane(HwFormat::R32G32B32A32F);
        case R16G16B16A16F: return OnePlane(HwFormat::R16G16B16A16F);
        case SurfaceFormat::R32G32: return OnePlane(HwFormat::R32G32);
        case SurfaceFormat::R32: return OnePlane(HwFormat::R32);
        case NV12:
        case NV12Tiled: return {{{{HwFormat::R8}, {HwFormat::R8G8, 2, 2}}}, /*hasFields=*/true};
        case P010: return {{{{HwFormat::R16}, {HwFormat::R16G16, 2, 2}}}, /*hasFields=*/true};
        case YV12:
            return {{{{HwFormat::R8}, {HwFormat::R8, 2, 2}, {HwFormat::R8, 2, 2}}}, /*hasFields=*/true};
        case YUY2:
        case UYVY: return {{{{HwFormat::R8G8B8A8, 2}}}, /*hasFields=*/true};
        default: return {};
    }
}

/// Describes the lines of one field as a plane: every second line of the frame's plane. As only linear planes
/// can be read like that, it gets no tile or swizzle mode, just the host's codes, for `IsLinear`.
void MakeField(HwSurface& field, const HwSurface& frame, PlaneRole role, SurfaceView& owner) {
    field.width = frame.width;
    field.height = frame.height / 2;
    field.columnsOfPixels = frame.columnsOfPixels;
    field.rowsOfPixels = frame.rowsOfPixels;
    field.paddedHeight = frame.paddedHeight / 2;
    field.bytesPerElement = frame.bytesPerElement;
    field.pitch = frame.pitch * 2;
    field.format = frame.format;
    field.offset = frame.offset;
    if (role == PlaneRole::BottomField) field.offset += frame.pitch * frame.bytesPerElement;
    field.hostTileMode = frame.hostTileMode;
    field.hostSwizzleMode = frame.hostSwizzleMode;
    field.role = role;
    field.owner = &owner;
}

}  // namespace

uint32_t VideoSurface::GetSwizzleMode(uint32_t hostMode) const {
    if (!InfoOf(device_).Hardware().hasSwizzleModes) return kNoSwizzleMode;
    return hostMode < kNoSwizzleMode ? hostMode : 0;
}

/// Returns a plane of the frame or of a field, and creates it if necessary.
HwSurface& VideoSurface::EnsurePlane(PlaneRole view, size_t index) {
    std::unique_ptr<HwSurface>& plane = views_[static_cast<size_t>(view)].planes_[index];
    if (!plane) plane = std::make_unique<HwSurface>(device_);
    return *plane;
}

/// Creates or updates the planes. Tiled and stacked decode targets have layouts of their own, unless the host
/// lays out tiled ones like NV12.
Status VideoSurface::BuildPlanes(const AllocationLayout& layout) try {
    Status status = Status::Ok;
    const bool isTiled = format_ == SurfaceFormat::NV12Tiled && !layout.placesTiledTargets;
    if (isTiled || format_ == SurfaceFormat::NV12Stacked) {
        status = BuildTargetPlanes();
    } else {
        BuildFormatPlanes(layout);
    }
    if (status == Status::Ok) ApplyAllocationToPlanes(layout);
    return status;
} catch (const std::bad_alloc&) {
    return Status::OutOfMemory;
}

/// Creates the planes of a tiled or stacked decode target, whose layout the library computes. Fails if the
/// host hasn't provided memory for that.
Status VideoSurface::BuildTargetPlanes() {
    using enum PlaneRole;
    TargetLayout layout;
    const SurfaceLayoutPolicy& policy = device_.Get<SurfaceLayoutPolicy>();
    const Status status =
        allowsOwnLayout_ ? policy.ComputeNv12Layout(width_, height_, format_, layout) : Status::Failed;
    if (status != Status::Ok) {
        TraceFailure(TraceCategory::Surfaces);
        DestroyPlanes();
        return status;
    }
    // The planes lie one after the other, in the order of these calls.
    uint64_t offset = 0;
    const auto place = [&](PlaneRole view, size_t index) {
        BuildTargetPlane(view, index, layout).offset = offset;
        offset += (index > 0 ? layout.chroma : layout.luma).size;
    };
    if (format_ == SurfaceFormat::NV12Tiled) {
        if ((width_ | height_) & 1) TraceFailure(TraceCategory::Surfaces);
        place(Frame, 0);
        place(Frame, 1);
        if (layout.hasSecondChroma) place(Frame, SurfaceView::kSecondChroma);
    } else {
        for (const PlaneRole field : {TopField, BottomField}) place(field, 0);
        for (const PlaneRole field : {TopField, BottomField}) place(field, 1);
    }
    hasOwnLayout_ = true;
    needsCpuCopy_ = true;
    return Status::Ok;
}

/// Creates or updates a plane of a decode target, all but its offset. Plane 0 is luma, all others are chroma.
HwSurface& VideoSurface::BuildTargetPlane(PlaneRole view, size_t index, const TargetLayout& layout) {
    const bool isFrame = view == PlaneRole::Frame, isChroma = index > 0;
    const TargetLayout::Plane& shape = isChroma ? layout.chroma : layout.luma;
    const uint32_t rows = isFrame ? height_ : height_ / 2;
    HwSurface& plane = EnsurePlane(view, index);
    plane.owner = &views_[static_cast<size_t>(view)];
    plane.role = view;
    plane.width = isChroma ? width_ / 2 : width_;
    plane.height = isChroma ? rows / 2 : rows;
    plane.columnsOfPixels = plane.rowsOfPixels = isChroma ? 2 : 1;
    plane.paddedHeight = shape.height;
    plane.format = shape.format;
    plane.bytesPerElement = GetFormatBytesPerElement(shape.format);
    plane.pitch = shape.pitch;
    plane.layoutWordA = shape.tilingWord;
    plane.tileMode = GetTileMode(layout.tileMode);
    plane.swizzleMode = GetSwizzleMode(layout.swizzleMode);
    if (!isFrame) {  // tiled targets, which have a frame, keep the host's codes for "none"
        plane.hostTileMode = layout.tileMode;
        plane.hostSwizzleMode = layout.swizzleMode;
    }
    return plane;
}

/// Sets a plane's size in elements, rounded up: the last one may cover pixels outside the picture.
void VideoSurface::SetSizeOf(HwSurface& plane) const {
    plane.width = DivideUp(width_, plane.columnsOfPixels);
    plane.height = DivideUp(height_, plane.rowsOfPixels);
}

/// Changes the size of the picture within the surface's memory.
bool VideoSurface::FitPicture(uint32_t width, uint32_t height) {
    if (width == width_ && height == height_) return true;
    const bool hasFixedSize = hasOwnLayout_ || cpuCopy_;  // that of the layout, or of the copy for the CPU
    if (hasFixedSize || width > MostWidth() || height > MostHeight()) return false;
    mostWidth_ = MostWidth();
    mostHeight_ = MostHeight();
    width_ = width;
    height_ = height;
    for (SurfaceView& view : views_)
        for (const std::unique_ptr<HwSurface>& plane : view.planes_) {
            if (!plane) continue;
            SetSizeOf(*plane);
            if (view.Role() != PlaneRole::Frame) plane->height /= 2;
        }
    return true;
}

/// Creates the planes of a surface that the host has laid out, and those of its fields. The planes begin one
/// after the other, unless the host says where chroma is. Of the formats with fields, only NV12 and P010 take
/// over the host's tiling. A format without planes still gets one with a size, for `MainPlane`.
void VideoSurface::BuildFormatPlanes(const AllocationLayout& layout) {
    const FormatRule rule = RuleOf(format_);
    if (IsTwoPlane420(format_) && (width_ | height_) & 1) TraceFailure(TraceCategory::Surfaces);

    uint64_t offset = 0;
    for (size_t i = 0; i < rule.planes.size(); ++i) {
        const PlaneRule& shape = rule.planes[i];
        const bool isPlaneOfFormat = shape.format != HwFormat::None;
        if (i > 0 && !isPlaneOfFormat) break;
        HwSurface& plane = EnsurePlane(PlaneRole::Frame, i);
        plane.owner = &views_[0];
        plane.columnsOfPixels = shape.columns;
        plane.rowsOfPixels = shape.rows;
        SetSizeOf(plane);
        plane.paddedHeight = DivideUp(layout.height != 0 ? layout.height : height_, shape.rows);
        if (!isPlaneOfFormat) break;  // the first plane of a format without planes, which has its size now

        plane.format = shape.format;
        plane.bytesPerElement = GetFormatBytesPerElement(shape.format);
        // In YV12, U and V have a plane each, with half the pitch of luma.
        const uint32_t rowBytes = i > 0 && format_ == SurfaceFormat::YV12 ? layout.pitch / 2 : layout.pitch;
        plane.pitch = rowBytes / plane.bytesPerElement;
        plane.offset = i == 1 && layout.chromaOffset != 0 ? layout.chromaOffset : offset;
        offset =
            plane.offset + uint64_t{plane.pitch} * plane.bytesPerElement * DivideUp(MostHeight(), shape.rows);
        if (IsTwoPlane420(format_)) TakeTiling(plane, layout);
        if (!rule.hasFields) continue;
        for (const PlaneRole field : {PlaneRole::TopField, PlaneRole::BottomField})
            MakeField(EnsurePlane(field, i), plane, field, views_[static_cast<size_t>(field)]);
    }
}

/// Takes over how the host has tiled the surface. `layoutWordA` holds codes for the shape of its tiles.
void VideoSurface::TakeTiling(HwSurface& plane, const AllocationLayout& layout) const {
    plane.hostTileMode = layout.tileMode;
    plane.hostSwizzleMode = layout.swizzleMode;
    plane.tileMode = GetTileMode(layout.tileMode);
    plane.swizzleMode = GetSwizzleMode(layout.swizzleMode);
    plane.layoutWordA = layout.layoutWordA;
}

/// Sets what all planes have in common: where the host has put the surface, and its tiling. Also decides
/// whether the CPU may lock the surface, as its heap type wasn't known when it was constructed.
void VideoSurface::ApplyAllocationToPlanes(const AllocationLayout& layout) {
    const bool isDecodeTarget = IsDecodeTargetFormat(format_);
    for (SurfaceView& view : views_) {
        for (const std::unique_ptr<HwSurface>& plane : view.planes_) {
            if (!plane) continue;
            plane->tileSwizzle = layout.tileSwizzle;
            plane->gpuBase = layout.gpuAddress;
            plane->layoutWordB = layout.layoutWordB;
            plane->allocation = layout.allocation;
            // The planes of these formats got their tiling when they were created.
            if (!isDecodeTarget) TakeTiling(*plane, layout);
            if (plane->paddedHeight == 0) TraceFailure(TraceCategory::Surfaces);
        }
    }
    if (heapType_ == HeapType::GpuOnly) lockable_ = false;
}

void VideoSurface::SetPlaneCpuAddresses(std::byte* base) {
    for (SurfaceView& view : views_)
        for (const std::unique_ptr<HwSurface>& plane : view.planes_)
            if (plane) plane->cpuAddress = base ? base + plane->offset : nullptr;
}

/// Removes the planes, so that the surface can get another layout.
void VideoSurface::DestroyPlanes() {
    for (SurfaceView& view : views_)
        for (std::unique_ptr<HwSurface>& plane : view.planes_) plane.reset();
    // The next planes have the host's layout again, which the CPU can read.
    if (hasOwnLayout_) needsCpuCopy_ = false;
    hasOwnLayout_ = false;
}

}  // namespace mmd
