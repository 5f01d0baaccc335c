#include "frontend/d3d9/overlay_entries.h"

#include <memory>
#include <new>

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/overlay.h"
#include "frontend/d3d9/overlay_colors.h"
#include "frontend/d3d9/overlay_helper.h"
#include "frontend/host_result.h"
#include "mmd/host_interface.h"
#include "module/adapter_core.h"
#include "power/event_dispatcher.h"

namespace mmd {
namespace {

using namespace host_result;

uint32_t MmdCreateOverlay(HostHandle host, void* argument) try {
    auto* const request = static_cast<HostCreateOverlayRequest*>(argument);
    MmdDx9Device* const device = host != 0 && request ? MmdDx9Device::FromHostHandle(host) : nullptr;
    if (!device) return kInvalidArgument;
    request->overlay = Ticket::None;
    if (device->Get<OverlayHelper>().IsShown()) return kFailed;  // it has one plane
    auto overlay = std::make_unique<Dx9Overlay>(*device);
    if (overlay->Show(request->displaySource, request->picture) != Status::Ok) return kFailed;
    request->overlay = device->Hosted().Add(std::move(overlay));
    return kOk;
} catch (const std::bad_alloc&) {
    return kOutOfMemory;
}

/// Null unless the host has such an overlay on this device.
Dx9Overlay* FindOverlay(HostHandle host, Ticket ticket) {
    auto* const overlay = Find<Dx9Overlay>(ticket);
    return overlay && host != 0 && MmdDx9Device::FromHostHandle(host) == &overlay->Device() ? overlay
                                                                                            : nullptr;
}

uint32_t MmdUpdateOverlay(HostHandle host, void* argument) try {
    const auto* const request = static_cast<const HostUpdateOverlayRequest*>(argument);
    Dx9Overlay* const overlay = request ? FindOverlay(host, request->overlay) : nullptr;
    return overlay ? From(overlay->Update(request->picture), kFailed) : kInvalidArgument;
} catch (const std::bad_alloc&) {
    return kFailed;
}

uint32_t MmdFlipOverlay(HostHandle host, void* argument) try {
    const auto* const request = static_cast<const HostFlipOverlayRequest*>(argument);
    Dx9Overlay* const overlay = request ? FindOverlay(host, request->overlay) : nullptr;
    return overlay ? From(overlay->Flip(request->resource, request->subresource, request->flags), kFailed)
                   : kInvalidArgument;
} catch (const std::bad_alloc&) {
    return kFailed;
}

uint32_t MmdDestroyOverlay(HostHandle host, void* argument) {
    const auto* const request = static_cast<const HostDestroyOverlayRequest*>(argument);
    if (!request || !FindOverlay(host, request->overlay)) return kInvalidArgument;
    const auto overlay = HostedObjects::Take<Dx9Overlay>(request->overlay);
    if (!overlay) return kInvalidArgument;
    overlay->Device().Adapter().Dispatcher().DeliverQueued();
    return overlay->Hide() ? kOk : kFailed;
}

/// The colours are those of the display, so no overlay is needed. Hosts expect this answer to both, also when
/// all was done.
template <auto kTransfer>
uint32_t MmdTransferColors(HostHandle host, void* argument) {
    MmdDx9Device* const device = host != 0 && argument ? MmdDx9Device::FromHostHandle(host) : nullptr;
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
