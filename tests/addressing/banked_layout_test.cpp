// Known layouts, and requests that must be refused.

#include <cstdlib>
#include <gtest/gtest.h>

#include "addressing/banked_fixture.h"
#include "addressing/surface_addressing_holder.h"

namespace mmd::banked_layout_test {
namespace {

// These GPUs store surfaces in micro tiles of 8 x 8 elements: pixels, or compressed blocks. Macro tiles
// spread the micro tiles over the parallel parts of GPU memory, its pipes (channels) and their banks.

using enum AddressingStatus;

class LayoutTest : public testing::Test {
protected:
    /// Returns the layout. Fails the test if the request is refused.
    SurfaceLayoutOutput LayOut(const SurfaceLayoutInput& input) {
        SurfaceLayoutOutput output;
        EXPECT_EQ(ComputeSurfaceLayout(*library_, input, output), Success);
        return output;
    }

    EnginePtr library_;
};

/// Engine 8 with four pipes, eight banks, an interleave of 256 bytes and DRAM rows of 2 KiB. `configWord` has
/// codes for the pipes from bit 0 on, for the interleave of pipes from bit 4 on, for that of banks from bit 8
/// on, and for the size of DRAM rows from bit 28 on.
SurfaceAddressingCreateInput Engine8() {
    return {.engine = 8, .familyId = 100, .configWord = 2 | 1 << 28, .bankCode = 1};
}

/// Engine 10 of family 110, with the memory of `Engine8`. All macro tiles have 2 x 2 micro tiles in each
/// bank. Surfaces use one of the 32 entries in the hardware's table of tile modes.
class SurfaceLayoutOnGpuFamily110 : public LayoutTest {
protected:
    void SetUp() override {
        // The driver writes the entries in a fixed order:
        //   0 to 3    macro-tiled depth of 1, up to 4, and 8 samples, and other depth
        //   4, 8, 9   micro-tiled depth, linear, and micro-tiled for displays
        //   5 to 7    more macro-tiled depth; no test here uses these
        //   10 to 12  macro-tiled for displays: elements of 8, 16, and more bits
        //   13        micro-tiled textures and colour targets
        //   14 to 17  macro-tiled ones: elements of 8, 16, 32, and more bits
        //   18 to 20  thick tiles: micro-tiled, and macro-tiled with eight and four slices
        //   21 to 25  partially resident: elements of 8 to 128 bits
        //   26 to 31  more thick tiles; no test here uses these
        // Codes of tile modes: 1 is linear, 2 and 3 are micro-tiled (thin, thick), 4, 7 and 8 macro-tiled
        // (thin, thick with four, and with eight slices).
        constexpr uint32_t kModeCodes[32] = {4, 4, 4, 4, 2, 4, 4, 4, 1, 2, 4, 4, 4, 2, 4, 4,
                                             4, 4, 3, 8, 7, 4, 4, 4, 4, 4, 7, 7, 7, 7, 7, 7};
        for (uint32_t i = 0; i < 32; ++i) {
            // The order of elements: depth, display, or that of textures, which thick tiles have, too.
            const uint32_t type = i < 8 ? 2 : i < 13 ? 0 : 1;
            words_[i] = type | kModeCodes[i] << 2 |  //
                        4 << 6 |                     // pipe configuration 5 (codes begin at 0): four pipes
                        5 << 11 |                    // micro tiles are split at 2 KiB
                        1 << 14 | 1 << 16 |          // 2 x 2 micro tiles in each bank
                        1 << 18 |                    // macro aspect 2
                        2 << 20;                     // eight banks
        }
        library_ = MakeEngine(input_);
        ASSERT_TRUE(library_);
    }

