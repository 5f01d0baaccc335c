#pragma once

#include <memory>
#include <vector>

#include "frontend/d3d11/mapped_memory.h"
#include "gpu/video_surface.h"

namespace mmd {

class DxxDevice;

/// A surface of a Direct3D 11 host: a resource, which is also its first slice, or one of its further slices.
/// The host has the library make this object first, allocates memory later, and may move it (`SetLayout`).
class DxxVideoSurface final : public VideoSurface {
public:
    DxxVideoSurface(DxxDevice& device, const DxxResourceArguments& arguments, SurfaceFormat format);
    /// A buffer in memory that the library has allocated itself.
    DxxVideoSurface(DxxDevice& device, uint32_t width, uint32_t height, std::unique_ptr<MappedMemory> memory);
    ~DxxVideoSurface() override;

    /// Slice 0 is the resource itself. Null if the slice doesn't exist or isn't open.
    DxxVideoSurface* Slice(uint32_t index);
    /// Makes the object for a further slice. Null if the resource has no such slice.
    DxxVideoSurface* OpenSlice(uint32_t index, uint32_t width, uint32_t height);
    void CloseSlice(uint32_t index);
    /// The host reports where the slice's memory lies from now on, also while the slice is locked.
    Status SetLayout(const DxxSliceLayout& layout);

    /// Of the resource.
    HostHandle Resource() const { return arguments_.resource; }
    /// False until the host has allocated memory.
    bool HasMemory() const { return hasMemory_; }
    /// Whether the library has allocated the memory itself, not the host.
    bool HasOwnMemory() const { return memory_ != nullptr; }
    const DxxResourceArguments& Arguments() const { return arguments_; }
    HostHandle Allocation() const { return layout_.allocation; }
    /// That of the resource's first slice.
    HostHandle ArrayAllocation() const { return array_.Allocation(); }
    uint32_t SliceIndex() const { return sliceIndex_; }
    /// The host allocates enough memory for any layout of the library's.
    void AllowOwnLayout() { allowsOwnLayout_ = true; }
    void SetForGpuAlone() { isForGpuAlone_ = true; }  ///< the host refuses all locks

    Status SetupAllocation() override;
    Status Lock(uint32_t flags) override;
    Status Unlock(uint32_t hostFlags = 0) override;

    /// This host synchronises engines without further objects.
    Status PrepareSync() override { return Status::Ok; }
    void BeginGraphicsUse() override;
    void EndGraphicsUse() override;

    uint32_t AllocationNumber() const override { return layout_.allocationNumber; }
    bool TenBitsBeginWithRed() const override { return true; }  // ten-bit RGB of this host does
    bool IsForGpuAlone() const override { return isForGpuAlone_; }

private:
    /// Makes a further slice of a resource.
    DxxVideoSurface(DxxVideoSurface& array, uint32_t index, uint32_t width, uint32_t height);

    uint32_t GetTileMode(uint32_t layoutMode) const override;
    const DxxDevice& Host() const;

    const std::unique_ptr<MappedMemory> memory_;  ///< null: the host's
    const DxxResourceArguments arguments_;
    const DxxVideoSurface& array_;  ///< the resource, which is slice 0; may be this object
    const uint32_t sliceIndex_ = 0;
    std::vector<std::unique_ptr<DxxVideoSurface>> slices_;  ///< from slice 1 on; null: not open
    DxxSliceLayout layout_{};
    bool hasMemory_ = false;
    bool isForGpuAlone_ = false;
    bool resident_ = false;  ///< the host keeps it in GPU memory for graphics
};

/// Returns the surface if it belongs to the device and has memory; else null. Commands for a surface of
/// another device would go to the wrong context.
inline DxxVideoSurface* OfDevice(const GpuDevice& device, DxxVideoSurface* surface) {
    return surface && &surface->Device() == &device && surface->HasMemory() ? surface : nullptr;
}

}  // namespace mmd
