#include <benchmark/benchmark.h>
#include <memory>

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/enhance/chroma_remapper.h"
#include "videoproc/features/enhance/color_enhancer.h"
#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/features/enhance/dynamic_contrast.h"
#include "videoproc/features/enhance/dynamic_contrast_variant.h"
#include "videoproc/features/enhance/gamma_corrector.h"
#include "videoproc/features/enhance/histogram_contrast.h"
#include "videoproc/features/enhance/holistic/blockiness_analyzer.h"
#include "videoproc/features/enhance/holistic/ha_stage.h"
#include "videoproc/features/enhance/holistic/low_detail_mnr.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/launchers/plane_part.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

/// What the library does for one picture. The GPU is held, so that its work isn't counted.
template <typename Feature, typename Show>
void RecordFeature(benchmark::State& state, const sim::Chip& chip, Show show) {
    constexpr int kPictures = 20;
    sim::Testbed bed({.chip = chip});
    MmdDeviceBase& device = *bed.OpenDx9().Library();
    OwnedSurface source, target;
    CreateSurface(device, source, 640, 360, SurfaceFormat::NV12);
    CreateSurface(device, target, 640, 360, SurfaceFormat::NV12);
    const SurfaceRect all = WholeRect(*source);
    {
        Feature feature(device);
        for (int i = 0; i < 2; ++i) show(feature, *target, *source, all);
        for (auto _ : state) {
            bed.gpu.Hold();
            for (int i = 0; i < kPictures; ++i) show(feature, *target, *source, all);
            state.PauseTiming();
            device.MainWriter()->SubmitAndTime();
            bed.gpu.Release();
            state.ResumeTiming();
        }
    }
    source.reset();
    target.reset();
    state.SetItemsProcessed(state.iterations() * kPictures);
}

void BM_RecordDynamicContrast(benchmark::State& state) {
    RecordFeature<DynamicContrast>(state, sim::kChip130, [](auto& f, auto& to, auto& from, auto& all) {
        f.Process(to, from, all, DynamicContrastSettings{});
    });
}
BENCHMARK(BM_RecordDynamicContrast)->Unit(benchmark::kMicrosecond);

void BM_RecordDelayedContrast(benchmark::State& state) {
    RecordFeature<DynamicContrastVariant>(state, sim::kChip130, [](auto& f, auto& to, auto& from, auto& all) {
        f.Process(to, from, all, DynamicContrastVariantSettings{.noiseLevel = 0.6f});
    });
}
BENCHMARK(BM_RecordDelayedContrast)->Unit(benchmark::kMicrosecond);

/// Draws, and reads the histogram of the picture before: that has to wait for the GPU here.
void BM_RecordHistogramContrast(benchmark::State& state) {
    RecordFeature<HistogramContrast>(state, sim::kChip120, [](auto& f, auto& to, auto& from, auto& all) {
        f.Process(to, from, all, HistogramContrastSettings{.adjustsContrast = true});
    });
}
BENCHMARK(BM_RecordHistogramContrast)->Unit(benchmark::kMicrosecond);

void BM_RecordColorEnhancer(benchmark::State& state) {
    const ColorEnhancerSettings settings{.sectors = MakeUniformSectors(1.2f), .skin = 1};
    RecordFeature<ColorEnhancer>(state, sim::kChip130, [&](auto& f, auto& to, auto& from, auto& all) {
        f.Process(to, from, all, settings);
    });
}
BENCHMARK(BM_RecordColorEnhancer)->Unit(benchmark::kMicrosecond);

/// These have no state of their own.
struct Stateless {
    explicit Stateless(MmdDeviceBase&) {}
};

void BM_RecordGamma(benchmark::State& state) {
    const CscMatrix toRgb(ColourConversion::Bt709ToRgb);
    RecordFeature<Stateless>(state, sim::kChip130, [&](auto&, auto& to, auto& from, auto&) {
        CorrectGamma(to, from, toRgb, 0.8f);
    });
}
BENCHMARK(BM_RecordGamma)->Unit(benchmark::kMicrosecond);

void BM_RecordColourControls(benchmark::State& state) {
    RecordFeature<Stateless>(state, sim::kChip130, [](auto&, auto& to, auto& from, auto& all) {
        AdjustColours(to, from, all, all, {.brightness = 10});
    });
}
BENCHMARK(BM_RecordColourControls)->Unit(benchmark::kMicrosecond);

void BM_RecordChromaCorrection(benchmark::State& state) {
    RecordFeature<Stateless>(state, sim::kChip130, [](auto&, auto& to, auto& from, auto& all) {
        const HwSurface &chroma = *FindPlane(from, 1), &newChroma = *FindPlane(to, 1);
        CorrectChroma(newChroma, *from.MainPlane(), chroma, FindPlanePart(chroma, newChroma, all), 5);
    });
}
BENCHMARK(BM_RecordChromaCorrection)->Unit(benchmark::kMicrosecond);

void BM_RecordColourTable(benchmark::State& state) {
    RecordFeature<ChromaRemapper>(state, sim::kChip110, [](auto& f, auto& to, auto& from, auto& all) {
        f.Run({to, from, all});
    });
}
BENCHMARK(BM_RecordColourTable)->Unit(benchmark::kMicrosecond);

void BM_RecordDeblocking(benchmark::State& state) {
    RecordFeature<HaBlockinessAnalyzer>(state, sim::kChip130, [](auto& f, auto& to, auto& from, auto& all) {
        f.Analyze(from, all, 0.5f);
        f.Run(to, from, all);
    });
}
BENCHMARK(BM_RecordDeblocking)->Unit(benchmark::kMicrosecond);

void BM_RecordNoiseAroundEdges(benchmark::State& state) {
    RecordFeature<HaLowDetailMnr>(state, sim::kChip130, [](auto& f, auto& to, auto& from, auto& all) {
        f.Estimate(from, all, {.removesNoise = true, .strength = 0.6f});
        f.Apply(to, from, all);
    });
}
BENCHMARK(BM_RecordNoiseAroundEdges)->Unit(benchmark::kMicrosecond);

void BM_RecordContours(benchmark::State& state) {
    RecordFeature<HaStage>(state, sim::kChip130,
                           [](auto& f, auto& to, auto& from, auto& all) { f.Run(to, from, all, 50); });
}
BENCHMARK(BM_RecordContours)->Unit(benchmark::kMicrosecond);

}  // namespace
