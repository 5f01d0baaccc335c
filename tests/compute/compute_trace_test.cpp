#include "compute/compute_trace.h"

#include "compute/compute_bed.h"
#include "compute/create_object.h"

namespace mmd::compute_trace_test {
namespace {

using Command = ZupThreadTrace::Command;

TEST(ComputeTrace, RecordsWhatRunsBetweenItsCommands) {
    ComputeBed bed;
    const auto gpu = ZupRef<ZupDevice>::Adopt(new ZupDevice(bed.device));
    const auto trace = ZupThreadTrace::Create(gpu.Get()).object;
    ASSERT_TRUE(trace);
    uint32_t count = 0;
    ASSERT_EQ(trace->GetInfo({.parameter = 0, .size = 4, .value = &count}), ZupStatus::Success);
    ASSERT_GT(count, 0u);
    const auto send = [&](Command command) {
        return trace->Enqueue(&bed.queue, static_cast<uint32_t>(command), {});
    };
    EXPECT_EQ(send(Command::Begin), ZupStatus::InvalidOperation) << "without buffers";
    for (const Command command : {Command::End, Command::Pause, Command::Resume})
        EXPECT_EQ(send(command), ZupStatus::InvalidOperation);
    EXPECT_EQ(trace->Enqueue(&bed.queue, 4, {}), ZupStatus::InvalidValue);

    std::vector<ZupRef<ZupMemObject>> buffers;
    std::vector<ZupMemObject*> pointers;
    for (uint32_t i = 0; i < count; ++i) {
        buffers.push_back(ZupCreateBuffer(&bed.context, {}, 65536).object);
        pointers.push_back(buffers.back().Get());
    }
    EXPECT_EQ(trace->SetBuffers(count + 1, pointers.data(), 65536), ZupStatus::InvalidOperation);
    EXPECT_EQ(trace->SetBuffers(count, pointers.data(), 0), ZupStatus::InvalidValue);
    ASSERT_EQ(trace->SetBuffers(count, pointers.data(), 65536), ZupStatus::Success);
    buffers.clear();  // the trace has its own uses
    EXPECT_EQ(trace->SetParameter(1, 0x100), ZupStatus::InvalidValue);
    EXPECT_EQ(trace->SetParameter(5, 0), ZupStatus::InvalidValue);
    EXPECT_EQ(trace->SetParameter(11, 0x1F), ZupStatus::Success);
    for (const Command command : {Command::Begin, Command::Pause, Command::Resume, Command::End})
        EXPECT_EQ(send(command), ZupStatus::Success) << static_cast<uint32_t>(command);
    EXPECT_EQ(bed.queue.Finish(), ZupStatus::Success);
    EXPECT_EQ(send(Command::End), ZupStatus::InvalidOperation);
}

}  // namespace
}  // namespace mmd::compute_trace_test
