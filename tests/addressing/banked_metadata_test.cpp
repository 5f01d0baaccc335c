#include <gtest/gtest.h>
#include <set>
#include <string>
#include <utility>

#include "addressing/banked_fixture.h"

namespace mmd {
namespace {

class TileMetadata : public testing::TestWithParam<EngineCase> {};

TEST_P(TileMetadata, EachTileHasItsOwnEntry) {
    Dice dice(5);
    for (int round = 0; round < 250; ++round) {
        const EnginePtr library = GetParam().make(dice);
        if (!library) continue;
        const TileModeAddressing& engine = TileModes(*library);
        const MetadataRequest request{.pitch = dice.Between(1, 900),
                                      .height = dice.Between(1, 700),
                                      .numSlices = dice.Between(1, 3),
                                      .color = dice.Once(2),
                                      .engineBlock = dice.Once(2),
                                      .largeAlign = dice.Once(2),
                                      .compactDepth = dice.Once(2),
                                      .doubleDepth = dice.Once(2),
                                      .tileInfo = {.banks = 4, .pipeConfig = PickPipeConfig(dice)}};
        SCOPED_TRACE(testing::Message()
                     << "round " << round << ", pipe configuration " << request.tileInfo.pipeConfig
                     << (request.color ? ", colour" : ", depth")
                     << (request.engineBlock ? ", engine's block" : ""));
        MetadataLayout layout;
        ASSERT_EQ(engine.ComputeMetadataLayout(request, layout), AddressingStatus::Success);
        std::set<std::pair<uint64_t, uint32_t>> entries;
        for (uint32_t z = 0; z < request.numSlices; ++z) {
            for (uint32_t y = 0; y < request.height; y += 8) {
                for (uint32_t x = 0; x < request.pitch; x += 8) {
                    PixelAddress address;
                    ASSERT_EQ(engine.MetadataAddressFromCoord(request, {x, y, z}, address),
                              AddressingStatus::Success);
                    ASSERT_TRUE(entries.emplace(address.byte, address.bit).second) << x << ", " << y;
                    ASSERT_LE(address.byte * 8 + address.bit + layout.bitsPerTile, layout.size * 8);
                    ElementCoord back;
                    if ((x / 8 + y / 8) % 16 != 0) continue;
                    ASSERT_EQ(engine.CoordFromMetadataAddress(request, address, back),
                              AddressingStatus::Success);
                    ASSERT_EQ(back, (ElementCoord{x, y, z}));
                }
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Engines, TileMetadata, testing::ValuesIn(kEngineCases),
                         [](const auto& test) { return std::string(test.param.name); });

}  // namespace
}  // namespace mmd
