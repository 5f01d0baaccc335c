#include "gpu/gpu_block_list.h"

#include <array>
#include <gtest/gtest.h>
#include <vector>

#include "gpu/binding_table.h"
#include "gpu/device_stream.h"

namespace mmd::gpu_block_list_test {
namespace {

TEST(ShaderConstantRegisters, AreWrittenByNumberAndTheLastValueWins) {
    // Each constant has the number of its register, and four values.
    std::vector<ConstantRegister> constants{{3, {30, 31, 32, 33}}, {0, {1, 2, 3, 4}}};
    EXPECT_EQ(CountConstantRegisters({}), 0u);
    EXPECT_EQ(CountConstantRegisters(constants), 4u);
    constants.push_back({3, {5, 6, 7, 8}});  // replaces the one above
    constants.push_back({4, {9, 9, 9, 9}});
    constants.push_back({~0u, {9, 9, 9, 9}});  // like register 4, this one doesn't fit into the block below
    EXPECT_EQ(CountConstantRegisters(constants), size_t{1} << 32);

    std::array<uint32_t, 4 * 4> block{};  // registers 0 to 3
    WriteConstantRegisters(std::as_writable_bytes(std::span(block)), constants);
    EXPECT_EQ(block, (std::array<uint32_t, 16>{1, 2, 3, 4, 0, 0, 0, 0, 0, 0, 0, 0, 5, 6, 7, 8}));
}

/// Draws with constants, which are stored in blocks of memory. The command stream holds their addresses.
class ShaderConstantBlocks : public testing::Test {
protected:
    static constexpr uint32_t kPlaces = 256;  // constants of a shader; a block has space for two draws
    static constexpr uint32_t kPixelData = 0x2C0C, kVertexData = 0x2C4C;  // registers with shaders' arguments

    /// The first and the last constant of a set.
    static std::vector<ConstantRegister> Constants(uint32_t value) {
        return {{0, {value, value, value, value}}, {kPlaces - 1, {value, value, value, value}}};
    }

    /// Writes constants for a draw, `value` for the pixel shader and its complement for the vertex shader.
    /// The descriptors with their addresses go to four registers each, of which the first one differs for
    /// each value: by that, `AddressIn` finds them in the command stream. That the next draw overwrites the
    /// other three on the GPU doesn't matter.
    void Draw(uint32_t value) {
        ASSERT_EQ(stream.writer.ReserveConstants(), Status::Ok);
        ASSERT_EQ(stream.writer.WriteConstantData(Constants(value), Constants(~value)), Status::Ok);
        stream.writer.Bindings().WriteBuffer(kPixelData + value, /*dwords=*/4, /*slot=*/0);
        stream.writer.Bindings().WriteVertexStageBuffer(kVertexData + value, /*dwords=*/4, /*slot=*/0);
    }

    /// The address in the descriptor that the last submission wrote to these registers.
    uint64_t AddressIn(uint32_t firstRegister) {
        const auto descriptor = stream.RegistersFrom(firstRegister);
        // It has 48 bits.
        return descriptor.empty() ? 0 : descriptor[0] | uint64_t{descriptor[1] & 0xFFFF} << 32;
    }

    /// Fails the test if the first and last constant at that address aren't `value`.
    void ExpectConstants(uint32_t firstRegister, uint32_t value) {
        const auto words = stream.WordsAt(AddressIn(firstRegister), 4 * kPlaces);
        ASSERT_EQ(words.size(), 4 * kPlaces);
        EXPECT_EQ(words.front(), value);
        EXPECT_EQ(words.back(), value);
    }

    DeviceStream stream{sim::kChip130};
};

TEST_F(ShaderConstantBlocks, KeepTheConstantsOfAllDrawsInASubmission) {
    constexpr uint32_t kDraws = 20;
    stream.Run([&](PacketWriter&) {
        for (uint32_t i = 0; i < kDraws; ++i) Draw(i);
    });
    for (uint32_t i = 0; i < kDraws; ++i) {
        ExpectConstants(kPixelData + i, i);
        ExpectConstants(kVertexData + i, ~i);
    }
}

TEST_F(ShaderConstantBlocks, AreReusedOnlyAfterTheGpuHasReadThem) {
    // Submits a draw, and returns the address of its constants.
    const auto draw = [&](uint32_t value) {
        stream.Run([&](PacketWriter&) { Draw(value); });
        return AddressIn(kPixelData + value);
    };
    // While the GPU is stopped, each draw needs a new block.
    stream.bed.gpu.Hold();
    const uint64_t first = draw(0), second = draw(1);
    EXPECT_NE(first, second);
    stream.bed.gpu.Release();
    EXPECT_EQ(draw(2), first);
    EXPECT_EQ(draw(3), second);
}

TEST_F(ShaderConstantBlocks, AreAllocatedAgainAfterAFailure) {
    stream.Run([&](PacketWriter& w) {
        stream.bed.faults.FailAllocation(/*nth=*/1);
        EXPECT_NE(w.ReserveConstants(), Status::Ok);
        Draw(0);
        Draw(1);
        // The first block is full with two draws, so the next constants need a second one.
        stream.bed.faults.FailAllocation(/*nth=*/1);
        EXPECT_NE(w.WriteConstantData(Constants(9), {}), Status::Ok);
        Draw(2);
    });
    for (uint32_t i = 0; i < 3; ++i) ExpectConstants(kPixelData + i, i);
}

}  // namespace
}  // namespace mmd::gpu_block_list_test
