#include <array>
#include <cstdlib>
#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

#include "simulator/gpu/gpu_stream.h"
#include "simulator/gpu/shading/texture.h"
#include "simulator/gpu/views/buffer.h"
#include "simulator/gpu/views/image.h"
#include "simulator/gpu/views/sampler.h"

namespace sim::views_test {
namespace {

using testing::ElementsAre;

constexpr Format kTwoBytes{2, {8, 8}, Number::UnsignedNormalized};
constexpr uint32_t kXyzw = 0xFAC;  ///< each component comes from its own channel

/// The chroma plane of a 1920 x 1080 picture in NV12: 960 pairs of U and V wide, with a pitch of 1024 pairs.
struct Chroma {
    explicit Chroma(uint32_t family)
        : stream({.family = family, .revision = 0}), surface(stream.Allocate(kBytes)) {
        stream.gpu.GetMemory().SetPlanes(surface.id, {{0, 2048, 1080}, {kOffset, 2048, 540}});
        address = surface.address + kOffset;
    }

    static constexpr uint32_t kOffset = 2048 * 1080, kBytes = 2048 * 1620;
    GpuStream stream;
    const Allocation surface;
    uint64_t address;
};

/// Descriptor of the plane for families up to 142: address divided by 256, format, size (each minus 1),
/// channels and kind, pitch. Format 3 has two bytes, and kind 9 is a two-dimensional image.
std::array<uint32_t, 8> OldImage(uint64_t address) {
    return {uint32_t(address >> 8), 3u << 20, 959 | 539 << 14, kXyzw | 9u << 28, 1023 << 13};
}

/// The same for newer families. They don't have a pitch. Here two bytes are format 14, and the two
/// lowest bits of the width are in the second dword.
std::array<uint32_t, 8> NewImage(uint64_t address) {
    return {uint32_t(address >> 8), 14u << 20 | 3u << 30, 959 >> 2 | 539 << 14 | 1u << 31, kXyzw | 9u << 28};
}

TEST(ImageDescriptors, OfAllGpuFamiliesDescribeTheChromaPlane) {
    for (const uint32_t family : {110, 120, 125, 130, 135, 141, 142, 143, 146}) {
        SCOPED_TRACE(family);
        Chroma chroma(family);
        auto descriptor = family < 143 ? OldImage(chroma.address) : NewImage(chroma.address);
        const auto image = ReadImage(chroma.stream.Touch(), descriptor);
        ASSERT_TRUE(image);
        EXPECT_EQ(image->memory.data(), chroma.surface.bytes.data() + Chroma::kOffset);
        EXPECT_EQ(image->width, 960u);
        EXPECT_EQ(image->height, 540u);
        EXPECT_EQ(image->pitch, 2048u);
        EXPECT_EQ(image->format, kTwoBytes);
        EXPECT_THAT(image->channels, ElementsAre(Channel::X, Channel::Y, Channel::Z, Channel::W));

        // These must be refused: a tile mode that the surface doesn't have, one row too many, and an unknown
        // format.
        descriptor[3] |= 5 << 20;
        EXPECT_FALSE(ReadImage(chroma.stream.Touch(), descriptor));
        descriptor[3] &= ~(31u << 20);
        descriptor[2] += 1 << 14;
        EXPECT_FALSE(ReadImage(chroma.stream.Touch(), descriptor));
        descriptor[1] = family < 143 ? 0 : 0x1FF00000;
        EXPECT_FALSE(ReadImage(chroma.stream.Touch(), descriptor));
        EXPECT_THAT(KindsOf(chroma.stream.faults.Take()),
                    ElementsAre(FaultKind::Tiled, FaultKind::OutOfBounds, FaultKind::BadArgument));
    }
}

/// The position of an element in a tiled surface depends on its size and on the pitch.
TEST(TiledSurfaces, AreReadOnlyWithTheirOwnTileModeFormatAndPitch) {
    for (const uint32_t family : {130, 141, 143}) {
        SCOPED_TRACE(family);
        Chroma chroma(family);
        chroma.stream.gpu.GetMemory().SetPlanes(
            chroma.surface.id,
            {{.offset = Chroma::kOffset, .pitch = 2048, .height = 540, .tiledElement = 2}});
        const auto read = [&](uint64_t address, uint32_t mode, uint32_t format) {
            auto descriptor = family < 143 ? OldImage(address) : NewImage(address);
            descriptor[1] = (descriptor[1] & ~(0x1FFu << 20)) | format << 20;
            // One row less, so that the image also fits if it begins in the second row.
            descriptor[2] -= 1 << 14;
            descriptor[3] |= mode << 20;
            return ReadImage(chroma.stream.Touch(), descriptor).has_value();
        };
        constexpr uint32_t kTiled = 9, kLinear = 0;
        const uint32_t pairs = family < 143 ? 3 : 14, bytes = 1;  // formats of elements
        EXPECT_TRUE(read(chroma.address, kTiled, pairs));
        EXPECT_FALSE(read(chroma.address, kLinear, pairs)) << "as rows";
        EXPECT_FALSE(read(chroma.address, kTiled, bytes)) << "in elements of another size";
        EXPECT_FALSE(read(chroma.address + 2048, kTiled, pairs)) << "from the second row on, as for a field";
        const uint32_t low = static_cast<uint32_t>(chroma.address), high = chroma.address >> 32;
        // As a buffer of 1024 bytes.
        EXPECT_FALSE(ReadBuffer(chroma.stream.Touch(), std::array<uint32_t, 4>{low, high, 1024, 0}));
        EXPECT_THAT(KindsOf(chroma.stream.faults.Take()),
                    ElementsAre(FaultKind::Tiled, FaultKind::Tiled, FaultKind::Tiled, FaultKind::Tiled));
    }
}

TEST(ImageDescriptors, WithoutAKnownPitchHaveRowsOfAMultipleOf256Bytes) {
    GpuStream stream({.family = 143, .revision = 0});
    const Allocation plain = stream.Allocate(2048 * 540);
    const auto image = ReadImage(stream.Touch(), NewImage(plain.address));
    ASSERT_TRUE(image);
    EXPECT_EQ(image->pitch, 2048u);  // 1920 rounded up
}

/// Writes the registers of render target 2, and reads the target as a draw would.
TEST(RenderTargetRegisters, OfAllGpuFamiliesDescribeTheChromaPlane) {
    // Distance of target 2's registers from those of target 0, and a format with two bytes for each element,
    // whose first and third component are swapped.
    constexpr uint32_t kSecond = 2 * 15, kInfo = 3 << 2 | 1 << 11;
    constexpr uint32_t kBase = 0xA318, kFormat = 0xA31C;
    struct Layout {
        std::vector<uint32_t> families;
        std::vector<std::pair<uint32_t, uint32_t>> registers;  // size, pitch and tile mode: {number, value}
        std::pair<uint32_t, uint32_t> tiled;                   // the register that selects tiled memory
    };
    // Up to family 135, sizes count blocks of 8 x 8 elements; later ones count rows and elements. All are one
    // less than the size. The views may be higher than the plane: they end with the allocation.
    const Layout layouts[] = {
        {{110, 120, 125, 130, 135},
         {{0xA319 + kSecond, 127}, {0xA31A + kSecond, 1024 * 544 / 64 - 1}},
         {0xA31D + kSecond, 5}},
        {{141, 142},
         {{0xA1E8 + 2, 1023}, {0xA31A + kSecond, 1619 | 1023 << 14}, {0xA31D + kSecond, 0x400 << 18}},
         {0xA31D + kSecond, 0x405 << 18}},
        {{143, 146},
         {{0xA3B0 + 2, 1619 | 1023 << 14}, {0xA3B8 + 2, 0x9000000}},
         {0xA3B8 + 2, 0x9000000 | 5 << 14}},
    };
    for (const Layout& layout : layouts) {
        for (const uint32_t family : layout.families) {
            SCOPED_TRACE(family);
            Chroma chroma(family);
            RegisterFile registers;
            EXPECT_FALSE(IsTargetBound(registers, 2));
            registers.Write(kBase + kSecond, uint32_t(chroma.address >> 8));
            registers.Write(kFormat + kSecond, kInfo);
            for (const auto& [number, value] : layout.registers) registers.Write(number, value);
            EXPECT_TRUE(IsTargetBound(registers, 2));
            const auto target = ReadTarget(chroma.stream.Touch(), registers, 2);
            ASSERT_TRUE(target);
            EXPECT_EQ(target->memory.data(), chroma.surface.bytes.data() + Chroma::kOffset);
            EXPECT_EQ(target->pitch, 2048u);
            EXPECT_EQ(target->height, 540u);
            EXPECT_EQ(target->format, kTwoBytes);
            EXPECT_THAT(target->channels, ElementsAre(Channel::Z, Channel::Y, Channel::X, Channel::W));

            // If the base address is moved 1024 bytes into the first line, the view must end the same
            // distance earlier in the last one: after 512 of the elements, which have two bytes.
            registers.Write(kBase + kSecond, uint32_t((chroma.address + 1024) >> 8));
            const auto shifted = ReadTarget(chroma.stream.Touch(), registers, 2);
            ASSERT_TRUE(shifted);
            EXPECT_EQ(shifted->height, 540u);
            EXPECT_EQ(shifted->width, target->width) << "all other lines keep their width";
            EXPECT_EQ(shifted->lastWidth, 512u);

            registers.Write(layout.tiled.first, layout.tiled.second);
            EXPECT_FALSE(ReadTarget(chroma.stream.Touch(), registers, 2));
            EXPECT_THAT(KindsOf(chroma.stream.faults.Take()), ElementsAre(FaultKind::Tiled));
        }
    }
}

TEST(ImageFormats, UnifiedCodesMatchPairsOfDataAndNumberFormats) {
    // Older GPUs have two codes. Data formats give the bits of each component: 1 is 8, 2 is 16, 3 is 8 and 8,
    // 10 is four times 8, 12 four times 16, and so on. Number formats: 0 is a fraction up to 1, 4 and 5 are
    // integers without and with sign, 7 is floating-point, 9 is sRGB. Newer GPUs have one code for both.
    // {unified, data format, number format}
    constexpr uint32_t kCodes[][3] = {{1, 1, 0},    {6, 1, 5},   {13, 2, 7},  {14, 3, 0},  {21, 4, 5},
                                      {22, 4, 7},   {28, 5, 5},  {29, 5, 7},  {50, 9, 0},  {56, 10, 0},
                                      {60, 10, 4},  {64, 11, 7}, {71, 12, 7}, {77, 14, 7}, {128, 1, 9},
                                      {133, 16, 0}, {134, 17, 0}};
    for (const auto& [unified, data, number] : kCodes) {
        const auto format = FormatFromUnifiedCode(unified);
        ASSERT_TRUE(format) << unified;
        EXPECT_EQ(format, FormatFromCodes(data, number)) << unified;
    }
    // Unknown codes have no format.
    for (const uint32_t unknown : {0u, 61u, 130u, 0x1FFu}) EXPECT_FALSE(FormatFromUnifiedCode(unknown));
    EXPECT_FALSE(FormatFromCodes(0, 0));
    EXPECT_FALSE(FormatFromCodes(10, 10));
}

TEST(BufferDescriptors, EndWithTheirLastRecordOrTheirAllocation) {
    GpuStream stream;
    const Allocation memory = stream.Allocate(4096);
    const auto read = [&](uint64_t address, uint32_t stride, uint32_t records) {
        const std::array words{uint32_t(address), uint32_t(address >> 32) | stride << 16, records, 0x74FACu};
        return ReadBuffer(stream.Touch(), words);
    };
    // A record has `stride` bytes; with a stride of 0, one. The second view reaches beyond its allocation, of
    // which 4096 - 256 bytes are left. An address of 0 with the most records stands for all memory.
    EXPECT_EQ(read(memory.address + 256, 16, 16)->memory.size(), 256u);
    EXPECT_EQ(read(memory.address + 256, 16, 256)->memory.size(), 3840u);
    EXPECT_EQ(read(memory.address, 0, 512)->memory.size(), 512u);
    EXPECT_TRUE(read(0, 4, ~0u)->coversAllMemory);
    EXPECT_EQ(stream.faults.Take(), NoFaults());
    EXPECT_FALSE(read(0x1000, 4, 16));
    EXPECT_THAT(KindsOf(stream.faults.Take()), ElementsAre(FaultKind::Unmapped));
}

TEST(Samplers, ReadTheirBorderColorFromATableInMemory) {
    GpuStream stream({.family = 143, .revision = 0});
    const Allocation table = stream.Allocate(512);
    const std::array color{0.25f, 0.5f, 0.75f, 1.0f};
    constexpr uint32_t kEntry = 5;  // of the table; entries have 16 bytes
    std::memcpy(table.bytes.data() + kEntry * 16, color.data(), 16);
    constexpr uint32_t kBorderColors = 0xA020;
    RegisterFile registers;
    registers.Write(kBorderColors, uint32_t(table.address >> 8));

    // Descriptors: address modes for each direction, in three bits (0x1B6: 6 is border, 0x92: 2 is edge),
    // unused, filter, and the border colour's entry.
    const auto border = ReadSampler(stream.Touch(), registers, std::array{0x1B6u, 0u, 1u << 29, 0xC0000005u});
    ASSERT_TRUE(border);
    EXPECT_EQ(border->across, AddressMode::ClampToBorder);
    EXPECT_EQ(border->filter, Filter::Point);
    EXPECT_EQ(border->border, color);
    const auto linear = ReadSampler(stream.Touch(), registers, std::array{0x92u, 0u, 0x500000u, 3u});
    ASSERT_TRUE(linear);
    EXPECT_EQ(linear->down, AddressMode::ClampToEdge);
    EXPECT_EQ(linear->filter, Filter::Linear);
    // An entry after the end of the table.
    EXPECT_FALSE(ReadSampler(stream.Touch(), registers, std::array{0x1B6u, 0u, 0u, 0xC0000020u}));
    EXPECT_THAT(KindsOf(stream.faults.Take()), ElementsAre(FaultKind::Unmapped));
}

TEST(Samplers, FilterWithTheScalerTapsThatWereLoaded) {
    RegisterFile registers;
    // Four taps for each of 9 positions between two texels, across and down. Weights are signed, 512 is 1.
    const auto code = [](int weight) { return uint32_t(std::abs(weight)) | (weight < 0 ? 1u << 10 : 0); };
    for (uint32_t isDown = 0; isDown < 2; ++isDown)
        for (uint32_t place = 0; place < 9; ++place) {
            EXPECT_FALSE(registers.GetScalerTaps());
            // At position 0, a texel is unchanged. Between two texels, both contribute, minus a part of the
            // outer ones.
            const auto taps = place == 0 ? std::array{0, 512, 0, 0} : std::array{-64, 448, 192, -64};
            for (uint32_t pair = 0; pair < 2; ++pair)
                registers.Write(RegisterFile::kScalerTaps, code(taps[2 * pair + 1]) |
                                                               code(taps[2 * pair]) << 11 | pair << 22 |
                                                               place << 23 | isDown << 27);
        }

    // Samples a row that rises from 0 to 200.
    GpuStream stream;
    // Filter 2 uses the loaded taps.
    const auto sampler = ReadSampler(stream.Touch(), registers, std::array{0x92u, 0u, 2u << 20, 0u});
    ASSERT_TRUE(sampler);
    std::array bytes{std::byte{0}, std::byte{0}, std::byte{200}, std::byte{200}, std::byte{200}};
    const Texture texture({.memory = bytes,
                           .width = 5,
                           .height = 1,
                           .pitch = 5,
                           .format = {1, {8}, Number::UnsignedNormalized},
                           .channels = {Channel::X, Channel::Zero, Channel::Zero, Channel::One}},
                          *sampler);
    Coordinates at{.x = {2.5f, 1.75f, 2.25f, 3.25f}, .y = {0.5f, 0.5f, 0.5f, 0.5f}};
    Texels texels;
    texture.SampleTexels(at, 4, texels);
    // A texel's centre is at its index plus a half. At 2.5, that of the first 200, the colour stays. At 1.75
    // to 3.25, the taps (-64, 448, 192, -64) / 512 or their mirror image apply.
    const std::array wanted{200.0f, 50.0f, 150.0f, 225.0f};
    for (size_t i = 0; i < wanted.size(); ++i) EXPECT_NEAR(texels.x[i] * 255, wanted[i], 0.1f) << i;
}

}  // namespace
}  // namespace sim::views_test
