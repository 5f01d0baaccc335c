#include "services/pooled_memory.h"

#include <algorithm>
#include <array>
#include <bit>
#include <mutex>
#include <new>
#include <type_traits>
#include <utility>

#include "platform/sync.h"

namespace mmd {
namespace {

/// Returns the block size for an allocation. There are only few sizes, so that most blocks can be reused.
size_t SizeFor(size_t bytes) { return std::bit_ceil(std::max<size_t>(bytes, 64)); }

/// The blocks that were released, and wait for another use: up to 64. Each that is added then replaces one of
/// the others, by turns, whose memory the caller frees.
class Shelf {
public:
    void Clear() {
        const std::scoped_lock lock(lock_);
        for (Block& block : blocks_) ::operator delete(std::exchange(block, {}).memory);
    }

    /// Returns a block of this size, or null if there is none.
    void* Take(size_t size) {
        const std::scoped_lock lock(lock_);
        const auto found = std::ranges::find(blocks_, size, &Block::size);
        return found != blocks_.end() ? std::exchange(*found, {}).memory : nullptr;
    }
    /// Stores a block. Returns an older one that it replaces and that has to be freed, or null.
    void* Put(void* memory, size_t size) {
        const std::scoped_lock lock(lock_);
        auto place = std::ranges::find(blocks_, size_t{0}, &Block::size);
        if (place == blocks_.end()) place = blocks_.begin() + next_++ % blocks_.size();
        return std::exchange(*place, {memory, size}).memory;
    }

private:
    struct Block {
        void* memory = nullptr;
        size_t size = 0;  ///< in bytes; 0: there is no block here
    };

    platform::Mutex lock_;
    std::array<Block, 64> blocks_{};
    size_t next_ = 0;  ///< which block is replaced next
};
constinit Shelf shelf;
static_assert(std::is_trivially_destructible_v<Shelf>);

}  // namespace

void* TakePooledMemory(size_t bytes) {
    const size_t size = SizeFor(bytes);
    void* const block = shelf.Take(size);
    return block ? block : ::operator new(size);
}

void GiveMemoryBack(void* block, size_t bytes) noexcept {
    ::operator delete(shelf.Put(block, SizeFor(bytes)));
}

void FreePooledMemory() noexcept { shelf.Clear(); }

}  // namespace mmd
