#include "addressing/swizzled_addressing.h"

#include <bit>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

#include "addressing/swizzled_equation.h"
#include "addressing/swizzled_fixture.h"

namespace mmd::swizzled_addressing_test {
namespace {

// These GPUs cut surfaces into blocks, and a swizzle mode says how the elements of a block are scattered:
// each bit of an element's offset is the XOR of some bits of its coordinates. Blocks may also be spread over
// the parallel parts of GPU memory, its pipes (channels) and their banks. A GPU's `config` has the number of
// each, as base-2 logarithms.

/// Calls `check` for surfaces of this size in each swizzle mode, kind, element size and fragment count that
/// the GPU accepts. Returns the number of accepted ones.
template <typename Check>
int ForEachSurface(const SwizzledAddressing& library, const SwizzledSurface& base, Check check) {
    int accepted = 0;
    for (const ResourceKind kind : {ResourceKind::Line, ResourceKind::Plane, ResourceKind::Volume}) {
        for (uint32_t mode = 0; mode < kSwizzleModeCount; ++mode) {
            for (uint32_t bits = 8; bits <= 128; bits *= 2) {
                for (uint32_t fragments = 1; fragments <= 8; fragments *= 2) {
                    SwizzledSurface surface = base;
                    surface.kind = kind;
                    if (kind == ResourceKind::Line) surface.height = 1;
                    surface.swizzleMode = mode;
                    surface.bitsPerElement = bits;
                    surface.fragments = fragments;
                    if (library.ValidateSurfaceParams(surface) != AddressingStatus::Success) continue;
                    SCOPED_TRACE("mode " + std::to_string(mode) + ", kind " +
                                 std::to_string(static_cast<int>(kind)) + ", " + std::to_string(bits) +
                                 " bits, " + std::to_string(fragments) + " fragments");
                    check(surface);
                    ++accepted;
                }
            }
        }
    }
    return accepted;
}

class SwizzledSurfaceAddressing : public testing::TestWithParam<uint32_t> {
protected:
    /// GPUs with each number of pipes and each interleave size that the family has. The other numbers just
    /// vary with these two.
    std::vector<SwizzledGpu> Gpus() const {
        std::vector<SwizzledGpu> gpus;
        const uint32_t largestInterleave = GetParam() == 141 ? 11 : 10;
        for (uint32_t interleave = 8; interleave <= largestInterleave; ++interleave) {
            for (uint32_t pipes = 0; pipes < 6; ++pipes) {
                gpus.push_back({.family = GetParam(),
                                .config = {.pipes = pipes,
                                           .interleave = interleave,
                                           .maxCompressedFragments = pipes % 4,
                                           .banks = (pipes + interleave) % 5,
                                           .engines = pipes % 3,
                                           .backendsPerEngine = interleave % 3},
                                .varBlockLog2 = 17 + pipes % 4});
            }
        }
        return gpus;
    }
};

/// Each bit of an offset is the XOR of coordinate bits. If these are independent, no two elements share an
/// offset.
TEST_P(SwizzledSurfaceAddressing, GivesEachElementOfABlockADifferentOffset) {
    for (const SwizzledGpu& gpu : Gpus()) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        const SwizzledSurface base{.width = 100, .height = 100, .slices = 9};
        const int surfaces = ForEachSurface(*library, base, [&](const SwizzledSurface& surface) {
            if (surface.swizzleMode == kModeLinear) return;
            SwizzledLayout layout;
            ASSERT_EQ(library->ComputeSurfaceInfo(surface, layout), AddressingStatus::Success);
            const uint32_t elementLog2 = ElementLog2(surface.bitsPerElement);
            const BitRow row =
                library->FindPatternRow(surface.kind, surface.swizzleMode, elementLog2, surface.fragments);
            // The coordinate bits that differ in a block. A row has the address bits, and its lowest ones,
            // which choose the byte of an element, are empty.
            const uint64_t inBlock =
                layout.block.CoordBits() | LowCoordBits(Axis::Sample, Log2(surface.fragments));
            ASSERT_EQ(std::popcount(inBlock), static_cast<int>(row.size() - elementLog2));
            EXPECT_EQ(RowRank(row, inBlock), row.size() - elementLog2);
            if (layout.equationIndex == kNoEquation) return;
            const AddressEquation& equation = library->GetEquationTable()[layout.equationIndex];
            // Callers can also get the pattern as an equation, which must give the last element the same
            // offset. Equations count x in bytes, and rows in elements.
            const ElementCoord last{99, 99, 8, surface.fragments - 1};  // of 100 x 100 x 9 elements
            EXPECT_EQ(EvaluateEquation(equation, last.x << elementLog2, last.y, last.z),
                      EvaluateRow(row, PackCoord(last)));
        });
        EXPECT_GT(surfaces, 100);  // else too little was tested
    }
}

/// Equations are the form in which callers get the patterns.
TEST_P(SwizzledSurfaceAddressing, AddressEquationsAgreeWithTheSwizzlePatterns) {
    std::mt19937_64 random(1);
    for (const SwizzledGpu& gpu : Gpus()) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        const auto equations = library->GetEquationTable();
        size_t found = 0;
        for (const ResourceKind kind : {ResourceKind::Plane, ResourceKind::Volume}) {
            for (uint32_t mode = 0; mode < kSwizzleModeCount; ++mode) {
                for (uint32_t elementLog2 = 0; elementLog2 < 5; ++elementLog2) {
                    const uint32_t index = library->GetEquationIndex(kind, mode, 8 << elementLog2);
                    if (index == kNoEquation) continue;
                    ASSERT_EQ(index, found++) << "equations are numbered in this order";
                    const BitRow row = library->FindPatternRow(kind, mode, elementLog2, /*fragments=*/1);
                    ASSERT_EQ(equations[index].numBits, row.size());
                    for (int i = 0; i < 100; ++i) {
                        // Random x, y and z of up to 12 bits each.
                        const ElementCoord at = UnpackCoord(random() & 0x0FFF'0FFF'0FFF);
                        ASSERT_EQ(EvaluateEquation(equations[index], at.x << elementLog2, at.y, at.z),
                                  EvaluateRow(row, PackCoord(at)))
                            << "mode " << mode << ", element size 2^" << elementLog2;
                    }
                    for (uint32_t bit = 0; bit < equations[index].numBits; ++bit) {
                        ASSERT_NE(equations[index].addr[bit], 0) << "mode " << mode << ", bit " << bit;
                    }
                }
            }
        }
        EXPECT_EQ(found, equations.size());
    }
}