    uint32_t words_[32] = {};
    SurfaceAddressingCreateInput input_{.engine = 10,
                                        .familyId = 110,
                                        .revision = 50,
                                        .configWord = 1 << 28,  // DRAM rows of 2 KiB
                                        .bankCode = 1,          // eight banks
                                        .tileModeRegs = words_};
};

TEST(SurfaceAddressingCreation, FailsForInvalidCallbacksFamiliesAndRegisters) {
    struct Case {
        const char* name = "";
        AddressingStatus expected = Success;
        void (*change)(SurfaceAddressingCreateInput&) = nullptr;  // of the valid input for `Engine8`
    };
    const Case cases[] = {
        {"wrong size, unchecked", Success, [](auto& input) { input.size = 1; }},
        {"wrong size, checked", SizeMismatch,
         [](auto& input) { input.size = 1, input.options.checkSizes = true; }},
        {"no allocation callback", Failure, [](auto& input) { input.client.allocate = nullptr; }},
        {"no release callback", Failure, [](auto& input) { input.client.release = nullptr; }},
        {"no memory", Failure,
         [](auto& input) {
             input.client.allocate = [](const AddressingMemRequest&) -> void* { return nullptr; };
         }},
        {"unknown engine", Failure, [](auto& input) { input.engine = 9; }},
        {"unknown family", Failure, [](auto& input) { input.engine = 10, input.familyId = 115; }},
        {"no tile-mode table", InvalidRegisters,
         [](auto& input) { input.engine = 10, input.familyId = 110; }},
        {"unknown row size", InvalidRegisters, [](auto& input) { input.configWord |= 3 << 28; }},
        {"unknown bank count", InvalidRegisters, [](auto& input) { input.bankCode = 3; }},
        {"rows of 1 KiB, shorter than the bank interleave of 8 x 256 bytes", InvalidRegisters,
         [](auto& input) { input.configWord = 2 | 3 << 8; }},
    };
    for (const Case& test : cases) {
        SurfaceAddressingCreateInput input = Engine8();
        input.client = HeapClient();
        test.change(input);
        SurfaceAddressingCreateOutput output;
        EXPECT_EQ(CreateSurfaceAddressing(input, output), test.expected) << test.name;
        EXPECT_EQ(output.library != nullptr, test.expected == Success) << test.name;
    }
}

TEST(SurfaceAddressingCreation, FreesAllMemoryThroughTheClientsCallback) {
    static int blocks = 0;        // allocated, and not yet released
    static uint64_t handles = 0;  // sum of the client handles that the callbacks got
    SurfaceAddressingCreateInput input = Engine8();
    input.client = {.allocate =
                        [](const AddressingMemRequest& request) {
                            ++blocks;
                            handles += request.clientHandle;
                            return std::calloc(1, request.byteCount);
                        },
                    .release =
                        [](const AddressingMemRequest& request) {
                            --blocks;
                            handles += request.clientHandle;
                            std::free(request.memory);
                        },
                    .handle = 21};
    SurfaceAddressingCreateOutput output;
    ASSERT_EQ(CreateSurfaceAddressing(input, output), Success);
    EXPECT_EQ(blocks, 1);
    output.library.reset();
    EXPECT_EQ(blocks, 0);
    EXPECT_EQ(handles, 42u) << "each callback must get the client's handle, 21";
}

TEST_F(SurfaceLayoutOnGpuFamily110, RefusesTileModeTablesOfMoreThan32Entries) {
    input_.tileModeRegCount = 33;
    EXPECT_FALSE(MakeEngine(input_));
}

TEST_F(SurfaceLayoutOnGpuFamily110, ConvertsPixelFormatsToElementSizeAndPitch) {
    struct Case {
        uint32_t format = 0;  // the library's format code
        uint32_t width = 0;   // in pixels
        uint32_t height = 0;
        uint32_t bits = 0;        // of an element
        uint32_t pitch = 0;       // in elements
        uint32_t pixelPitch = 0;  // in pixels
        uint32_t pixelHeight = 0;
    };
    const Case cases[] = {
        // Format, width, height; bits, pitch, pitch in pixels, height in pixels.
        {1, 100, 5, 8, 100, 100, 5},   // bytes
        {44, 100, 4, 8, 300, 100, 4},  // three bytes
        {50, 10, 10, 128, 3, 12, 12},  // compressed blocks of 4 x 4
        {37, 20, 4, 8, 3, 24, 4},      // single bits, eight in an element
        {66, 11, 10, 128, 3, 15, 15},  // compressed blocks of 5 x 5; first padded to 12 x 12 pixels
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(testing::Message() << "format " << test.format);
        const SurfaceLayoutOutput layout =
            LayOut({.format = test.format, .width = test.width, .height = test.height});
        EXPECT_EQ(layout.bpp, test.bits);
        EXPECT_EQ(layout.pitch, test.pitch);
        EXPECT_EQ(layout.pixelPitch, test.pixelPitch);
        EXPECT_EQ(layout.pixelHeight, test.pixelHeight);
    }
}

/// Six slices are padded to eight. The last one has the size of three, as the two empty ones follow it.
TEST_F(SurfaceLayoutOnGpuFamily110, SizeOfTheLastSliceIncludesPaddingToAPowerOfTwo) {
    SurfaceLayoutInput input{.bpp = 8, .width = 64, .height = 64, .numSlices = 6, .slice = 2};
    input.flags.pow2Pad = true;
    EXPECT_EQ(LayOut(input).sliceSize, 4096u);
    input.slice = 5;
    EXPECT_EQ(LayOut(input).sliceSize, 3 * 4096u);
    input.flags.volume = true;
    EXPECT_EQ(LayOut(input).sliceSize, 8 * 4096u) << "for volumes, the size of all slices";
}

TEST_F(SurfaceLayoutOnGpuFamily110, FindsTheHardwareTileModeEntryForEachKindOfSurface) {
    struct Case {
        uint32_t bits = 0;
        uint32_t samples = 1;
        TileMode mode = TileMode::MacroThin;
        TileType type = TileType::Display;
        SurfaceLayoutFlags flags{};
        uint32_t entry = 0;  // expected index in the hardware's table of tile modes, as `SetUp` lists them
    };
    const Case cases[] = {
        // Macro-tiled for displays, by the bits of an element.
        {.bits = 32, .entry = 12},
        {.bits = 64, .entry = 12},
        {.bits = 128, .entry = 17},  // such elements are never in display order, so it's a texture's entry
        // Macro-tiled texture.
        {.bits = 8, .type = TileType::Thin, .entry = 14},
        // Depth has an entry for up to 4 samples, and one for all others. Without `depthSampleIndex`, the
        // samples don't count.
        {.bits = 32, .samples = 4, .flags = {.depth = true, .depthSampleIndex = true}, .entry = 1},
        {.bits = 32, .samples = 16, .flags = {.depth = true, .depthSampleIndex = true}, .entry = 3},
        {.bits = 32, .flags = {.depth = true}, .entry = 3},
        // Micro-tiled and linear surfaces.
        {.bits = 32, .mode = TileMode::MicroThin, .entry = 9},
        {.bits = 32, .mode = TileMode::MicroThin, .flags = {.depth = true}, .entry = 4},
        {.bits = 32, .mode = TileMode::LinearAligned, .entry = 8},
        {.bits = 32, .mode = TileMode::LinearGeneral, .entry = kLinearGeneralIndex},
        // Partially resident, and with thick tiles.
        {.bits = 16, .flags = {.prt = true}, .entry = 22},
        {.bits = 32, .mode = TileMode::MacroThick, .entry = 20},
    };
    for (const Case& test : cases) {
        SurfaceLayoutInput input{.tileMode = test.mode,
                                 .bpp = test.bits,
                                 .numSamples = test.samples,
                                 .width = 1024,
                                 .height = 1024,
                                 .numSlices = 4,
                                 .flags = test.flags,
                                 .tileType = test.type};
        EXPECT_EQ(LayOut(input).tileIndex, test.entry) << "for entry " << test.entry;
    }
}

/// Callers may ask for an entry of the table of tile modes. Entries 9 and 12 have tiles in display order.
TEST_F(SurfaceLayoutOnGpuFamily110, ReplacesRequestedDisplayTilesFor128BitElements) {
    input_.options.useTileIndex = true;
    library_ = MakeEngine(input_);
    SurfaceLayoutInput input{.bpp = 32, .width = 256, .height = 256, .tileIndex = 12};
    EXPECT_EQ(LayOut(input).tileIndex, 12u);
    input.bpp = 128;  // never possible in display order; textures have entry 14, or 13 with micro tiles
    EXPECT_EQ(LayOut(input).tileType, TileType::Thin);
    EXPECT_EQ(LayOut(input).tileIndex, 14u);
    input.tileIndex = 9;
    EXPECT_EQ(LayOut(input).tileIndex, 13u);
}

TEST_F(SurfaceLayoutOnGpuFamily110, ReportsNoTileModeEntryIfTheTileHadToBeEnlarged) {
    const SurfaceLayoutInput input{.tileMode = TileMode::MacroThin, .bpp = 8, .width = 64, .height = 64};
    EXPECT_EQ(LayOut(input).tileIndex, 10u);
    // A macro tile has 2 x 2 micro tiles of 64 bytes on each bank. With an interleave of 512 bytes it must
    // have 2 x 4, and no entry has such a tile.
    input_.configWord |= 1 << 4;
    library_ = MakeEngine(input_);
    EXPECT_EQ(LayOut(input).tileInfo.bankHeight, 4u);
    EXPECT_EQ(LayOut(input).tileIndex, kNoIndex);
}

TEST_F(SurfaceLayoutOnGpuFamily110, AutoTileModeChoosesSmallerTilesForSmallerSurfaces) {
    // Extra thick tiles hold eight slices, thick ones four, and thin ones a single slice.
    SurfaceLayoutInput input{
        .tileMode = TileMode::AutoTileMode, .bpp = 32, .width = 1024, .height = 1024, .numSlices = 16};
    input.flags.volume = true;
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MacroExtraThick);
    input.numSlices = 3;
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MacroThin);
    input.width = input.height = 20;
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MicroThin) << "a macro tile would be mostly padding";
}

