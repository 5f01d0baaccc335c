#include "gpu/command_scope.h"

#include <array>
#include <benchmark/benchmark.h>
#include <string>

#include "gpu/packet_writer.h"
#include "gpu/perf_monitor.h"
#include "module/device_base.h"
#include "module/process_state.h"
#include "simulator/host/testbed.h"

namespace {

using namespace mmd;

/// A small submission to a host that takes everything and does nothing, with or without timestamps of the
/// GPU.
void ScopedSubmission(benchmark::State& state) {
    sim::Testbed bed({.settings = {{"EnablePerformanceTesting", std::to_string(state.range(0))}}});
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    static std::array<uint32_t, 0x4000> buffer;
    HostCallbacks& host = Host();
    const HostCallbacks simulated = host;
    const auto submit = [&] {
        {
            const CommandScope scope(device);
            device.GetPerfMonitor().OnJob(1);
            device.MainWriter()->WriteDrawIndexAuto(4);
        }
        device.MainWriter()->SubmitAndTime();
    };
    submit();  // takes the instruments' memory
    host.HostAcquireCommandBuffer = [](HostHandle, HostHandle, uint32_t, uint32_t) -> void* {
        return buffer.data();
    };
    host.HostGetCommandBufferSize = [](HostHandle, HostHandle) { return uint32_t{buffer.size()}; };
    host.HostCommitCommandBuffer = [](HostHandle, HostHandle, uint32_t) {};
    host.HostReleaseCommandBuffer = [](HostHandle, HostHandle) {};
    host.HostAddAllocationRefEx2 = [](HostHandle, const HostAllocationRef64*) { return 1u; };
    host.HostAddAllocationRefEx = [](HostHandle, const HostAllocationRef*) { return 1u; };
    host.HostQueryContextInfo = nullptr;
    for (auto _ : state) submit();
    host = simulated;
}
BENCHMARK(ScopedSubmission)->ArgName("timestamps")->Arg(0)->Arg(1);

}  // namespace
