#include <memory>
#include <mutex>
#include <new>

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_overlay.h"
#include "frontend/d3d9/entries.h"
#include "frontend/d3d9/overlay_colors.h"
#include "frontend/host_result.h"
#include "mmd/host_interface.h"
#include "module/device_services.h"
#include "power/event_dispatcher.h"
#include "services/traced.h"

namespace mmd {
namespace {

using namespace host_result;

uint32_t MmdCreateOverlay(HostHandle host, void* argument) try {
    auto* const request = static_cast<HostCreateOverlayRequest*>(argument);
    if (host == 0 || !request) return kInvalidArgument;
    request->overlay = Ticket::None;
    Dx9GpuDevice* const device = Dx9GpuDevice::FromHostHandle(host);
    if (!device) return kFailed;
    if (!Dx9Overlay::IsPlaneFree(*device)) return TraceRefusal(TraceCategory::DisplayPlanes, kFailed);
    auto overlay = std::make_unique<Dx9Overlay>(*device);
    if (overlay->Show(request->displaySource, request->picture) != Status::Ok)
        return TraceRefusal(TraceCategory::DisplayPlanes, kFailed);
    request->overlay = device->Hosted().Add(std::move(overlay));
    return kOk;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

/// Finds the overlay that the host's record names on this device, and returns what `action` does with it, or
/// the error if there is none.
template <typename Request, typename Action>
uint32_t WithOverlay(HostHandle host, void* argument, Action action) try {
    const auto* const request = static_cast<const Request*>(argument);
    if (host == 0 || !request || request->overlay == Ticket::None) return kInvalidArgument;
    Dx9GpuDevice* const device = Dx9GpuDevice::FromHostHandle(host);
    if (!device) return kFailed;
    const std::scoped_lock lock(Dx9Overlay::CallLock(*device));
    auto* const overlay = Find<Dx9Overlay>(request->overlay);
    return overlay && &overlay->Device() == device ? action(*overlay, *request) : kInvalidArgument;
} catch (const std::bad_alloc&) {
    return kFailed;
}

uint32_t MmdUpdateOverlay(HostHandle host, void* argument) {
    using Request = HostUpdateOverlayRequest;
    return WithOverlay<Request>(host, argument, [](Dx9Overlay& overlay, const Request& request) {
        return From(overlay.Update(request.picture), kFailed);
    });
}

uint32_t MmdFlipOverlay(HostHandle host, void* argument) {
    using Request = HostFlipOverlayRequest;
    return WithOverlay<Request>(host, argument, [](Dx9Overlay& overlay, const Request& request) {
        return From(overlay.Flip(request.resource, request.subresource, request.flags), kFailed);
    });
}

uint32_t MmdDestroyOverlay(HostHandle host, void* argument) {
    using Request = HostDestroyOverlayRequest;
    return WithOverlay<Request>(host, argument, [](Dx9Overlay& overlay, const Request& request) {
        // The host's events, such as power changes, wait for the next picture, but there may be none.
        DispatcherOf(overlay.Device()).HandleQueuedEventsAsync();
        if (!overlay.Hide()) {
            overlay.HideLater();  // hidden before the next overlay begins, if the host doesn't ask again
            return kFailed;
        }
        return HostedObjects::Take<Dx9Overlay>(request.overlay) ? kOk : kInvalidArgument;
    });
}

/// Reads or writes colour controls. They belong to the display, so no overlay is needed. Hosts expect
/// `kInvalidArgument` from both entries, also after a success.
template <auto kTransfer>
uint32_t MmdTransferColors(HostHandle host, void* argument) {
    Dx9GpuDevice* const device = host != 0 && argument ? Dx9GpuDevice::FromHostHandle(host) : nullptr;
    if (device) kTransfer(*device, *static_cast<HostOverlayColors*>(argument));
    return kInvalidArgument;
}

}  // namespace

void FillOverlayEntries(HostDeviceTable& table) {
    table[DeviceEntry::CreateOverlay] = MmdCreateOverlay;
    table[DeviceEntry::UpdateOverlay] = MmdUpdateOverlay;
    table[DeviceEntry::FlipOverlay] = MmdFlipOverlay;
    table[DeviceEntry::GetOverlayColorControls] = MmdTransferColors<ReadOverlayColors>;
    table[DeviceEntry::SetOverlayColorControls] = MmdTransferColors<WriteOverlayColors>;
    table[DeviceEntry::DestroyOverlay] = MmdDestroyOverlay;
}

}  // namespace mmd
