/*
 * Replaces the program's global new and delete, so that a test can make a chosen allocation fail.
 * A FailingHeap sets a countdown that Allocate decreases, and its destructor ends the failures.
 * This state belongs to one thread: other threads allocate normally, and the object must be
 * destroyed on the thread that made it.
 */
#include "support/failing_heap.h"

#include <cstdlib>
#include <new>

#include "simulator/host/journal.h"

namespace {

thread_local size_t allocations = 0;     ///< made so far
thread_local size_t countdown = 0;       ///< allocations until one fails; 0: it has failed, or none will
thread_local bool failsForGood = false;  ///< all allocations fail once the countdown has ended

void* Allocate(size_t size, size_t alignment) {
    // Allocations made while the host is at work are neither counted nor made to fail.
    if (!sim::IsHostAtWork()) {
        ++allocations;
        const bool wasReached = failsForGood && countdown == 0;
        // With a countdown of 3, two allocations succeed and the third returns null. Later ones
        // succeed again unless failsForGood is set.
        if (wasReached || (countdown != 0 && --countdown == 0)) return nullptr;
    }
    // malloc(0) may return null, which would look like a failure, so at least one byte is
    // requested.
    if (alignment <= __STDCPP_DEFAULT_NEW_ALIGNMENT__) return std::malloc(size ? size : 1);
    // Rounds the size up to a multiple of the alignment: 100 bytes aligned to 64 become 128.
    return std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
}

void* AllocateOrThrow(size_t size, size_t alignment) {
    void* block = Allocate(size, alignment);
    if (!block) throw std::bad_alloc();
    return block;
}

}  // namespace

FailingHeap::FailingHeap(size_t nth, Fails fails) {
    countdown = nth;
    failsForGood = fails == Fails::FromThereOn;
}
FailingHeap::~FailingHeap() {
    countdown = 0;
    failsForGood = false;
}
bool FailingHeap::HasFailed() const { return countdown == 0; }
size_t CountedAllocations() { return allocations; }

void* operator new(size_t size) { return AllocateOrThrow(size, 0); }
void* operator new[](size_t size) { return AllocateOrThrow(size, 0); }
void* operator new(size_t size, std::align_val_t alignment) {
    return AllocateOrThrow(size, size_t(alignment));
}
void* operator new[](size_t size, std::align_val_t alignment) {
    return AllocateOrThrow(size, size_t(alignment));
}
void* operator new(size_t size, const std::nothrow_t&) noexcept { return Allocate(size, 0); }
void* operator new[](size_t size, const std::nothrow_t&) noexcept { return Allocate(size, 0); }
// free takes blocks from both malloc and aligned_alloc, so all forms of delete can ignore size and
// alignment.
void operator delete(void* block) noexcept { std::free(block); }
void operator delete[](void* block) noexcept { std::free(block); }
void operator delete(void* block, const std::nothrow_t&) noexcept { std::free(block); }
void operator delete[](void* block, const std::nothrow_t&) noexcept { std::free(block); }
void operator delete(void* block, size_t) noexcept { std::free(block); }
void operator delete[](void* block, size_t) noexcept { std::free(block); }
void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
void operator delete[](void* block, std::align_val_t) noexcept { std::free(block); }
void operator delete(void* block, size_t, std::align_val_t) noexcept { std::free(block); }
void operator delete[](void* block, size_t, std::align_val_t) noexcept { std::free(block); }
