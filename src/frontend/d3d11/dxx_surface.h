#pragma once

#include <memory>
#include <vector>

#include "frontend/d3d11/mapped_memory.h"
#include "gpu/video_surface.h"
#include "mmd/dxx_interface.h"

namespace mmd {

class DxxDevice;

/// A surface of a Direct3D 11 host: a resource, or one of its further slices. The host makes the object first
/// and its memory later, which may also move.
class DxxVideoSurface final : public VideoSurface {
public:
    DxxVideoSurface(DxxDevice& device, const DxxResourceArguments& arguments, SurfaceFormat format);
    /// Bytes in memory that the library has taken itself.
    DxxVideoSurface(DxxDevice& device, uint32_t width, uint32_t height, std::unique_ptr<MappedMemory> memory);
    ~DxxVideoSurface() override;

    /// Null when there is no such slice. The resource itself is slice 0.
    DxxVideoSurface* Slice(uint32_t index);
    /// Null when the resource has no such slice.
    DxxVideoSurface* OpenSlice(uint32_t index, uint32_t width, uint32_t height);
    void CloseSlice(uint32_t index);
    /// Follows the slice's memory, also while it is locked.
    Status SetLayout(const DxxSliceLayout& layout);

    HostHandle Resource() const { return arguments_.resource; }
    /// False until the host has told where the surface lies.
    bool HasMemory() const { return hasMemory_; }
    /// Whether the surface is no resource of the host's.
    bool HasOwnMemory() const { return memory_ != nullptr; }
    const DxxResourceArguments& Arguments() const { return arguments_; }
    HostHandle Allocation() const { return layout_.allocation; }
    /// Callbacks that don't name commands know a slice by the allocation of the first one and its index.
    HostHandle ArrayAllocation() const { return array_.Allocation(); }
    uint32_t SliceIndex() const { return sliceIndex_; }
    void SetHasRoom() { hasRoom_ = true; }
    void SetForGpuAlone() { isForGpuAlone_ = true; }

    Status SetupAllocation() override;
    Status Lock(uint32_t flags) override;
    Status Unlock(uint32_t hostFlags = 0) override;

    /// This host needs nothing for surfaces that engines share.
    Status PrepareSync() override { return Status::Ok; }
    void BeginGraphicsUse() override;
    void EndGraphicsUse() override;

    uint32_t AllocationNumber() const override { return layout_.allocationNumber; }
    bool BeginsWithRed() const override { return true; }
    bool IsForGpuAlone() const override { return isForGpuAlone_; }

private:
    /// A further slice.
    DxxVideoSurface(DxxVideoSurface& array, uint32_t index, uint32_t width, uint32_t height);

    uint32_t GetTileMode(uint32_t hostMode) const override;
    uint32_t GetSwizzleMode(uint32_t hostMode) const override;
    const DxxDevice& Host() const;

    const std::unique_ptr<MappedMemory> memory_;  ///< null: the host's
    const DxxResourceArguments arguments_;
    const DxxVideoSurface& array_;
    const uint32_t sliceIndex_ = 0;
    std::vector<std::unique_ptr<DxxVideoSurface>> slices_;  ///< from the second one on
    DxxSliceLayout layout_{};
    bool hasMemory_ = false;
    bool isForGpuAlone_ = false;
    bool resident_ = false;
};

/// Null for a surface of another device, whose commands would go elsewhere, and for one without memory.
inline DxxVideoSurface* OfDevice(const GpuDevice& device, DxxVideoSurface* surface) {
    return surface && &surface->Device() == &device && surface->HasMemory() ? surface : nullptr;
}

}  // namespace mmd
