#include <algorithm>
#include <bit>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "addressing/family141_addressing.h"
#include "addressing/swizzled_fixture.h"

namespace mmd::swizzled_metadata_test {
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

// Metadata describe the tiles of a surface: how they are compressed, which depth they have, or which
// fragments the samples of their pixels use ("mask").

/// GPUs with each number of pipes and each interleave size that the family has. The other numbers just vary
/// with these two.
std::vector<SwizzledGpu> Gpus(uint32_t family) {
    std::vector<SwizzledGpu> gpus;
    const uint32_t largestInterleave = family == 141 ? 11 : 10;
    for (uint32_t interleave = 8; interleave <= largestInterleave; ++interleave) {
        for (uint32_t pipes = 0; pipes < 6; ++pipes) {
            gpus.push_back({.family = family,
                            .config = {.pipes = pipes,
                                       .interleave = interleave,
                                       .maxCompressedFragments = (pipes + interleave) % 4,
                                       .banks = (pipes + interleave) % 5,
                                       .engines = family == 141 ? (interleave + pipes) % 4 : 0,
                                       .backendsPerEngine = pipes % 3}});
        }
    }
    return gpus;
}

std::string Describe(MetadataKind kind, const SwizzledMetaSurface& surface) {
    return std::string(kind == MetadataKind::Depth  ? "depth"
                       : kind == MetadataKind::Mask ? "mask"
                                                    : "compression") +
           ", mode " + std::to_string(surface.swizzleMode) + ", kind " +
           std::to_string(static_cast<int>(surface.kind)) + ", " + std::to_string(surface.bitsPerElement) +
           " bits, " + std::to_string(surface.fragments) + " fragments" +
           (surface.pipeAligned ? ", on its pipe" : "") + (surface.backendAligned ? ", on its back end" : "");
}

/// Expects that each tile of the surface has metadata of its own, within the reported size.
void ExpectSeparateMetadataForEachTile(const SwizzledAddressing& library, MetadataKind kind,
                                       const SwizzledMetaSurface& surface) {
    SCOPED_TRACE(Describe(kind, surface));
    SwizzledMetaLayout layout;
    ASSERT_EQ(library.ComputeMetaInfo(kind, surface, layout), Status::Success);
    ASSERT_EQ(layout.totalSize % (uint64_t{1} << 8), 0u) << "the size is a multiple of 256 bytes";
    // Depth and masks have an entry for each 8 x 8 pixels, with all of their samples. Compression has one for
    // each 256 bytes of a fragment.
    const bool compression = kind == MetadataKind::Compression;
    const uint32_t samples = compression ? surface.fragments : 1;
    const BlockBits tile = compression ? layout.compressed : BlockBits{3, 3, 0};  // logarithms of the sides
    std::set<uint64_t> taken;
    SwizzledMetaAddressRequest request{.surface = surface};
    ElementCoord& at = request.element;
    for (at.z = 0; at.z < surface.slices; at.z += tile.Depth()) {
        for (at.sample = 0; at.sample < samples; ++at.sample) {
            for (at.y = 0; at.y < surface.height; at.y += tile.Height()) {
                for (at.x = 0; at.x < surface.width; at.x += tile.Width()) {
                    SwizzledMetaAddress address;
                    ASSERT_EQ(library.ComputeMetaAddress(kind, request, address), Status::Success);
                    ASSERT_LT(address.offset, layout.totalSize) << at.x << ", " << at.y << ", " << at.z;
                    ASSERT_TRUE(taken.insert(address.offset * 8 + address.bit).second)
                        << at.x << ", " << at.y << ", " << at.z << ", sample " << at.sample;
                }
            }
        }
    }
}

/// Expects one byte of compression metadata for each 256 bytes of data, on the same pipe if `surface` asks
/// for that.
void ExpectOneByteForEach256BytesOfData(const SwizzledAddressing& library, const SwizzledMetaSurface& surface,
                                        uint32_t interleave, uint32_t pipes, std::mt19937& random) {
    SCOPED_TRACE(Describe(MetadataKind::Compression, surface));
    const SwizzledSurface data{.swizzleMode = surface.swizzleMode,
                               .kind = surface.kind,
                               .bitsPerElement = surface.bitsPerElement,
                               .width = surface.width,
                               .height = surface.height,
                               .slices = surface.slices};
    SwizzledLevelMap map;
    ASSERT_EQ(library.MapMipLevel(data, /*mipLevel=*/0, /*pipeBankXor=*/0, map), Status::Success);
    std::map<uint64_t, uint64_t> byteOf;  // the metadata's offset for each 256 bytes of data
    std::map<uint64_t, uint64_t> dataOf;  // the reverse
    for (int i = 0; i < 200; ++i) {
        const SwizzledMetaAddressRequest request{
            .surface = surface,
            .element = {.x = static_cast<uint32_t>(random() % surface.width),
                        .y = static_cast<uint32_t>(random() % surface.height),
                        .z = static_cast<uint32_t>(random() % surface.slices)}};
        SwizzledMetaAddress address;
        ASSERT_EQ(library.ComputeMetaAddress(MetadataKind::Compression, request, address), Status::Success);
        // Elements in the same 256 bytes have the same byte of metadata, and others have others.
        const uint64_t offset = map.Offset(request.element);
        ASSERT_EQ(byteOf.emplace(offset / 256, address.offset).first->second, address.offset);
        ASSERT_EQ(dataOf.emplace(address.offset, offset / 256).first->second, offset / 256);
        if (surface.pipeAligned) {
            ASSERT_EQ((address.offset ^ offset) >> interleave & (pipes - 1), 0u)
                << "the metadata are on another pipe than the data";
        }
    }
}

TEST(SwizzledMetadataOnGpuFamily143, HasOneByteForEach256BytesOfData) {
    std::mt19937 random(6);
    for (const SwizzledGpu& gpu : Gpus(143)) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        for (uint32_t bits = 8; bits <= 128; bits *= 2) {
            for (const bool pipeAligned : {false, true}) {
                const SwizzledMetaSurface surface{.pipeAligned = pipeAligned,
                                                  .swizzleMode = kMode64kRX,
                                                  .bitsPerElement = bits,
                                                  .width = 300,
                                                  .height = 60,
                                                  .slices = 2};
                ExpectOneByteForEach256BytesOfData(*library, surface, gpu.config.interleave,
                                                   1u << gpu.config.pipes, random);
                if (testing::Test::HasFatalFailure()) return;
            }
        }
    }
}

