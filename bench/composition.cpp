#include <benchmark/benchmark.h>

#include "gpu/packet_writer.h"
#include "gpu/video_surface.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/device/compose_step.h"

namespace {

using namespace mmd;

/// A video with planes that overlap in steps.
void BM_ComposeFrame(benchmark::State& state) {
    constexpr uint32_t kWidth = 64, kHeight = 64;
    sim::Testbed bed({.chip = sim::kChip130});
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    OwnedSurface video, plane, target;
    CreateSurface(device, video, kWidth, kHeight, SurfaceFormat::NV12);
    CreateSurface(device, plane, kWidth, kHeight, SurfaceFormat::ARGB8888);
    CreateSurface(device, target, kWidth, kHeight, SurfaceFormat::ARGB8888);
    std::vector<PcomLayer> layers;
    for (int32_t i = 0; i < state.range(0); ++i)
        layers.push_back({.kind = i == 0 ? PcomLayer::Kind::Video : PcomLayer::Kind::Plane,
                          .surface = i == 0 ? video.get() : plane.get(),
                          .source = {0, 0, kWidth, kHeight},
                          .destination = {5 * i, 5 * i, i == 0 ? 64 : 5 * i + 24, i == 0 ? 64 : 5 * i + 24}});
    const auto compositor = MakeCompositor(device, state.range(1) != 0);
    for (auto _ : state) {
        if (compositor->Draw(MakeComposeSteps(layers, {*target}, *compositor)) != Status::Ok)
            state.SkipWithError("refused");
        state.PauseTiming();
        device.MainWriter()->SubmitAndTime();
        state.ResumeTiming();
    }
}
BENCHMARK(BM_ComposeFrame)->ArgNames({"layers", "kernels"})->ArgsProduct({{1, 4, 7}, {0, 1}});

}  // namespace
