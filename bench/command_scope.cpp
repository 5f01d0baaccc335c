#include "gpu/command_scope.h"

#include <benchmark/benchmark.h>
#include <string>

#include "gpu/instruments/perf_monitor.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "module/process_state.h"
#include "simulator/host/idle_commands.h"
#include "simulator/host/testbed.h"

namespace {

using namespace mmd;

/// Submits a few commands to a host that accepts everything and does nothing, with or without GPU timestamps.
void ScopedSubmission(benchmark::State& state) {
    sim::Testbed bed({.settings = {{"EnablePerformanceTesting", std::to_string(state.range(0))}}});
    GpuDevice& device = *bed.OpenDx9().Library();
    const auto submit = [&] {
        {
            const CommandScope scope(device);
            device.GetPerfMonitor().OnJob(1);
            device.MainWriter()->WriteDrawIndexAuto(4);
        }
        device.MainWriter()->SubmitCommitted();
    };
    submit();  // takes the instruments' memory
    const sim::IdleCommands idle(Host());
    for (auto _ : state) submit();
}
BENCHMARK(ScopedSubmission)->ArgName("timestamps")->Arg(0)->Arg(1);

}  // namespace
