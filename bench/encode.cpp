#include <benchmark/benchmark.h>
#include <chrono>

#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace {

using Clock = std::chrono::steady_clock;

/// The library's part of one steady picture, from the application's command to the engine and back. The
/// host's and the GPU's time doesn't count.
void EncodePicture(benchmark::State& state) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    sim::VideoEncoder encoder(device, {.width = 1920, .height = 1080});
    const sim::SurfaceHandle surface = device.CreateSurface({.width = 1920, .height = 1080});
    bed.journal.recording = false;
    for (auto _ : state) {
        const auto outside = bed.journal.TimeInCallbacks();
        const auto start = Clock::now();
        if (encoder.Encode(surface) != 0) return state.SkipWithError("The picture was refused");
        const std::chrono::duration<double> own =
            Clock::now() - start - (bed.journal.TimeInCallbacks() - outside);
        state.SetIterationTime(own.count());
        encoder.Take();
    }
}
BENCHMARK(EncodePicture)->UseManualTime()->Iterations(300)->Unit(benchmark::kMicrosecond);

/// The same on the newer engines. Each picture has to be named, encoded and collected.
void EncodeByProperties(benchmark::State& state, sim::PropertyEncoder::Interface number,
                        uint32_t inputPicture) {
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    sim::PropertyEncoder encoder(device, number);
    const sim::SurfaceHandle surface = device.CreateSurface({.width = 1920, .height = 1088});
    if (encoder.SetState(sim::PropertyEncoder::kRunning) != 0) return state.SkipWithError("It doesn't start");
    bed.journal.recording = false;
    for (auto _ : state) {
        const auto outside = bed.journal.TimeInCallbacks();
        const auto start = Clock::now();
        encoder.SetSurface(inputPicture, surface);
        if (encoder.Encode() != 0) return state.SkipWithError("The picture was refused");
        const std::chrono::duration<double> own =
            Clock::now() - start - (bed.journal.TimeInCallbacks() - outside);
        state.SetIterationTime(own.count());
        while (encoder.Poll()) {
        }
    }
}
void MeasureProperties(benchmark::internal::Benchmark* row) {
    row->UseManualTime()->Iterations(300)->Unit(benchmark::kMicrosecond);
}
using Interface = sim::PropertyEncoder::Interface;
BENCHMARK_CAPTURE(EncodeByProperties, H264, Interface::KelH264, 89)->Apply(MeasureProperties);
BENCHMARK_CAPTURE(EncodeByProperties, Hevc, Interface::KelHevc, 94)->Apply(MeasureProperties);

}  // namespace
