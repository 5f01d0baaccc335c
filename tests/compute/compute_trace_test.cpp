/*
 * Drives a thread trace through its states on simulated GPUs and checks the status that each step
 * returns. TraceBed creates the trace from the bed's device, SetBuffers gives it memory, and Send
 * puts an action into a queue. The buffers must be set before Begin, and the remaining actions
 * need a trace that has begun. One test uses a queue that defers its commands, because the target
 * unit is checked only when the commands are submitted.
 */
#include "compute/compute_trace.h"

#include "compute/compute_bed.h"
#include "compute/create_object.h"

namespace mmd::compute::compute_trace_test {
namespace {

using Action = TraceObject::Action;

// An application's numbers for the parameters of a trace.
constexpr uint32_t kTokenMask = 1, kTargetUnit = 2, kUnknownParameter = 5, kCounterStages = 11;

/// A trace of what the GPU's threads do. Its actions are commands of a queue.
struct TraceBed : ComputeBed {
    using ComputeBed::ComputeBed;

    // The cast passes the raw number on, so a test can also send a value that isn't an action,
    // such as 4.
    CallStatus Send(CommandQueue& to, Action action) {
        return trace->Enqueue(&to, static_cast<uint32_t>(action), {});
    }
    /// Sets a trace buffer for each shader engine.
    CallStatus SetBuffers(uint32_t count) {
        // These references end with the call, and `pointers` only lists the same objects for the
        // trace.
        std::vector<Ref<MemObject>> buffers;
        std::vector<MemObject*> pointers;
        for (uint32_t i = 0; i < count; ++i) {
            buffers.push_back(CreateBuffer(&context, {}, kBytes).object);
            pointers.push_back(buffers.back().Get());
        }
        return trace->SetBuffers(count, pointers.data(), kBytes);  // keeps references of its own
    }

    static constexpr uint32_t kBytes = 65536;
    // Members are initialized in this order and destroyed in reverse: the trace is made from the
    // device, so it has to come after it.
    const Ref<Device> gpu = Ref<Device>::Adopt(new Device(device));
    // The whole result is kept, so that a test can read the status when no trace was made.
    const Result<TraceObject> made = TraceObject::Create(gpu.Get());
    const Ref<TraceObject> trace = made.object;
};

TEST(ComputeThreadTrace, RefusesActionsThatDontSuitItsState) {
    TraceBed bed;
    ASSERT_TRUE(bed.trace);
    uint32_t count = 0;
    constexpr uint32_t kBufferCount = 0;
    ASSERT_EQ(bed.trace->GetInfo({.parameter = kBufferCount, .size = 4, .value = &count}),
              CallStatus::Success);
    ASSERT_GT(count, 0u);
    EXPECT_EQ(bed.Send(bed.queue, Action::Begin), CallStatus::InvalidOperation) << "without buffers";
    for (const Action action : {Action::End, Action::Pause, Action::Resume})
        EXPECT_EQ(bed.Send(bed.queue, action), CallStatus::InvalidOperation);
    EXPECT_EQ(bed.Send(bed.queue, Action{4}), CallStatus::InvalidValue) << "there are only four actions";

    // Once each shader engine has its buffer, the trace can begin.
    EXPECT_EQ(bed.SetBuffers(count + 1), CallStatus::InvalidOperation);
    ASSERT_EQ(bed.SetBuffers(count), CallStatus::Success);
    EXPECT_EQ(bed.trace->SetParameter(kTokenMask, 0x100), CallStatus::InvalidValue) << "it has eight bits";
    EXPECT_EQ(bed.trace->SetParameter(kUnknownParameter, 0), CallStatus::InvalidValue);
    EXPECT_EQ(bed.trace->SetParameter(kCounterStages, 0x1F), CallStatus::Success);
    // All actions are possible in this order.
    for (const Action action : {Action::Begin, Action::Pause, Action::Pause, Action::Resume, Action::End})
        EXPECT_EQ(bed.Send(bed.queue, action), CallStatus::Success) << static_cast<uint32_t>(action);
    EXPECT_EQ(bed.queue.Finish(), CallStatus::Success);
    EXPECT_EQ(bed.Send(bed.queue, Action::End), CallStatus::InvalidOperation);
}

TEST(ComputeThreadTrace, InvalidTargetUnitFailsOnlyTheNextFlush) {
    TraceBed bed;
    const auto deferred = CommandQueue::Create(bed.context, /*properties=*/0).object;
    ASSERT_EQ(bed.SetBuffers(2), CallStatus::Success);
    EXPECT_EQ(bed.trace->SetParameter(kTargetUnit, 16), CallStatus::Success)
        << "the GPU has only the units 0 to 15, but that is checked when the trace begins";
    EXPECT_EQ(bed.Send(*deferred, Action::Begin), CallStatus::Success);
    // Begin was only queued so far. The flush checks unit 16, reports the error and drops the
    // command, so the next flush has nothing left that fails.
    EXPECT_EQ(deferred->Flush(), CallStatus::InvalidOperation);
    EXPECT_EQ(deferred->Flush(), CallStatus::Success);
    EXPECT_EQ(bed.trace->SetParameter(kTargetUnit, 0), CallStatus::Success);
    // The failed Begin mustn't keep the trace from starting again once the unit is valid.
    for (const Action action : {Action::Begin, Action::End})
        EXPECT_EQ(bed.Send(*deferred, action), CallStatus::Success);
    EXPECT_EQ(deferred->Finish(), CallStatus::Success);
}

TEST(ComputeThreadTrace, CannotBeCreatedOnGpusWithMoreThan16ShaderEngines) {
    for (const uint32_t engines : {16u, 17u}) {
        sim::Chip chip = sim::kChip120;
        chip.shaderEngines = engines;
        TraceBed bed({.chip = chip});
        EXPECT_EQ(bed.made.status, engines > 16 ? CallStatus::OutOfHostMemory : CallStatus::Success);
        // Without a trace there is nothing to call.
        if (engines > 16) continue;
        EXPECT_EQ(bed.SetBuffers(engines), CallStatus::Success);
        for (const Action action : {Action::Begin, Action::End})
            EXPECT_EQ(bed.Send(bed.queue, action), CallStatus::Success);
    }
}

}  // namespace
}  // namespace mmd::compute::compute_trace_test
