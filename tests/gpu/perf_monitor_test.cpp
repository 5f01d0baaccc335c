#include "gpu/instruments/perf_monitor.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

#include "frontend/d3d11/dxx_device.h"
#include "gpu/command_scope.h"
#include "gpu/instruments/gpu_timestamps.h"
#include "gpu/instruments/perf_events.h"
#include "gpu/packet_writer.h"
#include "gpu/plane_bed.h"
#include "gpu/surface_bed.h"
#include "module/adapter_info.h"
#include "module/device_services.h"

namespace mmd::perf_monitor_test {
namespace {

using sim::Callback;

/// Records a batch of commands, which belong to job 1.
void RecordBatch(GpuDevice& device) {
    const CommandScope scope(device);
    device.GetPerfMonitor().OnJob(1);
    device.MainWriter()->WriteNop();
}

TEST(GpuTimestamps, RecordBeginAndEndOfEachBatchOfCommands) {
    for (const sim::Chip& chip : kPlaneChips) {
        SurfaceBed bed({.chip = chip});
        // Two batches are submitted, but the GPU doesn't run them yet. Batches are counted from 1.
        bed.bed.gpu.Hold();
        RecordBatch(bed.device);
        RecordBatch(bed.device);
        bed.device.MainWriter()->SubmitCommitted();
        const GpuTimestamps* ring = bed.device.GetPerfMonitor().Timestamps();
        ASSERT_TRUE(ring);
        EXPECT_EQ(ring->Newest(), 2u);
        EXPECT_TRUE(ring->IsDone(0));
        EXPECT_FALSE(ring->IsDone(1));
        EXPECT_FALSE(ring->Find(1));
        bed.bed.gpu.Release();
        ASSERT_TRUE(ring->Find(1) && ring->Find(2));
        EXPECT_LT(ring->Find(1)->begin, ring->Find(1)->end);
        EXPECT_LT(ring->Find(1)->end, ring->Find(2)->begin);
        EXPECT_FALSE(ring->Find(3));
        EXPECT_EQ(GpuTicksToSeconds(InfoOf(bed.device), 250'000'000), 2.5) << "the clock runs at 100 MHz";
    }
}

TEST(GpuTimestamps, KeepOnlyTheNewestBatches) {
    SurfaceBed bed;
    const auto ring = GpuTimestamps::Create(bed.device);
    ASSERT_TRUE(ring);
    const auto writer = bed.device.MainWriter();
    const auto run = [&](uint32_t batches, bool withBeginning) {
        writer->BeginCommands(/*dwords=*/20 * batches, /*wantPreamble=*/false);
        for (uint32_t i = 0; i < batches; ++i) {
            if (withBeginning) ring->Begin(*writer);
            ring->End(*writer);
        }
        writer->EndCommands();
        writer->SubmitCommitted();
    };
    // As many batches as the ring has entries, in 128 submissions. The ring has the times of all but the
    // oldest.
    for (int i = 0; i < 128; ++i) run(GpuTimestamps::kCapacity / 128, /*withBeginning=*/true);
    EXPECT_TRUE(ring->IsDone(1)) << "batches that the ring no longer has count as done";
    EXPECT_FALSE(ring->Find(1));
    const auto second = ring->Find(2);
    ASSERT_TRUE(second);
    // Two more batches, for which only the end is written, replace batches 1 and 2.
    run(2, /*withBeginning=*/false);
    EXPECT_FALSE(ring->Find(2));
    const auto newest = ring->Find(GpuTimestamps::kCapacity + 2);
    ASSERT_TRUE(newest);
    EXPECT_EQ(newest->begin, newest->end) << "not the beginning of the batch that had the entry before";
    EXPECT_GT(newest->end, second->end);
}

/// Applications compute on one thread, show videos on another and decode on a third. All calls must return,
/// and the thread sanitizer reports races.
TEST(PerformanceMonitor, CanBeStartedAndUsedByThreeThreadsAtOnce) {
    for (int round = 0; round < 4; ++round) {
        SurfaceBed bed;
        PerfMonitor& monitor = bed.device.GetPerfMonitor();
        constexpr int kFrames = 20;
        const auto repeat = [](auto act) {
            return std::jthread([act] {
                for (int i = 0; i < kFrames; ++i) act();
            });
        };
        const std::jthread threads[]{repeat([&] {
                                         monitor.BeginFrame();
                                         monitor.EndFrame();
                                     }),
                                     repeat([&] { RecordBatch(bed.device); }),
                                     repeat([&] { monitor.CountPicture(); })};
    }
}

/// Kernels wait for the batch of commands that last read their constants. If the host refuses a batch, that
/// wait must end.
TEST(GpuTimestamps, CountCommandsThatTheHostRefusesAsDone) {
    sim::Testbed bed({.chip = sim::kChip143});
    GpuDevice& device = *bed.OpenDx11().Library();
    RecordBatch(device);
    const GpuTimestamps& ring = *device.GetPerfMonitor().Timestamps();
    bed.faults.Fail(Callback::DxxCommitCommandBuffer);  // once, for the next batch
    RecordBatch(device);
    device.MainWriter()->SubmitCommitted();
    EXPECT_TRUE(ring.IsDone(ring.Newest()));
    // The next batch gets the number of the refused one.
    RecordBatch(device);
    device.MainWriter()->SubmitCommitted();
    EXPECT_TRUE(ring.Find(2));
}

TEST(PerformanceMonitor, RecordsNoTimestampsIfTheSettingIsOff) {
    SurfaceBed bed({.settings = {{"EnablePerformanceTesting", "0"}}});
    RecordBatch(bed.device);
    EXPECT_FALSE(bed.device.GetPerfMonitor().Timestamps());
}

TEST(PerformanceMonitor, SubmitsCommandsEvenIfTimestampsGetNoMemory) {
    SurfaceBed bed;
    PerfMonitor& monitor = bed.device.GetPerfMonitor();
    bed.bed.faults.Fail(Callback::CreateResource);
    RecordBatch(bed.device);
    RecordBatch(bed.device);
    EXPECT_FALSE(monitor.Timestamps()) << "they aren't tried again until the monitor stops";
    bed.device.MainWriter()->SubmitCommitted();
    EXPECT_FALSE(bed.bed.journal.submissions.empty());
    monitor.Stop();
    RecordBatch(bed.device);
    EXPECT_TRUE(monitor.Timestamps());
}

TEST(PerformanceMonitor, MeasuresCommandsThatAreSubmittedOneByOne) {
    SurfaceBed bed({.settings = {{"SubmitOnDraw", "1"}}});  // each sequence is submitted when it ends
    PerfMonitor& monitor = bed.device.GetPerfMonitor();
    RecordBatch(bed.device);
    EXPECT_EQ(bed.bed.journal.submissions.size(), 1u);
    const double seconds = monitor.LastSubmissionSeconds();
    EXPECT_GT(seconds, 0);
    // A sequence without a command buffer never ends, so it isn't counted.
    bed.bed.faults.Fail(Callback::AcquireCommandBuffer);
    RecordBatch(bed.device);
    EXPECT_EQ(monitor.Timestamps()->Newest(), 1u);
}

TEST(PerformanceEvents, HaveAUniqueNumberForEachJobAndKernel) {
    // Numbers of jobs and kernels, and those of their events in reports and traces. Runs of successive jobs
    // have successive events, and most numbers below begin or end such a run. Some have no event, such as job
    // 203, which stands for all kernels.
    const std::pair<uint32_t, uint32_t> jobs[] = {
        {0, kNoPerfEvent},  {1, 1}, {58, 57}, {88, 87}, {279, 206}, {342, 314}, {203, kNoPerfEvent},
        {357, kNoPerfEvent}};
    for (const auto& [job, event] : jobs) EXPECT_EQ(PerfEventOfJob(job), event) << job;
    const std::pair<uint32_t, uint32_t> kernels[] = {
        {0, kNoPerfEvent}, {1, 261}, {102, 381}, {153, 383}, {167, kNoPerfEvent}};
    for (const auto& [kernel, event] : kernels) EXPECT_EQ(PerfEventOfKernel(kernel), event) << kernel;
    // Of the events 0 to 383, each belongs to one job or kernel, except for three that belong to none.
    std::vector<int> meanings(384);          // how many jobs and kernels have the event
    for (uint32_t id = 0; id < 358; ++id) {  // all jobs and kernels
        for (const uint32_t event : {PerfEventOfJob(id), PerfEventOfKernel(id)}) {
            if (event != kNoPerfEvent) ++meanings.at(event);
        }
    }
    EXPECT_EQ(std::ranges::count(meanings, 1), 381);
    EXPECT_EQ(std::ranges::count(meanings, 0), 3);
    for (uint32_t event = 0; event < 384; ++event) EXPECT_EQ(IsPerfEvent(event), meanings[event] == 1);
    EXPECT_FALSE(IsPerfEvent(384));
}

}  // namespace
}  // namespace mmd::perf_monitor_test
