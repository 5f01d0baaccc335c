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

// Opcodes of packets.
constexpr uint32_t kNop = 0x10, kClearState = 0x12, kDispatch = 0x15, kConditionalSkip = 0x22,
                   kDrawIndexed = 0x27, kContextControl = 0x28, kIndexType = 0x2A, kDrawAuto = 0x2D,
                   kInstances = 0x2F, kWriteData = 0x37, kWait = 0x3C, kCopyData = 0x40, kOldDma = 0x41,
                   kSyncReadAhead = 0x42, kConditionalWrite = 0x45, kEvent = 0x46, kOldEndOfPipe = 0x47,
                   kEndOfPipe = 0x49, kDma = 0x50, kSyncCaches = 0x58, kSetConfig = 0x68, kSetContext = 0x69,
                   kSetShader = 0x76, kSetShaderAddress = 0x77, kSetUserConfig = 0x79,
                   kSetShaderIndexed = 0x9B, kUnknown = 0x99;
// The first dword of `kWriteData`: memory or a register, one or consecutive addresses.
constexpr uint32_t kToMemory = 0x100100, kToOneAddress = 0x110100, kToRegister = 0x10000;
// The first dword of `kCopyData`. An immediate value follows in the packet.
constexpr uint32_t kRegisterToMemory = 0x100100, kImmediateToRegister = 0x100405,
                   kMemoryToRegister = 0x100401, kEightBytesOfMemory = 0x110101;
// The first dword of both `kEndOfPipe` packets, and what they write, in another dword.
constexpr uint32_t kTimestampEvent = 0x528;
constexpr uint32_t kWrite4Bytes = 1u << 29, kWrite8Bytes = 2u << 29, kWriteClock = 3u << 29;
// Registers. Packets that set one name it by its distance from the first register of its space.
constexpr uint32_t kAnyRegister = 0x3A00, kMarkerRegister = 0xC343;

/// A packet with its header: its kind in the upper two bits, the number of dwords after the header minus 1,
/// and the opcode. `compute` marks it for compute programs.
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

/// Writes a value to memory.
Words WriteWord(uint64_t address, uint32_t value) {
    return Packet(kWriteData, {kToMemory, Low(address), High(address), value});
}

/// Copies a register to memory, so that a test can read it. Registers are 0 until they are set.
Words StoreRegister(uint32_t number, uint64_t address) {
    return Packet(kCopyData, {kRegisterToMemory, number, 0, Low(address), High(address)});
}

struct PacketCase {
    const char* name;
    uint32_t family;
    Words (*stream)(uint64_t data);                    // commands; `data` is the address of the data
    std::vector<std::pair<uint32_t, uint32_t>> words;  // expected data afterwards: {index, value}
    std::vector<FaultKind> faults{};                   // expected reports
};

