#include "gpu/hw_surface.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <string>

#include "gpu/binding_table.h"
#include "gpu/plane_bed.h"
#include "gpu/surface_rect.h"
#include "simulator/gpu/views/image.h"

namespace mmd::hw_surface_test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum SurfaceFormat;

constexpr uint32_t kUserData = 0x2E40;  // the first register with a program's arguments

/// A plane, and the host's view of its surface.
struct PlaneCase {
    const HwSurface& plane;
    const sim::SurfaceView& surface;
    size_t index;

    /// Expects that an image, as a program sees it, has the lines of the plane.
    void ExpectIs(const sim::Image& image) const {
        // Planes of fields have every second line of the surface.
        const uint32_t step = plane.role == PlaneRole::Frame ? 1 : 2;
        const uint32_t first = plane.role == PlaneRole::BottomField ? 1 : 0;
        EXPECT_EQ(image.format.bytes, plane.bytesPerElement);
        ASSERT_GE(image.height, plane.height);
        for (const uint32_t row : {0u, plane.height - 1}) {
            const std::span<std::byte> expected = surface.Row(index, step * row + first);
            EXPECT_EQ(image.memory.data() + size_t{row} * image.pitch, expected.data()) << "row " << row;
        }
    }
};

/// Calls `check` for each plane of a frame, and of its fields, in each of these formats.
template <typename Check>
void ForEachPlane(PlaneBed& bed, std::initializer_list<SurfaceFormat> formats, const Check& check) {
    for (const SurfaceFormat format : formats) {
        const OwnedSurface surface = bed.Make(272, 52, format);
        const sim::SurfaceView memory = bed.dx9.View(bed.HandleOf(*surface));
        for (const PlaneRole role : {PlaneRole::Frame, PlaneRole::TopField, PlaneRole::BottomField}) {
            const SurfaceView& view = *surface->GetPlane(role);
            for (size_t i = 0; const HwSurface* const plane = view.GetPlaneResource(i); ++i) {
                SCOPED_TRACE(std::string(GetSurfaceFormatName(format)) + ", plane " + std::to_string(i) +
                             ", view " + std::to_string(static_cast<uint32_t>(role)));
                check(PlaneCase{*plane, memory, i});
            }
        }
    }
}

/// The image whose descriptor the last sequence has written to registers.
std::optional<sim::Image> ReadBoundImage(PlaneBed& bed) {
    ProgramView program(bed);
    std::array<uint32_t, 8> words;
    std::ranges::copy(program.RegistersFrom(kUserData, words.size()), words.begin());
    const auto image = ReadImage(program.work, words);
    EXPECT_THAT(program.faults.Take(), IsEmpty());
    return image;
}

TEST(SurfacePlane, CanBeReadByShadersWhenBoundAsTexture) {
    for (const sim::Chip& chip : kPlaneChips) {
        SCOPED_TRACE(NameOf(chip));
        PlaneBed bed(chip);
        ForEachPlane(bed,
                     {XRGB8888, RGB565, ARGB1555, RGB2101010, X8, XX88, X32B32G32R32F, NV12, YV12, YUY2, P010,
                      R16G16B16A16F, R32G32},
                     [&](const PlaneCase& c) {
                         // The newest GPUs calculate the pitch, which works for whole frames only.
                         if (chip.family >= 143 && c.plane.role != PlaneRole::Frame) return;
                         const bool isInteger = c.plane.format == HwFormat::R32G32;
                         bed.Run([&](PacketWriter& writer) {
                             c.plane.BindTexture(
                                 writer.Bindings(), /*slot=*/3,
                                 {.format = c.plane.format,
                                  .numberClass = isInteger ? NumberClass::Integer : NumberClass::Normalized});
                             writer.Bindings().WriteResource(kUserData, /*dwords=*/8, /*slot=*/3);
                         });
                         const auto image = ReadBoundImage(bed);
                         ASSERT_TRUE(image);
                         c.ExpectIs(*image);
                         EXPECT_EQ(image->width, c.plane.width);
                         EXPECT_EQ(image->height, c.plane.height);
                     });
    }
}

