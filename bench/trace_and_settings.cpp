/*
 * Measures what a trace call costs, and the lookup of one setting in a default-constructed
 * Settings.
 */
#include <benchmark/benchmark.h>

#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

void DisabledTracePoint(benchmark::State& state) {
    for (auto _ : state) {
        TraceFailure(TraceCategory::Threads);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(DisabledTracePoint);

void SettingLookup(benchmark::State& state) {
    const Settings settings;
    auto id = Setting::EnableMMDQueues;
    for (auto _ : state) {
        // Makes the compiler treat `id` as unknown, so it can't work out the lookup in advance.
        benchmark::DoNotOptimize(id);
        benchmark::DoNotOptimize(settings.GetValue(id));
    }
}
BENCHMARK(SettingLookup);

}  // namespace
}  // namespace mmd
