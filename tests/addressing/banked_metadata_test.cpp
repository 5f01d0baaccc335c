#include <gtest/gtest.h>
#include <set>
#include <string>
#include <utility>

#include "addressing/banked_fixture.h"
#include "addressing/engine10_macro_addressing.h"

namespace mmd::banked_metadata_test {
namespace {

// These GPUs store surfaces in micro tiles of 8 x 8 elements: pixels, or compressed blocks. Macro tiles
// spread the micro tiles over the parallel parts of GPU memory, its pipes (channels) and their banks.

/// Metadata describe each tile of 8 x 8 elements, for instance whether it is cleared or compressed.
class TileMetadataAddressing : public testing::TestWithParam<EngineCase> {};

TEST_P(TileMetadataAddressing, GivesEachTileADifferentAddress) {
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
        std::set<std::pair<uint64_t, uint32_t>> entries;  // byte and bit at which a tile's metadata begin
        for (uint32_t z = 0; z < request.numSlices; ++z) {
            for (uint32_t y = 0; y < request.height; y += 8) {
                for (uint32_t x = 0; x < request.pitch; x += 8) {
                    PixelAddress address;
                    ASSERT_EQ(engine.MetadataAddressFromCoord(request, {x, y, z}, address),
                              AddressingStatus::Success);
                    ASSERT_TRUE(entries.emplace(address.byte, address.bit).second) << x << ", " << y;
                    ASSERT_LE(address.byte * 8 + address.bit + layout.bitsPerTile, layout.size * 8);
                    ElementCoord back;
                    if ((x / 8 + y / 8) % 16 != 0) continue;  // converting back is slow, so only some tiles
                    ASSERT_EQ(engine.CoordFromMetadataAddress(request, address, back),
                              AddressingStatus::Success);
                    ASSERT_EQ(back, (ElementCoord{x, y, z}));
                }
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Engines, TileMetadataAddressing, testing::ValuesIn(kEngineCases),
                         [](const auto& test) { return std::string(test.param.name); });

/// Family 130 with four pipes, eight banks, and the same macro tile mode for all sizes. It has a key for each
/// tile, which says how the tile's data are compressed.
class CompressionKeyAddressing : public testing::Test {
protected:
    void SetUp() override {
        uint32_t tileModes[32] = {};
        uint32_t macroModes[16] = {};
        // All entries are macro-tiled textures on four pipes, whose macro tiles have 2 x 2 micro tiles on
        // each of eight banks.
        constexpr uint32_t kMacroThin = 4 << 2, kFourPipes = 4 << 6, kTexture = 1 << 22;
        for (uint32_t& word : tileModes) word = kMacroThin | kFourPipes | kTexture;
        constexpr uint32_t kBankWidth2 = 1, kBankHeight2 = 1 << 2, kEightBanks = 2 << 6;
        for (uint32_t& word : macroModes) word = kBankWidth2 | kBankHeight2 | kEightBanks;
        library_ = MakeFamily130(tileModes, macroModes);
        ASSERT_TRUE(library_);
    }

    const AddressingE10Macro& Engine() const { return dynamic_cast<const AddressingE10Macro&>(*library_); }

    const TileInfo tile_{.banks = 8,
                         .bankWidth = 2,
                         .bankHeight = 2,
                         .macroAspect = 1,
                         .tileSplitBytes = 256,
                         .pipeConfig = 5};
    EnginePtr library_;
};

TEST_F(CompressionKeyAddressing, RefusesTileMetadataWithAnUnknownPipeConfiguration) {
    const MetadataRequest request{.pitch = 64, .height = 64, .tileInfo = {.banks = 8, .pipeConfig = 3}};
    PixelAddress address;
    EXPECT_EQ(Engine().MetadataAddressFromCoord(request, {}, address), AddressingStatus::InvalidParameter);
}

TEST_F(CompressionKeyAddressing, GivesEachTileDifferentColorAndDepthKeys) {
    const PixelSurface surface{
        .bpp = 32, .pitch = 256, .height = 256, .tileMode = TileMode::MacroThin, .tileInfo = tile_};
    std::set<std::pair<uint64_t, uint32_t>> colorKeys;
    std::set<uint64_t> depthKeys;
    for (uint32_t y = 0; y < surface.height; y += 8) {
        for (uint32_t x = 0; x < surface.pitch; x += 8) {
            PixelAddress element;
            ASSERT_EQ(Engine().AddressFromCoord(surface, {x, y}, element), AddressingStatus::Success);
            // Color keys have four bits, and depth keys four bytes. Their addresses are known only if the
            // surface was laid out for that, with addressable keys.
            CompressionKeyInput input{
                .surfaceAddress = element.byte, .bpp = 32, .tileInfo = tile_, .addressableKeys = true};
            PixelAddress key;
            ASSERT_EQ(Engine().ComputeColorKeyAddress(input, key), AddressingStatus::Success);
            EXPECT_TRUE(colorKeys.emplace(key.byte, key.bit).second);
            // The four pipes change every 256 bytes.
            EXPECT_EQ(key.byte / 256 % 4, element.byte / 256 % 4) << "the key must lie on its tile's pipe";
            ASSERT_EQ(Engine().ComputeDepthKeyAddress(input, key), AddressingStatus::Success);
            EXPECT_TRUE(depthKeys.insert(key.byte).second);
            EXPECT_EQ(key.byte % 4, 0u);
            input.addressableKeys = false;
            EXPECT_EQ(Engine().ComputeColorKeyAddress(input, key), AddressingStatus::NotSupported);
        }
    }
    // 32 x 32 tiles, each with a depth key of four bytes.
    EXPECT_EQ(depthKeys.size(), 1024u);
    EXPECT_EQ(*depthKeys.rbegin(), 1023u * 4);
}

/// Keys are padded until they fill the interleave of 256 bytes on all four pipes: to multiples of 1,024
/// bytes. A micro tile of four samples has 1,024 bytes, and is split into four parts of 256. A fast clear
/// then only writes the keys of the first parts: a quarter.
TEST_F(CompressionKeyAddressing, NeedsOneByteOfKeysForEach256BytesOfTheSurface) {
    struct Case {
        uint32_t samples = 1;
        uint64_t surfSize = 0;    // in bytes
        uint64_t bytes = 0;       // of all keys
        uint64_t clearBytes = 0;  // of the keys that a fast clear writes; 0 if these can't be cleared alone
        bool wasAligned = false;  // whether the keys fill all pipes without padding
    };
    const Case cases[] = {
        {1, 1 << 20, 4096, 4096, true},
        {1, 300 << 10, 2048, 2048, false},  // 1,200 bytes and padding
        {4, 1 << 20, 4096, 1024, true},
        {4, 512 << 10, 2048, 0, true},  // a quarter, 512 bytes, doesn't fill all pipes
    };
    for (const Case& test : cases) {
        CompressionSize size;
        ASSERT_EQ(
            Engine().ComputeCompressionSize(
                {.bpp = 32, .numSamples = test.samples, .surfSize = test.surfSize, .tileInfo = tile_}, size),
            AddressingStatus::Success);
        EXPECT_EQ(size.bytes, test.bytes);
        EXPECT_EQ(size.clearBytes, test.clearBytes);
        EXPECT_EQ(size.wasAligned, test.wasAligned);
        EXPECT_EQ(size.baseAlign, 1024u);
    }
    CompressionSize size;
    EXPECT_EQ(Engine().ComputeCompressionSize({.tileMode = TileMode::MicroThin}, size),
              AddressingStatus::NotSupported)
        << "only macro-tiled surfaces have keys";
}

}  // namespace
}  // namespace mmd::banked_metadata_test