TEST(SwizzledMetadataOnGpuFamily141, HasOneByteForEach256BytesOfData) {
    std::mt19937 random(7);
    for (const SwizzledGpu& gpu : Gpus(141)) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        for (uint32_t swizzleMode = kMode4kZ; swizzleMode < 32; ++swizzleMode) {
            for (const ResourceKind kind : {ResourceKind::Plane, ResourceKind::Volume}) {
                const SwizzledMetaSurface surface{.pipeAligned = random() % 2 == 0,
                                                  .backendAligned = random() % 2 == 0,
                                                  .swizzleMode = swizzleMode,
                                                  .kind = kind,
                                                  .bitsPerElement = 8u << random() % 4,
                                                  .width = 300,
                                                  .height = 60,
                                                  .slices = 2};
                if (library->FindPatternRow(kind, swizzleMode, 0, 1).size() == 0) continue;
                // The metadata can follow the pipes of their data if there are up to 32, and if the block is
                // large enough to use all of them: not those of 4 KiB, in modes 4 to 7 and 20 to 23.
                const uint32_t pipesLog2 = gpu.config.pipes + gpu.config.engines;
                const bool has4KiBBlocks = swizzleMode % 16 / 4 == 1;
                const uint32_t comparedPipes = pipesLog2 <= 5 && !has4KiBBlocks ? 1u << pipesLog2 : 1;
                ExpectOneByteForEach256BytesOfData(*library, surface, gpu.config.interleave, comparedPipes,
                                                   random);
                if (testing::Test::HasFatalFailure()) return;
            }
        }
    }
}

