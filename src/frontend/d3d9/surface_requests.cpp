#include <array>
#include <new>

#include "capability/quality_manager.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/d3d9/entries.h"
#include "frontend/d3d9/host_picture.h"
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

/// Sets or clears the flag of decoded pictures, whose copies `MmdBltSurface` leaves to the host. Without the
/// flag, the library and a host that offers each copy would ask each other forever.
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
    const CommandLossWatch watch;
    DispatcherOf(device).HandleQueuedEvents(device);  // the host's events may change what is allowed
    if (!QualityOf(device).IsOn(VqFeature::Scaling, ScalingModes::kSmooth) || !AreReady(destination, source))
        return false;
    const Status status = BlitSurface(destination, source, to, from, {.fourTaps = true});
    device.MainWriter()->SubmitCommitted();
    return watch.FailIfLost(status) == Status::Ok;
}

/// Converts RGB to NV12, which the host can't. `wanted` is `HostBltRequest::conversion`: 1 to 3 are in
/// `kNamed`, with others the target's size decides. Returns false for `kUnknown`, and for other formats.
bool ConvertToVideo(Dx9VideoSurface& destination, Dx9VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, uint32_t wanted) {
    constexpr uint32_t kUnknown = 4;  // only the host knows this conversion
    constexpr std::array kNamed{ColorConversion::RgbToBt709, ColorConversion::RgbToBt601,
                                ColorConversion::RgbToFullBt2020};  // from 1 on
    const bool isNamed = wanted != 0 && wanted < kUnknown;
    const CscMatrix matrix(kNamed[isNamed ? wanted - 1 : 0]);
    const CommandLossWatch watch;
    if (!IsPlainRgb(source.GetFormat()) || !IsNv12Layout(destination.GetFormat()) || wanted == kUnknown ||
        !AreReady(destination, source))
        return false;
    const Status status = BlitSurface(destination, source, to, from, {.matrix = isNamed ? &matrix : nullptr});
    source.Device().MainWriter()->SubmitCommitted();
    return watch.FailIfLost(status) == Status::Ok;
}

/// Copies surfaces of which only the library knows the layout. Returns a code of host_result.h.
uint32_t BlitOwnLayout(Dx9VideoSurface& destination, Dx9VideoSurface& source, const SurfaceRect& to,
                       const SurfaceRect& from, bool arePictures) {
    const CommandLossWatch watch;
    Status status = Status::Failed;
    if (arePictures && AreReady(destination, source))
        status = source.Device().GetBlitModule().Blit(destination, source, to, from);
    source.Device().MainWriter()->SubmitCommitted();
    return host_result::From(watch.FailIfLost(status), host_result::kFailed);
}

}  // namespace

uint32_t MmdColorFillSurface(GpuDevice* device, const HostFillRequest* request,
                             HostRequestResult* result) try {
    if (!device || !request || !request->rect || !result) return kLeftToHost;
    VideoSurface* const surface =
        Dx9VideoSurface::FindForGpu(*device, request->resource, request->subresource);
    if (!surface) return kLeftToHost;
    NoteWrite(*surface);
    if (!surface->HasOwnLayout()) return kLeftToHost;  // the host can fill all surfaces whose layout it knows
    surface->AnnounceUse(VideoSurface::kWriteUse);     // tells the host, too
    const CommandLossWatch watch;
    const Status status = FillSurfaceRect(*surface, ToSurfaceRect(*request->rect), request->color);
    surface->Device().MainWriter()->SubmitCommitted();
    result->result = host_result::From(watch.FailIfLost(status), host_result::kFailed);
    return kHandled;
} catch (const std::bad_alloc&) {
    return kLeftToHost;
}

/// Copies for the host where that can't do it, or not as well. The first case that fits counts:
///
///     an application has the display exclusively  the host
///     a surface has a layout of the library's     the library, as the host can't access it
///     RGB is scaled                               the library if its better filters may run
///     engines share the source                    the host, while the library keeps the engines off
///     RGB becomes NV12                            the library, as the host can't convert it
///     all others                                  the host
uint32_t MmdBltSurface(GpuDevice*, const HostBltRequest* request, HostRequestResult* result) try {
    if (!request || !result) return kLeftToHost;
    auto* const from = Find<Dx9VideoSurface>(request->source);
    auto* const to = Find<Dx9VideoSurface>(request->destination);
    if (!from || !to || &from->Device() != &to->Device()) return kLeftToHost;
    Dx9VideoSurface &source = *from, &destination = *to;
    GpuDevice& device = source.Device();
    NoteWrite(destination);
    if (device.IsExclusive()) return kLeftToHost;
    const SurfaceRect toRect = ToSurfaceRect(request->destinationRect),
                      fromRect = ToSurfaceRect(request->sourceRect);
    const bool arePictures = HasPixels(request->destinationRect) && HasPixels(request->sourceRect);
    if (source.HasOwnLayout() || destination.HasOwnLayout()) {
        result->result = BlitOwnLayout(destination, source, toRect, fromRect, arePictures);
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
    // Decoded pictures are converted like unshared surfaces. For YUV the host needs to know the colours.
    if (scalesRgb || !source.GetSyncObjects() || PictureFlags(source).isDecoded) {
        if (IsYuv(source.GetFormat()) && IsRgb(destination.GetFormat())) {
            const HostColorConversion conversion = CscMatrix(source).ForHost();
            source.SetColorConversion(&conversion);
        }
        return answer(ConvertToVideo(destination, source, toRect, fromRect, request->conversion));
    }
    SetDecoded(source, true);
    const Status status = device.GetBlitModule().HostBlt(destination, source, toRect, fromRect);
    SetDecoded(source, false);
    destination.MarkWritten();
    return answer(status == Status::Ok);
} catch (const std::bad_alloc&) {
    return kLeftToHost;
}

}  // namespace mmd
