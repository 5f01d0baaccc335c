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

/// What a surface's memory has to be like.
struct MemoryRequest {
    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t rowStep = 2;               ///< as `SurfaceLayout` wants it
    std::span<const uint32_t> heaps{};  ///< the preferred one first; empty: the host chooses
    uint64_t bytes = 0;                 ///< when the format's own layout needs less
    uint64_t alignment = 0;
    bool isLibrarys = false;  ///< whose wishes for heaps hold; applications' surfaces go where they are used
    uint32_t tiling = 0;      ///< the tile or swizzle mode that the host has chosen; 0: row by row
    bool isInTiles = false;   ///< the host has chosen that by itself, and brings no addresses
    bool isProtected = false;
};

/// What a Direct3D 11 host lets the CPU do with a surface that the library wanted for itself.
enum class CpuAccess : uint32_t {
    None = 0,
    Never = 1,
    Writes = 2,  ///< and may throw the old contents away
    Reads = 3,   ///< and writes, but nothing is thrown away
};

/// The host's answers about a surface.
struct SurfaceFacts {
    mmd::Ticket library = mmd::Ticket::None;  ///< the library's half
    HostHandle allocation = 0;
    uint64_t address = 0;
    uint64_t bytes = 0;
    uint32_t heap = 0;
    SurfaceLayout layout{};
    uint32_t tiling = 0;
    bool isInTiles = false;
    std::array<uint32_t, 3> hostWords{};  ///< queries 13, 14 and 15
    SurfaceHandle link{};                 ///< the surface that the library tied to this one
    bool convertsColors = false;
    bool isProtected = false;           ///< neither the CPU nor work that isn't protected, too, reads it
    std::optional<CpuAccess> access{};  ///< empty where nobody asked for a certain one
};

struct LockMode {
    bool discard = false;  ///< the old contents may go: never waits
    bool wait = true;
    bool overwrites = false;  ///< a discarding lock shows that the old contents are gone
};

/// Video memory as the host hands it out: resources with their surfaces, each in an allocation of its own.
/// Locks and queries name the resource, references in commands the allocation.
class Allocations {
public:
    Allocations(const HostDescription& description, Gpu& gpu, Journal& journal, FaultPlan& faults);

    /// The surfaces get their memory from `Place`.
    HostHandle CreateResource(uint32_t surfaces);
    void DestroyResource(HostHandle resource);
    size_t CountSurfaces(HostHandle resource);
    /// Puts pictures into tiles if the host likes them so.
    void ChooseTiles(MemoryRequest& request) const;
    /// False when no heap has room.
    bool Place(SurfaceHandle surface, const MemoryRequest& request);

    /// Empty, and a misuse, when there is no such surface.
    std::optional<SurfaceFacts> Find(SurfaceHandle surface);
    /// Changes what the host remembers of a surface; its memory stays.
    bool Change(SurfaceHandle surface, const std::function<void(SurfaceFacts&)>& change);

    std::vector<HostHandle> AllocationsOf(HostHandle resource);
    /// The library's names for the surfaces of a resource.
    std::vector<mmd::Ticket> LibrarySurfaces(HostHandle resource);

    /// The surface's bytes once the GPU is done with them; null when it is busy and the caller won't wait,
    /// and when it is protected.
    void* Lock(SurfaceHandle surface, LockMode mode);
    bool Unlock(SurfaceHandle surface);
    /// Looks at a surface without a lock, as soon as the GPU is done with it.
    std::optional<SurfaceView> View(SurfaceHandle surface);
    std::optional<SurfaceView> ViewAllocation(HostHandle allocation);
    /// Whose memory it is; none, and a misuse, when there is no such allocation.
    SurfaceHandle SurfaceOf(HostHandle allocation);
    /// The GPU's number of an allocation; empty, and a misuse, when there is none.
    std::optional<uint32_t> MemoryOf(HostHandle allocation);
    /// Commands that name these allocations are on their way to the GPU, and then have this number.
    void BeginUse(std::span<const HostHandle> allocations);
    void EndUse(std::span<const HostHandle> allocations, uint64_t number);

    /// Names what is left.
    std::vector<std::string> Leftovers();

private:
    struct Surface {
        SurfaceFacts facts;
        uint32_t memory = 0;  ///< the GPU's number
        std::span<std::byte> bytes;
        bool isHidden = false;  ///< from the CPU: the library has wished for such memory
        int locks = 0;
        int submitting = 0;
        std::vector<uint64_t> uses{};  ///< numbers of work that may not be done yet
    };

    // With lock_ held.
    Surface* FindSurface(SurfaceHandle surface);
    bool IsBusy(const Surface& surface) const;
    bool TakeMemory(Surface& surface, uint64_t bytes, uint64_t alignment);
    void GiveMemoryBack(Surface& surface);

    /// Returns with the lock held once the GPU is done with the surface; null when it is gone.
    Surface* WaitFor(SurfaceHandle surface, std::unique_lock<std::mutex>& lock);

    Gpu& gpu_;
    Journal& journal_;
    FaultPlan& faults_;
    const bool tilesPictures_;

    std::mutex lock_;  ///< guards everything below; never held while the GPU works
    std::condition_variable submitted_;
    uint64_t lastUse_ = 0;       ///< the newest submission
    uint64_t refusedAfter_ = 0;  ///< the newest one when a caller last heard that a surface is busy
    std::array<uint64_t, 4> room_;
    HandleTable<std::vector<HostHandle>, HandleKind::Resource> resources_;
    HandleTable<Surface, HandleKind::Allocation> surfaces_;
};

}  // namespace sim