// Before each case, the data are 64 values that count up from 100: a value of 100 + n in `words` is
// unchanged, or copied from index n. An address of d + 4 is that of the value with index 1, and so on.
// Commands after a faulty packet must still run, so the commands of each case are followed by one that writes
// 1 to the last value.
const PacketCase kPacketCases[] = {
    {"writes consecutive values",
     110,
     [](uint64_t d) {
         return Packet(kWriteData, {kToMemory, Low(d + 4), High(d), 7, 8});
     },
     {{0, 100}, {1, 7}, {2, 8}, {3, 103}}},
    {"writes all values to one address",
     110,
     [](uint64_t d) {
         return Packet(kWriteData, {kToOneAddress, Low(d), High(d), 7, 8});
     },
     {{0, 8}, {1, 101}}},
    {"writes a register from a compute queue",
     135,
     [](uint64_t d) {
         return Join({Packet(kWriteData, {kToRegister, kAnyRegister, 0, 7}, /*compute=*/true),
                      StoreRegister(kAnyRegister, d)});
     },
     {{0, 7}}},
    {"writes a register from a compute queue in the short form",
     141,
     [](uint64_t d) {
         return Join({Packet(kWriteData, {kToRegister, kAnyRegister, 7}, /*compute=*/true),
                      StoreRegister(kAnyRegister, d)});
     },
     {{0, 7}}},
    {"copies an immediate value into a register",
     130,
     [](uint64_t d) {
         return Join({Packet(kCopyData, {kImmediateToRegister, 9, 0, kMarkerRegister, 0}),
                      StoreRegister(kMarkerRegister, d)});
     },
     {{0, 9}}},
    {"copies eight bytes of memory",
     143,
     [](uint64_t d) {
         return Packet(kCopyData, {kEightBytesOfMemory, Low(d), High(d), Low(d + 16), High(d)});
     },
     {{4, 100}, {5, 101}, {6, 106}}},

    {"sets registers of every register space",
     142,
     [](uint64_t d) {
         // The spaces begin at 0x2000, 0xA000, 0x2C00 and 0xC000. The upper half of a packet's number selects
         // a cache, and is ignored.
         return Join({Packet(kSetConfig, {0x256, 1}), Packet(kSetContext, {0x100002AA, 2, 3}),
                      Packet(kSetShader, {0x240, 4}), Packet(kSetUserConfig, {0x10000242, 5}),
                      StoreRegister(0x2256, d), StoreRegister(0xA2AA, d + 4), StoreRegister(0xA2AB, d + 8),
                      StoreRegister(0x2E40, d + 12), StoreRegister(0xC242, d + 16)});
     },
     {{0, 1}, {1, 2}, {2, 3}, {3, 4}, {4, 5}}},
    {"sets a shader register with an index",
     143,
     [](uint64_t d) {
         return Join({Packet(kSetShaderIndexed, {0x30000045, 6}), StoreRegister(0x2C45, d)});
     },
     {{0, 6}}},
    {"sets registers by a run without a packet",
     110,
     [](uint64_t d) {
         // The header says: two values, from register 0x1A29 on.
         return Join({{0x00011A29, 0x10, 0x11}, StoreRegister(0x1A2A, d)});
     },
     {{0, 0x11}}},
    {"refuses registers outside of the space",
     110,
     [](uint64_t d) {
         // The first packet ends, and the second one begins after the last register of its space. The last
         // context register, 0xA3FF, isn't set either.
         return Join(
             {Packet(kSetContext, {0x3FF, 1, 2}), Packet(kSetConfig, {0xB00, 1}), StoreRegister(0xA3FF, d)});
     },
     {{0, 0}},
     {FaultKind::BadRegister, FaultKind::BadRegister}},
    {"clears context registers only",
     125,
     [](uint64_t d) {
         // Sets a context register and a shader register, clears, and reads both.
         return Join({Packet(kSetContext, {0x8E, 1}), Packet(kSetShader, {0x8, 2}), Packet(kClearState, {0}),
                      StoreRegister(0xA08E, d), StoreRegister(0x2C08, d + 4)});
     },
     {{0, 0}, {1, 2}}},

    {"skips dwords if a value in memory is 0",
     110,
     [](uint64_t d) {
         // Each skips 5 dwords, the length of a write, if the value isn't set.
         return Join({WriteWord(d, 0), Packet(kConditionalSkip, {Low(d), High(d), 5}), WriteWord(d + 4, 1),
                      WriteWord(d + 8, 1), Packet(kConditionalSkip, {Low(d + 8), High(d), 5}),
                      WriteWord(d + 12, 1)});
     },
     {{1, 101}, {2, 1}, {3, 1}}},
    {"skips dwords, newer form of the packet",
     146,
     [](uint64_t d) {
         return Join(
             {WriteWord(d, 0), Packet(kConditionalSkip, {Low(d), High(d), 0, 5}), WriteWord(d + 4, 1)});
     },
     {{1, 101}}},
    {"writes if another value is equal or not",
     110,
     [](uint64_t d) {
         // Comparison (0x113: equal, 0x114: not equal), address, reference value, mask, target, new value.
         // All compare the first value, 100. The two lowest bits of it, which the last packet compares, are
         // 0.
         return Join({Packet(kConditionalWrite, {0x113, Low(d), High(d), 100, ~0u, Low(d + 4), High(d), 1}),
                      Packet(kConditionalWrite, {0x114, Low(d), High(d), 100, ~0u, Low(d + 8), High(d), 1}),
                      Packet(kConditionalWrite, {0x114, Low(d), High(d), 0, 3, Low(d + 12), High(d), 1})});
     },
     {{1, 1}, {2, 102}, {3, 103}}},
    {"writes if a register differs, to an address in dwords",
     141,
     [](uint64_t d) {
         // Writes if register 0x3A2A, which is 0, isn't 5.
         return Packet(kConditionalWrite, {0x104, 0x3A2A, 0, 5, ~0u, uint32_t(d >> 2), High(d), 1},
                       /*compute=*/true);
     },
     {{0, 1}}},
    {"waits for values in memory and registers",
     143,
     [](uint64_t d) {
         // Comparison (3: equal; 0x10 more: in memory), address or register, reference value, mask, interval.
         // The register 0x238D is set to 0xF0 before. Only the last wait isn't met: the first value is 100,
         // not 99.
         return Join({Packet(kSetConfig, {0x38D, 0xF0}),
                      Packet(kWait, {0x13, Low(d), High(d), 100, ~0u, 1000}),
                      // Graphics queues name a register by its offset in bytes, compute queues by its number.
                      // The mask 0x1F leaves 0x10 of 0xF0.
                      Packet(kWait, {3, 0x238D * 4, 0, 0x10, 0x1F, 1000}),
                      Packet(kWait, {3, 0x238D, 0, 0xF0, ~0u, 4}, /*compute=*/true),
                      Packet(kWait, {0x13, Low(d), High(d), 99, ~0u, 1000})});
     },
     {},
     {FaultKind::WaitNotMet}},

    {"copies and fills bytes, oldest form of the packet",
     110,
     [](uint64_t d) {
         // Source, flags with the address's upper half, target, number of bytes. With 2 << 29, the source is
         // a value.
         return Join({Packet(kOldDma, {Low(d), High(d) | 1u << 31, Low(d + 8), High(d), 8}),
                      Packet(kOldDma, {0x01020304, 2u << 29, Low(d + 32), High(d), 6})});
     },
     {{2, 100}, {3, 101}, {4, 104}, {8, 0x01020304}, {9, 0x0304}}},
    {"copies overlapping bytes, fills, and copies to and from registers",
     146,
     [](uint64_t d) {
         // Flags, source or value, target, bytes and flags: bit 26: source is a register, bit 27: target is
         // one, bit 28: the source's address doesn't advance. So the value of register 0x2401 arrives twice.
         return Join({Packet(kDma, {0, Low(d), High(d), Low(d + 4), High(d), 12}),
                      Packet(kDma, {2u << 29, 7, 0, Low(d + 32), High(d), 4}),
                      Packet(kDma, {0, Low(d + 40), High(d), 0x2400, 0, 8 | 1 << 27}),
                      Packet(kDma, {0, 0x2401, 0, Low(d + 48), High(d), 8 | 1 << 26 | 1 << 28})});
     },
     {{0, 100}, {1, 100}, {2, 101}, {3, 102}, {8, 7}, {12, 111}, {13, 111}}},

    {"writes after all earlier work, older form",
     135,
     [](uint64_t d) {
         return Join({Packet(kOldEndOfPipe, {kTimestampEvent, Low(d), High(d) | kWrite4Bytes, 1, 2}),
                      Packet(kOldEndOfPipe, {kTimestampEvent, Low(d + 8), High(d) | kWrite8Bytes, 3, 4})});
     },
     {{0, 1}, {1, 101}, {2, 3}, {3, 4}}},
    {"writes after all earlier work, newer form",
     141,
     [](uint64_t d) {
         return Join({Packet(kEndOfPipe, {kTimestampEvent, kWrite4Bytes, Low(d), High(d), 1, 2, 0}),
                      Packet(kEndOfPipe, {kTimestampEvent, kWrite8Bytes, Low(d + 8), High(d), 3, 4, 0})});
     },
     {{0, 1}, {1, 101}, {2, 3}, {3, 4}}},

    {"accepts packets that change no memory",
     143,
     [](uint64_t) {
         return Join({Packet(kContextControl, {0x80000000, 0x80000000}),
                      Packet(kIndexType, {1}),
                      Packet(kInstances, {1}),
                      Packet(kSyncReadAhead, {0}),
                      Packet(kEvent, {0x407}),
                      Packet(kSyncCaches, {0, 0, 0, 0, 0, 0, 0}),
                      {0xFFFF1000, 0x80000000},  // packets of a single dword
                      Packet(kNop, {0xDEADBEEF, 0x40000000}),
                      Packet(kDrawAuto, {3, 2}),
                      Packet(kDispatch, {1, 1, 1, 1}, /*compute=*/true)});
     },
     {}},
    {"reports index lists of wrong length or beyond their memory",
     110,
     [](uint64_t d) {
         // Most indices, address, number of indices. The second packet draws more than the list has, and the
         // list of the third one ends after its memory.
         return Join({Packet(kDrawIndexed, {3, Low(d), High(d), 3, 0}),
                      Packet(kDrawIndexed, {3, Low(d), High(d), 4, 0}),
                      Packet(kDrawIndexed, {99, Low(d), High(d), 99, 0})});
     },
     {},
     {FaultKind::BadArgument, FaultKind::OutOfBounds}},

    {"reports unknown packets",
     110,
     [](uint64_t) {
         // An unknown opcode, a header of an unknown kind, and a packet that this GPU family doesn't have
         // yet.
         return Join({Packet(kUnknown, {1, 2, 3}), {0x40000000}, Packet(kDma, {0, 0, 0, 0, 0, 0})});
     },
     {},
     {FaultKind::UnknownPacket, FaultKind::UnknownPacket, FaultKind::UnknownPacket}},
    {"reports packets of a wrong length",
     143,
     [](uint64_t) {
         return Packet(kSyncCaches, {0, 0, 0, 0, 0, 0});  // must have seven dwords
     },
     {},
     {FaultKind::CutPacket}},
    {"reports unsupported index types and several instances",
     110,
     [](uint64_t) {
         // Only indices of 32 bits (1), and a single instance.
         return Join({Packet(kIndexType, {0}), Packet(kInstances, {2})});
     },
     {},
     {FaultKind::BadArgument, FaultKind::BadArgument}},
    {"reports unmapped addresses and ranges that end outside",
     120,
     [](uint64_t d) {
         // Before the data, at address 16, and from the last value to one after the data.
         return Join({WriteWord(d - 4, 1), Packet(kCopyData, {kMemoryToRegister, 16, 0, kMarkerRegister, 0}),
                      Packet(kWriteData, {kToMemory, Low(d + 252), High(d), 1, 2})});
     },
     {{62, 162}},
     {FaultKind::Unmapped, FaultKind::Unmapped, FaultKind::OutOfBounds}},
};

