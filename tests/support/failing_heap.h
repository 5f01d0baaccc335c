#pragma once

#include <cstddef>

/// Makes the nth allocation of this thread fail, counted from 1, until the end of the scope.
class FailingHeap {
public:
    explicit FailingHeap(size_t nth);
    FailingHeap(const FailingHeap&) = delete;
    FailingHeap& operator=(const FailingHeap&) = delete;
    ~FailingHeap();

    /// Whether the allocation was reached. When not, there was none left to fail.
    bool HasFailed() const;
};

/// The allocations that this thread has made so far.
size_t CountedAllocations();
