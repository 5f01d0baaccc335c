#include "gpu/border_color_table.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "gpu/device_stream.h"

namespace mmd::border_color_table_test {
namespace {

using testing::ElementsAre;

TEST(BorderColorTable, EveryStreamTellsWhereTheEntriesLie) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip146}) {
        DeviceStream stream(chip);
        BorderColorTable& table = *stream.device.GetBorderColors();
        stream.Run(
            [&](PacketWriter&) {
                EXPECT_EQ(table.WriteEntry(31, {1, 2, 3, 4}), Status::Ok);
                EXPECT_EQ(table.WriteEntry(32, {5, 5, 5, 5}), Status::Failed);
            },
            true);
        const auto address = stream.RegistersFrom(0xA020);
        ASSERT_EQ(address.size(), chip.family == 110 ? 1u : 2u);
        const uint64_t first = uint64_t{address[0]} << 8;
        EXPECT_THAT(stream.WordsAt(first + 496, 4), ElementsAre(1, 2, 3, 4));
    }
}

}  // namespace
}  // namespace mmd::border_color_table_test