TEST(SwizzledMetadataOnGpuFamily141, GivesEachTileADifferentAddress) {
    for (const SwizzledGpu& gpu : Gpus(141)) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        std::mt19937 random(5);
        for (int round = 0; round < 25; ++round) {
            const auto kind = static_cast<MetadataKind>(random() % 3);
            SwizzledMetaSurface surface{.pipeAligned = random() % 2 == 0,
                                        .backendAligned = random() % 2 == 0,
                                        .swizzleMode = 1 + static_cast<uint32_t>(random() % 31),
                                        .bitsPerElement = 8u << random() % 5,
                                        .width = 300,
                                        .height = 200,
                                        .slices = 3,
                                        .fragments = 1u << random() % 4};
            // Some volumes, which have a single fragment, and are smaller, as they have more slices.
            if (kind == MetadataKind::Compression && random() % 3 == 0) {
                surface.kind = ResourceKind::Volume;
                surface.fragments = 1;
                surface.slices = 20;
                surface.width = surface.height = 60;
            }
            const SwizzledSurface data{.swizzleMode = surface.swizzleMode,
                                       .kind = surface.kind,
                                       .bitsPerElement = surface.bitsPerElement,
                                       .width = surface.width,
                                       .height = surface.height,
                                       .slices = surface.slices,
                                       .fragments = surface.fragments};
            if (library->ValidateSurfaceParams(data) != Status::Success) continue;
            ExpectSeparateMetadataForEachTile(*library, kind, surface);
            if (testing::Test::HasFatalFailure()) return;
        }
    }
}

TEST(SwizzledMetadataOnGpuFamily141, DepthAndMaskMetadataUseThePipeOfTheirPixels) {
    std::mt19937 random(9);
    for (const SwizzledGpu& gpu : Gpus(141)) {
        const uint32_t pipesLog2 = gpu.config.pipes + gpu.config.engines;
        if (pipesLog2 > 5) continue;
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        // Both kinds of metadata must be on the pipe on which a pixel of 32 bits is. The bits of an offset
        // above the interleave choose the pipe. Eight samples with four fragments need a mask of 32 bits,
        // whatever the surface's own element size is.
        const SwizzledMetaSurface depth{.pipeAligned = true,
                                        .swizzleMode = kMode64kZX,
                                        .bitsPerElement = 32,
                                        .width = 300,
                                        .height = 300};
        SwizzledMetaSurface mask = depth;
        mask.bitsPerElement = 128;
        mask.samples = 8;
        mask.fragments = 4;
        SwizzledLevelMap map;
        ASSERT_EQ(
            library->MapMipLevel(
                {.swizzleMode = kMode64kZX, .bitsPerElement = 32, .width = 300, .height = 300}, 0, 0, map),
            Status::Success);
        for (int i = 0; i < 50; ++i) {
            const ElementCoord at{static_cast<uint32_t>(random() % 300),
                                  static_cast<uint32_t>(random() % 300)};
            for (const auto& [kind, surface] :
                 {std::pair(MetadataKind::Depth, depth), std::pair(MetadataKind::Mask, mask)}) {
                SwizzledMetaAddress address;
                ASSERT_EQ(library->ComputeMetaAddress(kind, {.surface = surface, .element = at}, address),
                          Status::Success);
                const uint32_t pipeMask = (1u << pipesLog2) - 1;
                ASSERT_EQ(address.offset >> gpu.config.interleave & pipeMask,
                          map.Offset(at) >> gpu.config.interleave & pipeMask)
                    << Describe(kind, surface);
            }
        }
    }
}

