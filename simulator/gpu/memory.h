#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <shared_mutex>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

namespace sim {

/// Where a plane of a surface is in its allocation. The host reports it, since some descriptors have no
/// pitch.
struct PlaneLayout {
    /// Order of the colours in 32-bit RGB; `None` for other formats.
    enum class Rgb : uint8_t { None, BlueFirst, RedFirst };

    uint64_t offset = 0;  // bytes from the start of the allocation
    uint32_t pitch = 0;   // bytes from one row to the next
    uint32_t height = 0;  // rows
    Rgb rgb = Rgb::None;
    /// Bytes of an element if the plane is tiled; 0: linear. The simulator stores even tiled planes as linear
    /// ones: code that accesses them as tiled gets the linear data, and any other access is a fault.
    uint32_t tiledElement = 0;
};

/// Returns the offset of byte `x` of row `y` in a tiled plane, from the plane's address.
using PlaneTiles = std::function<uint64_t(uint64_t address, uint32_t x, uint32_t y, uint32_t pitch)>;

/// A range of GPU memory, with the CPU's view of it. New memory is zero.
struct Allocation {
    uint32_t id = 0;  // never 0, and never reused
    uint64_t address = 0;
    std::span<std::byte> bytes;
};

/// GPU memory: allocations with 64-bit GPU addresses, which never move. There are unmapped gaps between them,
/// so that an overrun doesn't reach the neighbour. Any thread may call.
class Memory {
public:
    static constexpr uint64_t kFirstAddress =
        uint64_t{1} << 32;  // some fields hold addresses divided by 256, which are below this
    static constexpr uint64_t kEndAddress = uint64_t{1} << 40;  // some packets carry only 40 bits
    static constexpr uint64_t kGranularity = 0x10000;

    /// An allocation with the layout of its planes. The memory stays alive as long as there is a `Pin`, even
    /// after `Free`.
    struct Block : Allocation {
        std::vector<PlaneLayout> planes;
        std::shared_ptr<std::byte> storage;
        bool isProtected = false;  // only protected work may access it
    };
    using Pin = std::shared_ptr<const Block>;

    /// Allocates memory. Its GPU address is a multiple of 64 KiB and of `alignment`, a power of two. Throws
    /// std::bad_alloc if there are no addresses left, or if the computer has no memory left.
    Allocation Allocate(uint64_t bytes, uint64_t alignment = kGranularity, bool isProtected = false);

    /// Frees an allocation. Work that was submitted before keeps the memory until it has run.
    void Free(uint32_t id);

    /// Sets the layout of the surface in this allocation, for descriptors without a pitch.
    void SetPlanes(uint32_t id, std::vector<PlaneLayout> planes);

    /// Sets the tiling of surfaces that a test or program tiles itself. To be called before any work; without
    /// it, access to such surfaces is a fault.
    void SetTiles(PlaneTiles tiles) { tiles_ = std::move(tiles); }
    const PlaneTiles& Tiles() const { return tiles_; }

    /// Returns the bytes from `address` on; empty unless all of them are in one allocation.
    std::span<std::byte> Resolve(uint64_t address, uint64_t bytes) const;

    /// Null if there is no such allocation.
    Pin Find(uint32_t id) const;
    Pin FindAt(uint64_t address) const;

    /// All allocations, by address.
    std::vector<Pin> All() const;

    /// Accesses each page once, which takes longest the first time, so that measurements don't include it. No
    /// work may be running.
    void Touch() const;

private:
    uint64_t PlaceFor(uint64_t bytes, uint64_t alignment) const;

    mutable std::shared_mutex mutex_;
    std::map<uint64_t, Pin> byAddress_;
    std::unordered_map<uint32_t, uint64_t> addresses_;  // of each id
    uint64_t nextAddress_ = kFirstAddress;
    uint32_t lastId_ = 0;
    PlaneTiles tiles_;
};

}  // namespace sim
