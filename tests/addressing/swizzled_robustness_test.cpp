/*
 * Feeds pseudo-random requests to the addressing libraries of families 141 and 143 and checks that
 * an address they return lies inside the layout they report for the same surface. `Numbers`
 * supplies nearly all inputs from one generator, so each value depends on the draws before it.
 * Every round creates a library with its own GPU configuration and sends it a hundred surfaces,
 * each with requests for addresses, mode choices, XOR values and metadata. A refusal is an
 * acceptable answer, so the bounds are checked only after a success, and a count of successes at
 * the end shows that enough of them were.
 */
#include <gtest/gtest.h>
#include <random>

#include "addressing/family141_addressing.h"
#include "addressing/swizzled_fixture.h"

namespace mmd::swizzled_robustness_test {
namespace {

// These GPUs cut surfaces into blocks, and a swizzle mode says how the elements of a block are scattered:
// each bit of an element's offset is the XOR of some bits of its coordinates. Blocks may also be spread over
// the parallel parts of GPU memory, its pipes (channels) and their banks. A GPU's `config` has the number of
// each, as base-2 logarithms.

/// Random numbers, most of them plausible: 0, or up to the limit. Some are arbitrary.
class Numbers {
public:
    // Of sixteen kinds, one gives any 32-bit value, one gives 0, four give a single bit or 0, and
    // ten are uniform from 0 to the limit. Callers that need a strict range must reduce the result
    // themselves, as the arbitrary kind ignores the limit.
    uint32_t operator()(uint32_t limit) {
        const uint32_t kind = Next() % 16;
        if (kind == 0) return Next();
        if (kind == 1) return 0;
        // The shift binds tighter than the `&`, so the bit is chosen first and then masked. With a
        // limit of 8 the mask is 15: shifts 0 to 3 give 1, 2, 4 or 8, and the other 28 give 0. A
        // limit of 0xFFFFFFFF isn't allowed, because `limit + 1` would wrap to 0 and the remainder
        // would divide by it.
        return kind < 6 ? 1u << Next() % 32 & (limit * 2 - 1) : Next() % (limit + 1);
    }
    // True for one draw in eight. With eight independent flags, about a third of the surfaces have
    // none set, which leaves many that aren't refused for a contradictory combination.
    bool Flag() { return Next() % 8 == 0; }

private:
    uint32_t Next() { return static_cast<uint32_t>(random_()); }
    // The fixed seed repeats the same sequence in each run, so a failure can be reproduced.
    // Adding, removing or reordering a draw changes all values after it.
    std::mt19937 random_{11};
};

TEST(SwizzledSurfaceRequests, NeverReturnAddressesOutsideTheSurfaceForRandomValues) {
    Numbers number;
    int answered = 0;  // valid requests, for which the library returned an address
    for (int round = 0; round < 400; ++round) {
        // Odd rounds use family 141 and even ones 143. The remainders keep even arbitrary draws
        // within the register's limits, since creation fails beyond them: pipes stay in 0 to 5 and
        // banks in 0 to 4. The interleave reaches 11 only for family 141, as 143 refuses it. The
        // revision and `varBlockLog2` are left unreduced.
        const auto library = CreateSwizzled({.family = round % 2 ? 141u : 143u,
                                             .revision = number(200),
                                             .config = {.pipes = number(5) % 6,
                                                        .interleave = 8 + number(3) % (round % 2 ? 4 : 3),
                                                        .maxCompressedFragments = number(3) % 4,
                                                        .banks = number(4) % 5,
                                                        .engines = number(3) % 4,
                                                        .backendsPerEngine = number(2) % 3},
                                             .varBlockLog2 = number(20)});
        for (int i = 0; i < 100; ++i) {
            // If the library returns the address of an element, it also has a layout, in which that address
            // lies.
            SwizzledSurfaceFlags flags{.colorTarget = number.Flag(),
                                       .depth = number.Flag(),
                                       .stencil = number.Flag(),
                                       .fragmentMask = number.Flag(),
                                       .display = number.Flag(),
                                       .rotatedDisplay = number.Flag(),
                                       .partiallyResident = number.Flag(),
                                       .stereo = number.Flag()};
            // The kind and the mode can be values that don't exist, which the library has to cope
            // with. A pitch is requested only if `number(1)` gives 0, and only then is another
            // number drawn for it.
            const SwizzledSurface surface{.flags = flags,
                                          .swizzleMode = number(31),
                                          .kind = static_cast<ResourceKind>(number(2)),
                                          .bitsPerElement = number(128),
                                          .width = number(5000),
                                          .height = number(5000),
                                          .slices = number(100),
                                          .mipLevels = number(14),
                                          .samples = number(8),
                                          .fragments = number(8),
                                          .requestedPitch = number(1) ? 0 : number(8192)};
            // Coordinates are mostly small compared with sides of up to 5000, so that many
            // elements lie inside their surface and the checks below are reached.
            const ElementCoord element{number(100), number(100), number(1), number(1)};
            uint64_t offset = 0;
            SwizzledLayout layout;
            if (library->ComputeSurfaceAddress(
                    {.surface = surface, .element = element, .mipLevel = number(3), .pipeBankXor = number(1)},
                    offset) == AddressingStatus::Success) {
                // Both calls must agree on which surfaces are valid. An `ASSERT` ends the whole
                // test at the first mismatch, so `layout` isn't read after a failure.
                ASSERT_EQ(library->ComputeSurfaceInfo(surface, layout), AddressingStatus::Success);
                ASSERT_LT(offset, layout.surfaceSize);
                ASSERT_LE(layout.baseAlign, library->GetMaxBaseAlignment());
                ++answered;
            }

            // Of the next three calls, nothing is expected but that they return.
            SwizzleModeChoice choice;
            library->ChooseSwizzleMode({.flags = flags,
                                        .tightPadding = number.Flag(),
                                        .smallestSize = number.Flag(),
                                        .strictBlocks = number.Flag(),
                                        .kind = surface.kind,
                                        .format = number(80),
                                        .forbiddenBlocks = number(7),
                                        .allowedTypes = number(15),
                                        .noXor = number.Flag(),
                                        .bitsPerElement = surface.bitsPerElement,
                                        .width = surface.width,
                                        .height = surface.height,
                                        .slices = surface.slices,
                                        .mipLevels = surface.mipLevels,
                                        .samples = surface.samples,
                                        .fragments = surface.fragments,
                                        .sizeLimit = number(70000),
                                        .alignment = number(70000)},
                                       choice);
            const SlicePipeBankXorRequest slice{.swizzleMode = surface.swizzleMode,
                                                .bitsPerElement = surface.bitsPerElement,
                                                .fragments = surface.fragments,
                                                .basePipeBankXor = number(31),
                                                .slice = number(100)};
            library->ComputeSubresourceOffset(
                {.slice = slice, .sliceSize = 1 << 20, .blockOffset = 0, .tailOffset = number(65536)});
            library->ComputePipeBankXor({.surfaceIndex = number(100),
                                         .flags = flags,
                                         .swizzleMode = surface.swizzleMode,
                                         .format = number(80),
                                         .samples = surface.samples,
                                         .fragments = surface.fragments});

            // The addresses of metadata lie in their layouts, too.
            const SwizzledMetaSurface described{.pipeAligned = !number.Flag(),
                                                .backendAligned = number.Flag(),
                                                .linear = number.Flag(),
                                                .swizzleMode = surface.swizzleMode,
                                                .kind = surface.kind,
                                                .bitsPerElement = surface.bitsPerElement,
                                                .width = surface.width,
                                                .height = surface.height,
                                                .slices = surface.slices,
                                                .mipLevels = surface.mipLevels,
                                                .firstTailLevel = number(14),
                                                .samples = surface.samples,
                                                .fragments = surface.fragments,
                                                .dataSize = uint64_t{number(100000)} << number(40) % 40};
            for (const MetadataKind kind :
                 {MetadataKind::Compression, MetadataKind::Depth, MetadataKind::Mask}) {
                // Declared inside the loop, so that no kind is compared with the layout of the one
                // before it.
                SwizzledMetaLayout metadata;
                SwizzledMetaAddress address;
                // The status is ignored because most random surfaces may be refused. The layout
                // counts only if the address request below succeeds.
                library->ComputeMetaInfo(kind, described, metadata);
                if (library->ComputeMetaAddress(kind,
                                                {.surface = described,
                                                 .element = element,
                                                 .pipeBankXor = number(31),
                                                 .firstAxis = number(1)},
                                                address) == AddressingStatus::Success) {
                    ASSERT_LT(address.offset, metadata.totalSize);
                    // Metadata shares the counter with surface addresses, so one pass can add up
                    // to four: one for the surface and one for each metadata kind.
                    ++answered;
                }
            }
            // The call needs the derived class, and the cast gives null for a library of another
            // class. The coordinate found isn't checked.
            if (const auto* family141 = dynamic_cast<const Family141Addressing*>(library.get())) {
                ElementCoord found;
                family141->ComputeDepthMetaCoord(described, number(100000), number(31), found);
            }
        }
    }
    // All bounds are checked only after a success, so a library that refused everything would
    // otherwise pass. The 400 rounds of 100 surfaces allow at most 160,000 answers, of which this
    // asks for less than one percent.
    EXPECT_GT(answered, 1000);  // else too little was tested
}

}  // namespace
}  // namespace mmd::swizzled_robustness_test
