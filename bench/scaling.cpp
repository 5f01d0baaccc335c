#include <benchmark/benchmark.h>
#include <libyuv/scale.h>
#include <vector>

#include "bench/measured_call.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/scaling/polyphase_scaler.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

struct Scaling {
    Scaling(uint32_t width, uint32_t height) {
        CreateSurface(device, source, width, height, SurfaceFormat::NV12, PictureRequest(false));
        CreateSurface(device, target, width, height, SurfaceFormat::NV12, PictureRequest(false));
    }
    Status Record(float width) {
        const SurfaceRect to{0, 0, width, static_cast<float>(target->GetHeight() / 2)};
        return scaler.Scale(*target, *source, to, WholeRect(*source), ScalerFilter::Taps88);
    }

    sim::Testbed bed{};
    GpuDevice& device = *bed.OpenDx9().Library();
    PolyphaseScaler scaler{device};
    OwnedSurface source, target;
};

/// Measures the library's CPU time for scaling a picture: of the same size as the last one (0), or of a new
/// size (1). The GPU's work isn't counted.
void BM_RecordScaling(benchmark::State& state) {
    constexpr int kPictures = 50;
    Scaling scaling(640, 360);
    scaling.Record(320);
    for (auto _ : state) {
        scaling.bed.gpu.Hold();
        for (int i = 0; i < kPictures; ++i) {
            const auto width = static_cast<float>(state.range(0) == 0 ? 320 : 280 + i);
            if (!Works(state, [&] { return scaling.Record(width); })) return;
        }
        state.PauseTiming();
        scaling.device.MainWriter()->SubmitCommitted();
        scaling.bed.gpu.Release();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kPictures);
}
BENCHMARK(BM_RecordScaling)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

/// The simulated GPU shrinks a picture to half its size, with filters of eight taps in each direction.
void BM_SimulatedScaler(benchmark::State& state) {
    Scaling scaling(1920, 1080);
    for (auto _ : state) {
        Works(state, [&] { return scaling.Record(960); });
        scaling.device.MainWriter()->SubmitCommitted();
    }
}
BENCHMARK(BM_SimulatedScaler)->MeasureProcessCPUTime()->Unit(benchmark::kMillisecond);

/// For comparison, a CPU library does the same with its best filter.
void BM_CpuScaler(benchmark::State& state) {
    constexpr int kWidth = 1920, kHeight = 1080;
    const std::vector<uint8_t> source(kWidth * kHeight * 3 / 2, 100);
    std::vector<uint8_t> target(source.size() / 4);
    uint8_t* const chroma = &target[kWidth * kHeight / 4];
    for (auto _ : state)
        libyuv::NV12Scale(source.data(), kWidth, &source[kWidth * kHeight], kWidth, kWidth, kHeight,
                          target.data(), kWidth / 2, chroma, kWidth / 2, kWidth / 2, kHeight / 2,
                          libyuv::kFilterBox);
}
BENCHMARK(BM_CpuScaler)->Unit(benchmark::kMillisecond);

}  // namespace
