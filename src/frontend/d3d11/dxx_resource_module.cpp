#include "frontend/d3d11/dxx_resource_module.h"

#include "decode/decode_caps.h"
#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_formats.h"
#include "frontend/d3d11/dxx_surface.h"
#include "gpu/heap_type_module.h"
#include "gpu/surface_layout_policy.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Flag of a `SurfaceRequest`: only heaps that the adapter is known to have.
constexpr uint32_t kKnownHeaps = 0x20;

/// Converts the memory layout of a request to the host's value. On older GPUs (without swizzle modes) its bit
/// fields are elsewhere: `kMoves` has the first bit, the number of bits, and the new first bit of each.
uint32_t HostSwizzle(const AdapterInfo& info, uint32_t swizzle) {
    struct Move {
        uint32_t from, count, to;
    };
    constexpr Move kMoves[] = {{0, 1, 16}, {1, 1, 0},  {2, 1, 17},  {3, 1, 7},  {4, 1, 18},
                               {5, 5, 1},  {10, 5, 8}, {15, 1, 14}, {16, 1, 15}};
    if (info.Hardware().hasSwizzleModes) return swizzle;
    uint32_t moved = 0;
    for (const auto& [from, count, to] : kMoves) moved |= (swizzle >> from & ((1u << count) - 1)) << to;
    return moved;
}

HeapType HeapTypeOf(const SurfaceRequest& request, const HeapTypeModule& heaps) {
    constexpr uint32_t kNamesHeap = SurfaceRequest::kFixedHeap | SurfaceRequest::kUseHeapType;
    return request.flags & kNamesHeap ? request.heapType : heaps.DefaultHeapType();
}

/// Translates a request into the host's record, all but the heaps.
DxxCreateRecord Describe(const DxxDevice& device, const SurfaceRequest& request, uint32_t width,
                         uint32_t height, SurfaceFormat format) {
    // A flag of the request, and the host's flag for it. Display encoders set 0x800; only the host knows why.
    struct FlagRule {
        uint32_t request;
        uint32_t host;
    };
    constexpr FlagRule kFlagRules[] = {{0x800, 0x10},
                                       {SurfaceRequest::kUseHostWord, 0x8},
                                       {SurfaceRequest::kPhysicalAccess, 0x20},
                                       {SurfaceRequest::kProtected, 0x40}};
    constexpr uint32_t kAlways = 0x2, kNotOnlyWritten = 0x1;  // only the host knows what 0x2 means
    const bool isLaidOut = format == SurfaceFormat::NV12Tiled || format == SurfaceFormat::NV12Stacked;
    const AdapterInfo& info = InfoOf(device);

    DxxCreateRecord record{.format = SurfaceFormatToDxgi(isLaidOut ? SurfaceFormat::NV12 : format),
                           .width = width,
                           .height = height,
                           .usage = static_cast<uint32_t>(request.cpuUse),
                           .flags = kAlways};
    if (request.cpuUse != CpuUse::Writes) record.flags |= kNotOnlyWritten;
    for (const FlagRule& rule : kFlagRules) {
        if (request.flags & rule.request) record.flags |= rule.host;
    }
    // With `kUseLayout`, the field `layoutOrAlignment` has the memory layout.
    if (request.flags & SurfaceRequest::kUseLayout)
        record.swizzle = HostSwizzle(info, request.layoutOrAlignment);
    if (request.flags & SurfaceRequest::kDefaultSwizzle) {
        record.swizzle = HostSwizzle(info, SurfaceLayoutPolicy::kDefaultSwizzle);
    }
    if (request.flags & SurfaceRequest::kUseHostWord) record.extra = request.hostWord;
    return record;
}

}  // namespace

DxxPlacement PlacementFor(const DxxDevice& device, HeapType heapType, uint32_t requestFlags) {
    // The host's heaps, which it counts from 1, and `HeapPreference` from 0: video memory that the CPU can
    // access, other video memory (2), and two kinds of system memory, which some hosts lack.
    constexpr uint32_t kVisible = 1, kSystem = 3, kCachedSystem = 4;
    const DecodeCaps& caps = DecodeCapsOf(device);
    const bool wantsKnown = requestFlags & kKnownHeaps;
    const bool isFixed = wantsKnown || requestFlags & SurfaceRequest::kFixedHeap;
    const HeapPreference preference = HeapTypeModule(device).GetHeapPreference(heapType, isFixed);
    DxxPlacement placement;
    for (const uint32_t heap : std::span(preference.heaps).first(preference.count)) {
        const uint32_t number = heap + 1;
        const bool isMissing = (number == kSystem && !caps.Has(DecodeFeature::ThirdHostHeap)) ||
                               (number == kCachedSystem && !caps.Has(DecodeFeature::FourthHostHeap));
        if (!wantsKnown || !isMissing) placement.heaps[placement.count++] = number;
    }
    if (placement.count == 0) placement.heaps[placement.count++] = kVisible;
    return placement;
}