TEST(SurfacePlane, CanBeDrawnToByShadersWhenBoundAsRenderTarget) {
    for (const sim::Chip& chip : kPlaneChips) {
        SCOPED_TRACE(NameOf(chip));
        PlaneBed bed(chip);
        // A shader can have several targets: binding one must not change another.
        const OwnedSurface other = bed.Make(16, 16, XRGB8888);
        ForEachPlane(bed, {XRGB8888, RGB565, RGB2101010, X8, X32B32G32R32F, NV12, YUY2, P010, R16G16B16A16F},
                     [&](const PlaneCase& c) {
                         bed.Run([&](PacketWriter& writer) {
                             other->MainPlane()->BindRenderTarget(writer, /*target=*/0, HwFormat::R8G8B8A8);
                             c.plane.BindRenderTarget(writer, /*target=*/3, c.plane.format);
                         });
                         ProgramView program(bed);
                         const auto first = ReadTarget(program.work, program.registers, 0);
                         const auto target = ReadTarget(program.work, program.registers, 3);
                         EXPECT_THAT(program.faults.Take(), IsEmpty());
                         ASSERT_TRUE(first && target);
                         EXPECT_EQ(first->address, other->MainPlane()->GetGpuAddress());
                         c.ExpectIs(*target);
                     });
    }
}

TEST(SurfacePlane, IsWrittenAsAnImageByComputeShaders) {
    using sim::Channel;
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip143}) {
        SCOPED_TRACE(NameOf(chip));
        PlaneBed bed(chip);
        const OwnedSurface surface = bed.Make(64, 32, NV12);
        const HwSurface& plane = *surface->MainPlane();
        bed.Run([&](PacketWriter& writer) {
            writer.SetComputeStream(true);
            plane.BindRenderTarget(writer, /*target=*/2, HwFormat::R8G8B8A8, NumberKind::Unset,
                                   ChannelOrder::Bgra);
            writer.Bindings().WriteWritableResource(kUserData, /*dwords=*/8, /*slot=*/2);
        });
        const auto image = ReadBoundImage(bed);
        ASSERT_TRUE(image);
        EXPECT_EQ(image->width, 16u) << "each element of the image covers four bytes of luma";
        EXPECT_EQ(image->pitch, plane.pitch);
        // Red and blue are exchanged.
        EXPECT_THAT(image->channels, ElementsAre(Channel::Z, Channel::Y, Channel::X, Channel::W));
    }
}

TEST(SurfacePlane, CanBeBoundAsTextureOfAnotherSizeAndFormat) {
    for (const sim::Chip& chip : {sim::kChip130, sim::kChip141, sim::kChip143}) {
        SCOPED_TRACE(NameOf(chip));
        PlaneBed bed(chip);
        const OwnedSurface surface = bed.Make(64, 32, YUY2);
        const auto bind = [&](const TextureBinding& texture) {
            bed.Run([&](PacketWriter& writer) {
                surface->MainPlane()->BindTexture(writer.Bindings(), /*slot=*/0, texture);
                writer.Bindings().WriteResource(kUserData, /*dwords=*/8, /*slot=*/0);
            });
            return ReadBoundImage(bed);
        };
        // An element of YUY2 has four bytes, and one of R8G8 two: 20 become 40.
        const auto part = bind({.format = HwFormat::R8G8, .width = 20, .height = 10});
        ASSERT_TRUE(part);
        EXPECT_EQ(part->width, 40u);
        EXPECT_EQ(part->height, 10u);
        // With this developer's setting, shaders see at most 2 x 2 elements of each image.
        bed.device.GetBlitTestSettings().profiling = BlitTestSettings::kTinyImages;
        const auto tiny = bind({.format = HwFormat::R8G8});
        ASSERT_TRUE(tiny);
        EXPECT_EQ(tiny->width, 2u);
        EXPECT_EQ(tiny->height, 2u);
        const auto row = bind({.format = HwFormat::R8G8, .height = 1});
        ASSERT_TRUE(row);
        EXPECT_EQ(row->height, 1u) << "memory after the row may not exist";
    }
}

