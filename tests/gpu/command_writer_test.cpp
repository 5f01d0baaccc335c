#include "gpu/command_writer.h"

#include <future>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <mutex>
#include <vector>

#include "gpu/stream_device.h"
#include "mmd/adapter_fields.h"
#include "platform/clock.h"
#include "support/failing_heap.h"

namespace mmd::command_writer_test {
namespace {

using sim::NoFaults;
using testing::ElementsAre;
using testing::IsEmpty;
using Words = std::vector<uint32_t>;

constexpr uint32_t kNop = 0xFFFF1000;        // a command that does nothing
constexpr uint32_t kRequestedDwords = 5000;  // that a sequence asks for

TEST(CommandWriter, SubmitsSeveralSequencesOfCommandsTogether) {
    StreamDevice gpu(sim::kChip130);
    for (const uint32_t filler : {0x80000001, 0x80000002}) {  // packets of one dword, which the GPU skips
        gpu.writer.BeginCommands(/*dwords=*/10, /*wantPreamble=*/false);
        gpu.writer.WriteDwords({filler, kNop});
        gpu.writer.SubmitCommitted();  // does nothing, as the sequence hasn't ended
        gpu.writer.EndCommands();
    }
    EXPECT_EQ(gpu.context.submissions, 0u);
    gpu.writer.SubmitCommitted();
    EXPECT_EQ(gpu.context.submissions, 1u);
    EXPECT_THAT(gpu.context.dwords, ElementsAre(0x80000001, kNop, 0x80000002, kNop));
}

TEST(CommandWriter, DiscardsTheCommandsOfAnAbortedSequence) {
    StreamDevice gpu(sim::kChip130);
    gpu.writer.BeginCommands(/*dwords=*/10, /*wantPreamble=*/false);
    gpu.writer.WriteDwords({kNop});
    gpu.writer.EndCommands();
    // Neither the initial commands of this sequence nor its own ones are submitted.
    gpu.writer.BeginCommands(/*dwords=*/10, /*wantPreamble=*/true);
    gpu.writer.WriteDwords({0x80000001});
    gpu.writer.TagPass(3);
    gpu.writer.AbortCommands();
    gpu.writer.SubmitCommitted();
    EXPECT_THAT(gpu.context.dwords, ElementsAre(kNop));
    EXPECT_THAT(gpu.context.registerTags, IsEmpty());
}

TEST(CommandWriter, RequestsSpaceForTheInitialCommandsOfAStream) {
    StreamDevice gpu(sim::kChip130);
    // Runs a NOP, and returns how many dwords that took, with the initial commands.
    const auto run = [&](bool wantPreamble) {
        EXPECT_EQ(gpu.Run([](PacketWriter& w) { w.WriteDwords({kNop}); }, wantPreamble), NoFaults());
        return gpu.context.dwords.size();
    };
    const size_t preamble = run(true) - 1;
    EXPECT_GT(preamble, 20u) << "the initial commands set many registers";
    // The writer asks for more than the sequence does: at first by an estimate, later by what it took.
    EXPECT_EQ(gpu.context.requestedDwords, kRequestedDwords + 1000u);
    EXPECT_EQ(run(false), 1u);
    EXPECT_EQ(gpu.context.requestedDwords, kRequestedDwords + preamble);
    EXPECT_EQ(run(true), preamble + 1);

    // Only streams of the graphics engine have initial commands.
    StreamDevice engine(sim::kChip130, EngineKind::Decode);
    engine.Run([](PacketWriter& w) { w.WriteDwords({kNop}); }, /*wantPreamble=*/true);
    EXPECT_EQ(engine.context.requestedDwords, kRequestedDwords);
    EXPECT_THAT(engine.context.dwords, ElementsAre(kNop));
}

TEST(CommandWriter, WritesNothingWithoutACommandBufferOrSpaceInIt) {
    StreamDevice gpu(sim::kChip130);
    gpu.context.acquireStatus = Status::Failed;
    gpu.Run(
        [](PacketWriter& w) {
            EXPECT_FALSE(w.EnsureStreamOpen());
            EXPECT_FALSE(w.EnsureStreamOpen()) << "when asked again";
            w.WriteDwords({kNop});
            w.WriteNop();
        },
        /*wantPreamble=*/true);
    EXPECT_THAT(gpu.context.dwords, IsEmpty());

    // A buffer of four dwords. After the first three, only a single one fits.
    gpu.context.acquireStatus = Status::Ok;
    gpu.context.capacity = 4;
    gpu.Run([](PacketWriter& w) {
        w.WriteDwords(Words(3, kNop));
        w.WriteDwords({1, 2});        // too long
        w.WriteDwords({0x80000001});  // a packet of one dword, which the GPU skips
        w.WriteDwords({2});           // the buffer is full
    });
    EXPECT_THAT(gpu.context.dwords, ElementsAre(kNop, kNop, kNop, 0x80000001));
}

TEST(CommandWriter, ReportsTheTaggedPassesOfEachSubmission) {
    StreamDevice gpu(sim::kChip130);
    gpu.Run([](PacketWriter& w) {
        for (const uint32_t bit : {0, 49, 50, 64}) w.TagPass(bit);  // tags from 50 on are ignored
    });
    gpu.Run([](PacketWriter&) {});
    EXPECT_THAT(gpu.context.registerTags, ElementsAre(uint64_t{1} << 49 | 1));
}

/// Another thread that asks for a writer in the meantime has to wait.
TEST(CommandWriter, CanBeUsedByOnlyOneThreadAtATime) {
    StreamDevice gpu(sim::kChip130);
    std::future<void> other;
    {
        const auto writer = gpu.device.MainWriter();
        other = std::async(std::launch::async, [&] { gpu.device.GetEngineWriter(EngineKind::Decode); });
        EXPECT_EQ(other.wait_for(platform::ms(5)), std::future_status::timeout);
    }
    EXPECT_EQ(other.wait_for(platform::ms(60'000)), std::future_status::ready);
}

TEST(CommandWriter, WritesFenceMarkersOnlyForEnginesWhoseFencesAreTracked) {
    // Has the host track the fences of all engines except the graphics engine.
    const auto tracks = [](sim::Testbed& bed) {
        adapter_b::kEngineFlags.Put(bed.recordB, adapter_b::kFollowsEncoders);
    };
    const auto run = [](StreamDevice& gpu) {
        gpu.Run([](PacketWriter& w) { w.WriteFenceMarker(7); });
        return gpu.context.markers;
    };
    StreamDevice decoder(sim::kChip130, EngineKind::Decode, tracks);
    StreamDevice graphics(sim::kChip130, EngineKind::Graphics, tracks);
    StreamDevice untracked(sim::kChip130, EngineKind::Decode);
    EXPECT_THAT(run(decoder), ElementsAre(7));
    EXPECT_THAT(run(graphics), IsEmpty());
    EXPECT_THAT(run(untracked), IsEmpty());
}

TEST(CommandWriter, AllocatesNoMemoryForRepeatedSequences) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip130, sim::kChip141, sim::kChip146}) {
        StreamDevice gpu(chip);
        const HwSurface data = gpu.CreatePlane(64);
        gpu.context.discards = true;  // without a GPU that runs the commands, only the writer may allocate
        const Words values(200);
        const auto run = [&] {
            PacketWriter& w = gpu.writer;
            w.BeginCommands(/*dwords=*/5000, /*wantPreamble=*/true);
            w.SetContextRegRange(/*firstNumber=*/0xA000, values);
            w.WriteWriteData(data.allocation, data.GetGpuAddress(), {values.data(), 4});
            w.WriteNopData(/*zeros=*/3, values);
            w.SetPrimitiveType(17);  // rectangles
            w.DrawTriangles(values);
            w.TagPass(1);
            w.EndCommands();
            w.SubmitCommitted();
        };
        // The first sequence may still allocate memory, the next ten must not.
        EXPECT_EQ(CountAllocationsAfterWarmUp(run, /*first=*/1, /*rounds=*/10), 0u) << chip.family;
    }
}

}  // namespace
}  // namespace mmd::command_writer_test
