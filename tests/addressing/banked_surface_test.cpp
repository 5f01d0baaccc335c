// Properties that every layout of the banked engines has, over random configurations.

#include <gtest/gtest.h>
#include <vector>

#include "addressing/banked_fixture.h"

namespace mmd {
namespace {

SurfaceAddressingCreateInput RandomEngine8(Dice& dice) {
    const uint32_t families[] = {90, 91, 95, 100, 105, 92};
    SurfaceAddressingCreateInput input{
        .engine = 8, .familyId = families[dice.Below(6)], .revision = dice.Below(100)};
    input.configWord = dice.Below(4) | dice.Below(2) << 4 | dice.Below(4) << 8 | dice.Below(2) << 12 |
                       dice.Below(2) << 16 | dice.Below(3) << 28 | dice.Below(2) << 30;
    input.bankCode = dice.Below(3);
    input.rankCode = dice.Below(2);
    return input;
}

SurfaceLayoutInput RandomSurface(Dice& dice) {
    SurfaceLayoutInput input{.tileMode = static_cast<TileMode>(dice.Below(25)), .bpp = 8u << dice.Below(5)};
    if (Thickness(input.tileMode) == 1) input.numSamples = 1u << dice.Below(4);
    input.width = dice.Between(1, 500);
    input.height = dice.Between(1, 300);
    input.numSlices = dice.Between(1, 9);
    const uint32_t kind = dice.Below(4);
    input.flags = {.color = kind == 1,
                   .depth = kind == 2,
                   .stencil = kind == 3,
                   .depthSampleIndex = dice.Once(2),
                   .display = dice.Once(5),
                   .texture = dice.Once(2)};
    input.tileType = static_cast<TileType>(dice.Below(2));
    return input;
}

/// Checks that each element of the surface has an address of its own inside it, and that the address leads
/// back to the element.
void CheckAddresses(const TileModeAddressing& engine, const SurfaceLayoutOutput& layout, Dice& dice) {
    const PixelSurface surface = ToPixelSurface(layout);
    ASSERT_TRUE(IsLinear(surface.tileMode) || engine.OpenTiledSurface(surface)) << "elements share addresses";
    for (int i = 0; i < 30; ++i) {
        const ElementCoord coord{.x = dice.Below(layout.pitch),
                                 .y = dice.Below(layout.height),
                                 .z = dice.Below(layout.depth),
                                 .sample = dice.Below(layout.numSamples)};
        PixelAddress address;
        ASSERT_EQ(engine.AddressFromCoord(surface, coord, address), AddressingStatus::Success);
        ASSERT_LE(address.byte + layout.bpp / 8, layout.surfSize);
        ElementCoord back;
        ASSERT_EQ(engine.CoordFromAddress(surface, address, back), AddressingStatus::Success);
        ASSERT_EQ(back, coord);
    }
}

TEST(BankedSurface, EachElementOfEngine8HasItsOwnAddress) {
    Dice dice(1);
    for (int round = 0; round < 4000; ++round) {
        const auto engine = MakeEngine(RandomEngine8(dice));
        if (!engine) continue;
        const SurfaceLayoutInput input = RandomSurface(dice);
        SurfaceLayoutOutput layout;
        if (ComputeSurfaceLayout(*engine, input, layout) != AddressingStatus::Success) continue;
        SCOPED_TRACE(testing::Message()
                     << "round " << round << ", mode " << static_cast<int>(layout.tileMode));
        ASSERT_NO_FATAL_FAILURE(CheckAddresses(TileModes(*engine), layout, dice));
    }
}

}  // namespace
}  // namespace mmd