struct BufferCase {
    const char* name;
    void (*bind)(const HwSurface& plane, BindingTable& table);
    /// What follows the address in the descriptor: stride, length, and the GPU's code for the element format.
    /// A row for each generation: families 110, 130, 141 and 143, with their successors.
    std::array<std::array<uint32_t, 3>, 4> words;
};

// The stride is in the upper half of its dword. Some generations count the length in strides, and others in
// bytes.
const BufferCase kBufferCases[] = {
    // 100 elements of 6 bytes, as 150 dwords.
    {"elements",
     [](auto& plane, auto& table) {
         plane.BindWritableBuffer(table, /*slot=*/5, /*elementSize=*/6, /*elements=*/100, /*start=*/256);
         table.WriteWritableResource(kUserData, /*dwords=*/4, /*slot=*/5);
     },
     {{{0x40000, 150, 0x127FAC},
       {0x40000, 600, 0x127FAC},
       {0x40000, 600, 0x27FAC},
       {0x40000, 150, 0x21016FAC}}}},
    // 300 bytes of constants are rounded up to 512, or 32 strides of 16 bytes.
    {"constants",
     [](auto& plane, auto& table) {
         plane.BindConstants(table, /*bytes=*/300, /*start=*/256, /*slot=*/1);
         table.WriteBuffer(kUserData, /*dwords=*/4, /*slot=*/1);
     },
     {{{0x100000, 32, 0x74FAC},
       {0x100000, 512, 0x74FAC},
       {0x100000, 512, 0x74FAC},
       {0x100000, 32, 0x2104BFAC}}}},
    {"constants of vertex programs",
     [](auto& plane, auto& table) {
         plane.BindVertexConstants(table, /*bytes=*/300, /*start=*/256);
         table.WriteVertexStageBuffer(kUserData, /*dwords=*/4, /*slot=*/0);
     },
     {{{0x100000, 32, 0x74FAC},
       {0x100000, 512, 0x74FAC},
       {0x100000, 512, 0x74FAC},
       {0x100000, 512, 0x2104BFAC}}}},
    // Instead of a stride, there is a flag: each thread gets a share of the buffer.
    {"shares of threads",
     [](auto& plane, auto& table) {
         plane.BindThreadMemory(table, /*bytes=*/300, /*start=*/256, /*slot=*/0);
         table.WriteComputeBufferTable(kUserData, /*registers=*/2);
     },
     {{{1u << 31, 512, 0xEA7FAC},
       {1u << 31, 512, 0xEA7FAC},
       {1u << 31, 512, 0xE27FAC},
       {1u << 31, 512, 0x21E16FAC}}}},
};

TEST(SurfacePlane, HasABufferDescriptorForEachGpuGeneration) {
    for (const sim::Chip& chip : kPlaneChips) {
        const size_t generation = chip.family < 130 ? 0 : chip.family < 141 ? 1 : chip.family < 143 ? 2 : 3;
        PlaneBed bed(chip);
        const OwnedSurface surface = bed.Make(256, 1, XRGB8888);
        const uint64_t address = surface->MainPlane()->GetGpuAddress() + 256;
        for (const BufferCase& c : kBufferCases) {
            bed.Run([&](PacketWriter& writer) { c.bind(*surface->MainPlane(), writer.Bindings()); });
            const auto [stride, length, last] = c.words[generation];
            const std::array expected{uint32_t(address), uint32_t(address >> 32) | stride, length, last};
            EXPECT_FALSE(std::ranges::search(bed.Sent().dwords, expected).empty()) << c.name << NameOf(chip);
        }
    }
}

