#include <chrono>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <initializer_list>
#include <utility>
#include <vector>

#include "simulator/gpu/gpu_stream.h"

namespace sim::command_processor_test {
namespace {

using Words = std::vector<uint32_t>;
using testing::ElementsAre;

Words Packet(uint32_t opcode, const Words& body, bool compute = false) {
    Words words{0xC0000000 | uint32_t(body.size() - 1) << 16 | opcode << 8 | (compute ? 2u : 0u)};
    words.insert(words.end(), body.begin(), body.end());
    return words;
}

Words Join(std::initializer_list<Words> parts) {
    Words all;
    for (const Words& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

uint32_t Low(uint64_t address) { return uint32_t(address); }
uint32_t High(uint64_t address) { return uint32_t(address >> 32); }

Words WriteWord(uint64_t address, uint32_t value) {
    return Packet(0x37, {0x100100, Low(address), High(address), value});
}

/// Copies a register to memory, so that a test can read it.
Words Reveal(uint32_t number, uint64_t address) {
    return Packet(0x40, {0x100100, number, 0, Low(address), High(address)});
}

struct PacketCase {
    const char* name;
    uint32_t family;
    Words (*stream)(uint64_t data);
    std::vector<std::pair<uint32_t, uint32_t>> words;  // expected data afterwards: {index, value}
    std::vector<FaultKind> faults{};
};

// The data are 64 values that count up from 100. Commands after a faulty packet must still run, so each
// stream is followed by one that writes 1 to the last value.
const PacketCase kPacketCases[] = {
    {"writes words",
     110,
     [](uint64_t d) {
         return Packet(0x37, {0x100100, Low(d + 4), High(d), 7, 8});
     },
     {{0, 100}, {1, 7}, {2, 8}, {3, 103}}},
    {"writes all words to one address",
     110,
     [](uint64_t d) {
         return Packet(0x37, {0x110100, Low(d), High(d), 7, 8});
     },
     {{0, 8}, {1, 101}}},
    {"writes a register from a compute queue",
     135,
     [](uint64_t d) {
         return Join({Packet(0x37, {0x10000, 0x3A00, 0, 7}, true), Reveal(0x3A00, d)});
     },
     {{0, 7}}},
    {"writes a register from a compute queue in the short form",
     141,
     [](uint64_t d) {
         return Join({Packet(0x37, {0x10000, 0x3A00, 7}, true), Reveal(0x3A00, d)});
     },
     {{0, 7}}},
    {"copies an immediate value into a register",
     130,
     [](uint64_t d) {
         return Join({Packet(0x40, {0x100405, 9, 0, 0xC343, 0}), Reveal(0xC343, d)});
     },
     {{0, 9}}},
    {"copies eight bytes of memory",
     143,
     [](uint64_t d) {
         return Packet(0x40, {0x110101, Low(d), High(d), Low(d + 16), High(d)});
     },
     {{4, 100}, {5, 101}, {6, 106}}},

    {"sets registers of every space",
     142,
     [](uint64_t d) {
         return Join({Packet(0x68, {0x256, 1}), Packet(0x69, {0x100002AA, 2, 3}), Packet(0x76, {0x240, 4}),
                      Packet(0x79, {0x10000242, 5}), Reveal(0x2256, d), Reveal(0xA2AA, d + 4),
                      Reveal(0xA2AB, d + 8), Reveal(0x2E40, d + 12), Reveal(0xC242, d + 16)});
     },
     {{0, 1}, {1, 2}, {2, 3}, {3, 4}, {4, 5}}},
    {"sets a shader register with an index",
     143,
     [](uint64_t d) {
         return Join({Packet(0x9B, {0x30000045, 6}), Reveal(0x2C45, d)});
     },
     {{0, 6}}},
    {"sets registers by a run without a packet",
     110,
     [](uint64_t d) {
         return Join({{0x00011A29, 0x10, 0x11}, Reveal(0x1A2A, d)});
     },
     {{0, 0x11}}},
    {"refuses registers outside of the space",
     110,
     [](uint64_t d) {
         return Join({Packet(0x69, {0x3FF, 1, 2}), Packet(0x68, {0xB00, 1}), Reveal(0xA3FF, d)});
     },
     {{0, 0}},
     {FaultKind::BadRegister, FaultKind::BadRegister}},
    {"clears context registers only",
     125,
     [](uint64_t d) {
         return Join({Packet(0x69, {0x8E, 1}), Packet(0x76, {0x8, 2}), Packet(0x12, {0}), Reveal(0xA08E, d),
                      Reveal(0x2C08, d + 4)});
     },
     {{0, 0}, {1, 2}}},

    {"skips dwords when a condition is not met",
     110,
     [](uint64_t d) {
         return Join({WriteWord(d, 0), Packet(0x22, {Low(d), High(d), 5}), WriteWord(d + 4, 1),
                      WriteWord(d + 8, 1), Packet(0x22, {Low(d + 8), High(d), 5}), WriteWord(d + 12, 1)});
     },
     {{1, 101}, {2, 1}, {3, 1}}},
    {"skips dwords in the longer form",
     146,
     [](uint64_t d) {
         return Join({WriteWord(d, 0), Packet(0x22, {Low(d), High(d), 0, 5}), WriteWord(d + 4, 1)});
     },
     {{1, 101}}},
    {"writes when a value is equal or not",
     110,
     [](uint64_t d) {
         return Join({Packet(0x45, {0x113, Low(d), High(d), 100, ~0u, Low(d + 4), High(d), 1}),
                      Packet(0x45, {0x114, Low(d), High(d), 100, ~0u, Low(d + 8), High(d), 1}),
                      Packet(0x45, {0x114, Low(d), High(d), 0, 3, Low(d + 12), High(d), 1})});
     },
     {{1, 1}, {2, 102}, {3, 103}}},
    {"writes on a register's value to an address in dwords",
     141,
     [](uint64_t d) {
         return Packet(0x45, {0x104, 0x3A2A, 0, 5, ~0u, uint32_t(d >> 2), High(d), 1}, true);
     },
     {{0, 1}}},
    {"waits for memory and registers",
     143,
     [](uint64_t d) {
         return Join({Packet(0x68, {0x38D, 0xF0}), Packet(0x3C, {0x13, Low(d), High(d), 100, ~0u, 1000}),
                      Packet(0x3C, {3, 0x238D * 4, 0, 0x10, 0x1F, 1000}),
                      Packet(0x3C, {3, 0x238D, 0, 0xF0, ~0u, 4}, true),
                      Packet(0x3C, {0x13, Low(d), High(d), 99, ~0u, 1000})});
     },
     {},
     {FaultKind::WaitNotMet}},

    {"copies and fills bytes in the old form",
     110,
     [](uint64_t d) {
         return Join({Packet(0x41, {Low(d), High(d) | 1u << 31, Low(d + 8), High(d), 8}),
                      Packet(0x41, {0x01020304, 2u << 29, Low(d + 32), High(d), 6})});
     },
     {{2, 100}, {3, 101}, {4, 104}, {8, 0x01020304}, {9, 0x0304}}},
    {"copies overlapping bytes, fills, and reaches registers",
     146,
     [](uint64_t d) {
         return Join({Packet(0x50, {0, Low(d), High(d), Low(d + 4), High(d), 12}),
                      Packet(0x50, {2u << 29, 7, 0, Low(d + 32), High(d), 4}),
                      Packet(0x50, {0, Low(d + 40), High(d), 0x2400, 0, 8 | 1 << 27}),
                      Packet(0x50, {0, 0x2401, 0, Low(d + 48), High(d), 8 | 1 << 26 | 1 << 28})});
     },
     {{0, 100}, {1, 100}, {2, 101}, {3, 102}, {8, 7}, {12, 111}, {13, 111}}},

    {"writes at the end of the pipe",
     135,
     [](uint64_t d) {
         return Join({Packet(0x47, {0x528, Low(d), High(d) | 1u << 29, 1, 2}),
                      Packet(0x47, {0x528, Low(d + 8), High(d) | 2u << 29, 3, 4})});
     },
     {{0, 1}, {1, 101}, {2, 3}, {3, 4}}},
    {"writes at the end of the pipe in the new form",
     141,
     [](uint64_t d) {
         return Join({Packet(0x49, {0x528, 1u << 29, Low(d), High(d), 1, 2, 0}),
                      Packet(0x49, {0x528, 2u << 29, Low(d + 8), High(d), 3, 4, 0})});
     },
     {{0, 1}, {1, 101}, {2, 3}, {3, 4}}},

    {"steps over what changes nothing",
     143,
     [](uint64_t) {
         return Join({Packet(0x28, {0x80000000, 0x80000000}),
                      Packet(0x2A, {1}),
                      Packet(0x2F, {1}),
                      Packet(0x42, {0}),
                      Packet(0x46, {0x407}),
                      Packet(0x58, {0, 0, 0, 0, 0, 0, 0}),
                      {0xFFFF1000, 0x80000000},
                      Packet(0x10, {0xDEADBEEF, 0x40000000}),
                      Packet(0x2D, {3, 2}),
                      Packet(0x15, {1, 1, 1, 1}, true)});
     },
     {}},
    {"draws whole indices of its own stream",
     110,
     [](uint64_t d) {
         return Join({Packet(0x27, {3, Low(d), High(d), 3, 0}), Packet(0x27, {3, Low(d), High(d), 4, 0}),
                      Packet(0x27, {99, Low(d), High(d), 99, 0})});
     },
     {},
     {FaultKind::BadArgument, FaultKind::OutOfBounds}},

    {"reports unknown packets",
     110,
     [](uint64_t) {
         return Join({Packet(0x99, {1, 2, 3}), {0x40000000}, Packet(0x50, {0, 0, 0, 0, 0, 0})});
     },
     {},
     {FaultKind::UnknownPacket, FaultKind::UnknownPacket, FaultKind::UnknownPacket}},
    {"reports packets of a wrong length",
     143,
     [](uint64_t) {
         return Packet(0x58, {0, 0, 0, 0, 0, 0});
     },
     {},
     {FaultKind::CutPacket}},
    {"reports other index types and instances",
     110,
     [](uint64_t) {
         return Join({Packet(0x2A, {0}), Packet(0x2F, {2})});
     },
     {},
     {FaultKind::BadArgument, FaultKind::BadArgument}},
    {"reports addresses of nothing and ranges that end outside",
     120,
     [](uint64_t d) {
         return Join({WriteWord(d - 4, 1), Packet(0x40, {0x100401, 16, 0, 0xC343, 0}),
                      Packet(0x37, {0x100100, Low(d + 252), High(d), 1, 2})});
     },
     {{62, 162}},
     {FaultKind::Unmapped, FaultKind::Unmapped, FaultKind::OutOfBounds}},
};

TEST(CommandProcessor, DoesWhatEachPacketSays) {
    for (const PacketCase& c : kPacketCases) {
        SCOPED_TRACE(c.name);
        GpuStream stream({.family = c.family, .revision = 0});
        const Allocation data = stream.Allocate(256);
        const std::span words(reinterpret_cast<uint32_t*>(data.bytes.data()), 64);
        for (uint32_t i = 0; i < 64; ++i) words[i] = 100 + i;
        const uint64_t last = data.address + 252;
        EXPECT_EQ(KindsOf(stream.Run(Join({c.stream(data.address), WriteWord(last, 1)}), {InUse(data)})),
                  c.faults);
        for (const auto& [index, value] : c.words) EXPECT_EQ(words[index], value) << "word " << index;
        EXPECT_EQ(words[63], 1u);
    }
}

TEST(CommandProcessor, StopsAtACutPacket) {
    GpuStream stream;
    const Allocation data = stream.Allocate(256);
    Words words = Join({WriteWord(data.address, 1), WriteWord(data.address, 2)});
    words.pop_back();
    const auto faults = stream.Run(words, {InUse(data)});
    ASSERT_THAT(KindsOf(faults), ElementsAre(FaultKind::CutPacket));
    EXPECT_EQ(faults[0].dword, 5u);
    EXPECT_EQ(data.bytes[0], std::byte{1});
}

TEST(CommandProcessor, TouchesOnlyWhatTheSubmissionReferences) {
    GpuStream stream;
    const Allocation data = stream.Allocate(256);
    const auto faults = stream.Run(WriteWord(data.address, 1));
    ASSERT_THAT(KindsOf(faults), ElementsAre(FaultKind::NotReferenced));
    EXPECT_EQ(faults[0].address, data.address);
    EXPECT_EQ(data.bytes[0], std::byte{0});
}

TEST(CommandProcessor, DrawsNeedReachablePrograms) {
    GpuStream stream;
    const Allocation code = stream.Allocate(256);
    const auto draw = [&](uint64_t pixelProgram, uint32_t primitive) {
        return Join({Packet(0x76, {0x48, uint32_t(code.address >> 8), 0}),
                     Packet(0x76, {0x8, uint32_t(pixelProgram >> 8), 0}), Packet(0x79, {0x242, primitive}),
                     Packet(0x2D, {4, 2})});
    };
    using enum FaultKind;
    EXPECT_THAT(KindsOf(stream.Run(draw(code.address, 17), {InUse(code)})),
                ElementsAre(UnknownProgram, UnknownProgram));  // zeros aren't a program
    EXPECT_THAT(KindsOf(stream.Run(draw(code.address + 0x10000, 17), {InUse(code)})),
                ElementsAre(UnknownProgram, Unmapped));
    EXPECT_THAT(KindsOf(stream.Run(draw(code.address, 17))), ElementsAre(NotReferenced, NotReferenced));
    EXPECT_THAT(KindsOf(stream.Run(draw(code.address, 4), {InUse(code)})), ElementsAre(BadArgument));
}

TEST(CommandProcessor, PointsRegistersIntoTheStream) {
    GpuStream stream;
    const Allocation data = stream.Allocate(256);
    const Words words = Join(
        {Packet(0x77, {0x40, 0x1020, 0}), Reveal(0x2C40, data.address), Reveal(0x2C41, data.address + 4)});
    EXPECT_EQ(stream.Run(words, {InUse(data)}), NoFaults());
    EXPECT_EQ(*stream.Touch().Load<uint64_t>(data.address), stream.chunk.address + 0x1020);
}

TEST(CommandProcessor, TracesMarkersForEachShaderEngine) {
    for (const uint32_t family : {110, 130}) {
        GpuStream stream({.family = family, .revision = 0});
        const Allocation buffers = stream.Allocate(0x2000), status = stream.Allocate(256);
        const auto set = [](uint32_t number, uint32_t value) { return Words{number, value}; };
        const uint32_t select = family == 110 ? 0x200B : 0xC200, marker = family == 110 ? 0x238B : 0xC343;
        const auto program = [&](uint32_t engine) {
            return Join({set(select, (engine | 0x6000) << 16),
                         set(0x2380, uint32_t((buffers.address + 0x1000 * engine) >> 12)), set(0x2381, 1),
                         set(0x238F, 0x80000000)});
        };
        const Words start = Join({program(0), program(1), set(select, 0xE0000000), set(marker, 1),
                                  set(0x238E, 1 << 21 | 1 << 23), set(marker, 1), Packet(0x46, {51})});
        EXPECT_EQ(stream.Run(start, {InUse(buffers)}), NoFaults());
        const Words stop = Join({set(marker, 2), set(marker, 3), Packet(0x46, {52}), set(marker, 4),
                                 Packet(0x3C, {3, 0x238D * 4, 0, 0, 0x40000000, 1000}),
                                 set(select, 0x6001 << 16), Reveal(0x238C, status.address)});
        EXPECT_EQ(stream.Run(stop, {InUse(status)}), NoFaults());
        EXPECT_EQ(status.bytes[0], std::byte{2});
        EXPECT_EQ(buffers.bytes[0x1000], std::byte{2});
        EXPECT_EQ(buffers.bytes[0x20], std::byte{3});
        EXPECT_EQ(buffers.bytes[0x40], std::byte{0});
    }
}

/// Unprotected work reads zeros from protected memory, and can't copy anything from it or to it.
TEST(CommandProcessor, GuardsProtectedMemory) {
    struct Case {
        bool isFromProtected, isToProtected, isWorkProtected;
        /// -1: the target stays unchanged, and the GPU reports a fault
        int copied;
    };
    constexpr Case kCases[] = {{false, false, false, 7}, {true, false, false, 0}, {false, true, false, -1},
                               {true, true, true, 7},    {true, false, true, -1}, {false, true, true, 7},
                               {false, false, true, 7}};
    for (const auto& [isFromProtected, isToProtected, isWorkProtected, copied] : kCases) {
        SCOPED_TRACE(testing::Message() << isFromProtected << isToProtected << isWorkProtected);
        GpuStream stream({.family = 146, .revision = 0});
        Memory& memory = stream.gpu.GetMemory();
        const Allocation from = memory.Allocate(256, Memory::kGranularity, isFromProtected),
                         to = memory.Allocate(256, Memory::kGranularity, isToProtected);
        from.bytes[0] = std::byte{7};
        to.bytes[0] = std::byte{9};
        const Words words =
            Packet(0x50, {0, Low(from.address), High(from.address), Low(to.address), High(to.address), 4});
        std::ranges::copy(std::as_bytes(std::span(words)), stream.chunk.bytes.begin());
        stream.gpu.Submit({.address = stream.chunk.address,
                           .streamAddress = stream.chunk.address,
                           .dwords = uint32_t(words.size()),
                           .isProtected = isWorkProtected,
                           .relocations = {InUse(from), InUse(to)}});
        EXPECT_EQ(to.bytes[0], std::byte(copied < 0 ? 9 : copied));
        EXPECT_EQ(KindsOf(stream.gpu.TakeFaults()), std::vector(copied < 0 ? 1 : 0, FaultKind::Unprotected));
    }
}

TEST(CommandProcessor, ClockRunsAtTheModelsSpeedAndNeverStandsStill) {
    GpuStream stream({.clockHz = 27'000'000});
    const Allocation data = stream.Allocate(256);
    const auto stamp = [&](uint64_t address) {
        return Packet(0x47, {0x528, Low(address), High(address) | 3u << 29, 0, 0});
    };
    Words words;
    for (uint64_t i = 0; i < 32; ++i) words = Join({words, stamp(data.address + 8 * i)});
    const auto before = std::chrono::steady_clock::now().time_since_epoch();
    EXPECT_EQ(stream.Run(words, {InUse(data)}), NoFaults());
    const std::span stamps(reinterpret_cast<const uint64_t*>(data.bytes.data()), 32);
    for (size_t i = 1; i < stamps.size(); ++i) EXPECT_GT(stamps[i], stamps[i - 1]);
    EXPECT_NEAR(double(stamps[0]) / 27e6, std::chrono::duration<double>(before).count(), 5);
}

}  // namespace
}  // namespace sim::command_processor_test
