// Properties of every layout of the engines with tile modes, tested with random configurations.

#include <gtest/gtest.h>
#include <string>

#include "addressing/banked_fixture.h"

namespace mmd::banked_surface_test {
namespace {

// These GPUs store surfaces in micro tiles of 8 x 8 elements: pixels, or compressed blocks. Macro tiles
// spread the micro tiles over the parallel parts of GPU memory, its pipes (channels) and their banks.

class TiledSurfaceAddressing : public testing::TestWithParam<EngineCase> {
protected:
    /// Lays out random surfaces with random configurations, and calls `check` for the successful ones.
    template <class Check>
    void ForRandomSurfaces(int rounds, const Check& check) {
        int laidOut = 0;
        for (int round = 0; round < rounds; ++round) {
            const auto engine = GetParam().make(dice_);
            if (!engine) continue;  // some combinations of register fields are refused
            const SurfaceLayoutInput input = RandomSurface();
            SurfaceLayoutOutput layout;
            if (ComputeSurfaceLayout(*engine, input, layout) != AddressingStatus::Success) continue;
            SCOPED_TRACE(testing::Message() << "round " << round << ", tile mode "
                                            << static_cast<int>(layout.tileMode) << ", pipe configuration "
                                            << layout.tileInfo.pipeConfig << ", " << layout.bpp << " bits");
            ASSERT_NO_FATAL_FAILURE(check(*engine, input, layout));
            ++laidOut;
        }
        EXPECT_GT(laidOut, rounds / 3);  // else too little was tested
    }

    /// A request for a surface with random properties, many of which GPUs refuse.
    SurfaceLayoutInput RandomSurface() {
        SurfaceLayoutInput input{.tileMode = static_cast<TileMode>(dice_.Below(26)),
                                 .bpp = 8u << dice_.Below(5)};
        if (Thickness(input.tileMode) == 1) input.numSamples = 1u << dice_.Below(4);
        input.width = dice_.Between(1, 500);
        input.height = dice_.Between(1, 300);
        input.numSlices = dice_.Once(3) ? 1 : dice_.Between(1, 12);
        if (dice_.Once(3) && input.tileMode != TileMode::AutoTileMode) {
            input.mipLevel = dice_.Between(1, 5);
            input.basePitch = dice_.Once(2) ? input.width << input.mipLevel : 0;
        }
        input.numMipLevels = input.mipLevel + dice_.Between(1, 3);
        input.maxBaseAlign = dice_.Once(4) ? 256u << dice_.Below(12) : 0;
        const uint32_t kind = input.bpp > 32 ? 1 : dice_.Below(4);  // depth and stencil have 32 bits at most
        const uint32_t shape = dice_.Below(5);
        input.flags = {.color = kind == 1,
                       .depth = kind == 2,
                       .stencil = kind == 3,
                       .cube = shape == 1,
                       .volume = shape == 2,
                       .depthSampleIndex = dice_.Once(2),
                       .display = dice_.Once(5),
                       .noStencil = dice_.Once(2),
                       .texture = dice_.Once(2),
                       .prt = dice_.Once(5),
                       .pow2Pad = dice_.Once(5),
                       .addressableKeys = dice_.Once(3),
                       .compressed = dice_.Once(5),
                       .wholePages = dice_.Once(5),
                       .depthBySize = dice_.Once(3),
                       .arrayTiling = dice_.Once(4),
                       .optimizeSpace = dice_.Once(5),
                       .equation = true,
                       .stencilMatch = dice_.Once(3)};
        input.tileType = static_cast<TileType>(dice_.Below(2));
        return input;
    }

    ElementCoord RandomElement(const SurfaceLayoutOutput& layout) {
        return {.x = dice_.Below(layout.pitch),
                .y = dice_.Below(layout.height),
                .z = dice_.Below(layout.depth),
                .sample = dice_.Below(layout.numSamples)};
    }

