#include <functional>
#include <gtest/gtest.h>
#include <vector>

#include "addressing/banked_fixture.h"
#include "addressing/swizzled_fixture.h"

namespace mmd::swizzled_surface_test {
namespace {

// These GPUs cut surfaces into blocks, and a swizzle mode says how the elements of a block are scattered:
// each bit of an element's offset is the XOR of some bits of its coordinates. Blocks may also be spread over
// the parallel parts of GPU memory, its pipes (channels) and their banks. A GPU's `config` has the number of
// each, as base-2 logarithms.
//
// The name of a mode has the size of its blocks and the order of elements in them: `kMode64kSX` has 64 KiB in
// standard order (S). Z is for depth, D for displays, and R for render targets or rotated displays. Modes
// with X are spread over pipes and banks, and those with T are, too, but only within each block.

using Status = AddressingStatus;

/// Creates the GPU's addressing library after a change of its input, and returns whether that succeeded.
Status Create(const SwizzledGpu& gpu, std::function<void(SurfaceAddressingCreateInput&)> change = {}) {
    SurfaceAddressingCreateInput input = CreateInput(gpu);
    if (change) change(input);
    SurfaceAddressingCreateOutput output;
    const Status status = CreateSurfaceAddressing(input, output);
    EXPECT_EQ(output.library != nullptr, status == Status::Success);
    return status;
}

TEST(SwizzledAddressingCreation, FailsForUnknownFamiliesAndRegisterValues) {
    for (const uint32_t family : {141u, 142u, 143u, 146u}) {
        EXPECT_EQ(Create({.family = family}), Status::Success);
        // The register's fields with values that no GPU has. All are logarithms.
        for (const uint32_t badField : {6u, 7u,       // pipes, at most 2^5
                                        4u << 3,      // interleave, at most 2^3 times 256 bytes
                                        5u << 12,     // banks, at most 2^4
                                        3u << 26}) {  // back ends of an engine, at most 2^2
            EXPECT_EQ(Create({.family = family}, [=](auto& input) { input.configWord = badField; }),
                      Status::InvalidRegisters)
                << family << ", " << badField;
        }
        EXPECT_EQ(Create({.family = family}, [](auto& input) { input.client.allocate = nullptr; }),
                  Status::Failure);
    }
    EXPECT_EQ(Create({.family = 144}), Status::Failure);
    // Only families 141 and 142 can have an interleave of 2 KiB.
    EXPECT_EQ(Create({.family = 141, .config = {.interleave = 11}}), Status::Success);
    EXPECT_EQ(Create({.family = 143, .config = {.interleave = 11}}), Status::InvalidRegisters);
}

/// There is an equation for each kind of surface, mode and element size that the GPU family has, with a few
/// exceptions. Family 143 has 14 modes for planes and 8 for volumes, each with five element sizes.
TEST(SwizzledAddressingCreation, BuildsAddressEquationsForAllSwizzleModes) {
    const auto library143 = CreateSwizzled({.family = 143});
    EXPECT_EQ(library143->GetEquationTable().size(), (14u + 8) * 5);
    EXPECT_EQ(library143->FamilyClass(), 9u) << "the callers' code for this generation";
    EXPECT_EQ(library143->GetMaxBaseAlignment(), 65536u);
    EXPECT_EQ(library143->GetEquationIndex(ResourceKind::Line, kMode64kZX, 32), kNoEquation);
    EXPECT_EQ(library143->GetEquationIndex(ResourceKind::Volume, kMode4kD, 32), kNoEquation);

    const auto library141 = CreateSwizzled({.family = 141});
    EXPECT_EQ(library141->GetEquationTable().size(), 245u);
    EXPECT_EQ(library141->FamilyClass(), 8u);
    EXPECT_EQ(library141->GetEquationIndex(ResourceKind::Plane, kMode4kZ, 128), kNoEquation);
    EXPECT_NE(library141->GetEquationIndex(ResourceKind::Plane, kMode4kZ, 64), kNoEquation);
}

TEST(SwizzlePatternsOnGpuFamily141, HaveTheKnownAddressBits) {
    const auto library = CreateSwizzled({.family = 141, .config = {.pipes = 2, .interleave = 8, .banks = 1}});
    const auto row = [&](ResourceKind kind, uint32_t mode, uint32_t elementLog2) {
        return RowText(library->FindPatternRow(kind, mode, elementLog2, /*fragments=*/1));
    };
    // For elements of 2^elementLog2 bytes. "x4^y2" is the XOR of two coordinate bits.
    EXPECT_EQ(row(ResourceKind::Plane, kMode4kS, 2), "0 0 x0 x1 y0 y1 y2 x2 y3 x3 y4 x4");
    EXPECT_EQ(row(ResourceKind::Plane, kMode256R, 0), "y0 y1 y2 x1 x0 x2 x3 y3");
    EXPECT_EQ(row(ResourceKind::Plane, kMode4kDX, 3), "0 0 0 x0 y0 x1 x2 y1 x4^y2^z1 x3^y3^z0 x4^y3^z2 x4");
    EXPECT_EQ(row(ResourceKind::Volume, kMode4kS, 4), "0 0 0 0 y0 y1 z0 z1 x0 x1 z2 y2");
}

/// The value is XORed onto all offsets of a surface, so that surfaces begin on different pipes and banks.
TEST(SwizzledPipeBankXor, SpreadsSurfacesOverPipesAndBanks) {
    const auto library143 =
        CreateSwizzled({.family = 143, .config = {.pipes = 2, .interleave = 9, .engines = 1}});
    const auto xor143 = [&](uint32_t mode) {
        return library143->ComputePipeBankXor({.surfaceIndex = 0xFFFF, .swizzleMode = mode});
    };
    // Only X modes can begin on another pipe. The number of the surface counts, up to the eight pipes of this
    // GPU.
    EXPECT_EQ(xor143(kMode64kZX), 7u);
    EXPECT_EQ(xor143(kMode64kST), 0u);
    EXPECT_EQ(xor143(kMode64kS), 0u);
    EXPECT_EQ(xor143(99), 0u) << "no such mode";

    // On family 141, surfaces begin on another bank: with up to eight banks, each surface is nearly half of
    // them after the last one. Sixteen banks have a fixed order for elements up to 32 bits (format 13), and
    // another one for wider ones (28). The value's lowest three bits are for the pipe.
    struct Case {
        uint32_t banks;     // as a logarithm
        uint32_t index;     // of the surface
        uint32_t format;    // of its elements
        uint32_t expected;  // the bank on which it begins
    };
    for (const Case& known : {Case{4, 2, 13, 4},  // sixteen banks
                              {4, 2, 28, 8},
                              {3, 5, 13, 7},     // eight banks, and 3 from one surface to the next: 15 % 8
                              {1, 3, 13, 1},     // two banks, by turns
                              {0, 3, 13, 0}}) {  // a single one
        const auto library = CreateSwizzled(
            {.family = 141, .config = {.pipes = 2, .interleave = 8, .banks = known.banks, .engines = 1}});
        PipeBankXorRequest request{
            .surfaceIndex = known.index, .swizzleMode = kMode64kSX, .format = known.format};
        EXPECT_EQ(library->ComputePipeBankXor(request), known.expected << 3) << known.banks;
        request.swizzleMode = kMode64kS;
        EXPECT_EQ(library->ComputePipeBankXor(request), 0u) << "not a mode that is spread";
    }

    // The slices of an array begin on other pipes, too. The bits of their number are reversed for that: slice
    // 0b001 begins on pipe 0b100.
    const auto eightPipes = CreateSwizzled({.family = 143, .config = {.pipes = 3, .interleave = 8}});
    EXPECT_EQ(
        eightPipes->ComputeSlicePipeBankXor({.swizzleMode = kMode64kSX, .bitsPerElement = 32, .slice = 1}),
        4u);
}

TEST(SwizzledLayoutOnGpuFamily143, StoresTheMipTailFirstAndLevelZeroLast) {
    const auto library = CreateSwizzled({.family = 143});
    SwizzledLayout layout;
    // A block has 128 x 128 elements. Level 0 needs 8 x 8 blocks, level 1 needs 4 x 4, and so on.
    const SwizzledSurface surface{
        .swizzleMode = kMode64kS, .bitsPerElement = 32, .width = 1000, .height = 1000, .mipLevels = 10};
    ASSERT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::Success);
    EXPECT_EQ(layout.pitch, 1024u);
    EXPECT_EQ(layout.firstTailLevel, 4u);
    EXPECT_FALSE(layout.startsInTail);
    EXPECT_EQ(layout.sliceSize, (64u + 16 + 4 + 1 + 1) * 65536) << "blocks of levels 0 to 3, and of the tail";
    // Where each level begins: its first block, and its offset in the block of the tail. The tail has block
    // 0, level 3 block 1, level 2 the blocks from 2 on, and so on.
    const uint64_t blocks[] = {22, 6, 2, 1, 0, 0, 0, 0, 0, 0};
    const uint32_t tailOffsets[] = {0, 0, 0, 0, 32768, 16384, 8192, 4096, 2048, 1536};
    for (uint32_t i = 0; i < surface.mipLevels; ++i) {
        EXPECT_EQ(layout.levels[i].offset, blocks[i] * 65536) << i;
        EXPECT_EQ(layout.levels[i].tailOffset, tailOffsets[i]) << i;
    }
}

TEST(SwizzledLayoutOnGpuFamily143, MipTailHoldsUpTo12Levels) {
    const auto library = CreateSwizzled({.family = 143});
    SwizzledLayout layout;
    SwizzledSurface column{.swizzleMode = kMode64kRX,
                           .kind = ResourceKind::Volume,
                           .bitsPerElement = 8,
                           .width = 1,
                           .height = 1,
                           .slices = 4096,
                           .mipLevels = 12};
    ASSERT_EQ(library->ComputeSurfaceInfo(column, layout), Status::Success);
    EXPECT_TRUE(layout.startsInTail);
    EXPECT_EQ(layout.sliceSize, 65536u);
    // The hardware's list: large levels take half of the space that is left, and the smallest ones 256 bytes.
    const uint32_t offsets[] = {32768, 16384, 8192, 4096, 2048, 1536, 1280, 1024, 768, 512, 256, 0};
    for (uint32_t i = 0; i < column.mipLevels; ++i) EXPECT_EQ(layout.levels[i].tailOffset, offsets[i]) << i;
    column.mipLevels = 13;
    EXPECT_EQ(library->ComputeSurfaceInfo(column, layout), Status::InvalidParameter);
}

TEST(SwizzledLayoutOnGpuFamily141, PlacesMipLevelsSideBySide) {
    const auto library = CreateSwizzled({.family = 141});
    SwizzledLayout layout;
    SwizzledSurface surface{
        .swizzleMode = kMode64kS, .bitsPerElement = 32, .width = 1000, .height = 500, .mipLevels = 9};
    ASSERT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::Success);
    // Blocks have 128 x 128 elements: level 0 needs 8 x 4 of them, and level 1 needs 4 x 2.
    constexpr uint32_t kBlockSide = 128;
    EXPECT_TRUE(layout.chainGrowsDown);
    EXPECT_EQ(layout.chainPitch, 8u * kBlockSide);
    EXPECT_EQ(layout.chainHeight, 6u * kBlockSide);
    EXPECT_EQ(layout.firstTailLevel, 4u);
    // Level 1 is below level 0, the next ones are to its right, and the last one before the mip tail is below
    // again. Blocks are counted row by row, with eight in each row, so level 1 begins with block 4 * 8.
    const uint64_t blocks[] = {0, 32, 36, 44, 45, 45, 45, 45, 45};
    for (uint32_t i = 0; i < surface.mipLevels; ++i)
        EXPECT_EQ(layout.levels[i].offset, blocks[i] * 65536) << i;
    EXPECT_EQ(layout.levels[4].tailOffset, 32768u);