TEST(SwizzledMetadataOnGpuFamily141, ConvertsDepthMetadataAddressesBackToPixels) {
    std::mt19937 random(8);
    for (const SwizzledGpu& gpu : Gpus(141)) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        const auto& family141 = dynamic_cast<const Family141Addressing&>(*library);
        for (int i = 0; i < 50; ++i) {
            const SwizzledMetaSurface surface{.pipeAligned = random() % 2 == 0,
                                              .backendAligned = random() % 2 == 0,
                                              .swizzleMode = random() % 2 ? kMode64kZX : kMode64kZ,
                                              .bitsPerElement = random() % 2 ? 32u : 16u,
                                              .width = 3000,
                                              .height = 2000,
                                              .slices = 4,
                                              .samples = 1u << random() % 4};
            // The first pixel of a random tile of 8 x 8 pixels.
            const ElementCoord at{static_cast<uint32_t>(random() % 375) * 8,
                                  static_cast<uint32_t>(random() % 250) * 8,
                                  static_cast<uint32_t>(random() % 4)};
            const uint32_t pipeBankXor = random() % 32;
            SwizzledMetaAddress address;
            ElementCoord found;
            ASSERT_EQ(library->ComputeMetaAddress(
                          MetadataKind::Depth,
                          {.surface = surface, .element = at, .pipeBankXor = pipeBankXor}, address),
                      Status::Success);
            // Each tile has four bytes, and all of them lead back to its first pixel.
            ASSERT_EQ(
                family141.ComputeDepthMetaCoord(surface, address.offset + random() % 4, pipeBankXor, found),
                Status::Success);
            ASSERT_EQ(found, at) << found.x << ", " << found.y << " for " << at.x << ", " << at.y;
        }
    }
}

/// Fails if the metadata of two mip levels overlap, or if a level doesn't fit into the layout. Each level has
/// a box of elements there, which begins at `at`.
void ExpectMipLevelsDontOverlap(const SwizzledAddressing& library, MetadataKind kind,
                                const SwizzledMetaSurface& surface) {
    SwizzledMetaLayout layout;
    ASSERT_EQ(library.ComputeMetaInfo(kind, surface, layout), Status::Success);
    for (uint32_t i = 0; i < surface.mipLevels; ++i) {
        const auto& [inTail, offset, size, at, extent] = layout.levels[i];
        EXPECT_GE(extent.x, MipSize(surface.width, i)) << i;
        EXPECT_GE(extent.y, MipSize(surface.height, i)) << i;
        EXPECT_LE(at.x + extent.x, layout.pitch) << i;
        EXPECT_LE(at.y + extent.y, layout.height) << i;
        EXPECT_LE(at.z + extent.z, layout.depth) << i;
        for (uint32_t k = 0; k < i; ++k) {
            const SwizzledMetaMipLevel& other = layout.levels[k];
            const bool apart = at.x >= other.origin.x + other.extent.x || other.origin.x >= at.x + extent.x ||
                               at.y >= other.origin.y + other.extent.y || other.origin.y >= at.y + extent.y ||
                               at.z >= other.origin.z + other.extent.z || other.origin.z >= at.z + extent.z;
            EXPECT_TRUE(apart) << "levels " << k << " and " << i;
        }
    }
}

