// The first call of a Direct3D 9 host, in which it exchanges its callbacks for the library's entries, and the
// entries that belong to no class.

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "frontend/d3d9/dx9_device.h"
#include "frontend/d3d9/dx9_surface.h"
#include "frontend/d3d9/entries.h"
#include "mmd/host_interface.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/process_state.h"
#include "power/event_dispatcher.h"

namespace mmd {
namespace {

/// Calls the host's overlay callback `kCallback`. These functions replace the callbacks in the host's record.
template <MmdllHostRecord::OverlayCall MmdllHostRecord::*kCallback>
uint32_t HostOverlayForwarder(HostHandle device, void* record) {
    const ProcessState* state = ProcessState::Get();
    const auto callback = state ? state->host.*kCallback : nullptr;
    return callback ? callback(device, record) : kHostCallNotImplemented;
}

/// Keeps one of the host's overlay callbacks, and puts its forwarder into the record.
template <MmdllHostRecord::OverlayCall MmdllHostRecord::*kCallback>
void ExchangeOverlayCall(MmdllHostRecord& record, HostCallbacks& kept) {
    // A host that passes the same record again passes the forwarder, which must not forward to itself.
    if (!(record.*kCallback) || record.*kCallback == HostOverlayForwarder<kCallback>) return;
    const auto given = std::exchange(record.*kCallback, HostOverlayForwarder<kCallback>);
    // Only write what changes, as devices may be calling the function.
    if (kept.*kCallback != given) kept.*kCallback = given;
}

/// Formats are FOURCCs and Direct3D 9 numbers of RGB formats.
uint32_t MmdIsOverlayFormat(AdapterCore* adapter, uint32_t format, uint32_t resourceFlags) {
    constexpr uint32_t kOverlayResource = 1u << 26;
    constexpr uint32_t kFormats[] = {
        Fourcc("YUY2"), Fourcc("UYVY"), Fourcc("YV12"), Fourcc("NV12"), 20, 21, 22, 23, 24, 25};
    // From this GPU family on, no GPU program reads YV12 and UYVY.
    constexpr uint32_t kFirstFamilyWithout = 143;
    const bool needsOlderGpu = format == Fourcc("YV12") || format == Fourcc("UYVY");
    return adapter && adapter->Info().Hardware().hasOverlays && resourceFlags & kOverlayResource &&
           std::ranges::find(kFormats, format) != std::end(kFormats) &&
           !(needsOlderGpu && adapter->Info().GetFamilyId() >= kFirstFamilyWithout);
}

/// Writes how many decoders the kernel-mode driver counts. Both blocks begin with their size, in bytes.
void MmdQueryKernelValue(GpuDevice* device, const uint32_t* request, uint32_t* answer) {
    if (!device || !request || !answer || request[0] < 64 || answer[0] < 64) return;
    answer[1] = device->Adapter().Info().GetActiveDecodeContexts(*device);
}

}  // namespace
}  // namespace mmd

void mmdllInitUMDFuncs(mmd::MmdllHostRecord* record, mmd::MmdllEntryTable* table) {
    using namespace mmd;
    const ProcessUse process;  // keeps the `ProcessState`; false if there is none
    if (!record || !table || !process) return;

    {
        ProcessState* const state = ProcessState::Get();
        const std::scoped_lock lock(state->handOverLock);
        state->host.TakeFrom(*record);
        ExchangeOverlayCall<&MmdllHostRecord::HostCreateOverlay>(*record, state->host);
        ExchangeOverlayCall<&MmdllHostRecord::HostDestroyOverlay>(*record, state->host);
        ExchangeOverlayCall<&MmdllHostRecord::HostUpdateOverlay>(*record, state->host);
        ExchangeOverlayCall<&MmdllHostRecord::HostFlipOverlay>(*record, state->host);
    }

    MmdllEntryTable entries;
    entries.size = sizeof(entries);
    entries.OpenAdapter = AdapterCore::Open;
    entries.CloseAdapter = AdapterCore::Close;
    entries.GetCaps = AdapterCore::ForwardGetCaps;
    entries.FillHostDeviceTable = Dx9GpuDevice::FillHostDeviceTable;
    entries.CreateSurface = Dx9VideoSurface::Create;
    entries.DestroySurface = Dx9VideoSurface::Destroy;
    entries.IsOverlayFormat = MmdIsOverlayFormat;
    entries.LockSurface = Dx9VideoSurface::LockByHost;
    entries.UnlockSurface = Dx9VideoSurface::UnlockByHost;
    entries.CreateDevice = Dx9GpuDevice::Create;
    entries.DestroyDevice = Dx9GpuDevice::Destroy;
    entries.ReturnZero = [] { return 0u; };  // only hosts know what this and `ReturnOne` answer
    entries.GetSupportedEvents = EventDispatcher::GetSupportedEvents;
    entries.PostEvent = EventDispatcher::Post;
    entries.ColorFillSurface = MmdColorFillSurface;
    entries.BltSurface = MmdBltSurface;
    entries.ReturnOne = [] { return 1u; };
    entries.QueryKernelValue = MmdQueryKernelValue;
    entries.SetSurfaceSize = Dx9VideoSurface::SetSize;

    std::memcpy(table, &entries, std::min<size_t>(table->size, sizeof(entries)));
}
