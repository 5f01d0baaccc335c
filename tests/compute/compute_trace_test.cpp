#include "compute/compute_trace.h"

#include "compute/compute_bed.h"
#include "compute/create_object.h"

namespace mmd::compute_trace_test {
namespace {

using Command = ZupThreadTrace::Command;

struct TraceBed : ComputeBed {
    using ComputeBed::ComputeBed;

    ZupStatus Send(ZupCommandQueue& to, Command command) {
        return trace->Enqueue(&to, static_cast<uint32_t>(command), {});
    }
    /// One for each shader engine.
    ZupStatus SetBuffers(uint32_t count) {
        std::vector<ZupRef<ZupMemObject>> buffers;
        std::vector<ZupMemObject*> pointers;
        for (uint32_t i = 0; i < count; ++i) {
            buffers.push_back(ZupCreateBuffer(&context, {}, kBytes).object);
            pointers.push_back(buffers.back().Get());
        }
        return trace->SetBuffers(count, pointers.data(), kBytes);  // and has its own uses
    }

    static constexpr uint32_t kBytes = 65536;
    const ZupRef<ZupDevice> gpu = ZupRef<ZupDevice>::Adopt(new ZupDevice(device));
    const ZupResult<ZupThreadTrace> made = ZupThreadTrace::Create(gpu.Get());
    const ZupRef<ZupThreadTrace> trace = made.object;
};

TEST(ComputeTrace, RecordsWhatRunsBetweenItsCommands) {
    TraceBed bed;
    ASSERT_TRUE(bed.trace);
    uint32_t count = 0;
    ASSERT_EQ(bed.trace->GetInfo({.parameter = 0, .size = 4, .value = &count}), ZupStatus::Success);
    ASSERT_GT(count, 0u);
    EXPECT_EQ(bed.Send(bed.queue, Command::Begin), ZupStatus::InvalidOperation) << "without buffers";
    for (const Command command : {Command::End, Command::Pause, Command::Resume})
        EXPECT_EQ(bed.Send(bed.queue, command), ZupStatus::InvalidOperation);
    EXPECT_EQ(bed.Send(bed.queue, Command{4}), ZupStatus::InvalidValue);

    EXPECT_EQ(bed.SetBuffers(count + 1), ZupStatus::InvalidOperation);
    ASSERT_EQ(bed.SetBuffers(count), ZupStatus::Success);
    EXPECT_EQ(bed.trace->SetParameter(1, 0x100), ZupStatus::InvalidValue);
    EXPECT_EQ(bed.trace->SetParameter(5, 0), ZupStatus::InvalidValue);
    EXPECT_EQ(bed.trace->SetParameter(11, 0x1F), ZupStatus::Success);
    for (const Command command :
         {Command::Begin, Command::Pause, Command::Pause, Command::Resume, Command::End})
        EXPECT_EQ(bed.Send(bed.queue, command), ZupStatus::Success) << static_cast<uint32_t>(command);
    EXPECT_EQ(bed.queue.Finish(), ZupStatus::Success);
    EXPECT_EQ(bed.Send(bed.queue, Command::End), ZupStatus::InvalidOperation);
}

TEST(ComputeTrace, HoldsNothingUpThatTheGpuRefuses) {
    TraceBed bed;
    const auto deferred = ZupCommandQueue::Create(bed.context, 0).object;
    ASSERT_EQ(bed.SetBuffers(2), ZupStatus::Success);
    constexpr uint32_t kTargetUnit = 2;
    EXPECT_EQ(bed.trace->SetParameter(kTargetUnit, 16), ZupStatus::Success) << "there are 16 of them";
    EXPECT_EQ(bed.Send(*deferred, Command::Begin), ZupStatus::Success);
    EXPECT_EQ(deferred->Flush(), ZupStatus::InvalidOperation);
    EXPECT_EQ(deferred->Flush(), ZupStatus::Success);
    EXPECT_EQ(bed.trace->SetParameter(kTargetUnit, 0), ZupStatus::Success);
    for (const Command command : {Command::Begin, Command::End})
        EXPECT_EQ(bed.Send(*deferred, command), ZupStatus::Success);
    EXPECT_EQ(deferred->Finish(), ZupStatus::Success);
}

TEST(ComputeTrace, NeedsAGpuOfUpToSixteenEngines) {
    for (const uint32_t engines : {16u, 17u}) {
        sim::Chip chip = sim::kChip120;
        chip.shaderEngines = engines;
        TraceBed bed({.chip = chip});
        EXPECT_EQ(bed.made.status, engines > 16 ? ZupStatus::OutOfHostMemory : ZupStatus::Success);
        if (engines > 16) continue;
        EXPECT_EQ(bed.SetBuffers(engines), ZupStatus::Success);
        for (const Command command : {Command::Begin, Command::End})
            EXPECT_EQ(bed.Send(bed.queue, command), ZupStatus::Success);
    }
}

}  // namespace
}  // namespace mmd::compute_trace_test
