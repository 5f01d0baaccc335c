#include "decode/decode_output_converter.h"

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/trace.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/scaling/packed_fields.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Returns luma (`index` 0) or chroma (1) of a frame or field, or null if the surface has no such plane.
HwSurface* PlaneOf(VideoSurface& surface, PlaneRole lines, size_t index) {
    const SurfaceView* const view = surface.GetPlane(lines);
    return view ? view->GetPlaneResource(index) : nullptr;
}

Status Pack(VideoSurface& destination, VideoSurface& source, PlaneRole lines) {
    // The source is as large. Its own `WholeRect` may be smaller, as the session crops it to the image.
    const SurfaceRect all = WholeRect(destination);
    return lines == PlaneRole::Frame
               ? BlitSurface(destination, source, all, all)
               : destination.Device().Get<PackedFields>()->Pack(destination, source, lines);
}

/// The planes have just these `lines`. Which field that is matters, as each has a chroma siting of its own.
Status Unpack(HwSurface& luma, HwSurface& chroma, HwSurface& packed, PlaneRole lines) {
    using enum FrameLines;
    const SurfaceRect all = WholeRect(luma);
    return ConvertPackedToNv12(luma, chroma, packed, all, all,
                               lines == PlaneRole::Frame      ? All
                               : lines == PlaneRole::TopField ? Even
                                                              : Odd);
}

Status Copy(HwSurface& destination, HwSurface& source) {
    return ScalePlane(destination, source, WholeRect(destination), WholeRect(source));
}

/// Whether passes can write a target's frame, or one of its fields. Into `NV12Tiled`, they can only copy
/// whole frames. In `NV12Stacked`, each field has planes of its own. In all other layouts, a field is every
/// second row of a plane, and passes can only write these if the plane is linear.
bool IsWritable(VideoSurface& target, PlaneRole lines) {
    const HwSurface* const plane = PlaneOf(target, lines, 0);
    if (!plane || target.GetFormat() == SurfaceFormat::NV12Tiled) return false;
    return lines == PlaneRole::Frame || target.GetFormat() == SurfaceFormat::NV12Stacked || plane->IsLinear();
}

}  // namespace

const OutputPasses kOutputPasses{.pack = Pack, .unpack = Unpack, .copy = Copy};

/// Returns the ring's next surface, or null if there is no memory. Makes it anew if its size, protection or
/// format doesn't suit the target. `flags` are further `SurfaceRequest::Flags`.
VideoSurface* DecodeOutputConverter::Take(Ring& ring, const VideoSurface& target, SurfaceFormat format,
                                          uint32_t flags) {
    constexpr uint32_t kLinear = 1;  // a layout: with `kUseLayout`, requests have one instead of an alignment
    OwnedSurface& surface = ring.surfaces[ring.next];
    const bool fits = surface && surface->GetWidth() == target.GetWidth() &&
                      surface->GetHeight() == target.GetHeight() &&
                      surface->IsProtected() == target.IsProtected() &&
                      IsNv12Layout(surface->GetFormat()) == IsNv12Layout(format);
    if (!fits) {
        surface.reset();
        const bool isProtected = target.IsProtected();
        if (isProtected) flags |= SurfaceRequest::kProtected;
        CreateSurface(environment_.device, surface, target.GetWidth(), target.GetHeight(), format,
                      {.heapType = PictureHeap(InfoOf(environment_.device), environment_.caps.Heaps().target,
                                               isProtected),
                       .flags = flags | SurfaceRequest::kUseHeapType | SurfaceRequest::kUseLayout,
                       .layoutOrAlignment = kLinear});
    }
    if (surface && surface->PrepareSync() != Status::Ok) surface.reset();
    if (surface) ring.next = (ring.next + 1) % ring.surfaces.size();
    return surface.get();
}

VideoSurface* DecodeOutputConverter::TakeSurface(const VideoSurface& target, SurfaceFormat format,
                                                 PlaneRole lines) {
    const bool isField = lines != PlaneRole::Frame;
    // If the other field comes from a later frame, no harm is done: each field has lines of its own.
    const bool isSecondField =
        isField && firstField_.targetTicket == target.GetTicket() && firstField_.lines != lines;
    if (isSecondField) return firstField_.surface;
    uint32_t flags = 0;
    if (environment_.caps.Has(DecodeFeature::PhysicalAccess)) flags = SurfaceRequest::kPhysicalAccess;
    VideoSurface* const surface = Take(pictures_, target, format, flags);
    if (!surface) TraceFailure(TraceCategory::Decoding);
    firstField_ = surface && isField ? FirstField{target.GetTicket(), lines, surface} : FirstField{};
    return surface;
}

