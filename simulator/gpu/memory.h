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

/// Where one plane of a surface lies inside its allocation.
struct PlaneLayout {
    /// RGB of a byte for each colour, and a fourth byte.
    enum class Rgb : uint8_t { None, BlueFirst, RedFirst };

    uint64_t offset = 0;  // bytes from the start of the allocation
    uint32_t pitch = 0;   // bytes from one row to the next
    uint32_t height = 0;  // rows
    Rgb rgb = Rgb::None;
    /// Bytes of an element where the plane lies in tiles; 0: row by row. The simulator keeps rows all the
    /// same: whoever sees the tiles as they are gets those, and for others it's a fault.
    uint32_t tiledElement = 0;
};

/// Where byte `x` of row `y` lies in a tiled plane, counted from the plane's address.
using PlaneTiles = std::function<uint64_t(uint64_t address, uint32_t x, uint32_t y, uint32_t pitch)>;

/// A range of GPU memory. The bytes are what the CPU sees of it; they start out as zeros.
struct Allocation {
    uint32_t id = 0;  // never 0 and never used again
    uint64_t address = 0;
    std::span<std::byte> bytes;
};

/// GPU memory: allocations with 64-bit GPU addresses that never move. An address outside of them belongs to
/// nothing, and unmapped gaps keep an overrun from reaching the neighbour. Any thread may call.
class Memory {
public:
    static constexpr uint64_t kFirstAddress = uint64_t{1} << 32;  // below: addresses divided by 256
    static constexpr uint64_t kEndAddress = uint64_t{1} << 40;    // some packets carry only 40 bits
    static constexpr uint64_t kGranularity = 0x10000;

    /// An allocation with its layout note. Whoever holds one keeps the memory alive, freed or not.
    struct Block : Allocation {
        std::vector<PlaneLayout> planes;
        std::shared_ptr<std::byte> storage;
        bool isProtected = false;  // only protected work reads and writes it
    };
    using Pin = std::shared_ptr<const Block>;

    /// The GPU address is a multiple of `alignment` (a power of two) and of 64 KiB. Throws std::bad_alloc
    /// when the address space or the computer's own memory is used up.
    Allocation Allocate(uint64_t bytes, uint64_t alignment = kGranularity, bool isProtected = false);

    /// Work submitted before keeps the memory until it has run.
    void Free(uint32_t id);

    /// Notes how the planes of the surface in this allocation lie, for descriptors that carry no pitch.
    void SetPlanes(uint32_t id, std::vector<PlaneLayout> planes);

    /// The simulator knows no tiles: whoever wants programs to read and write them brings this, before any
    /// work.
    void SetTiles(PlaneTiles tiles) { tiles_ = std::move(tiles); }
    const PlaneTiles& Tiles() const { return tiles_; }

    /// The bytes from `address` on; empty unless all of them lie in one allocation.
    std::span<std::byte> Resolve(uint64_t address, uint64_t bytes) const;

    /// Null when there is no such allocation.
    Pin Find(uint32_t id) const;
    Pin FindAt(uint64_t address) const;

    /// What lies in memory now, by address.
    std::vector<Pin> All() const;

    /// Memory that was never touched takes time with the first touch, which measurements don't want. No work
    /// may run.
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