TEST(GpuCommandProcessor, ExecutesEachKindOfPacket) {
    for (const PacketCase& c : kPacketCases) {
        SCOPED_TRACE(c.name);
        GpuStream stream({.family = c.family, .revision = 0});
        const Allocation data = stream.Allocate(256);
        const std::span words(reinterpret_cast<uint32_t*>(data.bytes.data()), 64);
        for (uint32_t i = 0; i < 64; ++i) words[i] = 100 + i;
        const uint64_t last = data.address + 252;
        EXPECT_EQ(KindsOf(stream.Run(Join({c.stream(data.address), WriteWord(last, 1)}), {InUse(data)})),
                  c.faults);
        for (const auto& [index, value] : c.words) EXPECT_EQ(words[index], value) << "value " << index;
        EXPECT_EQ(words[63], 1u);
    }
}

TEST(GpuCommandProcessor, StopsAtATruncatedPacket) {
    GpuStream stream;
    const Allocation data = stream.Allocate(256);
    Words words = Join({WriteWord(data.address, 1), WriteWord(data.address, 2)});
    words.pop_back();  // of the second packet, which begins at dword 5
    const auto faults = stream.Run(words, {InUse(data)});
    ASSERT_THAT(KindsOf(faults), ElementsAre(FaultKind::CutPacket));
    EXPECT_EQ(faults[0].dword, 5u);
    EXPECT_EQ(data.bytes[0], std::byte{1});
}

