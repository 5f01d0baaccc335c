/*
 * Checks that a pool serves later lists from blocks it already has, and that it stays usable after
 * the heap has failed at any point of its growth.
 */
#include "services/pool_memory.h"

#include <gtest/gtest.h>
#include <list>
#include <vector>

#include "support/failing_heap.h"

namespace mmd::pool_memory_test {
namespace {

/// Lists that grow and go, of blocks of many sizes.
void UseLists(PoolMemory& memory) {
    // The list passes its memory resource on to its vectors, so nodes and elements both come from
    // the pool.
    std::pmr::list<std::pmr::vector<int>> lists(&memory);
    for (int i = 0; i < 50; ++i) {
        lists.emplace_back();
        for (int k = 0; k < i; ++k) lists.back().push_back(100 * i + k);
        if (i % 3 == 0) lists.pop_front();
    }
    for (const auto& list : lists)
        for (size_t k = 1; k < list.size(); ++k) EXPECT_EQ(list[k], list[0] + int(k));
}

TEST(PoolMemory, ServesTheNextListWithTheBlocksOfTheLast) {
    PoolMemory memory;
    UseLists(memory);
    const size_t before = CountedAllocations();
    UseLists(memory);
    EXPECT_EQ(CountedAllocations(), before);
}

TEST(PoolMemory, GoesOnWhenThereIsMemoryAgain) {
    PoolMemory memory;
    bool failed = true;
    // `other` is new in each round and sets `failed` last, so the loop ends once n exceeds the
    // allocations of a fresh pool.
    for (size_t n = 1; failed; ++n) {
        PoolMemory other;
        for (PoolMemory* const each : {&memory, &other}) {
            const FailingHeap heap(n, FailingHeap::Fails::FromThereOn);
            try {
                UseLists(*each);
            } catch (const std::bad_alloc&) {
            }
            failed = heap.HasFailed();
        }
        UseLists(memory);
        UseLists(other);
    }
}

}  // namespace
}  // namespace mmd::pool_memory_test
