#include <benchmark/benchmark.h>
#include <functional>

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/cadence_detector.h"
#include "videoproc/features/enhance/deint_stage.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/legacy_detail_enhancer.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/enhance/temporal_blend.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

struct Restoration {
    Restoration() {
        for (OwnedSurface* const surface : {&pictures[0], &pictures[1], &pictures[2], &target})
            CreateSurface(device, *surface, 640, 360, SurfaceFormat::NV12);
        for (size_t i = 0; i < window.fields.size(); ++i)
            window.fields[i] =
                pictures[i / 2]->GetPlane(i % 2 == 0 ? PlaneRole::TopField : PlaneRole::BottomField);
    }
    EnhancementStep Step() { return {*target, *pictures[0], WholeRect(*target)}; }

    sim::Testbed bed{{.chip = sim::kChip130}};
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    std::array<OwnedSurface, 3> pictures;
    OwnedSurface target;
    FieldWindow window;
};

/// What the library does for one picture; the GPU's work isn't counted.
void Record(benchmark::State& state, Restoration& work, const std::function<void()>& record) {
    constexpr int kPictures = 20;
    record();
    work.device.MainWriter()->SubmitAndTime();
    for (auto _ : state) {
        work.bed.gpu.Hold();
        for (int i = 0; i < kPictures; ++i) record();
        state.PauseTiming();
        work.device.MainWriter()->SubmitAndTime();
        work.bed.gpu.Release();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * kPictures);
}

void BM_RecordDeinterlacing(benchmark::State& state) {
    Restoration work;
    DeintStage stage(work.device);
    const auto mode = static_cast<DeintMode>(state.range(0));
    Record(state, work, [&] { stage.Deinterlace(mode, *work.target, work.window); });
}
BENCHMARK(BM_RecordDeinterlacing)->DenseRange(1, 5)->Unit(benchmark::kMicrosecond);

void BM_RecordDenoising(benchmark::State& state) {
    Restoration work;
    Denoiser denoiser(work.device);
    Record(state, work, [&] { denoiser.DenoiseFrame(*work.pictures[0], {.isOn = true, .level = 0.64f}); });
}
BENCHMARK(BM_RecordDenoising)->Unit(benchmark::kMicrosecond);

template <typename Stage>
void RecordStage(benchmark::State& state, const std::function<void(Stage&)>& use) {
    Restoration work;
    Stage stage(work.device);
    use(stage);
    Record(state, work, [&] { stage.Run(work.Step()); });
}

void BM_RecordDetail(benchmark::State& state) {
    RecordStage<DetailEnhancer>(state, [](auto& stage) { stage.Use({.limits = {0.04f, 0.3f, 0.5f, 4}}); });
}
BENCHMARK(BM_RecordDetail)->Unit(benchmark::kMicrosecond);

void BM_RecordMosquitoNoise(benchmark::State& state) {
    RecordStage<MosquitoNoiseReducer>(state, [](auto& stage) { stage.Use(50, 0); });
}
BENCHMARK(BM_RecordMosquitoNoise)->Unit(benchmark::kMicrosecond);

void BM_RecordSuperResolution(benchmark::State& state) {
    Restoration work;
    SuperResolution feature(work.device);
    Record(state, work, [&] { feature.Enhance(*work.target, {.bands = FindDetailBands(5, 640, 1)}); });
}
BENCHMARK(BM_RecordSuperResolution)->Unit(benchmark::kMicrosecond);

void BM_RecordOlderDetail(benchmark::State& state) {
    RecordStage<LegacyDetailEnhancer>(state, [](auto& stage) {
        stage.Use(0.5f, {.removesRinging = true, .removesBlocks = true, .ringing = 0.5f, .blocks = 0.5f});
    });
}
BENCHMARK(BM_RecordOlderDetail)->Unit(benchmark::kMicrosecond);

void BM_RecordDenoisedFields(benchmark::State& state) {
    Restoration work;
    Denoiser denoiser(work.device);
    SurfaceView* const same = work.window.At(0);
    Record(state, work, [&] {
        FieldWindow window = work.window;
        window.At(-1) = same;  // each window follows the one before
        denoiser.DenoiseFields(window, {.isOn = true, .level = 0.64f});
    });
}
BENCHMARK(BM_RecordDenoisedFields)->Unit(benchmark::kMicrosecond);

void BM_RecordBlockDenoising(benchmark::State& state) {
    Restoration work;
    BlockDenoiser denoiser(work.device);
    OwnedSurface vectors;
    KeepSurface(work.device, vectors, 8 * 40 * 23, 1);
    const BlockMotion motion{*vectors->MainPlane(), 40};
    Record(state, work,
           [&] { denoiser.Denoise(*work.target, *work.pictures[0], FindBlockWeights(0.5f), &motion); });
}
BENCHMARK(BM_RecordBlockDenoising)->Unit(benchmark::kMicrosecond);

void BM_RecordTemporalBlend(benchmark::State& state) {
    Restoration work;
    TemporalBlend blend(work.device);
    Record(state, work, [&] { blend.Blend(*work.target, 0.5f); });
}
BENCHMARK(BM_RecordTemporalBlend)->Unit(benchmark::kMicrosecond);

/// Film detection reads what the GPU counted, so this one can't be held.
void BM_DetectCadence(benchmark::State& state) {
    Restoration work;
    CadenceDetector detector(work.device);
    for (auto _ : state) detector.Detect(work.window);
}
BENCHMARK(BM_DetectCadence)->Unit(benchmark::kMicrosecond);

}  // namespace
