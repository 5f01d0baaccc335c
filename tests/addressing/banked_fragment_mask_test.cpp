#include <array>
#include <bit>
#include <gtest/gtest.h>
#include <string>

#include "addressing/banked_fixture.h"

namespace mmd::banked_fragment_mask_test {
namespace {

// These GPUs store surfaces in micro tiles of 8 x 8 elements: pixels, or compressed blocks. Macro tiles
// spread the micro tiles over the parallel parts of GPU memory, its pipes (channels) and their banks.

// A fragment mask says for each sample of a pixel which of the pixel's stored values (fragments) it has.

/// The mask as a surface, whose elements are the masks of single pixels.
PixelSurface SurfaceOf(const FragmentMaskLayout& layout) {
    return {.bpp = std::bit_ceil(layout.format.bits),
            .pitch = layout.pitch,
            .height = layout.height,
            .numSlices = layout.depth,
            .numSamples = layout.format.samples,
            .tileMode = layout.tileMode,
            .tileType = TileType::Thin,
            .tileInfo = layout.tileInfo};
}

class FragmentMaskAddressing : public testing::TestWithParam<EngineCase> {};

/// Lays out masks of random sizes on GPUs with random registers, then converts random samples.
TEST_P(FragmentMaskAddressing, ConvertsEachSampleToAnAddressAndBack) {
    Dice dice(9);
    int laidOut = 0;  // the others are refused, as no GPU has such masks
    for (int round = 0; round < 1000; ++round) {
        const EnginePtr library = GetParam().make(dice);
        if (!library) continue;
        const TileModeAddressing& engine = TileModes(*library);
        const uint32_t samplesLog2 = dice.Between(1, 3);
        const FragmentMaskInput input{.tileMode = dice.Once(4) ? TileMode::Macro3dThin : TileMode::MacroThin,
                                      .width = dice.Between(1, 300),
                                      .height = dice.Between(1, 300),
                                      .numSlices = dice.Between(1, 3),
                                      .numSamples = 1u << samplesLog2,
                                      .numFrags = 1u << dice.Below(samplesLog2 + 1),
                                      .resolved = dice.Once(2)};
        FragmentMaskLayout layout;
        if (engine.ComputeFragmentMaskLayout(input, layout) != AddressingStatus::Success) continue;
        ++laidOut;
        SCOPED_TRACE(testing::Message()
                     << "round " << round << ", " << layout.format.bits << " bits, " << layout.format.samples
                     << " samples, pipe configuration " << layout.tileInfo.pipeConfig);
        ASSERT_GE(layout.pitch, input.width);
        ASSERT_GE(layout.height, input.height);

        const PixelSurface mask = SurfaceOf(layout);
        // Some tiles have fewer addresses than elements, so that these can't be addressed.
        if (MayLackAddresses(layout.tileInfo.pipeConfig) && !engine.OpenTiledSurface(mask)) continue;
        for (int i = 0; i < 10; ++i) {
            const ElementCoord coord{.x = dice.Below(layout.pitch),
                                     .y = dice.Below(layout.height),
                                     .z = dice.Below(layout.depth),
                                     .sample = dice.Below(layout.format.samples)};
            PixelAddress address;
            ElementCoord back;
            ASSERT_EQ(engine.AddressFromCoord(mask, coord, address), AddressingStatus::Success);
            ASSERT_LT(address.byte, layout.size);
            ASSERT_EQ(engine.CoordFromAddress(mask, address, back), AddressingStatus::Success);
            ASSERT_EQ(back, coord);
        }
    }
    EXPECT_GT(laidOut, 300);  // else too little was tested
}

INSTANTIATE_TEST_SUITE_P(Engines, FragmentMaskAddressing, testing::ValuesIn(kEngineCases),
                         [](const auto& test) { return std::string(test.param.name); });

/// These offsets were calculated independently. A test that only converts there and back would miss errors in
/// both directions.
TEST(FragmentMaskOffsets, EqualIndependentlyCalculatedOnes) {
    struct Case {
        size_t engine;                  // index in `kEngineCases`: engines 6 and 8, family 110, later ones
        uint32_t seed;                  // of the GPU's random registers
        std::array<uint64_t, 3> bytes;  // expected offsets of the elements in `kPlaces`
    };
    constexpr Case kCases[] = {{0, 1, {1550, 35016, 210699}}, {0, 2, {6158, 48008, 261707}},
                               {1, 4, {569, 41955, 254767}},  {1, 5, {569, 25187, 162863}},
                               {2, 1, {569, 23523, 241455}},  {2, 4, {313, 37603, 249647}},
                               {3, 1, {1081, 50915, 810799}}, {3, 4, {313, 19171, 151343}}};
    for (const Case& known : kCases) {
        Dice dice(known.seed);
        EnginePtr library;
        while (!library) library = kEngineCases[known.engine].make(dice);
        FragmentMaskLayout layout;
        ASSERT_EQ(TileModes(*library).ComputeFragmentMaskLayout({.tileMode = TileMode::MacroThin,
                                                                 .width = 300,
                                                                 .height = 200,
                                                                 .numSlices = 2,
                                                                 .numSamples = 4,
                                                                 .numFrags = 4,
                                                                 .resolved = true},
                                                                layout),
                  AddressingStatus::Success);
        const PixelSurface mask = SurfaceOf(layout);
        constexpr ElementCoord kPlaces[] = {
            {.x = 13, .y = 6}, {.x = 201, .y = 77}, {.x = 299, .y = 199, .z = 1}};
        for (size_t i = 0; i < 3; ++i) {
            PixelAddress address;
            ASSERT_EQ(TileModes(*library).AddressFromCoord(mask, kPlaces[i], address),
                      AddressingStatus::Success);
            EXPECT_EQ(address.byte, known.bytes[i])
                << kEngineCases[known.engine].name << ", seed " << known.seed;
        }
    }
}

TEST(FragmentMaskFormat, GrowsWithTheNumberOfSamplesAndFragments) {
    Dice dice(1);
    const EnginePtr library = RandomFamily110(dice);
    // Each sample has the number of its fragment, or "none" if there are more samples than fragments: 1, 2 or
    // 4 bits. A resolved mask has all of a pixel in one element; else each sample has an element. In both, a
    // pixel has 8 bits at least.
    struct Case {
        uint32_t samples = 0;
        uint32_t frags = 0;               // 0: as many as samples
        FragmentMaskFormat resolved{};    // bits of an element, and elements of a pixel
        FragmentMaskFormat unresolved{};  // the same
    };
    const Case cases[] = {
        {2, 2, {8, 1}, {1, 8}},  {4, 4, {8, 1}, {2, 4}},    {8, 0, {32, 1}, {4, 8}},
        {4, 1, {8, 1}, {1, 8}},  {16, 1, {16, 1}, {1, 16}}, {8, 2, {16, 1}, {2, 8}},
        {8, 4, {32, 1}, {4, 8}}, {16, 8, {64, 1}, {4, 16}},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << test.samples << " samples, " << test.frags << " fragments");
        EXPECT_EQ(TileModes(*library).GetFragmentMaskFormat(test.samples, test.frags, true), test.resolved);
        EXPECT_EQ(TileModes(*library).GetFragmentMaskFormat(test.samples, test.frags, false),
                  test.unresolved);
    }
    FragmentMaskLayout layout;
    EXPECT_EQ(
        TileModes(*library).ComputeFragmentMaskLayout({.width = 8, .height = 8, .numSamples = 1}, layout),
        AddressingStatus::InvalidParameter)
        << "one sample needs no mask";
}

}  // namespace
}  // namespace mmd::banked_fragment_mask_test
