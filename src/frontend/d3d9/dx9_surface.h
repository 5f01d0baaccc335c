#pragma once

#include <memory>

#include "frontend/d3d9/sync_objects.h"
#include "gpu/video_surface.h"
#include "mmd/surface_query.h"
#include "platform/sync.h"

namespace mmd {

/// A surface of the Direct3D 9 host. The host makes its memory, asks the library for this object, and names
/// it by resource and subresource in every callback.
class Dx9VideoSurface : public VideoSurface {
public:
    // The host's entries.
    static Ticket Create(GpuDevice* device, const HostCreateArguments* arguments, uint32_t subresource,
                         HostAllocationRecord* allocation);
    static void Destroy(GpuDevice* device, Ticket ticket);
    static uint32_t LockByHost(GpuDevice* device, Ticket ticket, HostLockArguments* lock);
    static uint32_t UnlockByHost(GpuDevice* device, Ticket ticket, const void* unlock);
    static void SetSize(GpuDevice* device, Ticket ticket, uint64_t size);

    /// The library's surface for one of the host's; null when it has none.
    static Dx9VideoSurface* Find(GpuDevice& device, HostHandle resource, uint32_t subresource);
    /// The surface that takes its place, ready for use.
    static Dx9VideoSurface* ResolveHostBuffer(GpuDevice& device, HostHandle resource, uint32_t subresource);
    /// The same for engines; null where they can't reach it.
    static Dx9VideoSurface* ResolveHostSurface(GpuDevice& device, HostHandle resource, uint32_t subresource);

    Dx9VideoSurface(GpuDevice& device, const HostCreateArguments& arguments, uint32_t subresource,
                    const HostAllocationRecord& allocation);
    ~Dx9VideoSurface() override;

    HostHandle Resource() const { return resource_; }
    uint32_t Subresource() const { return subresource_; }
    /// Engines can't reach an application's system memory.
    bool HasAddress() const { return hasAddress_; }
    /// The host knows the library's surfaces of one or two bytes only by larger pixels.
    uint32_t ElementsInHostPixel() const;
    /// Null until `PrepareSync`.
    std::shared_ptr<SyncObjects> GetSyncObjects() const;

    Status SetupAllocation() override;
    Status RefreshAllocation() override;
    Status Lock(uint32_t flags) override;
    Status Unlock(uint32_t hostFlags = 0) override;

    Status PrepareSync() override;

    void ReportToHost() override;
    void AnnounceUse(uint32_t uses) override;
    void SetColorConversion(const HostColorConversion* conversion) override;
    /// Ties the surface to another one of its device, which then takes its place; null ends that.
    void LinkTo(Dx9VideoSurface* other);

    uint32_t AllocationNumber() const override;
    /// The same, asked once.
    uint32_t CachedAllocationNumber();
    /// Words that the host keeps for the surface; their meaning is the host's business.
    bool IsHostInfo13Set() const;
    uint32_t QueryHostInfo14() const;
    uint32_t QueryHostInfo15() const;

private:
    /// False when the display's plane shows surfaces of another format.
    bool UseOverlayPlane();
    /// Has the host take enough memory for any layout of decode targets. False when there is none.
    bool AskForRoom(HostAllocationRecord& allocation) const;

    uint32_t GetTileMode(uint32_t hostMode) const override;
    uint32_t GetSwizzleMode(uint32_t hostMode) const override;

    template <typename Answer>
    Answer Query(HostSurfaceQuery query) const;
    void SetProperty(const HostAllocationProperty& property);
    /// 0 when the host doesn't tell. Another use may ask again.
    HostHandle AskForAllocation();

    const HostHandle resource_;
    const uint32_t subresource_;
    const bool hasAddress_;
    const SurfaceFormat hostFormat_;
    mutable platform::Mutex layoutLock_;  // several threads may begin to use a surface at a time
    HostHandle allocation_ = 0;           // 0: not known yet
    AllocationLayout layout_;             ///< that the planes were made for
    SurfaceFormat laidOutAs_ = SurfaceFormat::Invalid;
    std::shared_ptr<SyncObjects> syncObjects_;
    bool usesOverlayPlane_ = false;
    uint32_t allocationNumber_ = 0;  // 0: not asked yet
    Ref<Dx9VideoSurface> linked_;
};

}  // namespace mmd
