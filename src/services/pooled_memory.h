#pragma once

#include <cstddef>
#include <vector>

namespace mmd {

// Memory for objects that are created and destroyed for each picture: it's reused instead of being freed.

void* TakePooledMemory(size_t bytes);
/// Returns a block to the pool. `bytes` is the size that it was requested with.
void GiveMemoryBack(void* block, size_t bytes) noexcept;
/// Frees the blocks in the pool when the library is detached. At the end of the process it isn't called, as
/// other threads may still be running.
void FreePooledMemory() noexcept;

/// Base for classes whose objects lie in pooled memory: `class Command : public PooledMemory { ... };`
class PooledMemory {
public:
    static void* operator new(size_t bytes) { return TakePooledMemory(bytes); }
    static void operator delete(void* block, size_t bytes) noexcept { GiveMemoryBack(block, bytes); }
};

/// An allocator for containers, such as `PooledVector`.
template <typename T>
struct PooledAllocator {
    using value_type = T;

    PooledAllocator() = default;
    template <typename U>
    PooledAllocator(const PooledAllocator<U>&) {}

    T* allocate(size_t count) { return static_cast<T*>(TakePooledMemory(count * sizeof(T))); }
    void deallocate(T* block, size_t count) noexcept { GiveMemoryBack(block, count * sizeof(T)); }
    bool operator==(const PooledAllocator&) const = default;
};
template <typename T>
using PooledVector = std::vector<T, PooledAllocator<T>>;

}  // namespace mmd