/// Expects that all elements of all mip levels and slices have different offsets inside the surface.
void ExpectNoOverlap(const SwizzledAddressing& library, const SwizzledSurface& surface) {
    SwizzledLayout layout;
    ASSERT_EQ(library.ComputeSurfaceInfo(surface, layout), AddressingStatus::Success);
    const uint32_t bytes = surface.bitsPerElement / 8;
    std::vector<uint8_t> taken(layout.surfaceSize / bytes);
    // This runs for millions of elements, so it avoids the slow checks of the test framework.
    const auto take = [&taken, bytes](uint64_t offset) {
        const uint64_t element = offset / bytes;
        return offset % bytes == 0 && element < taken.size() && taken[element]++ == 0;
    };
    for (uint32_t level = 0; level < surface.mipLevels; ++level) {
        SwizzledLevelMap map;
        ASSERT_EQ(library.MapMipLevel(surface, level, /*pipeBankXor=*/0, map), AddressingStatus::Success);
        ASSERT_GE(map.size.x, MipSize(surface.width, level));
        ASSERT_GE(map.size.y, MipSize(surface.height, level));
        std::vector<uint64_t> columns(map.size.x);
        map.FillColumns(columns);
        for (uint32_t z = 0; z < map.size.z; ++z) {
            for (uint32_t sample = 0; sample < map.size.sample; ++sample) {
                for (uint32_t y = 0; y < map.size.y; ++y) {
                    const SwizzledLevelMap::Row row = map.RowAt(y, z, sample);
                    for (uint32_t x = 0; x < map.size.x; ++x) {
                        const uint64_t offset = row.offset + (columns[x] ^ row.pattern);
                        if (take(offset)) continue;
                        FAIL() << "level " << level << ": " << x << ", " << y << ", " << z << ", sample "
                               << sample << " at " << offset << " of " << layout.surfaceSize;
                    }
                }
            }
        }
    }
}

TEST_P(SwizzledSurfaceAddressing, ElementsOfMipLevelsAndSlicesNeverOverlap) {
    struct Case {
        SwizzleConfig config;
        SwizzledSurface size;
    };
    const SwizzleConfig fewPipes{.pipes = 2, .interleave = 8, .banks = 2, .engines = 1};
    const SwizzleConfig manyPipes{.pipes = 5, .interleave = 10, .banks = 4};
    const Case cases[] = {
        {fewPipes, {.width = 150, .height = 70, .slices = 3}},
        {manyPipes, {.width = 150, .height = 70, .slices = 2, .mipLevels = 8}},
        {fewPipes, {.width = 33, .height = 200, .slices = 2, .mipLevels = 8}},
        {manyPipes, {.width = 20, .height = 12, .slices = 40, .mipLevels = 5}},
    };
    for (const auto& [config, size] : cases) {
        const SwizzledGpu gpu{.family = GetParam(), .config = config};
        SCOPED_TRACE(Describe(gpu) + ": " + std::to_string(size.width) + " x " + std::to_string(size.height));
        const auto library = CreateSwizzled(gpu);
        const int surfaces = ForEachSurface(*library, size, [&](const SwizzledSurface& surface) {
            if (!HasFatalFailure()) ExpectNoOverlap(*library, surface);
        });
        EXPECT_GT(surfaces, 50);  // else too little was tested
    }
}

