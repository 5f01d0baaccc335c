#include <benchmark/benchmark.h>
#include <chrono>

#include "simulator/host/testbed.h"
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

}  // namespace
