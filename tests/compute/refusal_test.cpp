#include "compute/compute_bed.h"
#include "compute/copy_fill.h"
#include "compute/create_object.h"
#include "compute/host_access.h"
#include "frontend/d3d11/dxx_device.h"

namespace mmd::compute::refusal_test {
namespace {

/// Each callback of the host fails once. The application fills a buffer and reads it, five times: a call must
/// fail if the value doesn't arrive, and the next ones must succeed.
TEST(ComputeQueue, ReportsLostWorkAndRecoversWhenAHostCallbackFails) {
    using enum sim::Callback;
    for (const char* timestamps : {"1", "0"})
        for (const sim::Callback callback :
             {CreateResource, LockAllocation, AcquireCommandBuffer, AddAllocationRefEx2}) {
            for (int after = 0; after < 12; ++after) {  // successful calls before the failed one
                SCOPED_TRACE(testing::Message()
                             << sim::NameOf(callback) << " after " << after << ", timestamps " << timestamps);
                ComputeBed bed({.settings = {{"EnablePerformanceTesting", timestamps}}});
                const auto buffer = CreateBuffer(&bed.context, {}, 4096).object;
                ASSERT_TRUE(buffer);
                bed.bed.faults.Fail(callback, /*times=*/1, after);
                int failures = 0;
                for (uint32_t value = 1; value <= 5; ++value) {
                    const CallStatus filled = EnqueueFillBuffer(
                        *buffer, &bed.queue, &value, /*patternSize=*/4, /*offset=*/0, /*size=*/4096, {});
                    uint32_t seen = 0;
                    const CallStatus read = EnqueueBufferTransfer(&bed.queue, buffer.Get(),
                                                                  {.host = {.destination = &seen},
                                                                   .offset = 4092,
                                                                   .size = 4},  // the buffer's last value
                                                                  /*blocking=*/true, {});
                    const bool isDone = filled == CallStatus::Success && read == CallStatus::Success;
                    EXPECT_EQ(isDone, seen == value)
                        << "a call must fail if the value was lost, and only then";
                    failures += !isDone;
                }
                EXPECT_LE(failures, 1);
            }
        }
}

TEST(ComputeQueue, FinishFailsIfTheHostRefusesToSubmitCommands) {
    sim::Testbed bed({.chip = sim::kChip143});
    KernelLibrary& library = *bed.OpenDx11().Library()->Get<KernelLibrary>().operator->();
    for (const uint64_t properties : {uint64_t{0}, uint64_t{CommandQueue::kImmediate}}) {
        const auto queue = CommandQueue::Create(*library.GetContext(), properties).object;
        bed.faults.Fail(sim::Callback::DxxReleaseCommandBuffer, /*times=*/2);  // the library tries again once
        EXPECT_EQ(queue->Finish(), CallStatus::InvalidOperation);
        EXPECT_EQ(queue->Finish(), CallStatus::Success);
    }
}

}  // namespace
}  // namespace mmd::compute::refusal_test