    // All levels of a small surface share a block, the mip tail. The first one takes half of it, 64 x 128
    // elements.
    surface.width = surface.height = 64;
    surface.mipLevels = 7;
    ASSERT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::Success);
    EXPECT_TRUE(layout.startsInTail);
    EXPECT_EQ(layout.pitch, 64u);
    EXPECT_EQ(layout.height, 128u);
    EXPECT_EQ(layout.surfaceSize, 65536u);
}

TEST(SwizzledLayoutOnGpuFamily141, EachMipLevelOfAVolumeHasHalfTheSlices) {
    const auto library = CreateSwizzled({.family = 141});
    SwizzledLayout layout;
    const SwizzledSurface volume{.swizzleMode = kMode64kD,
                                 .kind = ResourceKind::Volume,
                                 .bitsPerElement = 32,
                                 .width = 300,
                                 .height = 300,
                                 .slices = 71,
                                 .mipLevels = 8};
    ASSERT_EQ(library->ComputeSurfaceInfo(volume, layout), Status::Success);
    constexpr uint32_t kSlices[] = {71, 35, 17, 8, 4, 2, 1, 1};
    for (uint32_t i = 0; i < volume.mipLevels; ++i) EXPECT_EQ(layout.levels[i].depth, kSlices[i]) << i;
}