Status DecodeOutputConverter::Convert(OutputConversion conversion, PlaneRole lines, VideoSurface& picture,
                                      VideoSurface& target) {
    const CommandLossWatch watch;  // notices if commands for the passes don't get to the GPU
    Status status = Status::Failed;
    switch (conversion) {
        case OutputConversion::None: return Status::Ok;
        case OutputConversion::ToYuy2:
            if (passes_.pack) status = passes_.pack(target, picture, lines);
            break;
        case OutputConversion::ToNv12:
            status =
                Fill(target, lines, [&](VideoSurface& output) { return Unpack(output, picture, lines); });
            break;
        case OutputConversion::CopyField:
            status = Fill(target, lines, [&](VideoSurface& output) { return Copy(output, picture, lines); });
            break;
    }
    // Submit the commands even after a failure: they may reference surfaces that are released next.
    environment_.device.MainWriter()->SubmitCommitted();
    status = watch.FailIfLost(status);
    if (status != Status::Ok) {
        TraceFailure(TraceCategory::Decoding);
        return status;
    }
    // The submitter sets this flag when it reports new contents of `picture`. Then report the target's.
    if (picture.NeedsCpuCopy()) {
        target.ReportToHost();
        target.SetNeedsCpuCopy(true);
    }
    return Status::Ok;
}

/// Calls `write` with an NV12 target to write its `lines`. If passes can't write these, calls it with a
/// linear surface instead, and copies that to the target as a whole frame.
template <typename Write>
Status DecodeOutputConverter::Fill(VideoSurface& target, PlaneRole lines, Write write) {
    if (IsWritable(target, lines)) return write(target);
    VideoSurface* const copy = Take(copies_, target, SurfaceFormat::NV12, 0);
    if (!copy) return Status::Failed;
    // If the picture is one field, the linear surface first gets the other one from the target.
    Status status = lines == PlaneRole::Frame ? Status::Ok : Copy(*copy, target, PlaneRole::Frame);
    if (status == Status::Ok) status = write(*copy);
    return status == Status::Ok ? Copy(target, *copy, PlaneRole::Frame) : status;
}

Status DecodeOutputConverter::Unpack(VideoSurface& destination, VideoSurface& picture,
                                     PlaneRole lines) const {
    HwSurface* const luma = PlaneOf(destination, lines, 0);
    HwSurface* const chroma = PlaneOf(destination, lines, 1);
    HwSurface* const packed = PlaneOf(picture, lines, 0);
    return passes_.unpack && luma && chroma && packed ? passes_.unpack(*luma, *chroma, *packed, lines)
                                                      : Status::Failed;
}

/// Copies a frame or a field between surfaces that may have different layouts of NV12.
Status DecodeOutputConverter::Copy(VideoSurface& destination, VideoSurface& source, PlaneRole lines) const {
    const auto isStacked = [](const VideoSurface& surface) {
        return surface.GetFormat() == SurfaceFormat::NV12Stacked;
    };
    // Stacked surfaces have planes for fields only, so copy both fields of a frame.
    if (lines == PlaneRole::Frame && (isStacked(destination) || isStacked(source))) {
        const Status status = Copy(destination, source, PlaneRole::TopField);
        return status == Status::Ok ? Copy(destination, source, PlaneRole::BottomField) : status;
    }
    constexpr size_t kPlanes = 2;
    Status status = Status::Ok;
    for (size_t i = 0; i < kPlanes && status == Status::Ok; ++i) {
        HwSurface *const to = PlaneOf(destination, lines, i), *const from = PlaneOf(source, lines, i);
        status = passes_.copy && to && from ? passes_.copy(*to, *from) : Status::Failed;
    }
    return status;
}

void DecodeOutputConverter::Release() {
    firstField_ = {};
    for (Ring* ring : {&pictures_, &copies_}) {
        for (OwnedSurface& surface : ring->surfaces) surface.reset();
    }
}

}  // namespace mmd