/// Creates a surface through the host, or in pieces of memory of the library's own (`MappedMemory`), so that
/// a large one fits even if no heap has enough memory in one place.
Status DxxResourceModule::CreateSurface(VideoSurface*& surface, uint32_t width, uint32_t height,
                                        SurfaceFormat format, const SurfaceRequest& request) {
    // This host needs an even width where pixel pairs share chroma, and for 4:2:0 also an even height.
    const bool needsEvenHeight = IsTwoPlane420(format), needsEvenWidth = needsEvenHeight || IsPacked(format);
    DxxCreateRecord record = Describe(device_, request, width + (needsEvenWidth ? width % 2 : 0),
                                      height + (needsEvenHeight ? height % 2 : 0), format);
    if (record.format == 0) {
        TraceFailure(TraceCategory::Surfaces);
        return Status::Failed;
    }
    const HeapType heapType = HeapTypeOf(request, HeapTypeModule(device_));
    record.placement = PlacementFor(device_, heapType, request.flags);

    const DxxRuntimeCallbacks& host = device_.Callbacks();
    const bool isInPieces =
        (request.flags & (kMayBeInPieces | SurfaceRequest::kProtected)) == kMayBeInPieces &&
        heapType == HeapType::GpuOnly && format == SurfaceFormat::X8 && host.MapRange &&
        SettingsOf(device_).GetValue(Setting::EnableDynamicMapping) == 1;
    if (isInPieces) return CreateInPieces(surface, width, height, request, record.placement);

    DxxCreatedSurface result;
    if (host.CreateResource(device_.HostDevice(), &record, &result) != 0) return Status::Failed;
    auto* const created = Find<DxxVideoSurface>(result.surface);
    if (!created) return Status::Failed;
    Adopt(*created, record.width, format, request, heapType);
    if (request.cpuUse == CpuUse::None) created->SetForGpuAlone();
    // The surface keeps the size that was asked for.
    if (created->SetupAllocation() != Status::Ok || !created->FitPicture(width, height)) {
        host.DestroyResource(device_.HostDevice(), created->Resource());
        return Status::Failed;
    }
    surface = HostedObjects::Take<VideoSurface>(result.surface).release();
    return Status::Ok;
}

Status DxxResourceModule::CreateInPieces(VideoSurface*& surface, uint32_t width, uint32_t height,
                                         const SurfaceRequest& request, const DxxPlacement& placement) {
    auto memory = std::make_unique<MappedMemory>(device_);
    const Status status = memory->Allocate(uint64_t{width} * height, placement);
    if (status != Status::Ok) return status;
    auto created = std::make_unique<DxxVideoSurface>(device_, width, height, std::move(memory));
    Adopt(*created, width, SurfaceFormat::X8, request, HeapType::GpuOnly);
    if (created->SetupAllocation() != Status::Ok) return Status::Failed;
    created->SetAccountedSize(uint64_t{width} * height);
    surface = created.release();
    return Status::Ok;
}

/// Destroys a surface. The host has the library end the object by its ticket. This only works for objects
/// that the host owns, so it becomes the surface's owner first.
void DxxResourceModule::DestroySurface(VideoSurface& surface) {
    const auto& dxxSurface = static_cast<DxxVideoSurface&>(surface);
    if (dxxSurface.HasOwnMemory()) {
        delete &surface;
        return;
    }
    const HostHandle resource = dxxSurface.Resource();
    const Ticket ticket = device_.Hosted().Add(std::unique_ptr<VideoSurface>(&surface));
    device_.Callbacks().DestroyResource(device_.HostDevice(), resource);
    HostedObjects::Take<VideoSurface>(ticket);  // a host that refuses doesn't call back
}

}  // namespace mmd