/// Level 1 lies below level 0 of wide surfaces, and beside it for high ones. All levels of small surfaces
/// share a block, the mip tail.
TEST(SwizzledMetadataOnGpuFamily141, MipLevelsNeverOverlap) {
    for (const uint32_t backends : {0u, 3u, 4u}) {
        const auto library = CreateSwizzled({.family = 141,
                                             .config = {.pipes = 2,
                                                        .interleave = 8,
                                                        .engines = backends / 2,
                                                        .backendsPerEngine = (backends + 1) / 2}});
        for (const ResourceKind kind : {ResourceKind::Plane, ResourceKind::Volume}) {
            for (const auto& [width, height] :
                 {std::pair(16000u, 3000u), {3000u, 16000u}, {700u, 700u}, {5000u, 5000u}, {40u, 40u}}) {
                const uint32_t slices = kind == ResourceKind::Volume ? 600 : 1;
                const auto levels = static_cast<uint32_t>(std::bit_width(std::max({width, height, slices})));
                for (uint32_t bits = 8; bits <= 128; bits *= 4) {
                    const SwizzledMetaSurface surface{.pipeAligned = true,
                                                      .backendAligned = true,
                                                      .swizzleMode = kMode64kSX,
                                                      .kind = kind,
                                                      .bitsPerElement = bits,
                                                      .width = width,
                                                      .height = height,
                                                      .slices = slices,
                                                      .mipLevels = std::min(levels, 10u)};
                    SCOPED_TRACE(Describe(MetadataKind::Compression, surface) + ", " + std::to_string(width));
                    for (const MetadataKind meta : {MetadataKind::Compression, MetadataKind::Depth}) {
                        if (meta == MetadataKind::Depth && kind == ResourceKind::Volume) continue;
                        ExpectMipLevelsDontOverlap(*library, meta, surface);
                    }
                }
            }
        }
    }
}

TEST(SwizzledMetadataOnGpuFamily143, GivesEachTileADifferentAddress) {
    for (const SwizzledGpu& gpu : Gpus(143)) {
        SCOPED_TRACE(Describe(gpu));
        const auto library = CreateSwizzled(gpu);
        for (const MetadataKind kind : {MetadataKind::Depth, MetadataKind::Mask}) {
            for (uint32_t samples = 1; samples <= 8; samples *= 2) {
                const SwizzledMetaSurface surface{.pipeAligned = true,
                                                  .swizzleMode = kMode64kZX,
                                                  .bitsPerElement = 32,
                                                  .width = 1100,
                                                  .height = 300,
                                                  .slices = 2,
                                                  .samples = samples};
                ExpectSeparateMetadataForEachTile(*library, kind, surface);
                if (testing::Test::HasFatalFailure()) return;
            }
        }
    }
}

TEST(SwizzledMetadataOnGpuFamily143, SizesMatchKnownValuesWithAndWithoutMipLevels) {
    const auto library = CreateSwizzled({.family = 143, .config = {.pipes = 2, .interleave = 8}});
    SwizzledMetaSurface surface{
        .pipeAligned = true, .swizzleMode = kMode64kZX, .bitsPerElement = 32, .width = 64, .height = 64};
    // Depth has four bytes for each 8 x 8 pixels. A block of metadata describes 512 x 256 pixels with 8 KiB.
    SwizzledMetaLayout layout;
    ASSERT_EQ(library->ComputeMetaInfo(MetadataKind::Depth, surface, layout), Status::Success);
    EXPECT_EQ(layout.baseAlign, 8192u);
    EXPECT_EQ(layout.totalSize, 8192u);
    EXPECT_EQ(layout.pitch, 512u);
    EXPECT_EQ(layout.height, 256u);

    // The mip tail comes first, with one block. Level 1, of 500 x 500 pixels, has two blocks, and level 0 has
    // eight.
    surface.width = surface.height = 1000;
    surface.mipLevels = 3;
    surface.firstTailLevel = 2;
    ASSERT_EQ(library->ComputeMetaInfo(MetadataKind::Depth, surface, layout), Status::Success);
    EXPECT_TRUE(layout.levels[2].inTail);
    EXPECT_EQ(layout.levels[1].offset, 8192u);
    EXPECT_EQ(layout.levels[1].size, 2 * 8192u);
    EXPECT_EQ(layout.levels[0].offset, 3 * 8192u);
    EXPECT_EQ(layout.sliceSize, 11 * 8192u);
}