TEST(GpuCommandProcessor, DoesNotWriteToUnreferencedMemory) {
    GpuStream stream;
    const Allocation data = stream.Allocate(256);
    const auto faults = stream.Run(WriteWord(data.address, 1));
    ASSERT_THAT(KindsOf(faults), ElementsAre(FaultKind::NotReferenced));
    EXPECT_EQ(faults[0].address, data.address);
    EXPECT_EQ(data.bytes[0], std::byte{0});
}

TEST(GpuCommandProcessor, ReportsDrawsWithoutReadableShaders) {
    GpuStream stream;
    const Allocation code = stream.Allocate(256);
    constexpr uint32_t kVertexProgram = 0x48, kPixelProgram = 0x8, kPrimitiveType = 0x242;  // registers
    constexpr uint32_t kRectangles = 17, kTriangles = 4;  // types of primitives; only the first is supported
    // Draws with the memory's zeros as the vertex shader, and with a pixel shader at another address.
    const auto draw = [&](uint64_t pixelProgram, uint32_t primitive) {
        return Join({Packet(kSetShader, {kVertexProgram, uint32_t(code.address >> 8), 0}),
                     Packet(kSetShader, {kPixelProgram, uint32_t(pixelProgram >> 8), 0}),
                     Packet(kSetUserConfig, {kPrimitiveType, primitive}), Packet(kDrawAuto, {4, 2})});
    };
    using enum FaultKind;
    EXPECT_THAT(KindsOf(stream.Run(draw(code.address, kRectangles), {InUse(code)})),
                ElementsAre(UnknownProgram, UnknownProgram));  // the memory has only zeros
    EXPECT_THAT(KindsOf(stream.Run(draw(code.address + 0x10000, kRectangles), {InUse(code)})),
                ElementsAre(UnknownProgram, Unmapped));
    EXPECT_THAT(KindsOf(stream.Run(draw(code.address, kRectangles))),
                ElementsAre(NotReferenced, NotReferenced));
    EXPECT_THAT(KindsOf(stream.Run(draw(code.address, kTriangles), {InUse(code)})), ElementsAre(BadArgument));
}

