#pragma once

#include <cstddef>

/// Makes the nth allocation of this thread fail, counted from 1, or all allocations from the nth on, until
/// the end of the scope. Allocations of the simulated host don't count.
class FailingHeap {
public:
    enum class Fails : bool { Once, FromThereOn };

    explicit FailingHeap(size_t nth, Fails fails = Fails::Once);
    FailingHeap(const FailingHeap&) = delete;
    FailingHeap& operator=(const FailingHeap&) = delete;
    ~FailingHeap();

    /// Whether the thread reached this allocation. If not, it made fewer, and none has failed.
    bool HasFailed() const;
};

/// Number of allocations that this thread has made so far, without those of the simulated host.
size_t CountedAllocations();

/// Number of allocations in `rounds` calls of `step`, after `first` calls that may fill caches and pools.
template <typename Step>
size_t CountAllocationsAfterWarmUp(Step step, int first = 5, int rounds = 5) {
    for (int i = 0; i < first; ++i) step();
    const size_t before = CountedAllocations();
    for (int i = 0; i < rounds; ++i) step();
    return CountedAllocations() - before;
}