TEST(SwizzledMetadataOnGpuFamily141, SizesMatchKnownValuesForSeveralGpuConfigurations) {
    const auto sizes = [](const SwizzleConfig& config, MetadataKind kind,
                          const SwizzledMetaSurface& surface) {
        SwizzledMetaLayout layout;
        EXPECT_EQ(CreateSwizzled({.family = 141, .config = config})->ComputeMetaInfo(kind, surface, layout),
                  Status::Success);
        return layout;
    };
    // With one pipe, a block of depth metadata has 4 KiB, which describe 256 x 256 pixels.
    SwizzledMetaSurface surface{.swizzleMode = kMode64kS, .bitsPerElement = 32, .width = 10, .height = 10};
    SwizzledMetaLayout layout = sizes({.interleave = 8}, MetadataKind::Depth, surface);
    EXPECT_EQ(layout.pitch, 256u);
    EXPECT_EQ(layout.height, 256u);
    EXPECT_EQ(layout.sliceSize, 4096u);

    // Blocks of metadata for two back ends are twice as wide or, with mip levels, twice as high.
    const SwizzleConfig twoBackends{.interleave = 8, .backendsPerEngine = 1};
    surface.backendAligned = true;
    layout = sizes(twoBackends, MetadataKind::Depth, surface);
    EXPECT_EQ(layout.pitch, 512u);
    EXPECT_EQ(layout.height, 256u);
    surface.mipLevels = 2;
    layout = sizes(twoBackends, MetadataKind::Depth, surface);
    EXPECT_EQ(layout.pitch, 256u);
    EXPECT_EQ(layout.height, 512u);

    // More fragments than the compressed ones need a larger alignment.
    surface = {.pipeAligned = true,
               .swizzleMode = kMode64kRX,
               .bitsPerElement = 32,
               .width = 10,
               .height = 10,
               .samples = 8};
    const SwizzleConfig fourCompressed{.pipes = 5, .interleave = 11, .maxCompressedFragments = 2};
    EXPECT_EQ(sizes(fourCompressed, MetadataKind::Compression, surface).baseAlign, 2u * 65536)
        << "an interleave of 2 KiB on 32 pipes, twice, as there are eight fragments";

    // A linear surface needs a byte for each 256 bytes, here 1,001. With four pipes, that is padded to 1,024.
    surface = {.pipeAligned = true, .dataSize = 1000 * 256 + 1};
    EXPECT_EQ(sizes({.pipes = 2, .interleave = 8}, MetadataKind::Compression, surface).totalSize, 1024u);
}

TEST(SwizzledMetadataOnGpuFamily141, DepthMetadataIsOnTheRenderBackendOfItsTile) {
    const auto library =
        CreateSwizzled({.family = 141, .config = {.pipes = 0, .interleave = 8, .backendsPerEngine = 2}});
    const SwizzledMetaSurface surface{
        .backendAligned = true, .swizzleMode = kMode64kS, .bitsPerElement = 32, .width = 200, .height = 200};
    for (uint32_t y = 0; y < 200; y += 16) {
        for (uint32_t x = 0; x < 200; x += 16) {
            SwizzledMetaAddress address;
            ASSERT_EQ(library->ComputeMetaAddress(MetadataKind::Depth,
                                                  {.surface = surface, .element = {.x = x, .y = y}}, address),
                      Status::Success);
            // The GPU distributes blocks of 16 x 16 pixels to four render back ends. Metadata change the back
            // end every 256 bytes.
            const uint32_t backend = ((y >> 4 ^ x >> 5) & 1) | ((x >> 4 ^ y >> 5) & 1) << 1;
            ASSERT_EQ(address.offset >> 8 & 3, backend) << x << ", " << y;
        }
    }
}

/// A change that makes a valid request invalid, and the error that it causes.
struct Refusal {
    const char* why;
    MetadataKind kind;
    std::function<void(SwizzledMetaAddressRequest&)> change;
    Status expected;
};

