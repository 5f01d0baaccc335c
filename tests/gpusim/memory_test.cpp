#include "simulator/gpu/memory.h"

#include <gtest/gtest.h>

namespace sim::memory_test {
namespace {

TEST(GpuMemory, AllocationsAreAlignedAndDoNotTouch) {
    Memory memory;
    const Allocation first = memory.Allocate(0x10000), second = memory.Allocate(100, 0x400000);
    EXPECT_GE(first.address, Memory::kFirstAddress);
    EXPECT_EQ(second.address % 0x400000, 0u);
    EXPECT_GE(second.address, first.address + 0x20000);  // with at least as much unmapped space between them

    first.bytes[0xFFFF] = std::byte{7};
    const auto last = memory.Resolve(first.address + 0xFFFF, 1);
    ASSERT_EQ(last.size(), 1u);
    EXPECT_EQ(last[0], std::byte{7});
    EXPECT_EQ(second.bytes[99], std::byte{0});

    // Ranges that don't lie within one allocation.
    EXPECT_TRUE(memory.Resolve(first.address - 1, 1).empty());
    EXPECT_TRUE(memory.Resolve(first.address + 0xFFFF, 2).empty());
    EXPECT_TRUE(memory.Resolve(first.address + 0x10000, 1).empty());
    EXPECT_TRUE(memory.Resolve(second.address + 1, ~uint64_t{0}).empty());
}

TEST(GpuMemory, FreedAddressesAreUnmappedButPinnedBytesStay) {
    Memory memory;
    const Allocation freed = memory.Allocate(4096);
    const Memory::Pin pin = memory.Find(freed.id);
    memory.Free(freed.id);
    memory.Free(freed.id);  // does nothing
    EXPECT_TRUE(memory.Resolve(freed.address, 1).empty());
    EXPECT_EQ(memory.Find(freed.id), nullptr);
    EXPECT_NE(memory.Allocate(4096).address, freed.address);
    pin->bytes[4095] = std::byte{1};  // sanitizers report it if the memory is gone
}

}  // namespace
}  // namespace sim::memory_test