TEST(SwizzledLayoutOnGpuFamily141, UsesOnlyAlignedPitchesThatAreWideEnough) {
    const auto library = CreateSwizzled({.family = 141});
    // Pitches are multiples of a block's 128 elements. With 512 of them, row 128 begins after four blocks.
    SwizzledLayout layout;
    SwizzledSurface surface{
        .swizzleMode = kMode64kS, .bitsPerElement = 32, .width = 300, .height = 300, .requestedPitch = 512};
    ASSERT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::Success);
    EXPECT_EQ(layout.pitch, 512u);
    uint64_t offset = 0;
    ASSERT_EQ(library->ComputeSurfaceAddress({.surface = surface, .element = {.y = 128}}, offset),
              Status::Success);
    EXPECT_EQ(offset, 4 * 65536u);
    for (const uint32_t bad : {256u, 450u}) {
        surface.requestedPitch = bad;
        EXPECT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::InvalidParameter) << bad;
    }
    surface.mipLevels = 2;
    EXPECT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::Success) << "only for a single level";

    surface = {.swizzleMode = kMode64kS,
               .bitsPerElement = 32,
               .width = 1,
               .height = 1u << 31,
               .requestedPitch = 1u << 31};
    EXPECT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::InvalidParameter) << "size overflows";
}

