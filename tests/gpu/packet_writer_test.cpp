#include "gpu/packet_writer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <initializer_list>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

#include "gpu/stream_device.h"
#include "simulator/gpu/engines/streams.h"

namespace mmd::packet_writer_test {
namespace {

using sim::ChipFor;
using sim::FaultKind;
using sim::KindsOf;
using sim::NoFaults;
using testing::ElementsAre;
using testing::ElementsAreArray;
using Words = std::vector<uint32_t>;

/// A GPU for each kind of packet writer.
constexpr sim::Chip kChips[] = {
    ChipFor(110, 0),   ChipFor(120, 20), ChipFor(125, 1),  ChipFor(130, 0),  ChipFor(130, 80),
    ChipFor(135, 1),   ChipFor(135, 97), ChipFor(141, 0),  ChipFor(141, 40), ChipFor(142, 1),
    ChipFor(142, 145), ChipFor(143, 0),  ChipFor(143, 40), ChipFor(146, 1),
};

constexpr uint32_t kEndOfWorkEvent = 40;  // occurs once all earlier work is done

/// Copies registers to memory, one after the other, so that a test can read them.
void CopyRegistersToMemory(PacketWriter& w, const HwSurface& data, std::initializer_list<uint32_t> numbers) {
    uint32_t offset = 0;
    for (const uint32_t number : numbers) {
        w.WriteCopyData(CopyEnd::FromRegister(number), CopyEnd::Memory(data, offset));
        offset += 4;
    }
}

/// Writes packets, runs them on a simulated GPU, and expects their effect on memory.
struct PacketCase {
    const char* name;
    /// `d` is memory with 64 dwords that count up from 100, and `a` its address.
    void (*write)(PacketWriter& w, const HwSurface& d, uint64_t a);
    std::vector<std::pair<uint32_t, uint32_t>> words;  // dwords of `d` afterwards: {index, value}
    uint32_t firstFamily = 110;                        // the first GPU family with such packets
};

// Registers are known by their numbers. Those from 0x2000, 0x2C00, 0xA000 and 0xC000 on have packets of their
// own: configuration, shaders, context, and user configuration. 0x2400 is any register that a test can use.
const PacketCase kPacketCases[] = {
    {"context registers",
     [](auto& w, auto& d, auto) {
         w.SetContextReg(0xA2AA, 1);
         w.SetContextRegRange(0xA3FE, Words{2, 3});
         CopyRegistersToMemory(w, d, {0xA2AA, 0xA3FE, 0xA3FF});
     },
     {{0, 1}, {1, 2}, {2, 3}, {3, 103}}},
    {"config registers",
     [](auto& w, auto& d, auto) {
         w.SetConfigReg(0x2000, 1);
         w.SetConfigRegRange(0x2AFE, Words{2, 3});
         CopyRegistersToMemory(w, d, {0x2000, 0x2AFE, 0x2AFF});
     },
     {{0, 1}, {1, 2}, {2, 3}}},
    {"shader registers",
     [](auto& w, auto& d, auto) {
         w.SetShReg(0x2C00, 1);
         w.SetShRegRange(0x2FFD, Words{2, 3});
         CopyRegistersToMemory(w, d, {0x2C00, 0x2FFD, 0x2FFE});
     },
     {{0, 1}, {1, 2}, {2, 3}}},
    {"user configuration registers",
     [](auto& w, auto& d, auto) {
         w.SetUconfigReg(0xC242, 1);
         w.SetUconfigRegRange(0xFFFE, Words{2, 3});
         CopyRegistersToMemory(w, d, {0xC242, 0xFFFE, 0xFFFF});
     },
     {{0, 1}, {1, 2}, {2, 3}},
     120},
    {"compute state",
     [](auto& w, auto& d, auto) {
         w.SetComputeThreadCounts(8, 4, 2);
         w.SetComputeScratchSize(/*waves=*/0x1003, /*dwordsPerWave=*/0x200100);
         CopyRegistersToMemory(w, d, {0x2E07, 0x2E08, 0x2E09, 0x2E18});
     },
     // The register with the scratch size has 12 bits for the waves, and then 13 bits for the dwords of each,
     // divided by 256. Higher bits are lost.
     {{0, 8}, {1, 4}, {2, 2}, {3, 3 | 0x100 << 4}}},

    {"data in the stream, by its address",
     [](auto& w, auto& d, auto) {
         // The GPU skips the data, and sets two registers to their address. That differs between runs, so
         // only a copy after it is checked.
         const uint32_t offset = w.Context().NextOffset() + 4 * (1 + 70);  // after the header and the zeros
         w.WriteNopData(/*zeros=*/70, Words{7, 8, 9});
         w.SetShRegOffset(0x2E40, offset, /*index=*/0);
         CopyRegistersToMemory(w, d, {0x2E40, 0x2E41});
         w.WriteCpDma({.destination = d.allocation,
                       .destinationAddress = d.GetGpuAddress() + 8,
                       .source = d.allocation,  // the stream needs no reference of its own
                       .sourceAddress = d.GetGpuAddress() + 40,
                       .bytes = 4});
     },
     {{2, 110}}},
    {"written words",
     [](auto& w, auto& d, auto a) {
         w.WriteWriteData(d.allocation, a + 4, Words{1, 2});
         w.WriteWriteData(d.allocation, a + 16, Words{3, 4}, {.oneAddress = true});  // the 4 stays
         w.WriteWriteData(0, 0x2400, Words{5}, {.destinationSelect = 0});            // to a register
         w.WriteCopyData(CopyEnd::FromRegister(0x2400), CopyEnd::Memory(d, 24));
     },
     {{0, 100}, {1, 1}, {2, 2}, {3, 103}, {4, 4}, {5, 105}, {6, 5}}},
    {"words written on a condition",
     [](auto& w, auto& d, auto a) {
         // Writes 1 if dword 0, which is 100, differs from the reference: it does from 99, but not from 100.
         ConditionalWrite write{
             .allocation = d.allocation, .pollAddress = a, .writeAddress = a + 4, .data = 1};
         write.reference = 99;
         w.WriteCondWrite(write);
         write.reference = 100, write.writeAddress = a + 8;
         w.WriteCondWrite(write);
         // Now it writes if they are equal.
         write.function = Comparison::Equal, write.writeAddress = a + 12;
         w.WriteCondWrite(write);
         // A register's lowest four bits are compared with 1.
         w.SetConfigReg(0x2400, 0x51);
         write.pollSpace = MemorySpace::Register, write.pollAddress = 0x2400;
         write.mask = 0xF, write.reference = 1, write.writeAddress = a + 16;
         w.WriteCondWrite(write);
     },
     {{1, 1}, {2, 102}, {3, 1}, {4, 1}}},
    {"packets on a condition",
     [](auto& w, auto& d, auto a) {
         // Packets are skipped if a value is 0. Those that write one dword have five.
         w.WriteWriteData(d.allocation, a, Words{0});
         w.WriteCondExec(d.allocation, a, /*skippedDwords=*/5);
         w.WriteWriteData(d.allocation, a + 4, Words{1});
         w.WriteWriteData(d.allocation, a + 8, Words{1});
         w.WriteCondExec(d.allocation, a + 8, /*skippedDwords=*/5);
         w.WriteWriteData(d.allocation, a + 12, Words{1});
     },
     {{1, 101}, {2, 1}, {3, 1}}},
    {"copies and fills",
     [](auto& w, auto& d, auto a) {
         // Dwords 0 and 1 go to 20 and 21.
         const DmaCopy copy{.destination = d.allocation,
                            .destinationAddress = a + 80,
                            .source = d.allocation,
                            .sourceAddress = a,
                            .bytes = 8};
         w.WriteCpDma(copy);
         // Dwords 1 and 2 are filled.
         DmaCopy fill = copy;
         fill.sourceSelect = DmaCopy::kData, fill.data = 7, fill.destinationAddress = a + 4;
         w.WriteCpDma(fill);
         // Dwords 10 and 11 are both written to the same register, so the last one stays.
         DmaCopy load = copy;
         load.destinationSpace = MemorySpace::Register, load.destinationAddress = 0x2400;
         load.sourceAddress = a + 40;
         w.WriteCpDma(load);
         // The register is copied to dwords 30 and 31.
         DmaCopy store = copy;
         store.sourceSpace = MemorySpace::Register, store.sourceAddress = 0x2400;
         store.destinationAddress = a + 120;
         w.WriteCpDma(store);
     },
     {{0, 100}, {1, 7}, {2, 7}, {3, 103}, {20, 100}, {21, 101}, {22, 122}, {30, 111}, {31, 111}}},
    {"copied words",
     [](auto& w, auto& d, auto) {
         w.WriteCopyData(CopyEnd::Memory(d, 40), CopyEnd::Memory(d, 0), /*twoDwords=*/true);
         w.WriteCopyData(CopyEnd::Immediate(9), CopyEnd::ToRegister(0xA001));
         w.WriteCopyData(CopyEnd::FromRegister(0xA001), CopyEnd::Memory(d, 8));
     },
     {{0, 110}, {1, 111}, {2, 9}, {3, 103}}},
    {"waits for memory and for a register",
     [](auto& w, auto& d, auto) {
         // Both conditions are true, so the GPU continues at once: 0xF0 & 0x1F is 0x10, and dword 2 is 102.
         w.SetConfigReg(0x238D, 0xF0);
         w.WriteWaitRegMem(MemorySpace::Register, Comparison::Equal, /*surface=*/nullptr, /*offset=*/0x238D,
                           /*reference=*/0x10, /*mask=*/0x1F);
         w.WriteWaitRegMem(MemorySpace::Memory, Comparison::NotEqual, &d, /*offset=*/8, /*reference=*/103,
                           /*mask=*/~0u);
     },
     {}},
    {"words at the end of the pipe",
     [](auto& w, auto& d, auto a) {
         // Writes the lower half of the data, then both halves, and then nothing.
         EndOfPipeWrite write{
             .event = kEndOfWorkEvent, .data = 0x200000001, .allocation = d.allocation, .address = a};
         write.select = EndOfPipeData::Word;
         w.WriteEventWriteEop(write);
         write.select = EndOfPipeData::DoubleWord, write.address = a + 8;
         w.WriteEventWriteEop(write);
         write.select = EndOfPipeData::None, write.address = a + 16;
         w.WriteEventWriteEop(write);
     },
     {{0, 1}, {1, 101}, {2, 1}, {3, 2}, {4, 104}}},
    {"draws, dispatches and what goes with them",
     [](auto& w, auto&, auto) {
         // They draw nothing without shaders, but the GPU reports packets that it doesn't understand.
         w.SetPrimitiveType(17);  // rectangles
         w.WriteIndexType();
         w.WriteNumInstances(1);
         w.WriteDrawIndexAuto(4);
         w.DrawTriangles(Words{0, 4});
         w.WriteDispatchDirect(1, 2, 3);
         w.WriteEventWrite(7);
         w.WriteIdleSync();
         w.WriteSurfaceSync(/*size=*/1, /*base=*/2, /*control=*/0x2000);
         w.WriteFullCacheSync();
         w.WritePfpSyncMe();
         w.WriteNop();
     },
     {}},
    {"register work of packet engines",
     [](auto& w, auto& d, auto a) {
         w.WriteComputeRegister(0x3A00, 6);
         w.CopyImmediateToRegister(0x3C38, 7);
         w.WaitRegisterEqual(0x3A00, /*reference=*/2, /*mask=*/3);
         // Writes 8 to memory and 9 to a register, as the polled register isn't 0.
         w.WriteRelocation({.allocation = d.allocation, .lowKind = 149});  // references the memory
         w.WriteCondWriteRegister(0x3A00, /*pollHigh=*/0, /*reference=*/0, /*mask=*/~0u, MemorySpace::Memory,
                                  a + 8, 8);
         w.WriteCondWriteRegister(0x3A00, /*pollHigh=*/0, /*reference=*/0, /*mask=*/~0u,
                                  MemorySpace::Register, 0x3A01, 9);
         CopyRegistersToMemory(w, d, {0x3A00, 0x3C38});
         w.WriteCopyData(CopyEnd::FromRegister(0x3A01), CopyEnd::Memory(d, 12));
     },
     {{0, 6}, {1, 7}, {2, 8}, {3, 9}},
     130},
};

TEST(PacketWriter, WritesPacketsThatWorkOnEachGpu) {
    for (const sim::Chip& chip : kChips) {
        StreamDevice gpu(chip);
        const HwSurface data = gpu.CreatePlane(64);
        const auto words = WordsOf(data);
        for (const bool compute : {false, true}) {
            for (const PacketCase& c : kPacketCases) {
                if (chip.family < c.firstFamily) continue;
                SCOPED_TRACE(std::string(c.name) + " " + NameOf(chip));
                std::iota(words.begin(), words.end(), 100);
                const auto faults = gpu.Run([&](PacketWriter& w) {
                    w.SetComputeStream(compute);
                    c.write(w, data, data.GetGpuAddress());
                });
                EXPECT_EQ(faults, NoFaults());
                for (const auto& [index, value] : c.words) EXPECT_EQ(words[index], value) << index;
            }
        }
    }
}

TEST(PacketWriter, ReadsTheClockAfterEarlierWorkIsDone) {
    StreamDevice gpu(sim::kChip143);
    const HwSurface data = gpu.CreatePlane(4);
    gpu.Run([&](PacketWriter& w) {
        for (const uint32_t offset : {0, 8})
            w.WriteEventWriteEop({.event = kEndOfWorkEvent,
                                  .select = EndOfPipeData::Clock,
                                  .allocation = data.allocation,
                                  .address = data.GetGpuAddress() + offset});
    });
    const auto* const times = reinterpret_cast<const uint64_t*>(data.cpuAddress);
    EXPECT_GT(times[0], 0u);
    EXPECT_GT(times[1], times[0]);
}

TEST(PacketWriter, SplitsLargeCopiesIntoSeveralPackets) {
    StreamDevice gpu(sim::kChip130);
    constexpr uint32_t kWords = 0x180000;  // 6 MiB; a packet can copy nearly 2 MiB
    const HwSurface from = gpu.CreatePlane(kWords), to = gpu.CreatePlane(kWords);
    std::iota(WordsOf(from).begin(), WordsOf(from).end(), 0);
    EXPECT_EQ(gpu.Run([&](PacketWriter& w) {
        w.WriteCpDma({.destination = to.allocation,
                      .destinationAddress = to.GetGpuAddress(),
                      .source = from.allocation,
                      .sourceAddress = from.GetGpuAddress(),
                      .bytes = 4 * kWords});
    }),
              NoFaults());
    EXPECT_TRUE(std::ranges::equal(WordsOf(from), WordsOf(to)));
}

TEST(PacketWriter, DrawsTrianglesFromIndicesInTheCommandStream) {
    StreamDevice gpu(sim::kChip143);
    EXPECT_EQ(gpu.Run([](PacketWriter& w) {
        w.WriteNop();
        w.DrawTriangles(Words{0, 4});
    }),
              NoFaults());
    // A NOP of one dword; a NOP with the indices of two triangles; and a draw of these six indices.
    const uint64_t indices = gpu.gpu.chunk.address + 4 * 3;
    constexpr uint32_t kShortNop = 0xC0001000, kNopWithIndices = 0xC0051000, kDraw = 0xC0042700;
    EXPECT_THAT(gpu.context.dwords, ElementsAre(kShortNop, 0, kNopWithIndices, 0, 1, 2, 4, 5, 6,  //
                                                kDraw, 6, uint32_t(indices), uint32_t(indices >> 32), 6, 0));
}

// Headers of packets. They have the packet's type (3) in the upper two bits, then the number of dwords less
// two, and the opcode in the second lowest byte. Packets for registers have a register's distance from the
// first one of its kind, and from family 120 on also an index for some, in the upper four bits.
constexpr uint32_t kSetConfig = 0xC0016800, kSetContext = 0xC0016900, kSetUserConfig = 0xC0017900;
constexpr uint32_t kEvent = 0xC0004600;
constexpr uint32_t kFlush110 = 0xC0034300, kFlush141 = 0xC0055800, kFlush146 = 0xC0065800;

/// The simulated GPU ignores some fields, so their values are compared here.
TEST(PacketWriter, EncodesPacketsAsEachGpuFamilyExpects) {
    struct Case {
        sim::Chip chip;
        void (*write)(PacketWriter& w);
        Words dwords;
    };
    const auto setContext = [](PacketWriter& w) { w.SetContextReg(0xA2AA, 255); };
    const auto setPrimitive = [](PacketWriter& w) { w.SetPrimitiveType(64 + 17); };  // has six bits
    const auto writeEvents = [](PacketWriter& w) {
        for (const uint32_t event : {40, 9, 56, 51, 21, 30, 32, 47, 7}) w.WriteEventWrite(event);
    };
    const auto flush = [](PacketWriter& w) { w.WriteFullCacheSync(); };
    const auto idle = [](PacketWriter& w) { w.WriteIdleSync(); };
    const Case cases[] = {
        // A register.
        {sim::kChip110, setContext, {kSetContext, 0x2AA, 255}},
        {sim::kChip120, setContext, {kSetContext, 0x100002AA, 255}},
        // The primitive type. Later GPUs need other registers to be set before it.
        {sim::kChip110, setPrimitive, {kSetConfig, 0x256, 17}},
        {sim::kChip120,
         setPrimitive,
         {kSetContext, 0x100002AA, 255, kSetContext, 0x200002D6, 0, kSetUserConfig, 0x10000242, 17}},
        {sim::kChip141, setPrimitive, {kSetUserConfig, 0x40000258, 0xD00FF, kSetUserConfig, 0x10000242, 17}},
        {sim::kChip143, setPrimitive, {kSetUserConfig, 0x25B, 0x1FEFF, kSetUserConfig, 0x10000242, 17}},
        // Events: their number in the lower byte, and above it an index that the GPU expects with each. The
        // first one is event 40 with index 5.
        {sim::kChip110,
         writeEvents,
         {kEvent, 0x528, kEvent, 0x709, kEvent, 0x738, kEvent, 0x33, kEvent, 0x115, kEvent, 0x21E, kEvent,
          0x320, kEvent, 0x62F, kEvent, 0x407}},
        // A flush of all caches: a bit for each cache, the size (all memory), the start, and how often the
        // GPU looks whether it is done.
        {sim::kChip110, flush, {kFlush110, 0xAEE87FC3, ~0u, 0, 10}},
        {sim::kChip125, flush, {kFlush110, 0xBEEDFFC3, ~0u, 0, 10}},
        {sim::kChip130, flush, {kFlush110, 0xBEECFFC3, ~0u, 0, 10}},
        {sim::kChip142, flush, {kFlush141, 0xFEC48038, ~0u, 0, 0, 0, 10}},
        {sim::kChip146, flush, {kFlush146, 0xFEC48038, ~0u, 0, 0, 0, 10, 0}},
        // Waiting for all earlier work: a register, and later an event and a flush.
        {sim::kChip110, idle, {kSetConfig, 0x10, 0x8000}},
        {sim::kChip141, idle, {kEvent, 0x407, kFlush141, 0xFEC48038, ~0u, 0, 0, 0, 10}},
    };
    for (const Case& c : cases) {
        StreamDevice gpu(c.chip);
        gpu.Run(c.write);
        EXPECT_THAT(gpu.context.dwords, ElementsAreArray(c.dwords)) << NameOf(c.chip);
    }
}

TEST(PacketWriter, ResetsTheGpusStateAtTheStartOfAStream) {
    constexpr uint32_t kLeftOver = 0xA0FF;           // a register that an earlier stream has changed
    constexpr uint32_t kTargetComponents = 0xA08E;   // four bits for each render target
    constexpr uint32_t kFirstComputeUnits = 0x2E16;  // that may run compute programs; only set for these
    for (const sim::Chip& chip : kChips) {
        SCOPED_TRACE(NameOf(chip));
        StreamDevice gpu(chip);
        const HwSurface data = gpu.CreatePlane(64);
        // Copies the changed register, and some that the initial commands set, to the memory.
        const auto reveal = [&](PacketWriter& w) {
            CopyRegistersToMemory(
                w, data, {kLeftOver, 0xA206, kTargetComponents, 0xA30E, 0xA001, 0xA20C, kFirstComputeUnits});
        };
        gpu.Run([](PacketWriter& w) { w.SetContextReg(kLeftOver, 1); });
        EXPECT_EQ(gpu.Run(reveal, /*wantPreamble=*/true), NoFaults());
        // The values that the GPU expects in these registers, in the order above. Older GPUs begin with all
        // render targets, and newer ones with the first.
        const uint32_t targets = chip.family < 143 ? ~0u : 15;
        EXPECT_THAT(WordsOf(data).first(7), ElementsAre(0, 768, targets, ~0u, 1, 0, 0));

        constexpr uint32_t kDrawNothing = 4;  // a developer's setting
        gpu.device.GetBlitTestSettings().profiling = kDrawNothing;
        gpu.Run(reveal, /*wantPreamble=*/true);
        EXPECT_EQ(WordsOf(data)[2], chip.family < 143 ? 0 : 15) << "draws that are only timed write nothing";

        gpu.Run([](PacketWriter& w) { w.SetContextReg(kLeftOver, 1); });
        EXPECT_EQ(gpu.Run(
                      [&](PacketWriter& w) {
                          w.SetComputeStream(true);
                          reveal(w);
                      },
                      /*wantPreamble=*/true),
                  NoFaults());
        EXPECT_EQ(WordsOf(data)[0], 1u) << "compute programs leave the state of draws alone";
        EXPECT_EQ(WordsOf(data)[6], ~0u);
    }
}

/// One of the streams has a buffer that is too small for all initial commands. The next ones must have them
/// again.
TEST(PacketWriter, WritesTheSameInitialCommandsForEachStream) {
    for (const sim::Chip& chip : kChips)
        for (const bool isCompute : {false, true}) {
            SCOPED_TRACE(NameOf(chip) + (isCompute ? ", computing" : ""));
            StreamDevice gpu(chip), fresh(chip);
            const auto begin = [isCompute](PacketWriter& w) {
                w.SetComputeStream(isCompute);
                w.WriteNop();
            };
            fresh.Run(begin, /*wantPreamble=*/true);
            // The first stream of `gpu` lacks space for its last eight dwords.
            gpu.context.capacity = static_cast<uint32_t>(fresh.context.dwords.size()) - 8;
            gpu.Run(begin, /*wantPreamble=*/true);
            gpu.context.capacity = fresh.context.capacity;
            for (int i = 0; i < 2; ++i) {
                EXPECT_EQ(gpu.Run(begin, /*wantPreamble=*/true), NoFaults());
                EXPECT_EQ(gpu.context.dwords, fresh.context.dwords) << i;
            }
        }
}

TEST(SimulatedGpu, ReportsFaultsInCommandStreams) {
    struct Case {
        const char* name;
        void (*write)(PacketWriter& w, HwSurface& data);
        void (*spoil)(StreamContext& context);  // damages the stream before it runs
        FaultKind fault;                        // that the GPU must report
    };
    const auto writeWord = [](PacketWriter& w, HwSurface& d) {
        w.WriteWriteData(d.allocation, d.GetGpuAddress(), Words{1});
    };
    const Case cases[] = {
        {"reference to another dword", writeWord, [](auto& c) { ++c.relocations[0].low.dword; },
         FaultKind::BadRelocation},
        {"no reference", writeWord, [](auto& c) { c.relocations.clear(); }, FaultKind::NotReferenced},
        {"cut packet", writeWord, [](auto& c) { c.dwords.pop_back(); }, FaultKind::CutPacket},
        {"address behind the allocation",
         [](PacketWriter& w, HwSurface& d) {
             w.WriteWriteData(d.allocation, d.GetGpuAddress() + 0x10000, Words{1});  // it has 16 bytes
         },
         [](auto&) {}, FaultKind::BadRelocation},
    };
    for (const Case& c : cases) {
        StreamDevice gpu(sim::kChip130);
        HwSurface data = gpu.CreatePlane(4);
        gpu.context.spoil = c.spoil;
        const auto faults = gpu.Run([&](PacketWriter& w) { c.write(w, data); });
        EXPECT_THAT(KindsOf(faults), testing::Contains(c.fault)) << c.name;
    }
}

TEST(PacketWriter, WritesNoPartOfAPacketThatDoesntFitTheBuffer) {
    StreamDevice gpu(sim::kChip130);
    const HwSurface data = gpu.CreatePlane(4);
    // Only the last packet, of 5 dwords, fits into a buffer of 20. The others have 21 or 22, with their
    // headers and addresses.
    gpu.context.capacity = 20;
    EXPECT_EQ(gpu.Run([&](PacketWriter& w) {
        w.WriteWriteData(data.allocation, data.GetGpuAddress(), Words(17, 1));
        w.WriteNopData(/*zeros=*/1, Words(19));
        w.DrawTriangles(Words(5));  // writes three indices for each triangle, and a draw
        w.WriteRegisterRun(/*first=*/0x1A20, Words(20));
        w.WriteWriteData(data.allocation, data.GetGpuAddress(), Words{2});
    }),
              NoFaults());
    EXPECT_EQ(gpu.context.dwords.size(), 5u);
    EXPECT_EQ(gpu.context.relocations.size(), 1u);
    EXPECT_EQ(WordsOf(data)[0], 2u);
}

TEST(PacketWriter, RefusesDataTooLongForThePacketsLengthField) {
    StreamDevice gpu(sim::kChip130);
    const auto run = [&](size_t words) {
        EXPECT_EQ(gpu.Run([&](PacketWriter& w) { w.WriteNopData(/*zeros=*/0, Words(words)); }), NoFaults());
        return gpu.context.dwords.size();
    };
    // A packet has at most 16,384 dwords, with its header.
    EXPECT_EQ(run(16383), 16384u);
    EXPECT_EQ(run(16384), 0u);
}

TEST(PacketWriter, SendsBufferAddressesToTheDecodeEngine) {
    using sim::EngineBuffer;
    // The host's numbers of the GPU's engines. 35 is the second decoder, and the others don't decode.
    constexpr std::array<uint8_t, 3> kOnlySecondDecoder{4, 9, 35};
    std::vector<sim::Chip> chips(std::begin(kChips), std::end(kChips));
    chips.push_back(ChipFor(141, 40));
    chips.back().engines = kOnlySecondDecoder;
    for (const sim::Chip& chip : chips) {
        SCOPED_TRACE(NameOf(chip));
        StreamDevice gpu(chip, EngineKind::Decode);
        constexpr uint64_t kMessage = 0x2'0000'1000 + EngineBuffer::Message;  // any addresses
        constexpr uint64_t kBitstream = 0x2'0000'1000 + EngineBuffer::Bitstream;
        gpu.Run([](PacketWriter& w) {
            for (const uint32_t use : {EngineBuffer::Message, EngineBuffer::Bitstream}) {
                w.WriteEngineData0(0x1000 + use);  // the lower half of the address, and the upper one
                w.WriteEngineData1(2);
                w.WriteEngineCommand(use);
            }
            w.WriteEngineControl();
            w.WriteEngineClear();
        });
        sim::Work& work = gpu.gpu.Touch(gpu.context.dwords, sim::Engine::Decode);
        // Use, address, and the position of the command's value in the stream: each write has two dwords.
        EXPECT_THAT(ReadDecodeJob(work), ElementsAre(EngineBuffer{EngineBuffer::Message, kMessage, 5},
                                                     EngineBuffer{EngineBuffer::Bitstream, kBitstream, 11}));
        EXPECT_EQ(gpu.gpu.faults.Take(), NoFaults());
    }
}

TEST(PacketWriter, WritesJpegEngineRegistersWithConditionAndType) {
    StreamDevice gpu(sim::kChip143, EngineKind::Jpeg);
    gpu.Run([](PacketWriter& w) {
        w.WriteRawRegister(/*number=*/0x4000, /*condition=*/6, /*type=*/3, /*value=*/9);
    });
    sim::Work& work = gpu.gpu.Touch(gpu.context.dwords, sim::Engine::Jpeg);
    const auto accesses = ReadRegisterAccesses(work);
    ASSERT_EQ(accesses.size(), 1u);
    EXPECT_EQ(accesses[0].number, 0x4000u);
    EXPECT_EQ(accesses[0].condition, 6u);
    EXPECT_EQ(accesses[0].type, 3u);
    EXPECT_EQ(accesses[0].value, 9u);
}

}  // namespace
}  // namespace mmd::packet_writer_test
