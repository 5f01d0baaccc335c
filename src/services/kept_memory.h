#pragma once

#include <cstddef>
#include <vector>

namespace mmd {

// Memory for what comes and goes with each picture: the next one gets what this one has given back.

void* TakeKeptMemory(size_t bytes);
void GiveMemoryBack(void* block, size_t bytes) noexcept;
/// For the library's end. Nothing does it when the process ends, since other threads may still be at work.
void FreeKeptMemory() noexcept;

/// For objects: class Command : public KeptMemory { ... };
class KeptMemory {
public:
    static void* operator new(size_t bytes) { return TakeKeptMemory(bytes); }
    static void operator delete(void* block, size_t bytes) noexcept { GiveMemoryBack(block, bytes); }
};

template <typename T>
struct KeptAllocator {
    using value_type = T;

    KeptAllocator() = default;
    template <typename U>
    KeptAllocator(const KeptAllocator<U>&) {}

    T* allocate(size_t count) { return static_cast<T*>(TakeKeptMemory(count * sizeof(T))); }
    void deallocate(T* block, size_t count) noexcept { GiveMemoryBack(block, count * sizeof(T)); }
    bool operator==(const KeptAllocator&) const = default;
};
template <typename T>
using KeptList = std::vector<T, KeptAllocator<T>>;

}  // namespace mmd
