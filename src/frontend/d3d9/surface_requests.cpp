#include "frontend/d3d9/surface_requests.h"

#include <array>
#include <new>

#include "capability/quality_manager.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/d3d9/host_rect.h"
#include "frontend/host_result.h"
#include "gpu/blit_module.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/picture_flags.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

enum RequestAnswer : uint32_t { kHandled = 0, kLeftToHost = 1 };

/// Sets or clears the flag that decoded pictures have. Why the host needs it for its copies isn't known.
void SetDecoded(VideoSurface& surface, bool isDecoded) {
    PictureRecordOf(surface)[kDecodedByte] = std::byte{isDecoded};
}

/// Tells the surface that its contents change, so that copies for the CPU become outdated. The host, which
/// may do the work itself, needn't be told.
void NoteWrite(VideoSurface& surface) { surface.VideoSurface::AnnounceUse(VideoSurface::kWriteUse); }

bool HasPixels(const HostRect& rect) { return rect.right > rect.left && rect.bottom > rect.top; }

/// Prepares both surfaces for GPU programs. Returns false if the GPU can't access one of them.
bool AreReady(Dx9VideoSurface& destination, Dx9VideoSurface& source) {
    if (!source.HasAddress() || !destination.HasAddress()) return false;
    if (source.SetupAllocation() != Status::Ok || destination.SetupAllocation() != Status::Ok) return false;
    source.AnnounceUse(VideoSurface::kReadUse);
    destination.AnnounceUse(VideoSurface::kWriteUse);
    return true;
}

/// Scales RGB with better filters than the host's, while the capability manager allows that. Returns false if
/// the host has to do it.
bool ScaleRgb(Dx9VideoSurface& destination, Dx9VideoSurface& source, const SurfaceRect& to,
              const SurfaceRect& from) {
    GpuDevice& device = source.Device();
    const SequenceWatch watch;
    DispatcherOf(device).HandleQueued(device);  // the host's events may change what is allowed
    if (!QualityOf(device).IsOn(VqFeature::Scaling, ScalingModes::kSmooth) || !AreReady(destination, source))
        return false;
    const Status status = BlitSurface(destination, source, to, from, {.isSmooth = true});
    device.MainWriter()->SubmitAndTime();
    return watch.Judge(status) == Status::Ok;
}

/// Converts RGB to NV12, which the host can't. `wanted` is `HostBltRequest::conversion`: 1 to 3 choose one of
/// `kNamed`, 4 isn't supported, and with any other number the matrix depends on the picture's size. Returns
/// false for other formats, and for 4.
bool ConvertToVideo(Dx9VideoSurface& destination, Dx9VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, uint32_t wanted) {
    constexpr uint32_t kUnknown = 4;  // a conversion that only the host knows
    constexpr std::array kNamed{ColorConversion::RgbToBt709, ColorConversion::RgbToBt601,
                                ColorConversion::RgbToFullBt2020};  // from 1 on
    const bool isNamed = wanted != 0 && wanted < kUnknown;
    const CscMatrix matrix(kNamed[isNamed ? wanted - 1 : 0]);
    const SequenceWatch watch;
    if (!IsPlainRgb(source.GetFormat()) || !IsNv12Layout(destination.GetFormat()) || wanted == kUnknown ||
        !AreReady(destination, source))
        return false;
    const Status status = BlitSurface(destination, source, to, from, {.matrix = isNamed ? &matrix : nullptr});
    source.Device().MainWriter()->SubmitAndTime();
    return watch.Judge(status) == Status::Ok;
}

}  // namespace

uint32_t MmdColorFillSurface(GpuDevice* device, const HostFillRequest* request,
                             HostRequestResult* result) try {
    if (!device || !request || !request->rect || !result) return kLeftToHost;
    VideoSurface* const surface =
        Dx9VideoSurface::ResolveHostSurface(*device, request->resource, request->subresource);
    if (!surface) return kLeftToHost;
    NoteWrite(*surface);
    if (!surface->HasOwnLayout()) return kLeftToHost;
    surface->AnnounceUse(VideoSurface::kWriteUse);
    const SequenceWatch watch;
    const Status status = FillSurfaceRect(*surface, ToSurfaceRect(*request->rect), request->color);
    surface->Device().MainWriter()->SubmitAndTime();
    result->result = host_result::From(watch.Judge(status), host_result::kFailed);
    return kHandled;
} catch (const std::bad_alloc&) {
    return kLeftToHost;
}

/// Copies for the host if it can't convert or access the surfaces, scales worse, or engines share the source.
uint32_t MmdBltSurface(GpuDevice*, const HostBltRequest* request, HostRequestResult* result) try {
    if (!request || !result) return kLeftToHost;
    auto* const from = Find<Dx9VideoSurface>(request->source);
    auto* const to = Find<Dx9VideoSurface>(request->destination);
    if (!from || !to || &from->Device() != &to->Device()) return kLeftToHost;
    Dx9VideoSurface &source = *from, &destination = *to;
    GpuDevice& device = source.Device();
    NoteWrite(destination);
    if (device.IsExclusive()) return kLeftToHost;  // why hosts then copy everything themselves isn't known
    const SurfaceRect toRect = ToSurfaceRect(request->destinationRect),
                      fromRect = ToSurfaceRect(request->sourceRect);
    const bool arePictures = HasPixels(request->destinationRect) && HasPixels(request->sourceRect);
    // The host can't access surfaces in a memory layout of the library's.
    if (source.HasOwnLayout() || destination.HasOwnLayout()) {
        const SequenceWatch watch;
        Status status = Status::Failed;
        if (arePictures && AreReady(destination, source))
            status = device.GetBlitModule().Blit(destination, source, toRect, fromRect);
        device.MainWriter()->SubmitAndTime();
        result->result = host_result::From(watch.Judge(status), host_result::kFailed);
        return kHandled;
    }
    if (!arePictures) return kLeftToHost;  // empty rectangles, which the host refuses
    const bool scalesRgb = source.GetFormat() == SurfaceFormat::XRGB8888 &&
                           destination.GetFormat() == SurfaceFormat::XRGB8888 && !fromRect.HasSizeOf(toRect);
    const auto answer = [&](bool isDone) {
        if (isDone) result->result = 0;
        return isDone ? kHandled : kLeftToHost;
    };
    if (scalesRgb && ScaleRgb(destination, source, toRect, fromRect)) return answer(true);
    // The host copies surfaces that only graphics uses, and decoded ones, but it can't convert to NV12. Why
    // it copies decoded ones, which engines share, isn't known. For YUV it needs to know the colours.
    if (scalesRgb || !source.GetSyncObjects() || PictureFlags(source).isDecoded) {
        if (IsYuv(source.GetFormat()) && IsRgb(destination.GetFormat())) {
            const HostColorConversion conversion = CscMatrix(source).ForHost();
            source.SetColorConversion(&conversion);
        }
        return answer(ConvertToVideo(destination, source, toRect, fromRect, request->conversion));
    }

    // Of the copies that the host offers, the library takes over those of surfaces that engines share, to
    // keep the engines off meanwhile.
    SetDecoded(source, true);
    const Status status = device.GetBlitModule().HostBlt(destination, source, toRect, fromRect);
    SetDecoded(source, false);
    destination.MarkWritten();
    return answer(status == Status::Ok);
} catch (const std::bad_alloc&) {
    return kLeftToHost;
}

}  // namespace mmd
