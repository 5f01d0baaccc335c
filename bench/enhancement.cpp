/*
 * Measures the library's CPU time for single enhancement and color steps on a 1920x1080 NV12
 * picture. Each benchmark gives `OwnTimeOf` a feature type, a chip and a callable that processes
 * one picture; the template builds the device, the surfaces and the feature, and passes the last
 * two to the callable for each picture. The status goes back to `OwnTime`, which reports the
 * benchmark as failed unless it is Ok. One feature object serves a whole run, so whatever it keeps
 * between pictures carries over.
 */
#include <benchmark/benchmark.h>

#include "bench/own_time.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/enhance/chroma_remapper.h"
#include "videoproc/features/enhance/color_enhancer.h"
#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/features/enhance/contrast/combined_enhancer.h"
#include "videoproc/features/enhance/contrast/dynamic_contrast.h"
#include "videoproc/features/enhance/contrast/histogram_contrast.h"
#include "videoproc/features/enhance/gamma_corrector.h"
#include "videoproc/features/enhance/holistic/debander.h"
#include "videoproc/features/enhance/holistic/deblocker.h"
#include "videoproc/features/enhance/holistic/edge_noise_remover.h"
#include "videoproc/features/enhance/proc_amp.h"
#include "videoproc/passes/plane_part.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

template <typename Feature, typename Show>
void OwnTimeOf(benchmark::State& state, const sim::Chip& chip, Show show) {
    // The testbed comes first because the device is obtained from it. The feature and the surfaces
    // are then destroyed before it, in reverse order.
    sim::Testbed bed({.chip = chip});
    GpuDevice& device = *bed.OpenDx9().Library();
    OwnedSurface source, target;
    CreateSurface(device, source, 1920, 1080, SurfaceFormat::NV12, PictureRequest(false));
    CreateSurface(device, target, 1920, 1080, SurfaceFormat::NV12, PictureRequest(false));
    const SurfaceRect all = WholeRect(*source);
    Feature feature(device);
    OwnTime(state, bed).Measure([&] {
        const Status status = show(feature, *target, *source, all);
        // `OwnTime` reports an error if the picture it counts sends no dwords, so submitting is
        // part of the measured call. It happens even after a failure, whose status is returned
        // afterwards.
        device.MainWriter()->SubmitCommitted();
        return status;
    });
}

void OwnTimeForDynamicContrast(benchmark::State& state) {
    OwnTimeOf<DynamicContrast>(state, sim::kChip130, [](auto& f, auto& to, auto& from, auto& all) {
        return f.Process(to, from, all, DynamicContrastSettings{});
    });
}
BENCHMARK(OwnTimeForDynamicContrast)->Apply(MeasurePictures);

void OwnTimeForDelayedContrast(benchmark::State& state) {
    OwnTimeOf<CombinedEnhancer>(state, sim::kChip130, [](auto& f, auto& to, auto& from, auto& all) {
        return f.Process(to, from, all, CombinedEnhancerSettings{.noiseLevel = 0.6f});
    });
}
BENCHMARK(OwnTimeForDelayedContrast)->Apply(MeasurePictures);

/// Measures a feature that draws a picture and reads the histogram of the previous one.
void OwnTimeForHistogramContrast(benchmark::State& state) {
    // The measured pictures do have a previous one: `OwnTime` runs 40 pictures before it counts or
    // times any.
    OwnTimeOf<HistogramContrast>(state, sim::kChip120, [](auto& f, auto& to, auto& from, auto& all) {
        return f.Process(to, from, all, HistogramContrastSettings{.adjustsContrast = true});
    });
}
BENCHMARK(OwnTimeForHistogramContrast)->Apply(MeasurePictures);

void OwnTimeForColorEnhancer(benchmark::State& state) {
    // Built once out here, so that making the sectors isn't measured.
    const ColorEnhancerSettings settings{.sectors = MakeUniformSectors(1.2f), .skin = 1};
    OwnTimeOf<ColorEnhancer>(state, sim::kChip130, [&](auto& f, auto& to, auto& from, auto& all) {
        return f.Process(to, from, all, settings);
    });
}
BENCHMARK(OwnTimeForColorEnhancer)->Apply(MeasurePictures);