TEST(SurfacePlane, CanBeBoundAsABufferOverAllMemory) {
    PlaneBed bed(sim::kChip141);
    const OwnedSurface surface = bed.Make(256, 1, XRGB8888);
    bed.Run([&](PacketWriter& writer) {
        surface->MainPlane()->BindWritableBuffer(writer.Bindings(), /*slot=*/0, /*elementSize=*/4,
                                                 /*elements=*/1, /*start=*/0x100000000, /*absolute=*/true);
        writer.Bindings().WriteWritableResource(kUserData, /*dwords=*/4, /*slot=*/0);
    });
    // The address is 4 GiB, of which the second dword has the upper half, with the stride. The length is the
    // largest possible one, whatever the caller says.
    EXPECT_THAT(ProgramView(bed).RegistersFrom(kUserData, 4), ElementsAre(0, 0x40001, ~0u, 0x27FAC));
}

TEST(SurfacePlane, ChoosesTheShaderExportFormatOfARenderTarget) {
    using enum NumberKind;
    struct Case {
        HwFormat format;
        NumberKind number;
        ChannelOrder order;
        /// The GPU's code of the form in which shaders output colors. 1: one component of 32 bits; 4: half
        /// floats; 5, 6: unsigned and signed fractions of 16 bits; 7, 8: integers of 16 bits; 9: components
        /// of 32 bits. Shorter components than the target's would lose precision.
        uint32_t form;
    };
    constexpr ChannelOrder kRgba = ChannelOrder::Rgba, kBgra = ChannelOrder::Bgra;
    constexpr Case kCases[] = {
        {HwFormat::R16, UnsignedNormalized, kRgba, 1},
        {HwFormat::R8, Srgb, kRgba, 4},
        {HwFormat::R8G8B8A8, UnsignedNormalized, kRgba, 4},
        {HwFormat::R16F, Float, kBgra, 4},
        {HwFormat::R16G16, UnsignedNormalized, kRgba, 5},
        {HwFormat::R16G16, SignedNormalized, kRgba, 6},
        {HwFormat::R8G8B8A8, UnsignedInteger, kRgba, 7},
        {HwFormat::R8G8B8A8, SignedInteger, kRgba, 8},
        {HwFormat::R32G32B32A32, UnsignedInteger, kRgba, 9},
        {HwFormat::R32G32B32A32F, Unset, kRgba, 9},
        {HwFormat::R32G32B32A32, UnsignedNormalized, kRgba, 0},  // has no equivalent
    };
    PlaneBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, X32B32G32R32F);
    for (const Case& c : kCases) {
        bed.Run([&](PacketWriter& writer) {
            surface->MainPlane()->BindRenderTarget(writer, /*target=*/1, c.format, c.number, c.order);
        });
        EXPECT_EQ(bed.device.MainWriter()->Bindings().GetExportFormat(/*target=*/1), c.form)
            << static_cast<uint32_t>(c.format);
    }
}

TEST(SurfacePlane, UnsupportedNumberTypeInvalidatesOnlyTheElementFormat) {
    PlaneBed bed(sim::kChip143);
    const OwnedSurface surface = bed.Make(64, 32, R32G32);
    bed.Run([&](PacketWriter& writer) {
        // Reads the elements as fractions, but those of 32 bits can only be integers.
        surface->MainPlane()->BindTexture(writer.Bindings(), /*slot=*/0, {.format = HwFormat::R32G32});
        writer.Bindings().WriteResource(kUserData, /*dwords=*/8, /*slot=*/0);
    });
    // The descriptor's second and third dword have the element format, here an invalid one, and then width
    // and height less 1: 63 and 31. The lowest two bits of the width are in the second dword.
    const auto words = ProgramView(bed).RegistersFrom(kUserData, 8);
    EXPECT_EQ(words[1], 0x1FFu << 20 | 3u << 30);
    EXPECT_EQ(words[2], 15 | 31 << 14 | 1u << 31);  // the last bit is always set
}