TEST(GpuCommandProcessor, SetsRegistersToAddressesInTheCommandBuffer) {
    GpuStream stream;
    const Allocation data = stream.Allocate(256);
    constexpr uint32_t kOffset = 0x1020;  // bytes from the command buffer's begin
    // Sets the shader registers 0x2C40 and 0x2C41 to the low and high half of the address.
    const Words words = Join({Packet(kSetShaderAddress, {0x40, kOffset, 0}),
                              StoreRegister(0x2C40, data.address), StoreRegister(0x2C41, data.address + 4)});
    EXPECT_EQ(stream.Run(words, {InUse(data)}), NoFaults());
    EXPECT_EQ(*stream.Touch().Load<uint64_t>(data.address), stream.chunk.address + kOffset);
}

/// A thread trace records what the shader engines do. Drivers write markers into it between draws. Engine 0
/// of the two has a buffer of its own, as has engine 1, and both get the markers from start to stop.
TEST(GpuCommandProcessor, TracesMarkersIntoABufferForEachShaderEngine) {
    for (const uint32_t family : {110, 130}) {
        GpuStream stream({.family = family, .revision = 0});
        const Allocation buffers = stream.Allocate(0x2000), status = stream.Allocate(256);
        // A register's number as a header, without a packet, sets that register to the next dword.
        const auto set = [](uint32_t number, uint32_t value) { return Words{number, value}; };
        // Registers: the shader engine that the next registers belong to, and the marker.
        const uint32_t select = family == 110 ? 0x200B : 0xC200,
                       marker = family == 110 ? 0x238B : kMarkerRegister;
        constexpr uint32_t kBuffer = 0x2380, kBufferSize = 0x2381, kWritten = 0x238C, kStatus = 0x238D,
                           kMode = 0x238E, kControl = 0x238F;
        constexpr uint32_t kStartEvent = 51, kStopEvent = 52;
        // Values: all engines, or one of them; the buffer is used from its begin on; the trace is on, but
        // only records from a start event to a stop event.
        constexpr uint32_t kAllEngines = 0xE0000000, kOneEngine = 0x6000, kRestarts = 0x80000000,
                           kIsOn = 1 << 21, kWaitsForStart = 1 << 23;
        /// Gives an engine a buffer of 4 KiB, the unit of its address and size.
        const auto program = [&](uint32_t engine) {
            return Join({set(select, (engine | kOneEngine) << 16),
                         set(kBuffer, uint32_t((buffers.address + 0x1000 * engine) >> 12)),
                         set(kBufferSize, 1), set(kControl, kRestarts)});
        };
        const Words start =
            Join({program(0), program(1), set(select, kAllEngines), set(marker, 1),
                  set(kMode, kIsOn | kWaitsForStart), set(marker, 1), Packet(kEvent, {kStartEvent})});
        EXPECT_EQ(stream.Run(start, {InUse(buffers)}), NoFaults());
        // Waits until the trace isn't busy (bit 30 of its status), and stores how many records were written
        // for engine 1.
        constexpr uint32_t kIsEqual = 3, kIsBusy = 1 << 30, kInterval = 1000;
        const Words stop =
            Join({set(marker, 2), set(marker, 3), Packet(kEvent, {kStopEvent}), set(marker, 4),
                  Packet(kWait, {kIsEqual, kStatus * 4, 0, /*reference=*/0, kIsBusy, kInterval}),
                  set(select, (1 | kOneEngine) << 16), StoreRegister(kWritten, status.address)});
        EXPECT_EQ(stream.Run(stop, {InUse(status)}), NoFaults());
        // Only the markers 2 and 3 were written while the trace ran, each as a record of 32 bytes.
        EXPECT_EQ(status.bytes[0], std::byte{2});
        EXPECT_EQ(buffers.bytes[0x1000], std::byte{2});
        EXPECT_EQ(buffers.bytes[0x20], std::byte{3});
        EXPECT_EQ(buffers.bytes[0x40], std::byte{0});
    }
}

