#include <algorithm>
#include <bit>
#include <memory>
#include <new>

#include "decode/decode_caps.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_formats.h"
#include "frontend/d3d11/dxx_resource_module.h"
#include "frontend/d3d11/dxx_surface.h"
#include "frontend/d3d11/entries.h"
#include "frontend/d3d11/record_adaptation.h"
#include "frontend/host_result.h"
#include "gpu/chip_quirks.h"
#include "gpu/command_scope.h"
#include "gpu/surface_layout_policy.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/traced.h"

namespace mmd {
namespace {

using namespace host_result;

/// Surface format of a resource, which holds pictures, a decoder's input, or bytes (`X8`). `Invalid` if the
/// library doesn't know it. NV12 that the display plane below the desktop may show is taken for tiled.
SurfaceFormat FormatOf(const DxxResourceArguments& arguments) {
    constexpr uint32_t kUnderlay = DxxResourceArguments::kUnderlayA | DxxResourceArguments::kUnderlayB;
    SurfaceFormat format = SurfaceFormatFromDxgi(arguments.format);
    if (format == SurfaceFormat::Invalid) format = SurfaceFormatFromDecoderBuffer(arguments.decoderBuffer);
    if (format == SurfaceFormat::Invalid && arguments.isBytes == 1) format = SurfaceFormat::X8;
    const bool isTiled = format == SurfaceFormat::NV12 && (arguments.miscFlags & kUnderlay) == kUnderlay;
    return isTiled ? SurfaceFormat::NV12Tiled : format;
}

/// Heap type for a decoder's target. Where smaller targets lie in the video memory that the CPU can access,
/// those from 3840 x 2160 on may lie in any video memory.
HeapType TargetHeapOf(const DxxDevice& device, const DxxResourceArguments& arguments) {
    const HeapType heapType = DecodeCapsOf(device).Heaps().target;
    const bool isLarge = arguments.width >= 3840 && arguments.height >= 2160;
    return heapType == HeapType::Visible && isLarge ? HeapType::Video : heapType;
}

/// Creates the library's half of a resource, and tells the host where its memory has to be.
uint32_t CreateResource(DxxDevice* device, const DxxResourceArguments* record,
                        DxxResourceResult* output) try {
    if (!device || !record || !output) return kFailed;
    const VersionedInput arguments(*record);
    const VersionedOutput result(*output);
    const SurfaceFormat format = FormatOf(*arguments);
    constexpr uint32_t kMostSlices = 2048;
    if (format == SurfaceFormat::Invalid || arguments->slices > kMostSlices) {
        TraceFailure(TraceCategory::Surfaces);
        return kFailed;
    }
    auto surface = std::make_unique<DxxVideoSurface>(*device, *arguments, format);
    if (surface->EnsureUnderlayEvents() != Status::Ok) return kFailed;

    result->placement = arguments->placement;
    result->flags = DxxResourceResult::kCreated;
    if (surface->NeedsPhysicalAccess()) result->flags |= DxxResourceResult::kPhysicalAccess;
    if (arguments->bindFlags & DxxResourceArguments::kDecodes && IsNv12OrP010(format)) {
        const HeapType heapType = TargetHeapOf(*device, *arguments);
        // The CPU may not be able to access that memory: `GpuOnly` says that.
        if (heapType == HeapType::Video) surface->SetHeapType(HeapType::GpuOnly);
        result->placement = PlacementFor(*device, heapType);
    }
    result->resource = device->Hosted().Add(std::move(surface));
    return kOk;
} catch (const std::bad_alloc&) {
    TraceFailure(TraceCategory::Surfaces);
    return kFailed;
}

void DestroyResource(DxxDevice*, Ticket resource) {
    auto surface = HostedObjects::Take<DxxVideoSurface>(resource);
    // Slices that the host hasn't destroyed before end with the resource.
    for (uint32_t i = 1; surface && i < surface->Arguments().slices; ++i)
        if (DxxVideoSurface* const slice = surface->Slice(i)) slice->AwaitUses();
    EndSurface(std::move(surface));
}

/// If the library lays decode targets out itself, has the host allocate enough memory for any of its layouts.
/// Surfaces that are shared (`secondHandle`) keep the host's. Returns false if the layouts can't be computed.
bool AskForLayoutMemory(DxxVideoSurface& surface, const DxxSliceArguments& arguments,
                        DxxSliceResult& result) {
    const SurfaceLayoutPolicy& policy = surface.Device().Get<SurfaceLayoutPolicy>();
    const bool applies = SettingsOf(surface.Device()).IsOn(Setting::DxxOverrideAllocationSize) &&
                         IsNv12Layout(surface.GetFormat()) && policy.LaysOutTargets() &&
                         surface.Arguments().secondHandle == 0;
    if (!applies) return true;
    for (const SurfaceFormat format : {SurfaceFormat::NV12Stacked, SurfaceFormat::NV12Tiled}) {
        TargetLayout layout;
        if (policy.ComputeNv12Layout(arguments.width, arguments.height, format, layout) != Status::Ok) {
            TraceFailure(TraceCategory::Surfaces);
            return false;
        }
        result.alignment = std::max<uint64_t>(result.alignment, layout.alignment);
        result.bytes = std::max<uint64_t>(result.bytes, layout.size);
    }
    surface.AllowOwnLayout();
    return true;
}

/// Chooses from the memory layouts that the host offers, a bit for each. The host takes the lowest bit of the
/// answer. If an encode engine can't read that layout, the answer only has the bit of one that it can read.
uint32_t SwizzleModesFor(const DxxVideoSurface& resource, uint32_t offered) {
    const bool encodes = resource.Arguments().bindFlags & DxxResourceArguments::kEncodes;
    if (offered == 0 || !encodes) return offered;
    const auto mode = static_cast<uint32_t>(std::countr_zero(offered));
    const ChipQuirks& chip = QuirksOf(resource.Device());
    const uint32_t wanted = chip.EncodedSwizzleMode(resource.GetFormat(), mode);
    return wanted == mode ? offered : 1u << wanted;
}

/// Creates the surface for a slice of a resource, and tells the host which memory layouts it can have.
uint32_t OpenSlice(DxxDevice*, const DxxSliceArguments* record, DxxSliceResult* output) try {
    if (!record || !output) return kFailed;
    const VersionedInput arguments(*record);
    const VersionedOutput result(*output);
    auto* const resource = Find<DxxVideoSurface>(arguments->resource);
    DxxVideoSurface* const slice =
        resource ? resource->OpenSlice(arguments->slice, arguments->width, arguments->height) : nullptr;
    if (!slice) return TraceRefusal(TraceCategory::Surfaces, kFailed);
    result->swizzleModes = SwizzleModesFor(*resource, arguments->swizzleModes);
    if (AskForLayoutMemory(*slice, *arguments, *result)) return kOk;
    resource->CloseSlice(arguments->slice);
    return kFailed;
} catch (const std::bad_alloc&) {
    return kFailed;
}

/// The first slice is the resource itself, and ends with that.
void DestroySlice(DxxDevice*, Ticket resource, uint32_t slice) {
    auto* const surface = Find<DxxVideoSurface>(resource);
    DxxVideoSurface* const ended = surface && slice != 0 ? surface->Slice(slice) : nullptr;
    if (!ended) return;
    const auto turn = ended->AwaitUses();  // as in `EndSurface`
    surface->CloseSlice(slice);
}

uint32_t SetSliceLayout(DxxDevice*, const DxxSliceLayout* record) {
    if (!record) return kFailed;
    const VersionedInput layout(*record);
    auto* const resource = Find<DxxVideoSurface>(layout->resource);
    DxxVideoSurface* const slice = resource ? resource->Slice(layout->slice) : nullptr;
    return slice ? From(slice->SetLayout(*layout), kFailed) : kFailed;
}

/// Result of `LockResource` and `UnlockResource` if the host has to lock or unlock the surface itself.
constexpr uint32_t kNotLocked = 1;

/// Keeps a decoded picture in GPU memory while graphics copies it for the CPU, or back. Does nothing for
/// other surfaces, which need no copy.
class CpuCopyWork {
public:
    explicit CpuCopyWork(DxxVideoSurface& surface)
        : picture_{&surface},
          resident_(static_cast<DxxDevice&>(surface.Device()).Residency(), EngineKind::Graphics,
                    {&picture_, surface.NeedsCpuCopy() ? 1u : 0u}) {}

private:
    const ResidentSurface picture_;
    const ResidencyScope resident_;
};

/// Locks a surface that the CPU can only access through a copy. The host locks all others itself.
uint32_t LockResource(DxxDevice* device, const DxxLockArguments* record, DxxLockedMemory* memory) try {
    if (!device || !record) return kFailed;
    const VersionedInput arguments(*record);
    auto* const surface = Find<DxxVideoSurface>(arguments->resource);
    if (!surface || !memory) return kNotLocked;
    uint32_t flags = 0;
    if (arguments->flags & DxxLockArguments::kDiscard) flags |= VideoSurface::kDiscard;
    if (arguments->flags & DxxLockArguments::kDoNotWait) flags |= VideoSurface::kDoNotWait;
    std::byte* data = nullptr;
    const CpuCopyWork work(*surface);
    if (surface->LockCopy(flags, data, memory->pitch) != Status::Ok) return kNotLocked;
    memory->data = data;
    return kOk;
} catch (const std::bad_alloc&) {
    return kNotLocked;
}

uint32_t UnlockResource(DxxDevice* device, const DxxLockArguments* record) try {
    if (!device || !record) return kFailed;
    const VersionedInput arguments(*record);
    auto* const surface = Find<DxxVideoSurface>(arguments->resource);
    if (!surface) return kNotLocked;
    const CpuCopyWork work(*surface);
    return surface->UnlockCopy() == Status::Ok ? kOk : kNotLocked;
} catch (const std::bad_alloc&) {
    return kNotLocked;
}

}  // namespace

void FillResourceEntries(DxxFunctionTable& table) {
    table.CreateResource = CreateResource;
    table.DestroyResource = DestroyResource;
    table.OpenSlice = OpenSlice;
    table.DestroySlice = DestroySlice;
    table.SetSliceLayout = SetSliceLayout;
    table.LockResource = LockResource;
    table.UnlockResource = UnlockResource;
}

}  // namespace mmd
