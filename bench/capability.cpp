#include <benchmark/benchmark.h>

#include "bench/measured_call.h"
#include "capability/control_panel.h"
#include "capability/engine/stream_descriptions.h"
#include "capability/quality_manager.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "simulator/host/testbed.h"

namespace {

/// Each step of a blit queries whether its feature is on.
void QueryFeature(benchmark::State& state) {
    sim::Testbed bed;
    const mmd::QualityManager& manager = QualityOf(*bed.OpenDx9().Library());
    for (auto _ : state) benchmark::DoNotOptimize(manager.QueryCurrent(mmd::VqFeature::Denoise));
}
BENCHMARK(QueryFeature);

/// Each blit reads the user's settings, more than once.
void ReadUserChoices(benchmark::State& state) {
    sim::Testbed bed;
    const mmd::ControlPanel& table = PanelOf(*bed.OpenDx9().Library());
    for (auto _ : state) benchmark::DoNotOptimize(table.GetUserChoices());
}
BENCHMARK(ReadUserChoices);

/// Called twice per decoded picture.
void SendQueuedPowerRequests(benchmark::State& state) {
    sim::Testbed bed;
    mmd::GpuDevice& device = *bed.OpenDx9().Library();
    for (auto _ : state) QualityOf(device).SendQueuedPowerRequests(device);
}
BENCHMARK(SendQueuedPowerRequests);

/// Called once per decoded picture.
void TouchStream(benchmark::State& state) {
    sim::Testbed bed;
    mmd::GpuDevice& device = *bed.OpenDx9().Library();
    mmd::QualityManager& manager = QualityOf(device);
    manager.RegisterDecodeStream(device, {.width = 1920, .height = 1080, .codec = mmd::CodecFlag::H264}, 1);
    for (auto _ : state) manager.NoteDecodedPicture(device, 1);
}
BENCHMARK(TouchStream);

/// Called once per blit; here the streams stay the same as in the last one. Measured with both kinds of
/// capability engines. Most of the time is the host's, which is asked whether the display is in stereo mode.
void ShowSameStreams(benchmark::State& state, const sim::Chip& chip) {
    sim::Testbed bed({.chip = chip});
    mmd::GpuDevice& device = *bed.OpenDx9().Library();
    const mmd::StreamDescriptor streams{.main = {1920, 1080, mmd::SurfaceFormat::NV12}, .streamCount = 1};
    for (auto _ : state)
        mmd::Works(state, [&] { return QualityOf(device).SetStreamInfoDX9(device, streams); });
}
BENCHMARK_CAPTURE(ShowSameStreams, byUseCases, sim::ChipFor(130, 20));
BENCHMARK_CAPTURE(ShowSameStreams, byLevels, sim::kChip141);

}  // namespace
