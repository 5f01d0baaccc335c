#include "gpu/binding_table.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <string>
#include <utility>

#include "gpu/plane_bed.h"
#include "simulator/gpu/views/sampler.h"

namespace mmd::binding_table_test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

constexpr uint32_t kUserData = 0x2E40;  // the first register with a program's arguments

// Parts of a sampler's descriptor: its first dword, with a code of three bits for x, y and z, and the filters
// for smaller and for larger images in the third one.
constexpr uint32_t kRepeatEdge = 2 | 2 << 3 | 2 << 6, kBilinear = 1 << 20 | 1 << 22;

/// A table of what the next program reads and writes, and a plane for its entries. The host gets a reference
/// for each address in the commands.
struct TableBed : PlaneBed {
    explicit TableBed(const sim::Chip& chip) : PlaneBed(chip) {}

    /// A descriptor of the plane, as a buffer of `words` dwords.
    BufferDescriptor Buffer(uint32_t words) const {
        constexpr uint32_t kFormat = 0x27FAC;  // the GPU's code for elements of 32 bits
        return DescribeBuffer(plane.GetGpuAddress(), /*stride=*/4, words, kFormat);
    }
    /// What the host was told about each address in the last commands: a code for the low half of the
    /// address, and one for the high half.
    std::vector<std::pair<uint32_t, uint32_t>> References() const {
        std::vector<std::pair<uint32_t, uint32_t>> kinds;
        for (const sim::Relocation& reference : Sent().references)
            kinds.emplace_back(reference.low.kind, reference.high.kind);
        return kinds;
    }

    const OwnedSurface surface = Make(64, 16, SurfaceFormat::XRGB8888);
    const HwSurface& plane = *surface->MainPlane();
    BindingTable& table = device.MainWriter()->Bindings();
};

/// A kind of descriptor, each of which has a table of its own.
struct TableCase {
    const char* name;
    uint32_t width;  // dwords of an entry; images need eight, buffers four
    void (*set)(BindingTable& table, HostHandle allocation, const BufferDescriptor& words, uint32_t index);
    void (BindingTable::*write)(uint32_t firstRegister, uint32_t count) const;
};

/// Puts a buffer into an entry for an image.
ImageDescriptor Widen(const BufferDescriptor& words) { return {words[0], words[1], words[2], words[3]}; }

const TableCase kTableCases[] = {
    {"resources", 8, [](auto& t, auto a, auto& w, auto i) { t.SetResource(a, Widen(w), i); },
     &BindingTable::WriteResourceTable},
    {"writable resources", 8, [](auto& t, auto a, auto& w, auto i) { t.SetWritableResource(a, Widen(w), i); },
     &BindingTable::WriteWritableResourceTable},
    {"vertex-stage buffers", 4, [](auto& t, auto a, auto& w, auto i) { t.SetVertexStageBuffer(a, w, i); },
     &BindingTable::WriteVertexStageBufferTable},
    {"buffers", 4, [](auto& t, auto a, auto& w, auto i) { t.SetBuffer(a, w, i); },
     &BindingTable::WriteBufferTable},
    {"vertex buffers", 4, [](auto& t, auto a, auto& w, auto i) { t.SetVertexBuffer(a, w, i); },
     &BindingTable::WriteVertexBufferTable},
    {"compute buffers", 4, [](auto& t, auto a, auto& w, auto i) { t.SetComputeBuffer(a, w, i); },
     &BindingTable::WriteComputeBufferTable},
};