TEST_F(SurfaceLayoutOnGpuFamily110, SmallMipLevelsUseMicroTilesInsteadOfMacroTiles) {
    SurfaceLayoutInput input{.tileMode = TileMode::MacroThin,
                             .bpp = 32,
                             .width = 1024,
                             .height = 1024,
                             .mipLevel = 1,
                             .basePitch = 1024};
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MacroThin);
    EXPECT_EQ(LayOut(input).pitch, 512u);
    // Level 6 has 16 x 16 elements: the width follows from the pitch of level 0, and the caller sets the
    // height.
    input.mipLevel = 6;
    input.height = 16;
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MicroThin);
    EXPECT_EQ(LayOut(input).pitch, 16u);
}

TEST_F(SurfaceLayoutOnGpuFamily110, StereoSurfacesStoreTheRightEyeAfterTheLeft) {
    StereoInfo eyes;
    SurfaceLayoutInput input{.tileMode = TileMode::MacroThin, .bpp = 32, .width = 640, .height = 360};
    input.flags.stereo = true;
    // Without `stereoInfo`, only one eye is laid out.
    const SurfaceLayoutOutput alone = LayOut(input);
    SurfaceLayoutOutput both{.stereoInfo = &eyes};
    ASSERT_EQ(ComputeSurfaceLayout(*library_, input, both), Success);
    EXPECT_EQ(both.height, alone.height * 2);
    EXPECT_EQ(both.surfSize, alone.surfSize * 2);
    EXPECT_EQ(eyes.eyeHeight, alone.height);
    EXPECT_EQ(eyes.rightOffset, alone.surfSize);

    // As a surface of its own, the lower half must have the same element addresses as in the whole surface.
    // For that it has to begin on the bank on which it lies there.
    PixelSurface whole = ToPixelSurface(both);
    PixelSurface right = ToPixelSurface(alone);
    right.bankSwizzle = TileModes(*library_).SplitSwizzle(eyes.rightSwizzle, both.tileInfo).bank;
    PixelAddress inWhole;
    PixelAddress inRight;
    for (uint32_t i = 0; i < 300; i += 7) {  // elements on a diagonal line
        TileModes(*library_).AddressFromCoord(whole, {.x = i * 2, .y = eyes.eyeHeight + i}, inWhole);
        TileModes(*library_).AddressFromCoord(right, {.x = i * 2, .y = i}, inRight);
        ASSERT_EQ(inWhole.byte, eyes.rightOffset + inRight.byte);
    }
}

