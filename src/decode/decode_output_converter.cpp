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

/// Returns a plane with these lines of a surface, or null if its layout has none.
HwSurface* PlaneOf(VideoSurface& surface, PlaneRole lines, size_t index) {
    const SurfaceView* const view = surface.GetPlane(lines);
    return view ? view->GetPlaneResource(index) : nullptr;
}

Status Pack(VideoSurface& destination, VideoSurface& source, PlaneRole lines) {
    const SurfaceRect all = WholeRect(destination);  // of the source, too, though that may be cropped now
    return lines == PlaneRole::Frame
               ? BlitSurface(destination, source, all, all)
               : destination.Device().Get<PackedFields>()->Pack(destination, source, lines);
}

/// The planes have only these `lines`. The pass has to know which, as each field has its own chroma siting.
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

/// Whether passes can write these lines: not `NV12Tiled`, nor one of two interleaved fields in tiled memory.
bool IsWritable(VideoSurface& target, PlaneRole lines) {
    const HwSurface* const plane = PlaneOf(target, lines, 0);
    if (!plane || target.GetFormat() == SurfaceFormat::NV12Tiled) return false;
    return lines == PlaneRole::Frame || target.GetFormat() == SurfaceFormat::NV12Stacked || plane->IsLinear();
}

}  // namespace

const OutputPasses kOutputPasses{.pack = Pack, .unpack = Unpack, .copy = Copy};

/// The ring's next surface, made anew for another size or protection. `flags`: more `SurfaceRequest::Flags`.
VideoSurface* DecodeOutputConverter::Take(Ring& ring, const VideoSurface& target, SurfaceFormat format,
                                          uint32_t flags) {
    constexpr uint32_t kLinear = 1;  // the layout that `kSwizzle` asks for
    OwnedSurface& surface = ring.surfaces[ring.next];
    if (surface && (surface->GetWidth() != target.GetWidth() || surface->GetHeight() != target.GetHeight() ||
                    surface->IsProtected() != target.IsProtected() ||
                    IsNv12Layout(surface->GetFormat()) != IsNv12Layout(format))) {
        surface.reset();
    }
    if (!surface) {
        const bool isProtected = target.IsProtected();
        if (isProtected) flags |= SurfaceRequest::kProtected;
        CreateSurface(environment_.device, surface, target.GetWidth(), target.GetHeight(), format,
                      {.heapType = PictureHeap(InfoOf(environment_.device), environment_.caps.Heaps().target,
                                               isProtected),
                       .flags = flags | SurfaceRequest::kUseHeapType | SurfaceRequest::kSwizzle,
                       .alignment = kLinear});
    }
    if (surface && surface->PrepareSync() != Status::Ok) surface.reset();
    if (surface) ring.next = (ring.next + 1) % ring.surfaces.size();
    return surface.get();
}

VideoSurface* DecodeOutputConverter::TakeSurface(const VideoSurface& target, SurfaceFormat format,
                                                 PlaneRole lines) {
    const bool isField = lines != PlaneRole::Frame;
    if (isField && firstField_.targetTicket == target.GetTicket() && firstField_.lines != lines)
        return firstField_.surface;
    uint32_t flags = 0;
    if (environment_.caps.Has(DecodeFeature::PhysicalAccess)) flags = SurfaceRequest::kPhysicalAccess;
    VideoSurface* const surface = Take(pictures_, target, format, flags);
    if (!surface) TracePoint(TraceCategory::Decoding);
    firstField_ = surface && isField ? FirstField{target.GetTicket(), lines, surface} : FirstField{};
    return surface;
}

Status DecodeOutputConverter::Convert(OutputConversion conversion, PlaneRole lines, VideoSurface& picture,
                                      VideoSurface& target) {
    const SequenceWatch watch;  // notices commands that don't get to the GPU
    Status status = Status::Failed;
    switch (conversion) {
        case OutputConversion::None:
            return Status::Ok;
        case OutputConversion::ToYuy2:
            if (passes_.pack) status = passes_.pack(target, picture, lines);
            break;
        case OutputConversion::ToNv12:
            status = Fill(target, lines, [&](VideoSurface& rows) { return Unpack(rows, picture, lines); });
            break;
        case OutputConversion::CopyField:
            status = Fill(target, lines, [&](VideoSurface& rows) { return Copy(rows, picture, lines); });
            break;
    }
    // Submit the commands even after a failure: they may reference surfaces that are released next.
    environment_.device.MainWriter()->SubmitAndTime();
    status = watch.Judge(status);
    if (status != Status::Ok) {
        TracePoint(TraceCategory::Decoding);
        return status;
    }
    // What the submitter has told the host about `picture` holds for the target, too.
    if (picture.NeedsCpuCopy()) {
        target.ReportToHost();
        target.SetNeedsCpuCopy(true);
    }
    return Status::Ok;
}

/// Has `write` write an NV12 target's lines, by a linear copy of the whole if passes can't write these.
template <typename Write>
Status DecodeOutputConverter::Fill(VideoSurface& target, PlaneRole lines, Write write) {
    if (IsWritable(target, lines)) return write(target);
    VideoSurface* const copy = Take(copies_, target, SurfaceFormat::NV12, 0);
    if (!copy) return Status::Failed;
    // With a single field, the copy needs the other one from the target.
    Status status = lines == PlaneRole::Frame ? Status::Ok : Copy(*copy, target, PlaneRole::Frame);
    if (status == Status::Ok) status = write(*copy);
    return status == Status::Ok ? Copy(target, *copy, PlaneRole::Frame) : status;
}

/// Converts lines of a YUY2 picture to NV12.
Status DecodeOutputConverter::Unpack(VideoSurface& destination, VideoSurface& picture,
                                     PlaneRole lines) const {
    HwSurface* const luma = PlaneOf(destination, lines, 0);
    HwSurface* const chroma = PlaneOf(destination, lines, 1);
    HwSurface* const packed = PlaneOf(picture, lines, 0);
    return passes_.unpack && luma && chroma && packed ? passes_.unpack(*luma, *chroma, *packed, lines)
                                                      : Status::Failed;
}

/// Copies lines between two layouts of NV12.
Status DecodeOutputConverter::Copy(VideoSurface& destination, VideoSurface& source, PlaneRole lines) const {
    const auto isStacked = [](const VideoSurface& surface) {
        return surface.GetFormat() == SurfaceFormat::NV12Stacked;
    };
    // Stacked surfaces have no planes for whole frames.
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
