#include "simulator/gpu/memory.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <sanitizer/asan_interface.h>
#include <sys/mman.h>
#include <utility>

namespace sim {
namespace {

constexpr uint64_t kPage = 4096;  // of the CPU; allocations start and end with whole pages

uint64_t RoundUp(uint64_t value, uint64_t unit) { return (value + unit - 1) / unit * unit; }

/// Maps new pages, which cost nothing until they are accessed. The page after them is inaccessible, so that
/// overruns crash.
std::byte* Map(uint64_t used) {
    const uint64_t mapped = used + kPage;
    void* const memory =
        mmap(nullptr, mapped, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (memory == MAP_FAILED) throw std::bad_alloc();
    auto* const start = static_cast<std::byte*>(memory);
    mprotect(start + used, kPage, PROT_NONE);
    return start;
}

/// A pool of freed memory, for the next allocation of the same size: clearing it is faster than the first
/// access to new pages. With the address sanitizer, any access to pooled memory is an error.
class FreedMemory {
public:
    static FreedMemory& Get() {
        static FreedMemory& memory =
            *new FreedMemory;  // never destroyed, as threads may still use it when the process ends
        return memory;
    }

    /// Returns cleared memory of this size, or null if there is none.
    std::byte* Take(uint64_t used) {
        Piece piece;
        {
            const std::scoped_lock lock(mutex_);
            const auto found = std::ranges::find(pieces_, used, &Piece::used);
            if (found == pieces_.end() || !found->start) return nullptr;
            piece = std::exchange(*found, {});
        }
        ASAN_UNPOISON_MEMORY_REGION(piece.start, used);
        std::memset(piece.start, 0, used);
        return piece.start;
    }
    void Keep(std::byte* start, uint64_t used) {
        constexpr uint64_t kLargest = 2 << 20;
        Piece oldest{start, used};
        ASAN_POISON_MEMORY_REGION(start, used);
        if (used <= kLargest) {
            const std::scoped_lock lock(mutex_);
            std::swap(oldest, pieces_[next_++ % pieces_.size()]);
        }
        if (!oldest.start) return;
        ASAN_UNPOISON_MEMORY_REGION(oldest.start, oldest.used);
        munmap(oldest.start, oldest.used + kPage);
    }

private:
    struct Piece {
        std::byte* start = nullptr;
        uint64_t used = 0;
    };

    std::mutex mutex_;
    std::array<Piece, 128> pieces_;
    size_t next_ = 0;
};

std::shared_ptr<std::byte> MakeStorage(uint64_t bytes) {
    const uint64_t used = RoundUp(bytes, kPage);
    std::byte* start = FreedMemory::Get().Take(used);
    if (!start) start = Map(used);
    ASAN_POISON_MEMORY_REGION(start + bytes, used - bytes);
    return {start, [=](std::byte*) { FreedMemory::Get().Keep(start, used); }};
}

}  // namespace

Allocation Memory::Allocate(uint64_t bytes, uint64_t alignment, bool isProtected) {
    if (bytes > kEndAddress) throw std::bad_alloc();
    auto block = std::make_shared<Block>();
    block->storage = MakeStorage(bytes);
    block->bytes = {block->storage.get(), bytes};
    block->isProtected = isProtected;

    std::unique_lock lock(mutex_);
    block->address = PlaceFor(bytes, std::max(alignment, kGranularity));
    block->id = ++lastId_;
    byAddress_.emplace(block->address, block);
    addresses_.emplace(block->id, block->address);
    nextAddress_ = block->address + RoundUp(bytes, kGranularity) + kGranularity;
    return *block;
}

/// Finds free addresses. They are only reused after the whole range was used once, so that stale addresses
/// hit nothing for a long time.
uint64_t Memory::PlaceFor(uint64_t bytes, uint64_t alignment) const {
    const uint64_t needed = RoundUp(bytes, kGranularity) + kGranularity;
    for (uint64_t start : {nextAddress_, kFirstAddress}) {
        uint64_t address = RoundUp(start, alignment);
        for (auto next = byAddress_.lower_bound(start); next != byAddress_.end(); ++next) {
            if (address + needed <= next->first) break;
            address = RoundUp(next->first + next->second->bytes.size() + kGranularity, alignment);
        }
        if (address + needed <= kEndAddress) return address;
    }
    throw std::bad_alloc();
}

void Memory::Free(uint32_t id) {
    Pin freed;  // freed after the lock is released
    std::unique_lock lock(mutex_);
    if (const auto known = addresses_.find(id); known != addresses_.end()) {
        const auto at = byAddress_.find(known->second);
        freed = std::move(at->second);
        byAddress_.erase(at);
        addresses_.erase(known);
    }
    lock.unlock();
}

void Memory::SetPlanes(uint32_t id, std::vector<PlaneLayout> planes) {
    std::unique_lock lock(mutex_);
    const auto known = addresses_.find(id);
    if (known == addresses_.end()) return;
    Pin& pin = byAddress_.at(known->second);
    auto changed = std::make_shared<Block>(*pin);  // running work keeps the layout that it started with
    changed->planes = std::move(planes);
    pin = std::move(changed);
}

std::span<std::byte> Memory::Resolve(uint64_t address, uint64_t bytes) const {
    const Pin pin = FindAt(address);
    if (!pin || bytes > pin->bytes.size() - (address - pin->address)) return {};
    return pin->bytes.subspan(address - pin->address, bytes);
}

Memory::Pin Memory::Find(uint32_t id) const {
    std::shared_lock lock(mutex_);
    const auto known = addresses_.find(id);
    return known == addresses_.end() ? nullptr : byAddress_.at(known->second);
}

Memory::Pin Memory::FindAt(uint64_t address) const {
    std::shared_lock lock(mutex_);
    auto next = byAddress_.upper_bound(address);
    if (next == byAddress_.begin()) return nullptr;
    const Pin& pin = std::prev(next)->second;
    return address - pin->address < pin->bytes.size() ? pin : nullptr;
}

std::vector<Memory::Pin> Memory::All() const {
    std::shared_lock lock(mutex_);
    std::vector<Pin> all;
    for (const auto& [address, block] : byAddress_) all.push_back(block);
    return all;
}

void Memory::Touch() const {
    std::shared_lock lock(mutex_);
    for (const auto& [address, block] : byAddress_) {
        for (size_t at = 0; at < block->bytes.size(); at += kPage) {
            volatile std::byte& first = block->bytes[at];
            first = first;
        }
    }
}

}  // namespace sim
