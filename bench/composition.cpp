/*
 * Times the drawing of a video with a growing stack of small planes on top, into one target. The
 * surfaces, the layers and the compositor are made once, before the measurement, while the compose
 * steps are made anew for each picture, then drawn and submitted. The two arguments are the number
 * of layers and a switch for the kind of compositor.
 */
#include <benchmark/benchmark.h>

#include "bench/own_time.h"
#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/device/compose_step.h"

namespace {

using namespace mmd;

/// A video with planes that overlap in steps.
void OwnTimeToCompose(benchmark::State& state) {
    // Planes that follow each other overlap by 400 x 400 pixels. The sixth and last one ends at 80
    // * 6 + 480 = 960, still inside the video.
    constexpr int32_t kWidth = 1920, kHeight = 1080, kPlane = 480, kStep = 80;
    sim::Testbed bed({.chip = sim::kChip130});
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    OwnedSurface video, plane, target;
    CreateSurface(device, video, kWidth, kHeight, SurfaceFormat::NV12);
    CreateSurface(device, plane, kPlane, kPlane, SurfaceFormat::ARGB8888);
    CreateSurface(device, target, kWidth, kHeight, SurfaceFormat::ARGB8888);
    std::vector<PcomLayer> layers{{.kind = PcomLayer::Kind::Video,
                                   .surface = video.get(),
                                   .source = {0, 0, kWidth, kHeight},
                                   .destination = {0, 0, kWidth, kHeight}}};
    // Counting starts at 1 because the video is the first layer: 4 layers are the video and three
    // planes, which all show the same surface.
    for (int32_t i = 1; i < state.range(0); ++i)
        layers.push_back({.kind = PcomLayer::Kind::Plane,
                          .surface = plane.get(),
                          .source = {0, 0, kPlane, kPlane},
                          .destination = {kStep * i, kStep * i, kStep * i + kPlane, kStep * i + kPlane}});
    const auto compositor = MakeCompositor(device, state.range(1) != 0);
    OwnTime(state, bed, kWidth * kHeight * 4).Measure([&] {
        if (compositor->Draw(MakeComposeSteps(layers, {*target}, *compositor)) != Status::Ok)
            state.SkipWithError("refused");
        device.MainWriter()->SubmitAndTime();
    });
}
BENCHMARK(OwnTimeToCompose)
    ->ArgNames({"layers", "kernels"})
    ->ArgsProduct({{1, 4, 7}, {0, 1}})
    ->Apply(MeasurePictures);

}  // namespace
