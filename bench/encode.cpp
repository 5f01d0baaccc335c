#include <benchmark/benchmark.h>

#include "bench/own_time.h"
#include "encode/newer/settings/h264_properties.h"
#include "encode/newer/settings/hevc_properties.h"
#include "simulator/host/testbed.h"
#include "simulator/player/property_encoder.h"
#include "simulator/player/video_encoder.h"

namespace {

/// The simulated engines really encode, so the pictures are small.
constexpr uint32_t kCodedWidth = 256, kCodedHeight = 144;

/// Encodes a picture, from the application's command to the engine's result.
void OwnTimeToEncode(benchmark::State& state) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    sim::VideoEncoder encoder(device, {.width = kCodedWidth, .height = kCodedHeight});
    const sim::SurfaceHandle surface = device.CreateSurface({.width = kCodedWidth, .height = kCodedHeight});
    mmd::OwnTime(state, bed).MeasureCalls([&] { return encoder.Encode(surface); }, [&] { encoder.Take(); });
}
BENCHMARK(OwnTimeToEncode)->Apply(mmd::MeasurePictures);

/// The numbers that an interface gives to the encoder properties set here.
struct Properties {
    uint32_t width, height, picture;
};

/// The same on newer engines, where a picture takes three calls: name the source, encode it, and collect the
/// result.
void OwnTimeToEncodeByProperties(benchmark::State& state, sim::PropertyEncoder::Interface number,
                                 const Properties& properties) {
    sim::Testbed bed({.chip = sim::kChip146});
    sim::Dx9Device& device = bed.OpenDx9();
    sim::PropertyEncoder encoder(device, number);
    const sim::SurfaceHandle surface = device.CreateSurface({.width = kCodedWidth, .height = kCodedHeight});
    encoder.Set(properties.width, kCodedWidth);
    encoder.Set(properties.height, kCodedHeight);
    encoder.SetState(sim::PropertyEncoder::kRunning);
    mmd::OwnTime(state, bed)
        .MeasureCalls(
            [&] {
                encoder.SetSurface(properties.picture, surface);
                return encoder.Encode();
            },
            [&] {
                while (encoder.Poll()) {
                }
            });
}
using H264 = mmd::H264Property;
using Hevc = mmd::Hevc102Property;
using Interface = sim::PropertyEncoder::Interface;
BENCHMARK_CAPTURE(OwnTimeToEncodeByProperties, H264, Interface::H264,
                  {H264::kWidth, H264::kHeight, H264::kInputPicture})
    ->Apply(mmd::MeasurePictures);
BENCHMARK_CAPTURE(OwnTimeToEncodeByProperties, Hevc, Interface::Hevc,
                  {Hevc::kWidth, Hevc::kHeight, Hevc::kInputPicture})
    ->Apply(mmd::MeasurePictures);

}  // namespace
