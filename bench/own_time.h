#pragma once

#include <benchmark/benchmark.h>
#include <chrono>
#include <cstddef>
#include <cstring>
#include <vector>

#include "simulator/host/testbed.h"

namespace mmd {

/// Measures what the library itself does for a picture, beside a copy of the picture's data, and counts the
/// dwords that it sends to the GPU. What the host and the GPU take doesn't count. All such rows make one
/// table: --benchmark_filter=OwnTime
class OwnTime {
public:
    OwnTime(benchmark::State& state, sim::Testbed& bed, size_t bytes)
        : state_(state), bed_(bed), from_(bytes), to_(bytes) {}

    /// `work` does the same for each picture, `after` what isn't counted.
    template <typename Work, typename After>
    void Measure(const Work& work, const After& after) {
        constexpr int kUntilSteady = 4;
        for (int i = 0; i < kUntilSteady; ++i) {
            work();
            after();
        }
        bed_.gpu.GetMemory().Touch();
        bed_.journal.calls.clear();
        bed_.journal.submissions.clear();
        bed_.journal.recording = true;
        work();
        const auto measuring = ClockTime() * bed_.journal.calls.size();
        size_t dwords = 0;
        for (const sim::SentWork& sent : bed_.journal.submissions) dwords += sent.dwords.size();
        bed_.journal.recording = false;
        after();

        Seconds copying{}, working{};
        for (auto _ : state_) {
            const auto outside = bed_.journal.TimeInCallbacks();
            const auto start = Clock::now();
            work();
            const Seconds total = Clock::now() - start;
            const Seconds own = total - (bed_.journal.TimeInCallbacks() - outside) - measuring;
            state_.SetIterationTime(own.count());
            working += own;
            after();
            const auto copyStart = Clock::now();
            std::memcpy(to_.data(), from_.data(), to_.size());
            benchmark::ClobberMemory();
            copying += Clock::now() - copyStart;
        }
        state_.counters["data_KiB"] = static_cast<double>(to_.size()) / 1024;
        state_.counters["copies"] = working / copying;
        state_.counters["dwords"] = static_cast<double>(dwords);
    }
    template <typename Work>
    void Measure(const Work& work) {
        Measure(work, [] {});
    }

private:
    using Clock = std::chrono::steady_clock;
    using Seconds = std::chrono::duration<double>;

    /// What reading the clock takes. Each callback that the host measures costs the library about as much.
    static Seconds ClockTime() {
        constexpr int kReadings = 10000;
        const auto start = Clock::now();
        for (int i = 1; i < kReadings; ++i) benchmark::DoNotOptimize(Clock::now());
        return (Clock::now() - start) / double{kReadings};
    }

    benchmark::State& state_;
    sim::Testbed& bed_;
    const std::vector<std::byte> from_;
    std::vector<std::byte> to_;
};

/// For rows whose pictures the simulated GPU really makes.
inline void MeasurePictures(benchmark::internal::Benchmark* row) {
    row->UseManualTime()->Iterations(20)->Unit(benchmark::kMicrosecond);
}

}  // namespace mmd