TEST(ShaderBindings, ShadersFindEachDescriptorTableByItsAddress) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141, sim::kChip143}) {
        TableBed bed(chip);
        for (const TableCase& c : kTableCases) {
            // Tables begin at a multiple of eight dwords, wherever the commands before them end.
            for (uint32_t before = 0; before < 9; ++before) {
                SCOPED_TRACE(c.name + std::string(" after ") + std::to_string(before) + " dwords");
                uint64_t address = 0;
                // Sets the entries 0 and 2, writes the table's address to two registers, and copies that to
                // the plane.
                bed.Run([&](PacketWriter& writer) {
                    bed.table.Reset();
                    c.set(bed.table, bed.plane.allocation, bed.Buffer(1), 2);
                    c.set(bed.table, bed.plane.allocation, bed.Buffer(2), 0);
                    constexpr uint32_t kFiller = 0x80000000;  // a packet of one dword, which does nothing
                    for (uint32_t i = 0; i < before; ++i) writer.WriteDwords({kFiller});
                    (bed.table.*c.write)(kUserData, /*registers=*/2);
                    for (const uint32_t half : {0, 1})
                        writer.WriteCopyData(CopyEnd::FromRegister(kUserData + half),
                                             CopyEnd::Memory(bed.plane, 4 * half));
                });
                const auto pixels = bed.dx9.View(bed.HandleOf(*bed.surface)).bytes;
                std::memcpy(&address, pixels.data(), sizeof(address));
                // The table must be aligned, and contain both entries with an empty one between them.
                EXPECT_EQ(address % 32, 0u);
                const auto bytes = bed.bed.gpu.GetMemory().Resolve(address, 12 * c.width);
                ASSERT_FALSE(bytes.empty());
                const auto* const words = reinterpret_cast<const uint32_t*>(bytes.data());
                EXPECT_TRUE(std::ranges::equal(bed.Buffer(2), std::span(words, 4)));
                EXPECT_EQ(std::count(words + c.width, words + 2 * c.width, 0u), c.width)
                    << "entry 1 wasn't set";
                EXPECT_TRUE(std::ranges::equal(bed.Buffer(1), std::span(words + 2 * c.width, 4)));
            }
        }
    }
}

TEST(ShaderBindings, ReportTheKindOfEachReferencedAddressToTheHost) {
    for (const sim::Chip& chip : {sim::kChip141, sim::kChip143}) {
        const bool isNewer = chip.family >= 143;
        TableBed bed(chip);
        const auto bind = [&](ImageAccess access) {
            bed.table.Reset();
            bed.plane.BindImage(bed.table, /*slot=*/0, {.format = HwFormat::R8G8B8A8, .access = access});
            if (access == ImageAccess::Read)
                bed.table.SetResource(bed.plane.allocation, Widen(bed.Buffer(1)), /*slot=*/2);
            else
                bed.plane.BindWritableBuffer(bed.table, /*slot=*/2, /*elementSize=*/4, /*elements=*/1,
                                             /*start=*/0);
        };
        // Slot 0 has an image, slot 1 is empty, and slot 2 has a buffer. Each is written to registers, and
        // then all of them as a table, so that the host is told of each address twice.
        bed.Run([&](PacketWriter&) {
            bind(ImageAccess::Read);
            bed.table.WriteResource(kUserData, /*dwords=*/8, /*slot=*/0);
            bed.table.WriteResource(kUserData, /*dwords=*/4, /*slot=*/2);
            bed.table.WriteResourceTable(kUserData, /*registers=*/2);
        });
        // The host's codes for the low and the high half of an address. Empty entries of the table count as
        // buffers.
        const auto image = Pair(5, isNewer ? 170 : 0), buffer = Pair(48, 98);
        EXPECT_THAT(bed.References(), ElementsAre(image, buffer, image, buffer, buffer));

        // The same with memory that the shader writes, for which there are other codes.
        bed.Run([&](PacketWriter&) {
            bind(ImageAccess::Write);
            bed.table.WriteWritableResource(kUserData, /*dwords=*/8, /*slot=*/0);
            bed.table.WriteWritableResource(kUserData, /*dwords=*/4, /*slot=*/2);
            bed.table.WriteWritableResourceTable(kUserData, /*registers=*/2);
        });
        const auto writtenImage = Pair(1, isNewer ? 195 : 0);
        if (isNewer)
            EXPECT_THAT(bed.References(), ElementsAre(writtenImage, buffer, writtenImage, buffer, buffer));
        else  // an entry that was never set has no reference
            EXPECT_THAT(bed.References(), ElementsAre(writtenImage, buffer, writtenImage, Pair(48, 111)));
    }
}

