/*
 * Measures the library's stages that restore video, such as deinterlacing, denoising and detail
 * enhancement, on surfaces of 1920 x 1080 pixels. Each benchmark builds a Restoration, which holds
 * a simulated computer, its device and the surfaces, and then a stage on that device. Its callback
 * records the stage's commands, and Send submits them after each call. Most go through Record,
 * which leaves the timing to OwnTime; one measures the simulated GPU's work as well.
 */
#include <benchmark/benchmark.h>
#include <functional>

#include "bench/own_time.h"
#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "simulator/host/testbed.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/drawn_detail_enhancer.h"
#include "videoproc/features/enhance/fields/cadence_detector.h"
#include "videoproc/features/enhance/fields/deint_stage.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhance/super_resolution.h"
#include "videoproc/features/enhance/temporal_blend.h"
#include "videoproc/scaling/surface_blit.h"

namespace {

using namespace mmd;

// The order of the members matters: `device` refers to something that `bed` owns, so it is
// initialised after it, and the surfaces are destroyed before the bed.
struct Restoration {
    explicit Restoration(const sim::Chip& chip = sim::kChip130) : bed{{.chip = chip}} {
        for (OwnedSurface* const surface : {&pictures[0], &pictures[1], &pictures[2], &target})
            CreateSurface(device, *surface, 1920, 1080, SurfaceFormat::NV12, PictureRequest(false));
        // The window points to planes of the pictures, so they have to be created first.
        window = WindowFrom(0);
    }
    /// Consecutive fields from number `field` on. They are numbered through all pictures, which repeat
    /// endlessly.
    FieldWindow WindowFrom(size_t field) const {
        // Even numbers are top fields and odd ones bottom fields, two to a picture. Field 3 is the
        // bottom field of picture 1, and field 6 is the top field of picture 0 again.
        FieldWindow next{.isOdd = field % 2 != 0};
        for (SurfaceView*& view : next.fields) {
            view = pictures[field / 2 % pictures.size()]->GetPlane(field % 2 == 0 ? PlaneRole::TopField
                                                                                  : PlaneRole::BottomField);
            ++field;
        }
        return next;
    }
    // The caller records while it evaluates the argument, so the commands are complete before they
    // are submitted here. The status passes through unchanged, and even a failed recording is
    // followed by a submission.
    Status Send(Status recorded) {
        device.MainWriter()->SubmitCommitted();
        return recorded;
    }
    EnhancementStep Step() { return {*target, *pictures[0], WholeRect(*target)}; }