    Dice dice_{1};
};

/// Whether the surface has fewer addresses than elements, so that these can't be addressed.
bool LacksAddresses(const TileModeAddressing& engine, const SurfaceLayoutOutput& layout) {
    return MayLackAddresses(layout.tileInfo.pipeConfig) && IsMacroTiled(layout.tileMode) &&
           !engine.OpenTiledSurface(ToPixelSurface(layout));
}

TEST_P(TiledSurfaceAddressing, ConvertsEachElementToAnAddressAndBack) {
    ForRandomSurfaces(4000, [this](const SurfaceAddressingLib& library, const SurfaceLayoutInput& input,
                                   const SurfaceLayoutOutput& layout) {
        const TileModeAddressing& engine = TileModes(library);
        ASSERT_EQ(layout.pitch % layout.pitchAlign, 0u);
        ASSERT_TRUE(IsLinear(layout.tileMode) || layout.height % layout.heightAlign == 0);
        if (LacksAddresses(engine, layout)) return;
        const PixelSurface surface = ToPixelSurface(layout);
        ASSERT_TRUE(IsLinear(surface.tileMode) || engine.OpenTiledSurface(surface))
            << "elements share addresses";
        for (int i = 0; i < 20; ++i) {
            const ElementCoord coord = RandomElement(layout);
            PixelAddress address;
            ASSERT_EQ(engine.AddressFromCoord(surface, coord, address), AddressingStatus::Success);
            ASSERT_LE(address.byte + layout.bpp / 8, layout.surfSize);
            ElementCoord back;
            ASSERT_EQ(engine.CoordFromAddress(surface, address, back), AddressingStatus::Success);
            ASSERT_EQ(back, coord);
        }
        ASSERT_TRUE(input.flags.display || layout.baseAlign <= library.GetMaxBaseAlignment())
            << layout.baseAlign;
    });
}

/// The value of the coordinate bit that a term of an equation stands for, or 0 if there is no term. Bit 0 of
/// a term says whether there is one, the next two have the axis (x, y, z), and the others the coordinate's
/// bit.
uint64_t EvaluateTerm(uint8_t term, const uint32_t (&coord)[3]) {
    return term & 1 ? coord[term >> 1 & 3] >> (term >> 3) & 1 : 0;
}

/// An equation says for each bit of an address in a block which bits of the coordinates are XORed: at most
/// three. It counts x in bytes.
TEST_P(TiledSurfaceAddressing, AddressEquationsAgreeWithTheCalculatedAddresses) {
    int checked = 0;
    ForRandomSurfaces(4000, [&](const SurfaceAddressingLib& library, const SurfaceLayoutInput&,
                                const SurfaceLayoutOutput& layout) {
        if (layout.equationIndex == kNoIndex) return;
        ++checked;
        const AddressEquation& equation = library.GetEquationTable()[layout.equationIndex];
        const uint64_t blockElements = uint64_t{layout.blockWidth} * layout.blockHeight * layout.blockSlices;
        ASSERT_EQ(blockElements * layout.bpp / 8, uint64_t{1} << equation.numBits)
            << "the equation must cover a whole block";
        for (int i = 0; i < 20; ++i) {
            const ElementCoord coord = RandomElement(layout);
            // Blocks follow each other row by row, and slice by slice. This is the number of the element's
            // one.
            const uint64_t blocksDown = layout.height / layout.blockHeight;
            const uint64_t blocksAcross = layout.pitch / layout.blockWidth;
            uint64_t block = coord.z / layout.blockSlices;
            block = block * blocksDown + coord.y / layout.blockHeight;
            block = block * blocksAcross + coord.x / layout.blockWidth;
            uint64_t expected = block << equation.numBits;
            // The equation gives the bits in the block.
            const uint32_t inEquation[3] = {coord.x * layout.bpp / 8, coord.y, coord.z};
            for (uint32_t bit = 0; bit < equation.numBits; ++bit) {
                expected |= (EvaluateTerm(equation.addr[bit], inEquation) ^
                             EvaluateTerm(equation.xor1[bit], inEquation) ^
                             EvaluateTerm(equation.xor2[bit], inEquation))
                            << bit;
            }
            PixelAddress address;
            ASSERT_EQ(TileModes(library).AddressFromCoord(ToPixelSurface(layout), coord, address),
                      AddressingStatus::Success);
            ASSERT_EQ(address.byte, expected);
        }
    });
    // Engines 6 and 8 have no equations.
    const bool hasEquations = GetParam().make != RandomEngine6 && GetParam().make != RandomEngine8;
    EXPECT_EQ(checked > 100, hasEquations) << checked << " surfaces had an equation";
}

/// To address whole rows fast, callers get a table with a value for each column. XORed with the row's value,
/// it gives the element's address from the row's base on.
TEST_P(TiledSurfaceAddressing, ColumnTablesAgreeWithTheCalculatedAddresses) {
    ForRandomSurfaces(500, [this](const SurfaceAddressingLib& library, const SurfaceLayoutInput&,
                                  const SurfaceLayoutOutput& layout) {
        const auto surface = TileModes(library).OpenTiledSurface(ToPixelSurface(layout));
        if (!surface) return;
        std::vector<uint32_t> columns(layout.pitch);
        ASSERT_TRUE(surface->FillColumns(columns));
        for (int i = 0; i < 50; ++i) {
            const ElementCoord coord = RandomElement(layout);
            const TiledSurface::Row row = surface->GetRow(coord.y, coord.z, coord.sample);
            ASSERT_EQ(row.base + (columns[coord.x] ^ row.flip), surface->AddressOf(coord) / 8);
        }
    });
}

TEST_P(TiledSurfaceAddressing, EachSliceCanBeAddressedAsASeparateSurface) {
    ForRandomSurfaces(2000, [this](const SurfaceAddressingLib& library, const SurfaceLayoutInput&,
                                   const SurfaceLayoutOutput& layout) {
        const TileModeAddressing& engine = TileModes(library);
        if (!IsMacroTiled(layout.tileMode) || LacksAddresses(engine, layout)) return;
        // The bank and the pipe on which the surface begins.
        const BankSwizzle base = engine.SplitSwizzle(dice_.Below(4096), layout.tileInfo);
        PixelSurface whole = ToPixelSurface(layout);
        whole.bankSwizzle = base.bank;
        whole.pipeSwizzle = base.pipe;
        const uint32_t thickness = Thickness(layout.tileMode);
        const ElementCoord coord = RandomElement(layout);
        uint32_t sliceSwizzle = 0;  // bank and pipe on which the element's slice begins, in one value
        ASSERT_EQ(engine.ComputeSliceSwizzle(layout.tileMode, layout.tileInfo,
                                             engine.JoinSwizzle(base, layout.tileInfo), coord.z,
                                             /*baseAddress=*/0, sliceSwizzle),
                  AddressingStatus::Success);
        // A surface of just this slice or, with thick tiles, of all slices that share its tiles.
        PixelSurface slice = whole;
        slice.numSlices = thickness;
        slice.bankSwizzle = engine.SplitSwizzle(sliceSwizzle, layout.tileInfo).bank;
        slice.pipeSwizzle = engine.SplitSwizzle(sliceSwizzle, layout.tileInfo).pipe;

        PixelAddress inWhole;
        PixelAddress inSlice;
        ASSERT_EQ(engine.AddressFromCoord(whole, coord, inWhole), AddressingStatus::Success);
        ASSERT_EQ(
            engine.AddressFromCoord(slice, {coord.x, coord.y, coord.z % thickness, coord.sample}, inSlice),
            AddressingStatus::Success);
        // The address in the whole surface is where the slice begins, plus the address in the slice alone.
        const uint64_t sliceBytes = layout.surfSize / (layout.depth / thickness);
        ASSERT_EQ(inWhole.byte, coord.z / thickness * sliceBytes + inSlice.byte);
    });
}

TEST_P(TiledSurfaceAddressing, RightEyeCanBeAddressedAsASeparateSurface) {
    ForRandomSurfaces(3000, [this](const SurfaceAddressingLib& library, const SurfaceLayoutInput& input,
                                   const SurfaceLayoutOutput&) {
        const TileModeAddressing& engine = TileModes(library);
        SurfaceLayoutInput stereo = input;
        stereo.numSlices = 1;
        stereo.flags.stereo = true;
        StereoInfo eyes;
        SurfaceLayoutOutput layout{.stereoInfo = &eyes};
        if (ComputeSurfaceLayout(library, stereo, layout) != AddressingStatus::Success) return;
        // The parts of a split tile are in different slices, each with both eyes. A tile has 64 elements, so
        // `bpp` * 8 bytes.
        const bool isSplit = layout.tileInfo != TileInfo{} && layout.tileInfo.tileSplitBytes < layout.bpp * 8;
        if (!IsMacroTiled(layout.tileMode) || layout.depth > 1 || layout.numSamples > 1 || isSplit ||
            LacksAddresses(engine, layout)) {
            return;
        }
        // The right eye's picture alone begins on another bank and pipe, so that its elements keep their
        // addresses.
        const PixelSurface both = ToPixelSurface(layout);
        PixelSurface right = both;
        right.height = eyes.eyeHeight;
        right.bankSwizzle = engine.SplitSwizzle(eyes.rightSwizzle, layout.tileInfo).bank;
        right.pipeSwizzle = engine.SplitSwizzle(eyes.rightSwizzle, layout.tileInfo).pipe;
        for (int i = 0; i < 20; ++i) {
            const uint32_t x = dice_.Below(layout.pitch);
            const uint32_t y = dice_.Below(eyes.eyeHeight);
            PixelAddress inBoth;
            PixelAddress inRight;
            ASSERT_EQ(engine.AddressFromCoord(both, {.x = x, .y = eyes.eyeHeight + y}, inBoth),
                      AddressingStatus::Success);
            ASSERT_EQ(engine.AddressFromCoord(right, {.x = x, .y = y}, inRight), AddressingStatus::Success);
            ASSERT_EQ(inBoth.byte, eyes.rightOffset + inRight.byte);
        }
    });
}

INSTANTIATE_TEST_SUITE_P(Engines, TiledSurfaceAddressing, testing::ValuesIn(kEngineCases),
                         [](const auto& test) { return std::string(test.param.name); });

}  // namespace
}  // namespace mmd::banked_surface_test
