#include "frontend/d3d9/surface_requests.h"

#include <array>
#include <new>

#include "frontend/d3d9/dx9_surface.h"
#include "frontend/d3d9/host_rect.h"
#include "frontend/host_result.h"
#include "gpu/blit_module.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {
namespace {

enum RequestAnswer : uint32_t { kHandled = 0, kLeftToHost = 1 };

/// The surface's record whose first byte is 1 while somebody has its contents.
constexpr size_t kStatusBlob = 0;

bool IsInUse(VideoSurface& surface) {
    const auto status = surface.Blobs().Blob(kStatusBlob);
    return !status.empty() && status[0] != std::byte{0};
}

void SetInUse(VideoSurface& surface, bool inUse) {
    const auto status = surface.Blobs().Blob(kStatusBlob);
    if (status.empty()) {
        surface.Blobs().SetBlob(kStatusBlob, std::array<std::byte, 24>{std::byte{inUse}});
    } else {
        status[0] = std::byte{inUse};
    }
}

}  // namespace

uint32_t MmdColorFillSurface(MmdDeviceBase* device, const HostFillRequest* request,
                             HostRequestResult* result) try {
    if (!device || !request || !request->rect || !result) return kLeftToHost;
    VideoSurface* const surface =
        Dx9VideoSurface::ResolveHostSurface(*device, request->resource, request->subresource);
    if (!surface || !surface->HasPlaneDescriptors()) return kLeftToHost;
    surface->ClearPendingFlag(VideoSurface::kWriteUse);
    const Status status = FillSurfaceRect(*surface, ToSurfaceRect(*request->rect), request->colour);
    result->result = host_result::From(status, host_result::kFailed);
    return kHandled;
} catch (const std::bad_alloc&) {
    return kLeftToHost;
}

uint32_t MmdBltSurface(MmdDeviceBase*, const HostBltRequest* request, HostRequestResult* result) try {
    if (!request || !result) return kLeftToHost;
    auto* const from = Find<Dx9VideoSurface>(request->source);
    auto* const to = Find<Dx9VideoSurface>(request->destination);
    if (!from || !to || &from->Device() != &to->Device()) return kLeftToHost;
    Dx9VideoSurface &source = *from, &destination = *to;
    MmdDeviceBase& device = source.Device();
    if (device.QueryHostState1()) return kLeftToHost;
    // The host can't read what the library has laid out.
    if (source.HasPlaneDescriptors() || destination.HasPlaneDescriptors()) {
        const Status status = device.GetBlitModule().Blit(
            destination, source, ToSurfaceRect(request->destinationRect), ToSurfaceRect(request->sourceRect));
        if (status == Status::Ok) device.MainWriter()->SubmitAndTime();
        result->result = status == Status::Ok ? 0 : host_result::kFailed;
        return kHandled;
    }
    // The host scales and converts colours itself. Of the copies it offers, the library takes over those of
    // surfaces that engines share, to keep the engines off meanwhile.
    const bool scalesRgb =
        source.GetFormat() == SurfaceFormat::XRGB8888 && destination.GetFormat() == SurfaceFormat::XRGB8888 &&
        !ToSurfaceRect(request->sourceRect).HasSizeOf(ToSurfaceRect(request->destinationRect));
    if (scalesRgb) return kLeftToHost;
    if (!source.AuxObject() || IsInUse(source)) return kLeftToHost;

    GpuJobContext& context = device.MainWriter()->Context();
    context.ReleaseFirstSync(source);
    SetInUse(source, true);
    const Status status = device.GetBlitModule().HostBlt(
        destination, source, ToSurfaceRect(request->destinationRect), ToSurfaceRect(request->sourceRect));
    SetInUse(source, false);
    if (status == Status::Ok) {
        device.MainWriter()->SubmitAndTime();
        result->result = 0;
    }
    context.AcquireSecondSync(source);
    return status == Status::Ok ? kHandled : kLeftToHost;
} catch (const std::bad_alloc&) {
    return kLeftToHost;
}

}  // namespace mmd
