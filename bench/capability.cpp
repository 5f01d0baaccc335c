#include <benchmark/benchmark.h>

#include "capability/cap_manager.h"
#include "capability/cap_manager_strategy.h"
#include "capability/vq_feature_table.h"
#include "module/adapter_core.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"

namespace {

/// What each step of a blit asks.
void QueryFeature(benchmark::State& state) {
    sim::Testbed bed;
    const mmd::CapManager& manager = bed.OpenDx9().Library()->Adapter().Manager();
    for (auto _ : state) benchmark::DoNotOptimize(manager.QueryCurrent(mmd::VqFeature::Denoise));
}
BENCHMARK(QueryFeature);

/// What a blit asks once.
void ReadUserChoices(benchmark::State& state) {
    sim::Testbed bed;
    const mmd::VqFeatureTable& table = bed.OpenDx9().Library()->Adapter().FeatureTable();
    for (auto _ : state) benchmark::DoNotOptimize(table.GetUserChoices());
}
BENCHMARK(ReadUserChoices);

/// Twice for each decoded picture.
void FlushPowerRequests(benchmark::State& state) {
    sim::Testbed bed;
    mmd::MmdDeviceBase& device = *bed.OpenDx9().Library();
    for (auto _ : state) device.Adapter().Strategy().FlushPowerRequests(device);
}
BENCHMARK(FlushPowerRequests);

}  // namespace
