#pragma once

#include <cstddef>

/// Makes the nth allocation of this thread fail, counted from 1, or all from there on, until the end of the
/// scope. What the simulated host needs for itself doesn't count.
class FailingHeap {
public:
    enum class Fails : bool { Once, FromThereOn };

    explicit FailingHeap(size_t nth, Fails fails = Fails::Once);
    FailingHeap(const FailingHeap&) = delete;
    FailingHeap& operator=(const FailingHeap&) = delete;
    ~FailingHeap();

    /// Whether the allocation was reached. When not, there was none left to fail.
    bool HasFailed() const;
};

/// The allocations that this thread has made so far, without the host's.
size_t CountedAllocations();

/// How often `step` allocates in some rounds, after the first ones.
template <typename Step>
size_t AllocationsOnceSteady(Step step, int first = 5, int rounds = 5) {
    for (int i = 0; i < first; ++i) step();
    const size_t before = CountedAllocations();
    for (int i = 0; i < rounds; ++i) step();
    return CountedAllocations() - before;
}
