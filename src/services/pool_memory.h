#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <memory_resource>
#include <new>
#include <utility>

namespace mmd {

/// Memory for what comes and goes again and again: a block that was given back serves the next of its size,
/// and goes with the pool. It keeps no books elsewhere, so memory that isn't there leaves no trace. One
/// thread at a time uses it.
class PoolMemory final : public std::pmr::memory_resource {
public:
    PoolMemory() = default;
    PoolMemory(const PoolMemory&) = delete;
    PoolMemory& operator=(const PoolMemory&) = delete;
    ~PoolMemory() override {
        while (chunks_) ::operator delete(std::exchange(chunks_, chunks_->next));
    }

private:
    /// Stands in a block that nobody uses, and in front of the blocks of a chunk.
    struct alignas(__STDCPP_DEFAULT_NEW_ALIGNMENT__) Link {
        Link* next;
    };

    static size_t SizeOf(size_t bytes) { return std::bit_ceil(std::max(bytes, sizeof(Link))); }

    /// Small blocks come many at once, as some are still in use when the next are wanted.
    void AddBlocks(size_t size, Link*& free) {
        constexpr size_t kChunkBytes = 32'768;
        const size_t count = std::clamp<size_t>(kChunkBytes / size, 1, 32);
        auto* const chunk = static_cast<std::byte*>(::operator new(sizeof(Link) + count * size));
        chunks_ = new (chunk) Link{chunks_};
        for (size_t i = 0; i < count; ++i) free = new (chunk + sizeof(Link) + i * size) Link{free};
    }

    void* do_allocate(size_t bytes, size_t alignment) override {
        if (alignment > alignof(Link)) throw std::bad_alloc();
        const size_t size = SizeOf(bytes);
        Link*& free = free_[static_cast<size_t>(std::countr_zero(size))];
        if (!free) AddBlocks(size, free);
        return std::exchange(free, free->next);
    }
    void do_deallocate(void* place, size_t bytes, size_t) override {
        Link*& free = free_[static_cast<size_t>(std::countr_zero(SizeOf(bytes)))];
        free = new (place) Link{free};
    }
    bool do_is_equal(const std::pmr::memory_resource& other) const noexcept override {
        return this == &other;
    }

    std::array<Link*, 64> free_{};  ///< by the exponent of their size
    Link* chunks_ = nullptr;
};

}  // namespace mmd