TEST_F(SurfaceLayoutOnGpuFamily110, RefusesInvalidSizesFormatsAndTileModes) {
    struct Case {
        const char* name = "";
        SurfaceLayoutInput input{};
    };
    const Case cases[] = {
        {"no bits", {.width = 8, .height = 8}},
        {"a format without a size", {.format = 4, .width = 8, .height = 8}},
        {"too many bits", {.bpp = 129, .width = 8, .height = 8}},
        {"an unknown mode", {.tileMode = static_cast<TileMode>(27), .bpp = 8, .width = 8, .height = 8}},
        {"an automatic mode of a mip level",
         {.tileMode = TileMode::AutoTileMode, .bpp = 8, .width = 8, .height = 8, .mipLevel = 1}},
        {"thick tiles with samples",
         {.tileMode = TileMode::MicroThick, .bpp = 8, .numSamples = 2, .width = 8, .height = 8}},
        {"more fragments than samples", {.bpp = 8, .numFrags = 2, .width = 8, .height = 8}},
        {"a mode of engine 6", {.tileMode = TileMode::MacroThinAspect2, .bpp = 8, .width = 8, .height = 8}},
        {"tiled elements of three bytes",
         {.tileMode = TileMode::MicroThin, .bpp = 24, .width = 8, .height = 8}},
        {"a size beyond all memory",
         {.bpp = 128, .width = 0x80000000, .height = 0x80000000, .numSlices = 0x80000000}},
        {"a macro aspect beyond the banks",
         {.tileMode = TileMode::MacroThin,
          .bpp = 8,
          .width = 8,
          .height = 8,
          .tileInfo = {.banks = 4,
                       .bankWidth = 1,
                       .bankHeight = 1,
                       .macroAspect = 8,
                       .tileSplitBytes = 64,
                       .pipeConfig = 5}}},
    };
    for (const Case& test : cases) {
        SurfaceLayoutOutput output;
        EXPECT_EQ(ComputeSurfaceLayout(*library_, test.input, output), InvalidParameter) << test.name;
    }
}

TEST_F(SurfaceLayoutOnGpuFamily110, RefusesElementsOutsideTheSurface) {
    const PixelSurface surface{.bpp = 32, .pitch = 64, .height = 32, .tileMode = TileMode::MicroThin};
    const TileModeAddressing& engine = TileModes(*library_);
    PixelAddress address;
    for (const ElementCoord& coord : {ElementCoord{.x = 64}, {.y = 32}, {.z = 1}, {.sample = 1}}) {
        EXPECT_EQ(engine.AddressFromCoord(surface, coord, address), InvalidParameter);
    }
    ElementCoord coord;
    // The first byte after the surface, and a bit that no byte has.
    EXPECT_EQ(engine.CoordFromAddress(surface, {.byte = 64 * 32 * 4}, coord), InvalidParameter);
    EXPECT_EQ(engine.CoordFromAddress(surface, {.byte = 0, .bit = 8}, coord), InvalidParameter);
}

/// Thick tiles hold four slices, so the last of five slices begins a tile that it doesn't fill.
TEST_F(SurfaceLayoutOnGpuFamily110, ConvertsAddressesBackInAPartlyFilledThickTile) {
    const PixelSurface surface{
        .bpp = 32, .pitch = 64, .height = 32, .numSlices = 5, .tileMode = TileMode::MicroThick};
    const TileModeAddressing& engine = TileModes(*library_);
    const ElementCoord last{.x = 63, .y = 31, .z = 4};
    PixelAddress address;
    ASSERT_EQ(engine.AddressFromCoord(surface, last, address), Success);
    ElementCoord coord;
    EXPECT_EQ(engine.CoordFromAddress(surface, address, coord), Success);
    EXPECT_EQ(coord, last);
}