/// Unprotected work reads zeros from protected memory, and can't copy anything from it or to it.
TEST(GpuCommandProcessor, DoesNotCopyProtectedMemoryToUnprotectedMemory) {
    struct Case {
        bool isFromProtected, isToProtected, isWorkProtected;
        /// Value that the target gets; -1: it stays unchanged, and the GPU reports a fault.
        int copied;
    };
    constexpr Case kCases[] = {{false, false, false, 7}, {true, false, false, 0}, {false, true, false, -1},
                               {true, true, true, 7},    {true, false, true, -1}, {false, true, true, 7},
                               {false, false, true, 7}};
    for (const auto& [isFromProtected, isToProtected, isWorkProtected, copied] : kCases) {
        SCOPED_TRACE(testing::Message() << "protected: source " << isFromProtected << ", target "
                                        << isToProtected << ", work " << isWorkProtected);
        GpuStream stream({.family = 146, .revision = 0});
        Memory& memory = stream.gpu.GetMemory();
        const Allocation from = memory.Allocate(256, Memory::kGranularity, isFromProtected),
                         to = memory.Allocate(256, Memory::kGranularity, isToProtected);
        from.bytes[0] = std::byte{7};  // copied
        to.bytes[0] = std::byte{9};    // overwritten
        const Words words =
            Packet(kDma, {0, Low(from.address), High(from.address), Low(to.address), High(to.address), 4});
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

TEST(GpuCommandProcessor, TimestampsAlwaysRiseAtTheGpusClockRate) {
    GpuStream stream({.clockHz = 27'000'000});
    const Allocation data = stream.Allocate(256);
    const auto stamp = [&](uint64_t address) {
        return Packet(kOldEndOfPipe, {kTimestampEvent, Low(address), High(address) | kWriteClock, 0, 0});
    };
    Words words;
    for (uint64_t i = 0; i < 32; ++i) words = Join({words, stamp(data.address + 8 * i)});
    const auto before = std::chrono::steady_clock::now().time_since_epoch();
    EXPECT_EQ(stream.Run(words, {InUse(data)}), NoFaults());
    const std::span stamps(reinterpret_cast<const uint64_t*>(data.bytes.data()), 32);
    for (size_t i = 1; i < stamps.size(); ++i) EXPECT_GT(stamps[i], stamps[i - 1]);
    // In seconds; the test may be interrupted.
    EXPECT_NEAR(double(stamps[0]) / 27e6, std::chrono::duration<double>(before).count(), 5);
}

}  // namespace
}  // namespace sim::command_processor_test
