#include "frontend/d3d11/dxx_surface.h"

#include <algorithm>
#include <iterator>

#include "frontend/d3d11/dxx_device.h"
#include "frontend/d3d11/dxx_formats.h"
#include "gpu/command_scope.h"
#include "gpu/packet_writer.h"
#include "module/adapter_info.h"
#include "module/device_services.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// A tile mode's number in this host's records and in descriptors, and the one in `AllocationLayout`. The
/// host has two linear modes, 0 and 1; the reverse gives the first. Its 16 only stands for `kNoTileMode`.
struct TileModeNumbers {
    uint32_t host;
    uint32_t layout;
};
constexpr TileModeNumbers kTileModes[] = {
    {0, 0},  {1, 0},  {2, 2},   {3, 6},   {4, 7},   {5, 8},   {6, 9},   {7, 10},
    {8, 3},  {9, 11}, {10, 12}, {11, 13}, {12, 14}, {13, 15}, {14, 16}, {16, kNoTileMode},
    {18, 1}, {19, 4}, {20, 5}};

/// The number for `AllocationLayout`; 0, linear, for unknown modes.
uint32_t TileModeOf(uint32_t hostMode) {
    const auto row = std::ranges::find(kTileModes, hostMode, &TileModeNumbers::host);
    return row == std::end(kTileModes) || row->layout == kNoTileMode ? 0 : row->layout;
}

/// Converts a value about tiled memory to the GPU's form: two of its fields, of 3 and 5 bits, are swapped.
constexpr uint32_t LayoutWord(uint32_t word) {
    return (word & 0xFFFFF) | (word >> 20 & 0x7) << 25 | (word >> 23 & 0x1F) << 20;
}

}  // namespace

DxxVideoSurface::DxxVideoSurface(DxxDevice& device, const DxxResourceArguments& arguments,
                                 SurfaceFormat format)
    : VideoSurface(device, arguments.width, arguments.height, format), arguments_(arguments), array_(*this) {
    const Settings& settings = SettingsOf(device);
    decodes_ = arguments.bindFlags & DxxResourceArguments::kDecodes || arguments.decoderBuffer != 0;
    shared_ = arguments.secondHandle != 0;  // other devices may use the resource, too
    // Both bits together say that the display plane below the desktop may show the surface.
    underlayCapable_ = arguments.miscFlags & DxxResourceArguments::kUnderlayA &&
                       arguments.miscFlags & DxxResourceArguments::kUnderlayB;
    // Encode engines may read video in these formats, and some need memory with physical access.
    needsPhysicalAccess_ = format == SurfaceFormat::NV12Tiled || format == SurfaceFormat::NV12 ||
                           format == SurfaceFormat::YUY2 ||
                           settings.GetValue(Setting::ForceVidMemAccessedPhysically) == 1;
    isProtected_ = arguments.miscFlags & DxxResourceArguments::kProtected;
    if (arguments.slices > 1) slices_.resize(arguments.slices - 1);
}

DxxVideoSurface::DxxVideoSurface(DxxDevice& device, uint32_t width, uint32_t height,
                                 std::unique_ptr<MappedMemory> memory)
    : VideoSurface(device, width, height, SurfaceFormat::X8),
      memory_(std::move(memory)),
      arguments_{.width = width, .height = height, .format = SurfaceFormatToDxgi(SurfaceFormat::X8)},
      array_(*this) {
    lockable_ = false;
    // The memory is linear, and has one plane of `height` rows with `width` bytes.
    layout_ = {.allocation = memory_->Allocation(),
               .gpuAddress = memory_->GpuAddress(),
               .pitch = width,
               .allRows = height,
               .chromaRow = height,
               .allocationPitch = width,
               .lumaRows = height};
    hasMemory_ = true;
}

DxxVideoSurface::DxxVideoSurface(DxxVideoSurface& array, uint32_t index, uint32_t width, uint32_t height)
    : VideoSurface(array.device_, width, height, array.format_),
      arguments_(array.arguments_),
      array_(array),
      sliceIndex_(index) {
    heapType_ = array.heapType_;
    decodes_ = array.decodes_;
    shared_ = array.shared_;
    underlayCapable_ = array.underlayCapable_;
    needsPhysicalAccess_ = array.needsPhysicalAccess_;
    isProtected_ = array.isProtected_;
}

DxxVideoSurface::~DxxVideoSurface() {
    if (locked_) DxxVideoSurface::Unlock();  // an application ends it while kernels' memory is mapped
    ReleaseAllocation();
}

const DxxDevice& DxxVideoSurface::Host() const { return static_cast<const DxxDevice&>(device_); }

DxxVideoSurface* DxxVideoSurface::Slice(uint32_t index) {
    if (index == 0) return this;
    return index <= slices_.size() ? slices_[index - 1].get() : nullptr;
}

DxxVideoSurface* DxxVideoSurface::OpenSlice(uint32_t index, uint32_t width, uint32_t height) {
    if (index == 0) return this;
    if (index > slices_.size()) return nullptr;
    std::unique_ptr<DxxVideoSurface>& slice = slices_[index - 1];
    slice.reset(new DxxVideoSurface(*this, index, width, height));
    // Registers the slice for notices whether underlays are allowed. If that fails, the slice isn't opened.
    if (slice->EnsureUnderlayEvents() != Status::Ok) slice.reset();
    return slice.get();
}