TEST_F(SurfaceLayoutOnGpuFamily110, ConvertsTileParametersToRegisterCodesAndBack) {
    const TileModeAddressing& engine = TileModes(*library_);
    const TileInfo info{.banks = 8,
                        .bankWidth = 2,
                        .bankHeight = 4,
                        .macroAspect = 1,
                        .tileSplitBytes = 1024,
                        .pipeConfig = 5};
    // Logarithms: of the banks from 2 on, of the tile split from 64 bytes on. Pipe configurations count from
    // 0.
    const TileInfo expected{
        .banks = 2, .bankWidth = 1, .bankHeight = 2, .macroAspect = 0, .tileSplitBytes = 4, .pipeConfig = 4};
    TileInfo codes;
    EXPECT_EQ(engine.TileInfoToRegisterFields(info, codes), Success);
    EXPECT_EQ(codes, expected);
    TileInfo back;
    EXPECT_EQ(engine.RegisterFieldsToTileInfo(codes, back), Success);
    EXPECT_EQ(back, info);

    // 1000 isn't a power of two, so it has no code.
    TileInfo odd = info;
    odd.tileSplitBytes = 1000;
    EXPECT_EQ(engine.TileInfoToRegisterFields(odd, codes), InvalidParameter);
    EXPECT_EQ(codes.tileSplitBytes, 0u);
}

/// A swizzle says on which bank and pipe of the memory a surface begins.
TEST_F(SurfaceLayoutOnGpuFamily110, CombinesTheFirstBankAndPipeInOneSwizzleValue) {
    const TileModeAddressing& engine = TileModes(*library_);
    const TileInfo info{.banks = 8, .pipeConfig = 5};  // four pipes: the lowest two bits of the value
    EXPECT_EQ(engine.JoinSwizzle({.bank = 1, .pipe = 0}, info), 4u);
    for (uint32_t i = 0; i < 32; ++i) {
        const BankSwizzle swizzle{.bank = i / 4, .pipe = i % 4};
        EXPECT_EQ(engine.SplitSwizzle(engine.JoinSwizzle(swizzle, info), info), swizzle);
    }
    // Surfaces begin three banks apart, so that surface 3 begins on bank 9 % 8. With `everyBank` they are one
    // bank apart. In 3d modes, they also begin on different pipes.
    EXPECT_EQ(engine.ComputeSurfaceSwizzle(TileMode::MacroThin, info, /*surfaceIndex=*/3,
                                           /*everyBank=*/false),
              1u * 4);
    EXPECT_EQ(
        engine.ComputeSurfaceSwizzle(TileMode::Macro3dThin, info, /*surfaceIndex=*/3, /*everyBank=*/true),
        3u * 4 + 3);
}

/// Engine 10 of family 130, whose hardware has two tables: one of tile modes, and one with the shapes of
/// macro tiles. A macro tile has 4 x 4 micro tiles on each of eight banks, except for micro tiles of 256
/// bytes, whose macro tiles can have another width.
class SurfaceLayoutOnGpuFamily130 : public LayoutTest {
protected:
    /// Macro tiles for micro tiles of 256 bytes have 2^`bankWidthLog2` of these side by side on a bank. The
    /// others have 2^2.
    void Make(uint32_t bankWidthLog2) {
        // Entries 0 to 7 are for depth, 8 to 12 for displays, 13 to 18 for textures, 19 to 26 mostly for
        // volumes, and 27 to 30 for rotated displays. `kModeCodes` has the codes of their tile modes, and
        // `kTypes` those of their order of elements. Macro tiles have an entry for each size of micro tiles,
        // or of the parts into which these are split: 64 bytes, 128 and so on. From entry 8 on, there are the
        // same for partially resident surfaces.
        //
        // Codes of tile modes: 1 is linear, 2 and 3 are micro-tiled (thin, thick), 4, 7 and 8 macro-tiled
        // (thin, thick with four, and with eight slices), 12 to 14 the same with slices that begin on
        // different pipes, and 5 and 9 partially resident (thin, thick).
        // Codes of orders: 0 display, 1 textures, 2 depth, 3 rotated, 4 thick.
        constexpr uint32_t kModeCodes[32] = {4, 4, 4, 4, 4, 2,  5, 5, 1, 2, 4,  5, 5, 2, 4, 12,
                                             5, 5, 3, 3, 7, 13, 9, 9, 7, 8, 14, 2, 4, 5, 5, 4};
        constexpr uint32_t kTypes[32] = {2, 2, 2, 2, 2, 2, 2, 2, 0, 0, 0, 0, 0, 1, 1, 1,
                                         1, 1, 1, 4, 4, 4, 4, 4, 1, 4, 4, 3, 3, 3, 3, 1};
        uint32_t tileModes[32] = {};
        uint32_t macroModes[16] = {};
        for (uint32_t i = 0; i < 32; ++i) {
            // Entry i for depth splits micro tiles at 64 << i bytes.
            const uint32_t depthSplitCode = i < 5 ? i : 0;
            constexpr uint32_t kFourPipes = 4;  // code of the pipe configuration
            tileModes[i] = kModeCodes[i] << 2 | kFourPipes << 6 | depthSplitCode << 11 | kTypes[i] << 22;
        }
        for (uint32_t i = 0; i < 16; ++i) {
            constexpr uint32_t kBankHeightLog2 = 2, kEightBanks = 2;
            const bool isFor256Bytes = i == 2;
            macroModes[i] = (isFor256Bytes ? bankWidthLog2 : 2) | kBankHeightLog2 << 2 | kEightBanks << 6;
        }
        library_ = MakeFamily130(tileModes, macroModes);
        ASSERT_TRUE(library_);
    }
};