TEST(SurfacePlane, FlushesCachesForAllOfItsMemory) {
    struct Case {
        sim::Chip chip;
        std::vector<uint32_t> packet;  // its header, and a bit for each cache that shaders write to
        size_t between;                // dwords of 0 between size and base address, which come next
    };
    const Case cases[] = {
        {sim::kChip125, {0xC0034300, 0x86807FC0}, 0},
        {sim::kChip130, {0xC0034300, 0x86847FC0}, 0},
        {sim::kChip141, {0xC0055800, 0xFEC4FFF8}, 1},
        {sim::kChip146, {0xC0065800, 0xFEC4FFF8}, 1},
    };
    for (const Case& c : cases) {
        PlaneBed bed(c.chip);
        const OwnedSurface surface = bed.Make(64, 10, XRGB8888);
        HwSurface part = *surface->MainPlane();
        part.offset += 0x40;  // so that it no longer begins with a block of 256 bytes
        bed.Run([&](PacketWriter& writer) { part.SyncCaches(writer); });
        std::vector<uint32_t> expected = c.packet;
        expected.push_back(11);  // blocks: ten rows of 256 bytes, which begin within the first block
        expected.insert(expected.end(), c.between, 0);
        expected.push_back(static_cast<uint32_t>(part.gpuBase >> 8));
        EXPECT_FALSE(std::ranges::search(bed.Sent().dwords, expected).empty()) << NameOf(c.chip);
    }
}

TEST(SurfacePlane, ScalesRectanglesToChromaAndOtherElementSizes) {
    PlaneBed bed(sim::kChip130);
    const OwnedSurface surface = bed.Make(64, 32, NV12);
    const SurfaceView& frame = *surface->GetPlane(PlaneRole::Frame);
    const HwSurface &luma = *frame.GetPlaneResource(0), &chroma = *frame.GetPlaneResource(1);
    // Rectangles have left, top, right and bottom edge, in elements of a plane. An element of chroma has two
    // bytes, and covers 2 x 2 pixels.
    const SurfaceRect rect{8, 4, 24, 20};
    const auto fields = [](const SurfaceRect& r) { return std::array{r.left, r.top, r.right, r.bottom}; };
    EXPECT_THAT(fields(luma.ScaleRectToSurface(rect)), ElementsAre(8, 4, 24, 20));
    EXPECT_THAT(fields(chroma.ScaleRectToSurface(rect)), ElementsAre(4, 2, 12, 10));
    // Columns of bytes become those of elements with four bytes, and columns of two bytes those of one.
    EXPECT_THAT(fields(luma.ScaleRectToFormatWidth(rect, HwFormat::R8G8B8A8)), ElementsAre(2, 4, 6, 20));
    EXPECT_THAT(fields(luma.ScaleRectToFormatWidth(rect, HwFormat::R8, HwFormat::R8G8)),
                ElementsAre(16, 4, 48, 20));
    // Two-byte elements are half as many with four bytes, rounded up.
    HwSurface any = chroma;
    for (any.width = 1; any.width <= 16384; ++any.width) {
        const SurfaceRect all{0, 0, static_cast<float>(any.width), 1};
        EXPECT_EQ(any.ScaleRectToFormatWidth(all, HwFormat::R8G8B8A8).right, (any.width + 1) / 2);
    }
    EXPECT_EQ(chroma.ScalePointToSurface({2, 2}).x, 1);
    EXPECT_TRUE(rect.HasSizeOf({0, 0, 16, 16})) << "its place doesn't count";
    EXPECT_FALSE(rect.HasSizeOf({0, 0, 16, 15}));

    // Rectangles are aligned if each row begins and ends at a multiple of four bytes. The edges 6 and 22
    // count elements: they aren't such multiples in luma, but in chroma they are bytes 12 and 44. Tiled
    // planes have no such rows.
    EXPECT_TRUE(luma.IsRectDwordAligned(rect));
    EXPECT_FALSE(luma.IsRectDwordAligned({6, 4, 22, 20}));
    EXPECT_FALSE(luma.IsRectDwordAligned({8, 4, 22, 20}));
    EXPECT_TRUE(chroma.IsRectDwordAligned({6, 4, 22, 20}));
    HwSurface tiled = luma;
    tiled.hostTileMode = 4;  // any mode but 0, which is linear
    EXPECT_FALSE(tiled.IsRectDwordAligned(rect));
}

}  // namespace
}  // namespace mmd::hw_surface_test
