#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <memory>
#include <utility>
#include <vector>

#include "simulator/gpu/engines/streams.h"
#include "simulator/gpu/gpu_stream.h"

namespace sim::engine_streams_test {
namespace {

using Words = std::vector<uint32_t>;
using testing::ElementsAre;

/// Adds commands to a stream.
void Append(Words& words, std::initializer_list<uint32_t> more) { words.insert(words.end(), more); }

TEST(DecodeEngineCommands, PassBuffersThroughTheRegistersOfEachGpu) {
    struct Chip {
        GpuModel model;
        // Registers: the halves of a buffer's address, the kind of buffer that it is, and the start of a job.
        uint32_t low, high, command, control;
    };
    const Chip chips[] = {
        {{.family = 110, .revision = 0}, 0x3BC4, 0x3BC5, 0x3BC3, 0x3BC6},
        {{.family = 130, .revision = 80}, 0x3BC4, 0x3BC5, 0x3BC3, 0x3BC6},
        {{.family = 141, .revision = 45, .engineInstance = 0}, 0x81C4, 0x81C5, 0x81C3, 0x81C6},
        {{.family = 141, .revision = 45, .engineInstance = 1}, 0x93C4, 0x93C5, 0x93C3, 0x93C6},
        {{.family = 142, .revision = 1}, 0x81C4, 0x81C5, 0x81C3, 0x81C6},
        {{.family = 142, .revision = 145}, 0x504, 0x505, 0x503, 0x506},
        {{.family = 143, .revision = 0}, 0x504, 0x505, 0x503, 0x506},
        {{.family = 143, .revision = 40}, 0x10, 0x11, 0x0F, 0x26D},
        {{.family = 143, .revision = 208}, 0x504, 0x505, 0x503, 0x506},
        {{.family = 146, .revision = 1}, 0x10, 0x11, 0x0F, 0x26D},
    };
    for (const Chip& chip : chips) {
        SCOPED_TRACE(testing::Message() << chip.model.family << " revision " << chip.model.revision);
        GpuStream stream(chip.model);
        // Before the registers, newer engines get one of two headers, which say that a job for the decode
        // engine follows.
        for (const Words& start : {Words{}, Words{16, 0x30000001, 3, 0}, Words{24, 1, 0, 0, 0, 2, 0, 2}}) {
            Words words = start;
            // The command register takes twice the kind of buffer.
            constexpr uint32_t kMessage = 0, kBitstream = 256, kEndOfJob = 1024;
            Append(words, {chip.low, 0x1000, chip.high, 1, chip.command, kMessage});
            Append(words, {chip.low, 0x2000, chip.high, 2, chip.command, kBitstream * 2});
            Append(words, {chip.control, 1, chip.command, kEndOfJob * 2});
            // Each buffer with its address, and the dword of the command that names it. Commands take two
            // dwords for each register, and the last of each buffer's three has its kind.
            const auto at = uint32_t(start.size());
            EXPECT_THAT(ReadDecodeJob(stream.Touch(words, Engine::Decode)),
                        ElementsAre(EngineBuffer{EngineBuffer::Message, 0x100001000, at + 5},
                                    EngineBuffer{EngineBuffer::Bitstream, 0x200002000, at + 11},
                                    EngineBuffer{EngineBuffer::EndOfJob, 0, at + 15}));
            EXPECT_EQ(stream.faults.Take(), NoFaults());
        }
    }
}

TEST(DecodeEngineCommands, MayPassBuffersInATable) {
    GpuStream stream({.family = 146, .revision = 1});
    // A header, which ends with the size of all commands in bytes: 39 dwords. Then a packet with the table:
    // its size, its type, and flags for the buffers that it has (message, bitstream and target). Then follow
    // 16 addresses, the high half first.
    Words words{16, 0x30000001, 3, 156, 140, 1, 0x1 | 0x8 | 0x4};
    words.resize(39);  // 7 dwords, and two for each address
    constexpr size_t kMessage = 0, kTarget = 2, kBitstream = 4;
    const auto set = [&](size_t entry, uint64_t address) {
        words[7 + 2 * entry] = uint32_t(address >> 32);
        words[8 + 2 * entry] = uint32_t(address);
    };
    set(kMessage, 0x100001000);
    set(kTarget, 0x200002000);
    set(kBitstream, 0x300003000);
    EXPECT_THAT(ReadDecodeJob(stream.Touch(words, Engine::Decode)),
                ElementsAre(EngineBuffer{EngineBuffer::Message, 0x100001000, 7},
                            EngineBuffer{EngineBuffer::Target, 0x200002000, 11},
                            EngineBuffer{EngineBuffer::Bitstream, 0x300003000, 15}));
    EXPECT_EQ(stream.faults.Take(), NoFaults());

    words.pop_back();  // a table that is too short
    EXPECT_TRUE(ReadDecodeJob(stream.Touch(words, Engine::Decode)).empty());
    EXPECT_THAT(KindsOf(stream.faults.Take()), ElementsAre(FaultKind::CutPacket));
}

TEST(DecodeEngineCommands, WithUnknownRegistersOrUnmappedBuffersAreReported) {
    GpuStream stream;
    const Allocation message = stream.Allocate(4096);
    const auto low = uint32_t(message.address), high = uint32_t(message.address >> 32);
    constexpr uint32_t kLow = 0x3BC4, kHigh = 0x3BC5, kCommand = 0x3BC3, kOtherGpusLow = 0x81C4;
    // First a command for the message, the buffer of kind 0, with a valid address. Then a register that only
    // other GPUs have, and a command for a buffer of another kind (twice 2) without a new address.
    const Words words{kLow, low, kHigh, high, kCommand, 0, kOtherGpusLow, low, kCommand, 4};
    EXPECT_THAT(KindsOf(stream.Run(words, {InUse(message)}, Engine::Decode)),
                ElementsAre(FaultKind::BadRegister, FaultKind::Unmapped, FaultKind::BadMessage));
}

/// A write of the JPEG engine's register `number`, in the form that this GPU family needs.
Words JpegAccess(uint32_t family, uint32_t number, uint32_t value) {
    if (family > 135) return {number, value};
    // A packet that writes data to a register.
    return {0xC0033702, 0x10000, number, 0, value};
}

TEST(JpegEngineCommands, DescribeAPictureInTheRegistersOfEachGpu) {
    // The size is that of the bitstream, in dwords. `kOffset` belongs to the plane that `kPlane` selects.
    enum : size_t {
        kControl,
        kSize,
        kBitstreamHigh,
        kBitstreamLow,
        kTargetHigh,
        kTargetLow,
        kLumaPitch,
        kChromaPitch,
        kPlane,
        kOffset
    };
    struct Chip {
        GpuModel model;
        uint32_t numbers[10];  // of the registers, in the order above
    };
    const Chip chips[] = {
        {{.family = 130, .revision = 80},
         {0x3A00, 0x3A02, 0x3C5A, 0x3C5B, 0x3C38, 0x3C39, 0x3A22, 0x3A2B, 0x3A3E, 0x3A3F}},
        {{.family = 141, .revision = 40, .engineInstance = 1},
         {0x9200, 0x9202, 0x945A, 0x945B, 0x9438, 0x9439, 0x9222, 0x922B, 0x923E, 0x923F}},
        {{.family = 142, .revision = 1},
         {0x8000, 0x8002, 0x825A, 0x825B, 0x8238, 0x8239, 0x8022, 0x802B, 0x803E, 0x803F}},
        {{.family = 143, .revision = 0},
         {0x4000, 0x4002, 0x40E1, 0x40E0, 0x40E3, 0x40E2, 0x401F, 0x4020, 0x402C, 0x402D}},
    };
    for (const auto& [model, n] : chips) {
        SCOPED_TRACE(model.family);
        GpuStream stream(model);
        Words words;
        // In the order in which drivers write them: the bitstream at 0x100001000 with 25 dwords, pitches in
        // units of 16 bytes, the target at 0x200002000 with the offsets of planes 0 and 1, and the start of
        // the job (6 and 4).
        const std::pair<uint32_t, uint32_t> writes[] = {{n[kBitstreamHigh], 1},  {n[kBitstreamLow], 0x1000},
                                                        {n[kSize], 25},          {n[kLumaPitch], 120},
                                                        {n[kChromaPitch], 60},   {n[kTargetHigh], 2},
                                                        {n[kTargetLow], 0x2000}, {n[kPlane], 0},
                                                        {n[kOffset], 0},         {n[kPlane], 1},
                                                        {n[kOffset], 0x8000},    {n[kControl], 6},
                                                        {n[kControl], 4}};
        for (const auto& [number, value] : writes)
            for (const uint32_t word : JpegAccess(model.family, number, value)) words.push_back(word);
        const std::vector<JpegJob> jobs = ReadJpegJobs(stream.Touch(words, Engine::Jpeg));
        ASSERT_EQ(jobs.size(), 1u);
        // Bitstream with its bytes, target with the planes' pitches in bytes and offsets.
        const JpegJob expected{0x100001000, 100, 0x200002000, {1920, 960}, {0, 0x8000}, jobs[0].dword};
        EXPECT_EQ(jobs[0], expected);
        EXPECT_EQ(stream.faults.Take(), NoFaults());
    }
}

TEST(JpegEngineCommands, OfOlderGpusSetRegistersWaitAndWriteAFence) {
    GpuStream stream({.family = 135, .revision = 97});
    const Allocation done = stream.Allocate(4096);
    // Headers of packets, with their length.
    constexpr uint32_t kCopyData = 0xC0044002, kWait = 0xC0053C02, kConditionalWrite = 0xC0074502;
    Words words;
    // Copies the value 7 into register 0x3C38.
    Append(words, {kCopyData, 0x100405, 7, 0, 0x3C38, 0});
    // Waits until register 0x3A21 is 1.
    Append(words, {kWait, 3, 0x3A21, 0, 1, ~0u, 4});
    // Writes 1 to the fence if register 0x3A2A isn't 0.
    Append(words, {kConditionalWrite, 0x104, 0x3A2A, 0, 0, ~0u, uint32_t(done.address),
                   uint32_t(done.address >> 32), 1});
    const auto accesses = ReadRegisterAccesses(stream.Touch(words, Engine::Jpeg));
    ASSERT_EQ(accesses.size(), 2u);
    EXPECT_EQ(accesses[0].number, 0x3C38u);
    EXPECT_EQ(accesses[0].value, 7u);
    EXPECT_EQ(accesses[1].type, RegisterAccess::Wait);
    EXPECT_EQ(accesses[1].number, 0x3A21u);
    EXPECT_EQ(done.bytes[0], std::byte{1});
    EXPECT_EQ(stream.faults.Take(), NoFaults());
}

TEST(EnginePackets, AreReadUpToOneWithAnInvalidSize) {
    GpuStream stream;
    // Each packet has its size in bytes and its type, then its data. The third one would end after the
    // stream.
    const Words words{16, 0x30000001, 4, 28, 12, 5, 6, 20, 7};
    const auto packets = ReadEnginePackets(stream.Touch(words, Engine::Packets));
    ASSERT_EQ(packets.size(), 2u);
    EXPECT_EQ(packets[1].type, 5u);
    EXPECT_THAT(packets[1].payload, ElementsAre(6));
    EXPECT_THAT(KindsOf(stream.faults.Take()), ElementsAre(FaultKind::CutPacket));
}

TEST(SimulatedGpu, RunsTheWorkOfAContextBeforeClosingIt) {
    /// Records the context of each submission, and 100 more when the context is closed.
    struct Recorder : VideoEngine {
        explicit Recorder(std::vector<uint64_t>& list) : events(list) {}
        void Run(Work& work) override { events.push_back(work.GetSubmission().context); }
        void CloseContext(uint64_t context) override { events.push_back(100 + context); }
        std::vector<uint64_t>& events;
    };
    std::vector<uint64_t> events;
    Gpu gpu({});
    gpu.SetEngine(Engine::Decode, std::make_unique<Recorder>(events));
    gpu.Hold();
    for (const uint64_t context : {1, 2, 3}) {
        Submission work;
        work.engine = Engine::Decode;
        work.context = context;
        gpu.Submit(std::move(work));
    }
    gpu.CloseContext(2);
    EXPECT_THAT(events, ElementsAre(2, 102)) << "work of contexts 1 and 3 is still held";
}

}  // namespace
}  // namespace sim::engine_streams_test