TEST(SwizzledLayoutOnGpuFamily141, AlignsPartlyResidentSurfacesTo64KiB) {
    const auto library = CreateSwizzled({.family = 141});
    SwizzledSurface surface{.kind = ResourceKind::Line, .bitsPerElement = 32, .width = 1000};
    surface.flags.partiallyResident = true;
    SwizzledLayout layout;
    ASSERT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::Success);
    EXPECT_EQ(layout.baseAlign, 65536u);
}

TEST(SwizzledLayout, LinearMipLevelsShareThePitchOfLevelZero) {
    for (const uint32_t family : {141u, 143u}) {
        const auto library = CreateSwizzled({.family = family});
        const SwizzledSurface surface{
            .bitsPerElement = 96, .width = 50, .height = 9, .slices = 3, .mipLevels = 2};
        uint64_t offset = 0;
        const SwizzledAddressRequest request{
            .surface = surface, .element = {.x = 5, .y = 2, .z = 1}, .mipLevel = 1};
        ASSERT_EQ(library->ComputeSurfaceAddress(request, offset), Status::Success);
        // Sizes are padded to multiples of 8 x 4 elements: level 0 has 56 x 12, and level 1 has 5 rows, so 8.
        constexpr uint32_t kPitch = 56, kElementBytes = 12;
        const uint32_t level0 = kPitch * 12 * kElementBytes, level1 = kPitch * 8 * kElementBytes;
        const uint32_t slice1 = level0 + level1;  // each slice has all levels
        EXPECT_EQ(offset, slice1 + level0 + (2 * kPitch + 5) * kElementBytes) << family;
    }
}

/// A change that makes a valid surface invalid: one of 64 x 64 elements with 32 bits, in the mode
/// `kMode64kS`.
struct Refusal {
    const char* why;
    std::function<void(SwizzledSurface&)> change;
};

