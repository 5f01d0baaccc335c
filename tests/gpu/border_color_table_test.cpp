/*
 * Writes the last entry of a border color table while recording commands, then takes the table's
 * address from the registers in that stream and expects the same four words in memory there.
 */
#include "gpu/border_color_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "gpu/device_stream.h"

namespace mmd::border_color_table_test {
namespace {

using testing::ElementsAre;

TEST(BorderColorTable, HasItsAddressInEachCommandStream) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146}) {
        DeviceStream stream(chip);
        BorderColorTable& table = *stream.device.GetBorderColors();
        stream.Run(
            [&](PacketWriter&) {
                EXPECT_EQ(table.WriteEntry(31, {1, 2, 3, 4}), Status::Ok);
                EXPECT_EQ(table.WriteEntry(32, {5, 5, 5, 5}), Status::Failed) << "there are 32 entries";
            },
            /*wantPreamble=*/true);
        constexpr uint32_t kTableAddress = 0xA020;  // register; counts blocks of 256 bytes
        // Later GPUs have a second register, for the upper half of the address.
        const auto address = stream.RegistersFrom(kTableAddress);
        // Ends the test on a mismatch, because reading address[0] below needs at least one
        // element.
        ASSERT_EQ(address.size(), chip.family == 110 ? 1u : 2u);
        // Widened before the shift, or the top eight bits would be lost: 0x01000000 becomes
        // 0x100000000, which needs 33 bits.
        const uint64_t first = uint64_t{address[0]} << 8;
        EXPECT_THAT(stream.WordsAt(first + 496, 4), ElementsAre(1, 2, 3, 4)) << "entry 31, of 16 bytes each";
    }
}

}  // namespace
}  // namespace mmd::border_color_table_test