/// The entry for tile modes follows from the kind of surface, and that for macro tiles from the bytes of a
/// micro tile, or of a part if it is split: entry n is for 64 << n bytes. A micro tile has 64 elements with
/// all of their samples, and thick ones have four slices.
TEST_F(SurfaceLayoutOnGpuFamily130, FindsBothHardwareTableEntriesForEachKindOfSurface) {
    Make(/*bankWidthLog2=*/2);
    struct Case {
        uint32_t bits = 0;
        uint32_t samples = 1;
        TileMode mode = TileMode::MacroThin;
        TileType type = TileType::Display;
        SurfaceLayoutFlags flags{};
        uint32_t entry = 0;             // expected index in the table of tile modes
        uint32_t macroMode = kNoIndex;  // expected index in the table of macro tiles
    };
    const Case cases[] = {
        // Displays have entry 10. But elements of 128 bits are never in display order, so they get the entry
        // of textures.
        {.bits = 32, .entry = 10, .macroMode = 2},
        {.bits = 128, .entry = 14, .macroMode = 4},
        // Depth with 2 or 4 samples has entry 1, which splits micro tiles at 128 bytes. With `depthBySize`,
        // the 1,024 bytes of the micro tile count, and entry 4 doesn't split them.
        {.bits = 32, .samples = 4, .flags = {.depth = true}, .entry = 1, .macroMode = 1},
        {.bits = 32, .samples = 4, .flags = {.depth = true, .depthBySize = true}, .entry = 4, .macroMode = 4},
        // Without macro tiles, only the first table has an entry.
        {.bits = 32, .mode = TileMode::MicroThin, .flags = {.depth = true}, .entry = 5},
        {.bits = 32, .mode = TileMode::LinearAligned, .entry = 8},
        // Other macro-tiled surfaces, all with micro tiles of 256 bytes.
        {.bits = 32, .mode = TileMode::Macro3dThin, .entry = 15, .macroMode = 2},
        {.bits = 32, .mode = TileMode::MacroThin, .type = TileType::Rotated, .entry = 28, .macroMode = 2},
        {.bits = 8, .mode = TileMode::MacroThick, .entry = 20, .macroMode = 2},
        {.bits = 32, .mode = TileMode::PrtThin, .type = TileType::Thin, .entry = 16, .macroMode = 8 + 2},
    };
    for (const Case& test : cases) {
        const SurfaceLayoutOutput layout = LayOut({.tileMode = test.mode,
                                                   .bpp = test.bits,
                                                   .numSamples = test.samples,
                                                   .width = 1024,
                                                   .height = 1024,
                                                   .numSlices = 4,
                                                   .flags = test.flags,
                                                   .tileType = test.type});
        EXPECT_EQ(layout.tileIndex, test.entry) << "for entry " << test.entry;
        EXPECT_EQ(layout.macroModeIndex, test.macroMode) << "for entry " << test.entry;
    }
}

TEST_F(SurfaceLayoutOnGpuFamily130, SmallMipLevelsOfVolumesUseThickTiles) {
    // Level 2 has 1,024 x 1,024 elements, and thick tiles pad its two slices to four.
    Make(/*bankWidthLog2=*/2);
    SurfaceLayoutInput input{.tileMode = TileMode::MacroThick,
                             .bpp = 8,
                             .width = 1024,
                             .height = 1024,
                             .numSlices = 2,
                             .mipLevel = 2,
                             .basePitch = 4096};
    input.flags.volume = true;
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MacroThick);
    EXPECT_EQ(LayOut(input).depth, 4u);
    input.height = 16;  // less than a macro tile
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MicroThick);
}

/// An equation says for each bit of an element's address, the lowest first, which bits of its coordinates are
/// XORed: that of `addr`, and those of `xor1` and `xor2`, if any. It counts x in bytes.
TEST_F(SurfaceLayoutOnGpuFamily130, AddressEquationsXorTheExpectedCoordinateBits) {
    Make(/*bankWidthLog2=*/2);
    const auto x = [](uint32_t bit) { return MakeAddressTerm(Axis::X, bit); };
    const auto y = [](uint32_t bit) { return MakeAddressTerm(Axis::Y, bit); };
    SurfaceLayoutInput input{
        .tileMode = TileMode::MicroThin, .bpp = 8, .width = 64, .height = 64, .tileType = TileType::Rotated};
    input.flags.equation = true;
    // Bit 0 of an address in a rotated tile is bit 0 of y, and so on.
    const AddressEquation rotated{.addr = {y(0), y(1), y(2), x(1), x(0), x(2)}, .numBits = 6};
    EXPECT_EQ(library_->GetEquationTable()[LayOut(input).equationIndex], rotated);

    // The bits for pipes and banks are XORed with others, so that neighbouring tiles are spread over them.
    input = {.tileMode = TileMode::MacroThin, .bpp = 32, .width = 64, .height = 64};
    input.flags.equation = true;
    const AddressEquation macro{.addr = {x(0), x(1),                          // byte of the element
                                         x(2), x(3), y(0), x(4), y(1), y(2),  // element of the micro tile
                                         x(6), x(5),                          // pipe
                                         y(7), y(6), y(5),                    // bank
                                         x(7), x(8), y(3), y(4)},  // which of the 4 x 4 tiles on the bank
                                .xor1 = {0, 0, 0, 0, 0, 0, 0, 0, y(3), y(4), x(9), y(7), x(11)},
                                .xor2 = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, x(10)},
                                .numBits = 17};
    EXPECT_EQ(library_->GetEquationTable()[LayOut(input).equationIndex], macro);
}