TEST(SwizzledSurfaceValidation, RefusesSurfacesThatTheGpuCantStore) {
    const std::vector<Refusal> both = {
        {"no width", [](auto& s) { s.width = 0; }},
        {"no height", [](auto& s) { s.height = 0; }},
        {"no such mode", [](auto& s) { s.swizzleMode = 32; }},
        {"24-bit elements in blocks", [](auto& s) { s.bitsPerElement = 24; }},
        {"256-bit elements", [](auto& s) { s.bitsPerElement = 256; }},
        {"17 samples", [](auto& s) { s.samples = 17, s.fragments = 1; }},
        {"16 fragments", [](auto& s) { s.samples = 16; }},
        {"3 fragments", [](auto& s) { s.swizzleMode = kMode64kRX, s.fragments = 3; }},
        {"more levels than a full chain", [](auto& s) { s.mipLevels = 8; }},
        {"fragments and levels",
         [](auto& s) { s.swizzleMode = kMode64kRX, s.fragments = 2, s.mipLevels = 2; }},
        {"larger than GPU memory",
         [](auto& s) {
             s.width = s.height = 1u << 24;
             s.slices = 256;
         }},
        {"size that overflows", [](auto& s) { s.width = 0xFFFFFFFF; }},
        {"depth in standard order", [](auto& s) { s.flags.depth = true; }},
        {"linear depth", [](auto& s) { s.swizzleMode = kModeLinear, s.flags.depth = true; }},
        {"linear 4-bit elements", [](auto& s) { s.swizzleMode = kModeLinear, s.bitsPerElement = 4; }},
        {"partly resident in 256-byte blocks",
         [](auto& s) { s.swizzleMode = kMode256S, s.flags.partiallyResident = true; }},
        {"partly resident, spread by position",
         [](auto& s) { s.swizzleMode = kMode64kSX, s.flags.partiallyResident = true; }},
        {"depth volume",
         [](auto& s) { s.kind = ResourceKind::Volume, s.swizzleMode = kMode64kZX, s.flags.depth = true; }},
        {"volume in 256-byte blocks",
         [](auto& s) { s.kind = ResourceKind::Volume, s.swizzleMode = kMode256S; }},
        {"colour with fragments in depth order",
         [](auto& s) { s.swizzleMode = kMode64kZX, s.fragments = 2, s.flags.colorTarget = true; }},
        {"one-dimensional in standard order", [](auto& s) { s.kind = ResourceKind::Line; }},
    };
    const std::vector<Refusal> only143 = {
        {"mode of other families", [](auto& s) { s.swizzleMode = kMode64kZ; }},
        {"fragments in standard order", [](auto& s) { s.fragments = 2; }},
        {"volume in a mode for planes",
         [](auto& s) { s.kind = ResourceKind::Volume, s.swizzleMode = kMode64kD; }},
    };
    const std::vector<Refusal> only141 = {
        {"display of a late revision", [](auto& s) { s.flags.display = true; }},
        {"levels in 256-byte blocks", [](auto& s) { s.swizzleMode = kMode256S, s.mipLevels = 2; }},
        {"partly resident in variable blocks",
         [](auto& s) { s.swizzleMode = kModeVarS, s.flags.partiallyResident = true; }},
        {"rotated 128-bit elements", [](auto& s) { s.swizzleMode = kMode64kRX, s.bitsPerElement = 128; }},
        {"rotated volume", [](auto& s) { s.kind = ResourceKind::Volume, s.swizzleMode = kMode64kRX; }},
        {"fragments in small blocks", [](auto& s) { s.swizzleMode = kMode4kS, s.samples = 8; }},
    };
    for (const uint32_t family : {141u, 143u}) {
        const auto library = CreateSwizzled({.family = family, .config = {.pipes = 2, .interleave = 10}});
        const SwizzledSurface good{.swizzleMode = kMode64kS, .bitsPerElement = 32, .width = 64, .height = 64};
        ASSERT_EQ(library->ValidateSurfaceParams(good), Status::Success);
        std::vector<Refusal> refusals = both;
        const auto& own = family == 141 ? only141 : only143;
        refusals.insert(refusals.end(), own.begin(), own.end());
        for (const Refusal& refusal : refusals) {
            SwizzledSurface surface = good;
            refusal.change(surface);
            SwizzledLayout layout;
            EXPECT_EQ(library->ValidateSurfaceParams(surface), Status::InvalidParameter)
                << family << ": " << refusal.why;
            EXPECT_EQ(library->ComputeSurfaceInfo(surface, layout), Status::InvalidParameter);
        }

        // Elements after the surface's only block, and a level that it doesn't have.
        uint64_t offset = 0;
        for (const ElementCoord at : {ElementCoord{.x = 128}, {.y = 128}, {.z = 1}, {.sample = 1}}) {
            EXPECT_EQ(library->ComputeSurfaceAddress({.surface = good, .element = at}, offset),
                      Status::InvalidParameter);
        }
        EXPECT_EQ(library->ComputeSurfaceAddress({.surface = good, .mipLevel = 1}, offset),
                  Status::InvalidParameter);
    }
    // Only families 141 and 142 refuse a pipe-bank XOR that the mode can't have.
    const auto library = CreateSwizzled({.family = 141});
    SwizzledAddressRequest request{
        .surface = {.swizzleMode = kMode64kS, .bitsPerElement = 32, .width = 64, .height = 64},
        .pipeBankXor = 1};
    uint64_t offset = 0;
    EXPECT_EQ(library->ComputeSurfaceAddress(request, offset), Status::InvalidParameter);
    request.surface.swizzleMode = kMode64kSX;
    EXPECT_EQ(library->ComputeSurfaceAddress(request, offset), Status::Success);
    request.pipeBankXor = 256;  // a block of 64 KiB has 8 bits above the interleave of 256 bytes
    EXPECT_EQ(library->ComputeSurfaceAddress(request, offset), Status::InvalidParameter);

    // Stereo needs an equation, and 128-bit elements have none in depth order.
    SwizzledSurface stereo{.swizzleMode = kMode64kZX, .bitsPerElement = 128, .width = 64, .height = 64};
    stereo.flags.stereo = true;
    SwizzledLayout layout;
    EXPECT_EQ(library->ComputeSurfaceInfo(stereo, layout), Status::Failure);
    EXPECT_EQ(library->ComputeSurfaceAddress({.surface = stereo}, offset), Status::InvalidParameter);
    stereo.requestedPitch = 1;
    EXPECT_EQ(library->ComputeSurfaceInfo(stereo, layout), Status::InvalidParameter);
}