/// A value that is XORed onto the offsets chooses the pipe and the bank on which a surface begins. Each slice
/// of an array has another one.
TEST_P(SwizzledSurfaceAddressing, EachSliceCanBeAddressedAsASeparateSurface) {
    for (const SwizzledGpu& gpu : Gpus()) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        const SwizzledSurface base{.width = 300, .height = 300, .slices = 40};
        ForEachSurface(*library, base, [&](const SwizzledSurface& surface) {
            if (surface.kind != ResourceKind::Plane) return;
            // The value of the whole array, for an element format of 32 bits.
            const uint32_t shared = library->ComputePipeBankXor(
                {.surfaceIndex = 1, .swizzleMode = surface.swizzleMode, .format = 13});
            SwizzledLayout layout;
            SwizzledLevelMap array;
            ASSERT_EQ(library->ComputeSurfaceInfo(surface, layout), AddressingStatus::Success);
            ASSERT_EQ(library->MapMipLevel(surface, /*mipLevel=*/0, shared, array),
                      AddressingStatus::Success);
            for (const uint32_t slice : {1u, 6u, 39u}) {
                const SlicePipeBankXorRequest request{.swizzleMode = surface.swizzleMode,
                                                      .bitsPerElement = surface.bitsPerElement,
                                                      .fragments = surface.fragments,
                                                      .basePipeBankXor = shared,
                                                      .slice = slice};
                SwizzledLevelMap alone;
                ASSERT_EQ(library->MapMipLevel(surface, /*mipLevel=*/0,
                                               library->ComputeSlicePipeBankXor(request), alone),
                          AddressingStatus::Success);
                const uint64_t start =
                    library->ComputeSubresourceOffset({.slice = request, .sliceSize = layout.sliceSize});
                // The offset in the array is where the slice begins, plus the offset in the slice alone.
                for (const ElementCoord at : {ElementCoord{0, 0}, {255, 3}, {17, 290}, {299, 299}}) {
                    const ElementCoord inArray{at.x, at.y, slice};
                    ASSERT_EQ(array.Offset(inArray), start + alone.Offset(at)) << "slice " << slice;
                }
            }
        });
    }
}

TEST_P(SwizzledSurfaceAddressing, StereoSurfacesStoreTheRightEyeBelowTheLeft) {
    int shifted = 0;  // surfaces whose right eye begins on another pipe or bank
    for (SwizzledGpu gpu : Gpus()) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        SwizzledSurface base{.width = 200, .height = 130};
        base.flags.stereo = true;
        ForEachSurface(*library, base, [&](const SwizzledSurface& left) {
            if (left.swizzleMode == kModeLinear) return;
            SwizzledLayout layout;
            const AddressingStatus status = library->ComputeSurfaceInfo(left, layout);
            // Stereo surfaces need an equation, which some modes lack.
            if (status == AddressingStatus::Failure && layout.equationIndex == kNoEquation) return;
            ASSERT_EQ(status, AddressingStatus::Success);
            shifted += layout.rightEyeXor != 0;

            // The lower half of a surface with twice the height must have the same offsets as the right eye
            // alone.
            SwizzledSurface both = left;
            both.flags.stereo = false;
            both.height = 2 * layout.height;
            SwizzledLevelMap whole, right;
            ASSERT_EQ(library->MapMipLevel(both, /*mipLevel=*/0, /*pipeBankXor=*/0, whole),
                      AddressingStatus::Success);
            ASSERT_EQ(library->MapMipLevel(left, /*mipLevel=*/0, layout.rightEyeXor, right),
                      AddressingStatus::Success);
            for (const ElementCoord at : {ElementCoord{0, 0}, {199, 129}, {64, 65}}) {
                ASSERT_EQ(whole.Offset({at.x, at.y + layout.height}), layout.surfaceSize + right.Offset(at));
            }
        });
    }
    EXPECT_GT(shifted, 100);  // else too little was tested
}

INSTANTIATE_TEST_SUITE_P(GpuFamilies, SwizzledSurfaceAddressing, testing::Values(141u, 143u),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace mmd::swizzled_addressing_test