TEST_F(SurfaceLayoutOnGpuFamily130, SplitTilesHaveNoAddressEquation) {
    Make(/*bankWidthLog2=*/2);
    SurfaceLayoutInput input{.tileMode = TileMode::MacroThin, .bpp = 32, .width = 64, .height = 64};
    input.flags.equation = true;
    input.tileInfo = LayOut(input).tileInfo;
    EXPECT_NE(LayOut(input).equationIndex, kNoIndex);
    input.tileInfo.tileSplitBytes = 128;  // half of a micro tile
    EXPECT_EQ(LayOut(input).equationIndex, kNoIndex);
}

TEST_F(SurfaceLayoutOnGpuFamily130, DepthUsesMicroTilesWithoutAMatchingStencilTile) {
    SurfaceLayoutInput input{.tileMode = TileMode::MacroThin, .bpp = 32, .width = 1024, .height = 1024};
    input.flags = {.depth = true, .depthBySize = true, .stencilMatch = true};
    // Micro tiles of this depth surface have 256 bytes, and those of its stencil surface 64. Both must have
    // macro tiles of the same shape.
    constexpr uint32_t kFirstDepthEntry = 0, kMicroTiledDepthEntry = 5;
    Make(/*bankWidthLog2=*/2);
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MacroThin);
    EXPECT_EQ(LayOut(input).stencilTileIndex, kFirstDepthEntry);
    Make(/*bankWidthLog2=*/1);
    EXPECT_EQ(LayOut(input).tileMode, TileMode::MicroThin) << "no stencil tile has the depth tile's shape";
    EXPECT_EQ(LayOut(input).stencilTileIndex, kMicroTiledDepthEntry);
}

TEST(SurfaceLayoutOnGpuEngine6, ReplacesTileModesThatDontSuitMemoryOrSamples) {
    // Four pipes and banks, an interleave of 512 bytes, and micro tiles that are split at 1 KiB.
    constexpr uint32_t kFourPipes = 2 << 1, kInterleave512 = 1 << 6;
    const EnginePtr library =
        MakeEngine({.engine = 6, .familyId = 81, .configWord = kFourPipes | kInterleave512});
    ASSERT_TRUE(library);
    struct Case {
        TileMode asked = TileMode::LinearGeneral;  // that the caller requests
        uint32_t samples = 1;
        uint32_t slices = 1;
        TileMode given = TileMode::LinearGeneral;  // that the layout has
    };
    const Case cases[] = {
        // Aspect n needs room for n interleaves in a split, and here are two.
        {TileMode::MacroThinAspect4, 1, 1, TileMode::MacroThinAspect2},
        // Several samples need macro tiles.
        {TileMode::MicroThin, 4, 1, TileMode::MacroThin},
        // These suit.
        {TileMode::MacroThick, 1, 8, TileMode::MacroThick},
        {TileMode::Macro3dThinSwap, 1, 1, TileMode::Macro3dThinSwap},
    };
    for (const Case& test : cases) {
        SurfaceLayoutOutput layout;
        ASSERT_EQ(ComputeSurfaceLayout(*library,
                                       {.tileMode = test.asked,
                                        .bpp = 32,
                                        .numSamples = test.samples,
                                        .width = 256,
                                        .height = 256,
                                        .numSlices = test.slices},
                                       layout),
                  Success);
        EXPECT_EQ(layout.tileMode, test.given) << "requested tile mode " << static_cast<int>(test.asked);
    }
}

TEST(SurfaceLayoutOnGpuEngine8, LaysOutDepthWhenTheInterleaveExceedsTheWidestMacroTile) {
    // On a single pipe, 4 KiB on each of 16 banks would need a wider macro tile than there is: the macro
    // aspect is 8 at most.
    constexpr uint32_t kPipeInterleave512 = 1 << 4, kBankInterleave8 = 3 << 8, kRowsOf4KiB = 2 << 28;
    const EnginePtr library = MakeEngine({.engine = 8,
                                          .familyId = 100,
                                          .configWord = kPipeInterleave512 | kBankInterleave8 | kRowsOf4KiB,
                                          .bankCode = 2});
    ASSERT_TRUE(library);
    SurfaceLayoutInput input{.tileMode = TileMode::MacroThin, .bpp = 32, .width = 1024, .height = 1024};
    input.flags.depth = true;
    SurfaceLayoutOutput layout;
    ASSERT_EQ(ComputeSurfaceLayout(*library, input, layout), Success);
    EXPECT_EQ(layout.tileInfo.macroAspect, 8u);
}