void DxxVideoSurface::CloseSlice(uint32_t index) {
    if (index != 0 && index <= slices_.size()) slices_[index - 1].reset();
}

Status DxxVideoSurface::SetLayout(const DxxSliceLayout& layout) {
    if (layout.pitch == 0 && height_ > 1) {  // all rows would lie upon each other
        TraceFailure(TraceCategory::Surfaces);
        return Status::Failed;
    }
    layout_ = layout;
    hasMemory_ = true;
    const Status status = SetupAllocation();
    constexpr uint64_t kMostBytes = uint64_t{1} << 40;  // what the GPU can address
    SetAccountedSize(std::min(uint64_t{layout.allocationPitch} * layout.allRows, kMostBytes));
    return status;
}

/// Makes the descriptors of the surface's planes for the memory layout that the host has reported.
Status DxxVideoSurface::SetupAllocation() {
    if (!hasMemory_ || width_ == 0 || height_ == 0) return Status::Failed;
    const bool hasSwizzleModes = InfoOf(device_).Hardware().hasSwizzleModes;
    AllocationLayout layout{.pitch = layout_.pitch,
                            .height = layout_.lumaRows,
                            .gpuAddress = layout_.gpuAddress,
                            .tileSwizzle = layout_.tileSwizzle,
                            .layoutWordA = LayoutWord(layout_.swizzle),
                            .layoutWordB = LayoutWord(layout_.secondSwizzle),
                            .allocation = layout_.allocation,
                            .placesTiledTargets = !allowsOwnLayout_};
    if (hasSwizzleModes) {
        if (layout_.swizzle < kNoSwizzleMode) layout.swizzleMode = layout_.swizzle;
    } else {
        layout.tileMode = TileModeOf(layout_.tileMode);
    }
    // A target for underlays was created as tiled NV12, before its memory layout was known. Without a tile
    // mode it becomes plain NV12 now, unless the library lays it out itself.
    const bool isUntiled = !allowsOwnLayout_ && layout.tileMode == 0;
    if (format_ == SurfaceFormat::NV12Tiled && isUntiled) format_ = SurfaceFormat::NV12;
    if (IsTwoPlane420(format_)) layout.chromaOffset = uint64_t{layout_.pitch} * layout_.chromaRow;
    const Status status = BuildPlanes(layout);
    if (status != Status::Ok) TraceFailure(TraceCategory::Surfaces);
    return status;
}

/// Returns the host's number for a tile mode of `AllocationLayout`.
uint32_t DxxVideoSurface::GetTileMode(uint32_t layoutMode) const {
    if (InfoOf(device_).Hardware().hasSwizzleModes) return kNoTileMode;
    const auto row = std::ranges::find(kTileModes, layoutMode, &TileModeNumbers::layout);
    return row == std::end(kTileModes) ? 0 : row->host;
}

/// Gives the CPU access to the surface. `flags` are those of `VideoSurface`.
Status DxxVideoSurface::Lock(uint32_t flags) {
    if (isProtected_) return Status::NotSupported;  // the CPU can't access protected surfaces
    if (!hasMemory_ || memory_ || locked_) return Status::Failed;
    if ((flags & kDoNotFlush) == 0) device_.MainWriter()->SubmitCommitted();

    DxxLockRequest request{.allocation = ArrayAllocation(), .slice = sliceIndex_};
    if (flags & kDiscard) request.flags |= DxxLockRequest::kDiscard;
    if (flags & kDoNotWait) request.flags |= DxxLockRequest::kDoNotWait;
    DxxLockedMemory memory;
    // With `kDiscard` the host may allocate other memory. It then calls `SetLayout` before it returns.
    const uint32_t result = Host().Callbacks().LockAllocation(device_.HostDevice(), &request, &memory, flags);
    locked_ = result == 0;
    if (!locked_ || !memory.data) {
        if (locked_) Unlock();  // a lock without an address is useless
        return flags & kDoNotWait ? Status::Busy : Status::Failed;
    }
    SetPlaneCpuAddresses(static_cast<std::byte*>(memory.data));
    return Status::Ok;
}

Status DxxVideoSurface::Unlock(uint32_t hostFlags) {
    if (!locked_) return Status::Failed;
    const DxxUnlockRequest request{.allocation = ArrayAllocation(), .slice = sliceIndex_};
    Host().Callbacks().UnlockAllocation(device_.HostDevice(), &request, hostFlags, 0);
    ClearPlaneCpuAddresses();
    locked_ = false;
    return Status::Ok;
}

/// Keep the surface in GPU memory while graphics uses it.
void DxxVideoSurface::BeginGraphicsUse() {
    if (resident_) return;
    const ResidentSurface entry{this};
    resident_ = Host().Residency().MakeResident(EngineKind::Graphics, {&entry, 1}) == Status::Ok;
}

/// Other threads may have recorded commands that use the surface, too, so these are submitted before.
void DxxVideoSurface::EndGraphicsUse() {
    if (!resident_) return;
    SubmitPendingWork(device_);
    const ResidentSurface entry{this};
    Host().Residency().Evict(EngineKind::Graphics, {&entry, 1});
    resident_ = false;
}

}  // namespace mmd