TEST(ShaderBindings, SamplersHaveTheRequestedFilterAndBorderColor) {
    constexpr std::array kColor{0.25f, 0.5f, 0.75f, 1.0f};
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip141, sim::kChip143}) {
        TableBed bed(chip);
        const uint32_t newer = chip.family >= 143 ? 1u << 29 : 0;  // these GPUs need it beside the filters
        bed.Run(
            [&](PacketWriter&) {
                // Address mode 2 repeats the edge, and 6 shows the border color. All are bilinear, until a
                // test setting makes them point samplers.
                bed.table.SetSampler(3, {.addressModes = {2, 2, 2}, .magnification = 1, .minification = 1});
                bed.table.SetSampler(5, {.addressModes = {6, 6, 6},
                                         .magnification = 1,
                                         .minification = 1,
                                         .borderColor = &kColor});
                bed.table.SetSampler(6, {.addressModes = {2, 2, 2},
                                         .magnification = 1,
                                         .minification = 1,
                                         .borderColor = &kColor});
                bed.device.GetBlitTestSettings().profiling = BlitTestSettings::kPointSampling;
                bed.table.SetSampler(7, {.addressModes = {0, 1, 2}, .magnification = 1, .minification = 1});
                for (const uint32_t index : {3, 5, 6, 7})
                    bed.table.WriteSampler(kUserData + 4 * (index - 3), /*dwords=*/4, index);
            },
            EngineKind::Graphics, /*wantPreamble=*/true);
        ProgramView program(bed);
        const auto sampler = [&](uint32_t index) {
            return program.RegistersFrom(kUserData + 4 * (index - 3), 4);
        };
        // The descriptor's dwords: address modes, 0, filters, and the number of the border color, which is
        // that of the sampler. Point samplers have no filters.
        EXPECT_THAT(sampler(3), ElementsAre(kRepeatEdge, 0, kBilinear | newer, 3));
        EXPECT_THAT(sampler(6), ElementsAre(kRepeatEdge, 0, kBilinear | newer, 6));
        EXPECT_THAT(sampler(7), ElementsAre(0 | 1 << 3 | 2 << 6, 0, newer, 7));
        std::array<uint32_t, 4> words;
        std::ranges::copy(sampler(5), words.begin());
        const auto border = ReadSampler(program.work, program.registers, words);
        EXPECT_THAT(program.faults.Take(), IsEmpty());
        ASSERT_TRUE(border);
        EXPECT_EQ(border->across, sim::AddressMode::ClampToBorder);
        EXPECT_EQ(border->filter, sim::Filter::Linear);
        EXPECT_EQ(border->border, kColor);
    }
}

TEST(ShaderBindings, WriteSamplersAsATable) {
    TableBed bed(sim::kChip130);
    bed.table.SetSampler(1, {.addressModes = {2, 2, 2}, .magnification = 1, .minification = 1});
    bed.Run([&](PacketWriter&) { bed.table.WriteSamplerTable(kUserData, /*registers=*/2); });
    constexpr std::array<uint32_t, 8> kTable{0,           0, 0,         0,   // sampler 0, which wasn't set
                                             kRepeatEdge, 0, kBilinear, 1};  // sampler 1
    EXPECT_FALSE(std::ranges::search(bed.Sent().dwords, kTable).empty());
    EXPECT_THAT(bed.Sent().references, IsEmpty()) << "samplers have no memory of their own";
}

TEST(ShaderBindings, IgnoreSlotsThatDontExist) {
    TableBed bed(sim::kChip130);
    // Each kind has the slots 0 to 31, also the export formats. But a GPU has only the render targets 0 to 7.
    bed.table.SetBuffer(bed.plane.allocation, bed.Buffer(1), /*slot=*/32);
    bed.table.SetSampler(~0u, {});
    bed.table.SetExportFormat(/*format=*/1, /*target=*/32);
    const auto writer = bed.device.MainWriter();
    bed.plane.BindRenderTarget(*writer, /*target=*/8, HwFormat::R8G8B8A8);
    bed.Run([&](PacketWriter&) {
        bed.table.WriteBuffer(kUserData, /*dwords=*/4, /*slot=*/32);
        bed.table.WriteBuffer(kUserData, /*dwords=*/0, /*slot=*/0);  // exists, but nothing is written
        bed.table.WriteBufferTable(kUserData, /*registers=*/2);      // empty
    });
    EXPECT_THAT(bed.References(), IsEmpty());
}

/// Otherwise the host would write an address after the end of the commands.
TEST(ShaderBindings, ReferenceNoMemoryIfTheCommandBufferIsFull) {
    TableBed bed(sim::kChip143);
    bed.Run([&](PacketWriter& writer) {
        bed.table.SetBuffer(bed.plane.allocation, bed.Buffer(1), /*slot=*/0);
        while (writer.EnsureRoom(3)) writer.WriteNop();  // leaves two dwords at most
        bed.table.WriteBuffer(kUserData, /*dwords=*/4, /*slot=*/0);
        bed.table.WriteBufferTable(kUserData, /*registers=*/2);
        bed.plane.BindRenderTarget(writer, /*target=*/0, HwFormat::R8G8B8A8);
    });
    EXPECT_THAT(bed.References(), IsEmpty());
}

}  // namespace
}  // namespace mmd::binding_table_test