/// Features that keep no state between pictures.
struct Stateless {
    // `OwnTimeOf` constructs its feature from a device. Accepting and ignoring one lets plain
    // functions use the same template.
    explicit Stateless(GpuDevice&) {}
};

void OwnTimeForGamma(benchmark::State& state) {
    const CscMatrix toRgb(ColorConversion::Bt709ToRgb);
    OwnTimeOf<Stateless>(state, sim::kChip130, [&](auto&, auto& to, auto& from, auto&) {
        return CorrectGamma(to, from, toRgb, 0.8f);
    });
}
BENCHMARK(OwnTimeForGamma)->Apply(MeasurePictures);

void OwnTimeForColorControls(benchmark::State& state) {
    OwnTimeOf<Stateless>(state, sim::kChip130, [](auto&, auto& to, auto& from, auto& all) {
        return AdjustColors(to, from, all, all, {.brightness = 10});
    });
}
BENCHMARK(OwnTimeForColorControls)->Apply(MeasurePictures);

void OwnTimeForChromaCorrection(benchmark::State& state) {
    OwnTimeOf<Stateless>(state, sim::kChip130, [](auto&, auto& to, auto& from, auto& all) {
        // NV12 keeps its interleaved chroma in plane 1 at half the width and height, 960x540 here,
        // so the picture's rectangle has to be converted for that plane. Both surfaces must have a
        // second plane, because the pointers are dereferenced directly.
        const HwSurface &chroma = *FindPlane(from, 1), &newChroma = *FindPlane(to, 1);
        return CorrectChroma(newChroma, *from.MainPlane(), chroma, FindPlanePart(chroma, newChroma, all), 5);
    });
}
BENCHMARK(OwnTimeForChromaCorrection)->Apply(MeasurePictures);

void OwnTimeForColorTable(benchmark::State& state) {
    OwnTimeOf<ChromaRemapper>(state, sim::kChip110, [](auto& f, auto& to, auto& from, auto& all) {
        // The table is chosen again for each picture, so the time covers `Use` as well as `Run`.
        f.Use({Shader::TouchWhites, {}, {0.5859375f, 0.75f, 0.2f, 0.6f, 0.7f}});
        return f.Run({to, from, all});
    });
}
BENCHMARK(OwnTimeForColorTable)->Apply(MeasurePictures);

void OwnTimeForDeblocking(benchmark::State& state) {
    OwnTimeOf<Deblocker>(state, sim::kChip130, [](auto& f, auto& to, auto& from, auto& all) {
        // The strength goes to the analysis, not to `Run`. If the analysis fails, `Run` is skipped
        // and the benchmark reports the failure.
        const Status status = f.Analyze(from, all, 0.5f);
        return status == Status::Ok ? f.Run(to, from, all) : status;
    });
}
BENCHMARK(OwnTimeForDeblocking)->Apply(MeasurePictures);

void OwnTimeForNoiseAroundEdges(benchmark::State& state) {
    OwnTimeOf<EdgeNoiseRemover>(state, sim::kChip130, [](auto& f, auto& to, auto& from, auto& all) {
        // The settings go to the estimate alone, so it has to succeed before `Apply` can follow.
        const Status status = f.Estimate(from, all, {.removesNoise = true, .strength = 0.6f});
        return status == Status::Ok ? f.Apply(to, from, all) : status;
    });
}
BENCHMARK(OwnTimeForNoiseAroundEdges)->Apply(MeasurePictures);

void OwnTimeForContours(benchmark::State& state) {
    OwnTimeOf<Debander>(state, sim::kChip130,
                        [](auto& f, auto& to, auto& from, auto& all) { return f.Run(to, from, all, {50}); });
}
BENCHMARK(OwnTimeForContours)->Apply(MeasurePictures);

}  // namespace
