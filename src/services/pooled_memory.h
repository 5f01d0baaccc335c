#pragma once

#include <cstddef>
#include <vector>

namespace mmd {

// Memory for what comes and goes with each picture: the next one gets what this one has given back.

void* TakePooledMemory(size_t bytes);
void GiveMemoryBack(void* block, size_t bytes) noexcept;
/// For the library's end. Nothing does it when the process ends, since other threads may still be at work.
void FreePooledMemory() noexcept;

/// For objects: class Command : public PooledMemory { ... };
class PooledMemory {
public:
    static void* operator new(size_t bytes) { return TakePooledMemory(bytes); }
    static void operator delete(void* block, size_t bytes) noexcept { GiveMemoryBack(block, bytes); }
};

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
