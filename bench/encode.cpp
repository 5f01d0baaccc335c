#include <benchmark/benchmark.h>

#include "bench/own_time.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace {

constexpr uint32_t kBytes = 1920 * 1080 * 3 / 2;

/// From the application's command to the engine and back.
void OwnTimeToEncode(benchmark::State& state) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    sim::VideoEncoder encoder(device, {.width = 1920, .height = 1080});
    const sim::SurfaceHandle surface = device.CreateSurface({.width = 1920, .height = 1080});
    mmd::OwnTime(state, bed, kBytes)
        .Measure(
            [&] {
                if (encoder.Encode(surface) != 0) state.SkipWithError("The picture was refused");
            },
            [&] { encoder.Take(); });
}
BENCHMARK(OwnTimeToEncode)->Apply(mmd::MeasurePictures);

/// The same on the newer engines. Each picture has to be named, encoded and collected.
void OwnTimeToEncodeByProperties(benchmark::State& state, sim::PropertyEncoder::Interface number,
                                 uint32_t inputPicture) {
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    sim::PropertyEncoder encoder(device, number);
    const sim::SurfaceHandle surface = device.CreateSurface({.width = 1920, .height = 1088});
    if (encoder.SetState(sim::PropertyEncoder::kRunning) != 0) return state.SkipWithError("It doesn't start");
    mmd::OwnTime(state, bed, kBytes)
        .Measure(
            [&] {
                encoder.SetSurface(inputPicture, surface);
                if (encoder.Encode() != 0) state.SkipWithError("The picture was refused");
            },
            [&] {
                while (encoder.Poll()) {
                }
            });
}
using Interface = sim::PropertyEncoder::Interface;
BENCHMARK_CAPTURE(OwnTimeToEncodeByProperties, H264, Interface::KelH264, 89)->Apply(mmd::MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToEncodeByProperties, Hevc, Interface::KelHevc, 94)->Apply(mmd::MeasurePictures);

}  // namespace
