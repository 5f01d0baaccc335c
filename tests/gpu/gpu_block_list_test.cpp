#include "gpu/gpu_block_list.h"

#include <array>
#include <gtest/gtest.h>
#include <vector>

namespace mmd {
namespace {

TEST(ConstantRegisters, GoToTheirPlaces) {
    std::vector<ConstantRegister> constants{{3, {30, 31, 32, 33}}, {0, {1, 2, 3, 4}}};
    EXPECT_EQ(CountConstantRegisters({}), 0u);
    EXPECT_EQ(CountConstantRegisters(constants), 4u);
    constants.push_back({3, {5, 6, 7, 8}});
    constants.push_back({4, {9, 9, 9, 9}});
    constants.push_back({~0u, {9, 9, 9, 9}});
    EXPECT_EQ(CountConstantRegisters(constants), size_t{1} << 32);

    std::array<uint32_t, 4 * 4> block{};
    WriteConstantRegisters(std::as_writable_bytes(std::span(block)), constants);
    EXPECT_EQ(block, (std::array<uint32_t, 16>{1, 2, 3, 4, 0, 0, 0, 0, 0, 0, 0, 0, 5, 6, 7, 8}));
}

}  // namespace
}  // namespace mmd