TEST(SurfaceLayoutOnGpuEngine8, PlainThinTilesAreStoredOneAfterTheOther) {
    const EnginePtr library = MakeEngine(Engine8());
    SurfaceLayoutOutput layout;
    SurfaceLayoutInput input{.tileMode = TileMode::PlainThin, .bpp = 32, .width = 100, .height = 60};
    ASSERT_EQ(ComputeSurfaceLayout(*library, input, layout), Success);
    EXPECT_EQ(layout.height, 64u);
    EXPECT_EQ(layout.baseAlign, 2048u * 8 * 4) << "a row of memory on all banks and pipes";
    EXPECT_EQ(layout.surfSize % layout.baseAlign, 0u);
    PixelAddress address;
    const PixelSurface surface = ToPixelSurface(layout);
    ASSERT_EQ(TileModes(*library).AddressFromCoord(surface, {.x = 12, .y = 1}, address), Success);
    // Such a tile has 8 x 2 elements, whose number has the bits x0 x1 y0 x2. Column 12 is the fifth one of
    // the second tile, so the element has the number 0b1100 there.
    EXPECT_EQ(address.byte, 64u + 12 * 4);
    input.bpp = 128;
    EXPECT_EQ(ComputeSurfaceLayout(*library, input, layout), InvalidParameter)
        << "these tiles have no order for elements of 128 bits";
}

/// The rest of the system has other codes for formats and tile modes than the addressing library. The
/// arguments are width, height, format, tile mode, whether the surface is for displays, and whether it has a
/// display's minimal pitch. `word` is the part of the surface's descriptor with the tile parameters.
TEST(SurfaceAddressingHolder, TranslatesFormatsAndTileModesAndPacksTileParameters) {
    SurfaceLayoutOutput layout;
    uint32_t word = 0xFFFFFFFF;
    uint32_t tileMode = 99;
    // Codes of the rest of the system.
    constexpr uint32_t kFormat8Bits = 1, kFormat32Bits = 13, kLinear = 0, kMacroTiled = 7, kUnknown = 99;
    // Without a library, or with an unknown GPU, nothing is written.
    EXPECT_FALSE(SurfaceAddressingHolder().ComputeLayout(64, 64, kFormat8Bits, kLinear, false, false, layout,
                                                         word, tileMode));
    EXPECT_FALSE(SurfaceAddressingHolder(MakeEngine({.engine = 6, .familyId = 73}))
                     .ComputeLayout(64, 64, kFormat8Bits, kLinear, false, false, layout, word, tileMode));
    EXPECT_EQ(word, 0xFFFFFFFF);
    EXPECT_EQ(tileMode, 99u);

    // The word's fields are logarithms, each at its first bit.
    const SurfaceAddressingHolder holder(MakeEngine(Engine8()));
    ASSERT_TRUE(
        holder.ComputeLayout(1920, 1080, kFormat32Bits, kMacroTiled, true, false, layout, word, tileMode));
    EXPECT_EQ(layout.tileMode, TileMode::MacroThin);
    EXPECT_EQ(layout.bpp, 32u);
    EXPECT_EQ(tileMode, kMacroTiled);
    const TileInfo& info = layout.tileInfo;
    EXPECT_EQ(2u << (word & 7), info.banks);
    EXPECT_EQ(1u << (word >> 3 & 7), info.bankWidth);
    EXPECT_EQ(1u << (word >> 6 & 7), info.bankHeight);
    EXPECT_EQ(1u << (word >> 9 & 7), info.macroAspect);
    EXPECT_EQ(64u << (word >> 12 & 15), info.tileSplitBytes);
    EXPECT_EQ(word >> 16 & 15, 15u) << "the other bits belong to the caller";
    EXPECT_EQ(word >> 25, 127u);

    // Unknown formats become bytes, and unknown tile modes linear.
    ASSERT_TRUE(holder.ComputeLayout(100, 10, kUnknown, kUnknown, false, false, layout, word, tileMode));
    EXPECT_EQ(layout.tileMode, TileMode::LinearGeneral);
    EXPECT_EQ(layout.bpp, 8u);
    EXPECT_EQ(word >> 20 & 31, 0u) << "engine 8 has no pipe configurations";

    constexpr uint32_t kFourPipes = 2 << 1;
    const SurfaceAddressingHolder oldest(MakeEngine({.engine = 6, .familyId = 81, .configWord = kFourPipes}));
    word = 5;
    ASSERT_TRUE(
        oldest.ComputeLayout(1920, 1080, kFormat32Bits, kMacroTiled, true, false, layout, word, tileMode));
    EXPECT_EQ(word, 5u) << "engine 6 has no tile parameters";
    EXPECT_EQ(layout.pitch % 32, 0u) << "as displays need it";
}

}  // namespace
}  // namespace mmd::banked_layout_test
