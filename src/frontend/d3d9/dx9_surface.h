#pragma once

#include <memory>

#include "frontend/d3d9/sync_objects.h"
#include "gpu/video_surface.h"
#include "mmd/surface_query.h"
#include "platform/sync.h"

namespace mmd {

/// A surface of the Direct3D 9 host, of an application or of the library. When the host makes a surface, it
/// has the library make this object, which says how the memory has to be, and allocates the memory
/// afterwards. Callbacks name the surface by the host's resource and the index in it (subresource).
class Dx9VideoSurface : public VideoSurface {
public:
    // Entries for the host (mmd/host_interface.h).
    /// Makes the library's half of a surface, and writes to `allocation` what memory the host must allocate.
    static Ticket Create(GpuDevice* device, const HostCreateArguments* arguments, uint32_t subresource,
                         HostAllocationRecord* allocation);
    static void Destroy(GpuDevice* device, Ticket ticket);
    /// Gives the application a copy of a surface that the host can't map; `UnlockByHost` writes it back.
    static uint32_t LockByHost(GpuDevice* device, Ticket ticket, HostLockArguments* lock);
    static uint32_t UnlockByHost(GpuDevice* device, Ticket ticket, const void* unlock);
    static void SetSize(GpuDevice* device, Ticket ticket, uint64_t size);  ///< bytes, for statistics

    /// The library's surface for one of the host's; null if there is none on this device.
    static Dx9VideoSurface* Find(GpuDevice& device, HostHandle resource, uint32_t subresource);
    /// That surface with its planes set up, or the one to which it is linked (`RedirectTo`); null if that
    /// fails. The GPU may have no access to its memory.
    static Dx9VideoSurface* FindForCpu(GpuDevice& device, HostHandle resource, uint32_t subresource);
    /// The same for use by the GPU; null if it has no access to the memory.
    static Dx9VideoSurface* FindForGpu(GpuDevice& device, HostHandle resource, uint32_t subresource);

    Dx9VideoSurface(GpuDevice& device, const HostCreateArguments& arguments, uint32_t subresource,
                    const HostAllocationRecord& allocation);
    ~Dx9VideoSurface() override;

    HostHandle Resource() const { return resource_; }
    uint32_t Subresource() const { return subresource_; }
    /// Whether the surface has a GPU address. An application's system memory has none.
    bool HasAddress() const { return hasAddress_; }
    /// Elements in a pixel of the host: 4 in `X8` and 2 in `XX88`, which it makes with 32-bit pixels; else 1.
    uint32_t ElementsInHostPixel() const;
    /// Synchronisation objects for surfaces that graphics and video engines share; null before `PrepareSync`.
    std::shared_ptr<SyncObjects> GetSyncObjects() const;

    Status SetupAllocation() override;
    Status RefreshAllocation() override;
    Status Lock(uint32_t flags) override;
    Status Unlock(uint32_t hostFlags = 0) override;

    Status PrepareSync() override;

    void ReportToHost() override;
    void AnnounceUse(uint32_t uses) override;
    void SetColorConversion(const HostColorConversion* conversion) override;
    /// From now on, `FindForCpu` finds another surface of the device for this one; null ends that.
    /// Nothing in the library links surfaces.
    void RedirectTo(Dx9VideoSurface* other);

    uint32_t AllocationNumber() const override;
    /// The allocation's number, for which the host is only asked once.
    uint32_t CachedAllocationNumber();
    /// Values that the host keeps for the surface. Only the host knows their meaning.
    bool IsHostInfo13Set() const;
    uint32_t QueryHostInfo14() const;
    uint32_t QueryHostInfo15() const;

private:
    bool UseOverlayPlane();
    bool AskForLayoutMemory(HostAllocationRecord& allocation) const;

    uint32_t GetTileMode(uint32_t hostMode) const override;

    template <typename Answer>
    Answer Query(HostSurfaceQuery query) const;
    void SetProperty(const HostAllocationProperty& property);
    /// Handle of the surface's memory; 0: the host doesn't answer, and is asked again next time.
    HostHandle AskForAllocation();
    bool AskForLayout(AllocationLayout& layout);

    const HostHandle resource_;
    const uint32_t subresource_;
    const bool hasAddress_;
    const SurfaceFormat hostFormat_;      ///< format with which the host has made the surface
    mutable platform::Mutex layoutLock_;  // several threads may begin to use a surface at a time
    HostHandle allocation_ = 0;           // 0: not known yet
    AllocationLayout layout_;             ///< memory layout for which the planes were made
    SurfaceFormat laidOutAs_ = SurfaceFormat::Invalid;  ///< format for which the planes were made
    std::shared_ptr<SyncObjects> syncObjects_;
    bool usesOverlayPlane_ = false;  ///< the display's plane is released with the surface
    uint32_t allocationNumber_ = 0;  // 0: not asked yet
    Ref<Dx9VideoSurface> linked_;    ///< stands in for this surface; null: none does
};

}  // namespace mmd