/// Displays can read swizzled surfaces only on revisions below 40 of family 141, and 1 to 130 of family 142.
/// The first ones read the display order (D), with up to 64 bits, but blocks of 256 bytes only with 32. The
/// others read the standard order (S), and the display order only with 64 bits.
TEST(SwizzledSurfaceValidation, AcceptsSomeDisplayModesOnlyOnEarlyRevisions) {
    struct Case {
        uint32_t family, revision, mode, bits;
        bool accepted;
    };
    const Case cases[] = {
        // Family, revision, mode, bits of an element, whether it can be displayed.
        {141, 39, kMode4kD, 32, true},   {141, 40, kMode4kD, 32, false},  {141, 39, kMode256D, 32, true},
        {141, 39, kMode256D, 64, false}, {141, 39, kMode4kS, 32, false},  {141, 39, kMode4kD, 128, false},
        {142, 1, kMode4kS, 32, true},    {142, 0, kMode4kS, 32, false},   {142, 130, kMode4kS, 32, true},
        {142, 131, kMode4kS, 32, false}, {142, 130, kMode4kD, 32, false}, {142, 130, kMode4kD, 64, true},
    };
    for (const Case& entry : cases) {
        const auto library = CreateSwizzled({.family = entry.family, .revision = entry.revision});
        SwizzledSurface surface{
            .swizzleMode = entry.mode, .bitsPerElement = entry.bits, .width = 64, .height = 64};
        surface.flags.rotatedDisplay = true;
        EXPECT_EQ(library->ValidateSurfaceParams(surface) == Status::Success, entry.accepted)
            << "family " << entry.family << ", revision " << entry.revision << ", mode " << entry.mode << ", "
            << entry.bits << " bits";
    }
}

}  // namespace
}  // namespace mmd::swizzled_surface_test
