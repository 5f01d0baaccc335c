#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "simulator/gpu/gpu.h"
#include "simulator/host/description.h"
#include "simulator/host/faults.h"
#include "simulator/host/handles.h"
#include "simulator/host/journal.h"
#include "simulator/host/surface_layout.h"

namespace sim {

/// What the memory of a surface must be like.
struct MemoryRequest {
    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t rowStep = 2;               ///< see `SurfaceLayout`
    std::span<const uint32_t> heaps{};  ///< by preference; empty: the host chooses
    uint64_t bytes = 0;                 ///< least size; 0: what the format's layout needs
    uint64_t alignment = 0;
    bool isLibrarys = false;  ///< the library has created it, and `heaps` decides whether the CPU may lock it
    uint32_t tiling = 0;      ///< tile mode, or swizzle mode from family 141 on; 0: linear
    bool isInTiles =
        false;  ///< `ChooseTiles` has set `tiling`; the bytes stay linear, but the CPU mustn't lock them
    bool isProtected = false;
};

/// What a Direct3D 11 host lets the CPU do with a surface that the library has created.
enum class CpuAccess : uint32_t {
    None = 0,
    Never = 1,
    Writes = 2,  ///< may also discard the old contents
    Reads = 3,   ///< also writes, but can't discard the contents
};

/// What the host knows of a surface, and tells the library when that asks.
struct SurfaceFacts {
    mmd::Ticket library = mmd::Ticket::None;  ///< the library's name for it
    HostHandle allocation = 0;
    uint64_t address = 0;
    uint64_t bytes = 0;
    uint32_t heap = 0;
    SurfaceLayout layout{};
    uint32_t tiling = 0;
    bool isInTiles = false;
    std::array<uint32_t, 3> hostWords{};  ///< answers to `HostSurfaceQuery::Word13` to `Word15`
    SurfaceHandle link{};  ///< surface that the library has linked to it (`HostSetAllocationProperty`)
    bool convertsColors = false;
    bool isProtected = false;           ///< only protected GPU work may read it, and never the CPU
    std::optional<CpuAccess> access{};  ///< empty for surfaces of applications
};

/// How the CPU wants to access a surface.
struct LockMode {
    bool discard =
        false;         ///< the old contents aren't needed: a busy surface gets new memory instead of waiting
    bool wait = true;  ///< until the GPU has finished with the surface; else the lock fails
    bool overwrites =
        false;  ///< a discarding lock fills the memory with 0xDD, to expose callers that still read it
};

/// The host's video memory manager. A resource has one or more surfaces, each with an allocation of GPU
/// memory. The library uses the resource's handle for locks and queries, and the allocation's in its
/// commands. As in real hosts, locks wait for the GPU. Whatever a real host would crash or hang on is
/// reported as a misuse.
class Allocations {
public:
    Allocations(const HostDescription& description, Gpu& gpu, Journal& journal, FaultPlan& faults);

    /// Creates a resource with `surfaces` surfaces, which have no memory until `Place`.
    HostHandle CreateResource(uint32_t surfaces);
    void DestroyResource(HostHandle resource);
    size_t CountSurfaces(HostHandle resource);
    /// Has the host tile a picture's surface, if the host does that (`HostDescription::tilesPictures`) and
    /// the format is one for pictures. It sets `tiling` and `isInTiles` of the request.
    void ChooseTiles(MemoryRequest& request) const;
    /// Allocates a surface's memory in the first heap with enough space. Returns false if there is none, or
    /// if a test has planned the failure.
    bool Place(SurfaceHandle surface, const MemoryRequest& request);

    /// Returns what is known of a surface. If it doesn't exist, that is a misuse, and the result empty.
    std::optional<SurfaceFacts> Find(SurfaceHandle surface);
    /// Lets `change` edit what the host knows of a surface. Its memory stays.
    bool Change(SurfaceHandle surface, const std::function<void(SurfaceFacts&)>& change);

    std::vector<HostHandle> AllocationsOf(HostHandle resource);
    /// The library's names for the surfaces of a resource.
    std::vector<mmd::Ticket> LibrarySurfaces(HostHandle resource);

    /// Returns the surface's bytes once the GPU has finished with them. Null if the surface is protected, or
    /// if it is busy and the caller doesn't want to wait.
    void* Lock(SurfaceHandle surface, LockMode mode);
    bool Unlock(SurfaceHandle surface);
    /// Gives tests and the host itself access to a surface without a lock, once the GPU has finished with it.
    std::optional<SurfaceView> View(SurfaceHandle surface);
    std::optional<SurfaceView> ViewAllocation(HostHandle allocation);
    /// Returns the surface that an allocation belongs to. If there is no such allocation, that is a misuse,
    /// and the result empty.
    SurfaceHandle SurfaceOf(HostHandle allocation);
    /// Returns the GPU's number of an allocation. If there is none, that is a misuse, and the result empty.
    std::optional<uint32_t> MemoryOf(HostHandle allocation);
    /// Marks allocations as busy while commands that use them are being submitted. `EndUse` passes the number
    /// that the GPU has given to this work, and they are busy until it is done.
    void BeginUse(std::span<const HostHandle> allocations);
    void EndUse(std::span<const HostHandle> allocations, uint64_t number);

    /// Describes all resources that still exist, for reports of leaks.
    std::vector<std::string> Leftovers();

private:
    struct Surface {
        SurfaceFacts facts;
        uint32_t memory = 0;  ///< the GPU's number of the allocation; 0: none
        std::span<std::byte> bytes;
        bool isHidden = false;  ///< in memory that the CPU can't access, as the library has asked for
        int locks = 0;
        int submitting = 0;            ///< submissions between `BeginUse` and `EndUse`
        std::vector<uint64_t> uses{};  ///< numbers of submissions that may not be done yet
    };

    // With lock_ held.
    Surface* FindSurface(SurfaceHandle surface);
    bool IsBusy(const Surface& surface) const;
    bool TakeMemory(Surface& surface, uint64_t bytes, uint64_t alignment);
    void GiveMemoryBack(Surface& surface);

    /// Waits until the GPU has finished with a surface, without holding the lock meanwhile. Returns with the
    /// lock held; null if the surface is gone.
    Surface* WaitFor(SurfaceHandle surface, std::unique_lock<std::mutex>& lock);

    Gpu& gpu_;
    Journal& journal_;
    FaultPlan& faults_;
    const bool tilesPictures_;

    std::mutex lock_;  ///< guards everything below; never held while the GPU works
    std::condition_variable submitted_;
    uint64_t lastUse_ = 0;          ///< number of the newest submission
    uint64_t refusedAfter_ = 0;     ///< `lastUse_` when a lock last failed because the surface was busy
    std::array<uint64_t, 4> room_;  ///< free bytes of each heap
    HandleTable<std::vector<HostHandle>, HandleKind::Resource> resources_;
    HandleTable<Surface, HandleKind::Allocation> surfaces_;
};

}  // namespace sim