/// Expects that each change of a valid request makes the GPU's library refuse it. Depth and masks are
/// requested in `depthMode`, and compression in `colorMode`.
void ExpectRefusals(uint32_t family, uint32_t depthMode, uint32_t colorMode,
                    const std::vector<Refusal>& refusals) {
    const auto library = CreateSwizzled({.family = family});
    for (const Refusal& refusal : refusals) {
        const bool compression = refusal.kind == MetadataKind::Compression;
        SwizzledMetaAddressRequest request{.surface = {.pipeAligned = true,
                                                       .swizzleMode = compression ? colorMode : depthMode,
                                                       .bitsPerElement = 32,
                                                       .width = 100,
                                                       .height = 100}};
        SwizzledMetaAddress address;
        ASSERT_EQ(library->ComputeMetaAddress(refusal.kind, request, address), Status::Success);
        refusal.change(request);
        EXPECT_EQ(library->ComputeMetaAddress(refusal.kind, request, address), refusal.expected)
            << family << ": " << refusal.why;
    }
}

TEST(SwizzledMetadata, RefusesInvalidSurfacesAndElementsOutsideOfThem) {
    using enum MetadataKind;
    const std::vector<Refusal> both = {
        {"outside the surface", Depth, [](auto& r) { r.element.x = 4096; }, Status::InvalidParameter},
        {"beyond the slices", Mask, [](auto& r) { r.element.z = 1; }, Status::InvalidParameter},
        {"depth with levels", Depth, [](auto& r) { r.surface.mipLevels = 2; }, Status::UnsupportedMipCount},
        {"linear mask", Mask, [](auto& r) { r.surface.linear = true; }, Status::InvalidParameter},
        {"linear depth", Depth, [](auto& r) { r.surface.linear = true; }, Status::InvalidParameter},
        {"16 fragments", Mask, [](auto& r) { r.surface.samples = 16; }, Status::InvalidParameter},
        {"no such mode", Depth, [](auto& r) { r.surface.swizzleMode = 32; }, Status::InvalidParameter},
    };
    ExpectRefusals(/*family=*/141, kMode64kZX, kMode64kSX, both);
    ExpectRefusals(/*family=*/143, kMode64kZX, kMode64kRX, both);
    ExpectRefusals(
        /*family=*/141, kMode64kZX, kMode64kSX,
        {{"levels", Compression, [](auto& r) { r.surface.mipLevels = 2; }, Status::UnsupportedMipCount},
         {"linear metadata", Compression, [](auto& r) { r.surface.linear = true; },
          Status::UnsupportedMipCount},
         {"first axis", Compression, [](auto& r) { r.firstAxis = 2; }, Status::UnsupportedMipCount},
         {"linear surface", Compression, [](auto& r) { r.surface.swizzleMode = kModeLinear; },
          Status::InvalidParameter},
         {"24 bits", Compression, [](auto& r) { r.surface.bitsPerElement = 24; }, Status::InvalidParameter}});
    ExpectRefusals(
        /*family=*/143, kMode64kZX, kMode64kRX,
        {{"levels", Compression, [](auto& r) { r.surface.mipLevels = 2; }, Status::NotSupported},
         {"fragments", Compression, [](auto& r) { r.surface.samples = 2; }, Status::NotSupported},
         {"samples that share a fragment", Compression,
          [](auto& r) { r.surface.samples = 2, r.surface.fragments = 1; }, Status::NotSupported},
         {"first axis", Compression, [](auto& r) { r.firstAxis = 1; }, Status::NotSupported},
         {"another mode", Compression, [](auto& r) { r.surface.swizzleMode = kMode64kSX; },
          Status::NotSupported},
         {"depth in another mode", Depth, [](auto& r) { r.surface.swizzleMode = kMode64kSX; },
          Status::InvalidParameter},
         {"off its pipe", Mask, [](auto& r) { r.surface.pipeAligned = false; }, Status::InvalidParameter},
         {"volume", Mask, [](auto& r) { r.surface.kind = ResourceKind::Volume; }, Status::InvalidParameter}});
}

}  // namespace
}  // namespace mmd::swizzled_metadata_test