    sim::Testbed bed;
    GpuDevice& device = *bed.OpenDx9().Library();
    std::array<OwnedSurface, 3> pictures;
    OwnedSurface target;
    FieldWindow window;
};

// `record` must only record commands; Send submits them within the same measured call.
void Record(benchmark::State& state, Restoration& work, const std::function<Status()>& record) {
    OwnTime(state, work.bed).Measure([&] { return work.Send(record()); });
}

void OwnTimeForDeinterlacing(benchmark::State& state) {
    Restoration work;
    DeintStage stage(work.device);
    // The benchmark's argument is the numeric value of the mode, so the range of 1 to 5 below has
    // to match the values of DeintMode.
    const auto mode = static_cast<DeintMode>(state.range(0));
    Record(state, work, [&] { return stage.Deinterlace(mode, *work.target, work.window); });
}
BENCHMARK(OwnTimeForDeinterlacing)->DenseRange(1, 5)->Apply(MeasurePictures);

/// Measures how long the simulated GPU takes for these programs.
void BM_SimulatedDeinterlacing(benchmark::State& state) {
    Restoration work;
    DeintStage stage(work.device);
    const auto mode = static_cast<DeintMode>(state.range(0));
    for (auto _ : state)
        Works(state, [&] { return work.Send(stage.Deinterlace(mode, *work.target, work.window)); });
}
// Counts the CPU time of the whole process, so that work on threads other than the benchmark's own
// is included.
BENCHMARK(BM_SimulatedDeinterlacing)
    ->DenseRange(1, 5)
    ->MeasureProcessCPUTime()
    ->Unit(benchmark::kMillisecond);

void OwnTimeForDenoising(benchmark::State& state) {
    Restoration work;
    Denoiser denoiser(work.device);
    Record(state, work, [&] {
        denoiser.DenoiseFrame(*work.pictures[0], {.isOn = true, .level = 0.64f});
        return Status::Ok;
    });
}
BENCHMARK(OwnTimeForDenoising)->Apply(MeasurePictures);

// Stage must be constructible from a device and have a Run that takes an EnhancementStep. `use`
// sets the stage up once, before the measurement, so its cost doesn't count.
template <typename Stage>
void RecordStage(benchmark::State& state, const std::function<void(Stage&)>& use,
                 const sim::Chip& chip = sim::kChip130) {
    Restoration work(chip);
    Stage stage(work.device);
    use(stage);
    Record(state, work, [&] { return stage.Run(work.Step()); });
}

void OwnTimeForDetail(benchmark::State& state) {
    RecordStage<DetailEnhancer>(state, [](auto& stage) { stage.Use({.limits = {0.04f, 0.3f, 0.5f, 4}}); });
}
BENCHMARK(OwnTimeForDetail)->Apply(MeasurePictures);

void OwnTimeForMosquitoNoise(benchmark::State& state) {
    RecordStage<MosquitoNoiseReducer>(state, [](auto& stage) { stage.Use(50, 0); });
}
BENCHMARK(OwnTimeForMosquitoNoise)->Apply(MeasurePictures);

void OwnTimeForSuperResolution(benchmark::State& state) {
    Restoration work;
    // This feature gets only the target, without a source picture, so it doesn't fit RecordStage.
    // FindDetailBands is called inside the callback, so its time counts.
    SuperResolution feature(work.device);
    Record(state, work,
           [&] { return feature.Enhance(*work.target, {.bands = FindDetailBands(5, 1920, 1)}); });
}
BENCHMARK(OwnTimeForSuperResolution)->Apply(MeasurePictures);

// Runs on another chip than the default one of RecordStage, with a drawn variant of the detail
// stage.
void OwnTimeForOlderDetail(benchmark::State& state) {
    RecordStage<DrawnDetailEnhancer>(
        state,
        [](auto& stage) {
            stage.Use(0.5f, {.removesRinging = true, .removesBlocks = true, .ringing = 0.5f, .blocks = 0.5f});
        },
        sim::kChip110);
}
BENCHMARK(OwnTimeForOlderDetail)->Apply(MeasurePictures);

void OwnTimeForDenoisedFields(benchmark::State& state) {
    Restoration work;
    Denoiser denoiser(work.device);
    size_t field = 0;
    Record(state, work, [&] {
        // Moves on by one field per call, so windows begin with a top and a bottom field in turn.
        // After six calls the three pictures start over.
        FieldWindow window = work.WindowFrom(field++);
        return denoiser.DenoiseFields(window, {.isOn = true, .level = 0.64f});
    });
}
BENCHMARK(OwnTimeForDenoisedFields)->Apply(MeasurePictures);

void OwnTimeForBlockDenoising(benchmark::State& state) {
    Restoration work;
    BlockDenoiser denoiser(work.device);
    // One row of 8 * 40 * 23 = 7360 pixels. The same 40 is passed on to BlockMotion below.
    OwnedSurface vectors;
    EnsureSurface(work.device, vectors, 8 * 40 * 23, 1, SurfaceFormat::XRGB8888, false);
    // The callback passes this by address, so it is built once and has to live until Record
    // returns.
    const BlockMotion motion{*vectors->MainPlane(), 40, *work.pictures[0]->MainPlane()};
    Record(state, work, [&] {
        return denoiser.Denoise(*work.target, *work.pictures[0], FindBlockWeights(0.5f), &motion);
    });
}
BENCHMARK(OwnTimeForBlockDenoising)->Apply(MeasurePictures);

void OwnTimeForTemporalBlend(benchmark::State& state) {
    Restoration work(sim::kChip110);
    TemporalBlend blend(work.device);
    Record(state, work, [&] { return blend.Blend(*work.target, 0.5f); });
}
BENCHMARK(OwnTimeForTemporalBlend)->Apply(MeasurePictures);

void OwnTimeForFilmDetection(benchmark::State& state) {
    Restoration work;
    // A single detector sees all windows in order, so each call continues the sequence of fields
    // of the one before.
    CadenceDetector detector(work.device);
    size_t field = 0;
    Record(state, work, [&] {
        detector.Detect(work.WindowFrom(field++));
        return Status::Ok;
    });
}
BENCHMARK(OwnTimeForFilmDetection)->Apply(MeasurePictures);

}  // namespace
