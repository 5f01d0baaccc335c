#include <algorithm>
#include <array>
#include <cstring>

#include "gpu/surface_lock.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/enhance/cadence_detector.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/enhance/detail_enhancer.h"
#include "videoproc/features/enhance/five_field_deinterlacer.h"
#include "videoproc/features/enhance/legacy_detail_enhancer.h"
#include "videoproc/features/enhance/mosquito_noise_reducer.h"
#include "videoproc/features/enhance/noise_estimator.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/scaling/bicubic_scaler.h"

// The steps of features that make pictures better. Surfaces and words come in the order of each program.

namespace mmd {
namespace {

const HwSurface& LumaOf(const Job& job, size_t surface) { return *FindPlane(job[surface], 0); }
SurfaceRect WholeOf(const HwSurface& plane) {
    return {0, 0, static_cast<float>(plane.width), static_cast<float>(plane.height)};
}
bool HaveChroma(const Job& job, std::initializer_list<size_t> surfaces) {
    return std::ranges::all_of(surfaces,
                               [&](size_t surface) { return FindPlane(job[surface], 1) != nullptr; });
}

/// Takes floats out of a surface.
Status ReadNumbers(VideoSurface& surface, std::span<float> numbers) {
    const SurfaceLock lock(surface, VideoSurface::kReadOnly);
    if (lock.Result() != Status::Ok) return lock.Result();
    if (lock.Bytes().size() < numbers.size_bytes()) return Status::Failed;
    std::memcpy(numbers.data(), lock.Bytes().data(), numbers.size_bytes());
    return Status::Ok;
}

/// The target, the picture and the one before, which the first of both jobs also changes.
Status DenoisePicture(const Job& job) {
    constexpr uint32_t kKeepsHistory = 31;
    Status status = Status::Ok;
    for (size_t i = 0; i < 2 && status == Status::Ok; ++i) {
        const HwSurface *const target = FindPlane(job[0], i), *const current = FindPlane(job[1], i),
                               *const last = FindPlane(job[2], i);
        if (!target && i != 0) break;
        if (!current || !last) return Status::Failed;
        const bool keeps = job.id == kKeepsHistory;
        status = DrawDenoised(
            job.device, {keeps ? *last : *target, *current, *last, keeps ? target : nullptr}, job.Number(0));
    }
    return status;
}

Status EnhanceDetail(const Job& job) {
    constexpr uint32_t kOldProgram = 52;
    const HwSurface &target = LumaOf(job, 0), &source = LumaOf(job, 1);
    return DrawDetail(job.device, target, source, WholeOf(source), job.Number(0), job.id == kOldProgram);
}

// Artefacts by drawing.

Status JoinSmall(const Job& job) {
    return JoinSmallLuma(job.device, LumaOf(job, 0), {LumaOf(job, 1), LumaOf(job, 2), LumaOf(job, 3)},
                         {job.Number(0), job.Number(1), job.Number(2), job.Number(3), job.Number(4),
                          job.Number(5), job.Number(6)});
}
Status Halve(const Job& job) {
    constexpr uint32_t kFirst = 34;
    const auto run = job.id == kFirst ? HalveLuma : SmoothHalfLuma;
    return run(job.device, LumaOf(job, 0), LumaOf(job, 1), job.Number(0), job.Number(1));
}
Status FindSteps(const Job& job) { return FindBlockSteps(job.device, LumaOf(job, 0), LumaOf(job, 1)); }
Status LimitSteps(const Job& job) {
    return LimitBlockSteps(job.device, LumaOf(job, 0), LumaOf(job, 1), 0.0625f);
}

// Deinterlacing with five fields.

bool IsOdd(const Job& job) { return (job.words[0] & 0xFF) != 0; }

Status Spread(const Job& job) {
    constexpr uint32_t kLarge = 99;
    return SpreadField(job.device, LumaOf(job, 2), LumaOf(job, 0), LumaOf(job, 1), IsOdd(job),
                       job.id == kLarge);
}
Status JoinFiveFields(const Job& job) {
    constexpr uint32_t kLarge = 101;
    std::array<const HwSurface*, 5> fields;
    for (size_t i = 0; i < fields.size(); ++i) fields[i] = &LumaOf(job, i);
    return JoinLuma(job.device,
                    {fields, LumaOf(job, 5), LumaOf(job, 6), LumaOf(job, 7), LumaOf(job, 8), LumaOf(job, 9),
                     LumaOf(job, 10)},
                    job.words[0], job.id == kLarge);
}
Status JoinFieldChroma(const Job& job) {
    if (!HaveChroma(job, {0, 2, 3, 4})) return Status::Failed;
    const auto chroma = [&](size_t surface) -> const HwSurface& { return *FindPlane(job[surface], 1); };
    const HwSurface& motion = LumaOf(job, 1);
    return JoinChroma(job.device, {chroma(2), chroma(3), chroma(4), motion, chroma(0)},
                      motion.GetPitchInFormat(HwFormat::R32), IsOdd(job));
}
Status CountChanges(const Job& job) {
    return CountFieldChanges(job.device, LumaOf(job, 1), LumaOf(job, 2), LumaOf(job, 0), IsOdd(job));
}

// Noise.

Status ComparePictures(const Job& job) {
    return CompareLuma(job.device, LumaOf(job, 0), LumaOf(job, 1), LumaOf(job, 2));
}
Status SumLines(const Job& job) {
    return SumNoise(job.device, LumaOf(job, 0), LumaOf(job, 1), LumaOf(job, 2), LumaOf(job, 3));
}
Status FindLevel(const Job& job) {
    return FindNoiseLevel(job.device, LumaOf(job, 0), LumaOf(job, 1), job.words[0]);
}
Status FilterBlocks(const Job& job) {
    return DenoiseBlocks(job.device,
                         {LumaOf(job, 0), LumaOf(job, 1), LumaOf(job, 2), LumaOf(job, 3), LumaOf(job, 4),
                          LumaOf(job, 5), LumaOf(job, 6), LumaOf(job, 7)},
                         LumaOf(job, 0).width / 8, {job.words[0], job.words[1], job.words[2], job.words[3]});
}
Status SumBlocks(const Job& job) {
    const HwSurface &blocks = LumaOf(job, 0), &vectors = LumaOf(job, 1), &sum = LumaOf(job, 2),
                    &last = LumaOf(job, 3);
    return AverageBlocks(job.device, {blocks, blocks, blocks, vectors, blocks, blocks, last, sum},
                         job.words[0]);
}

// Detail and ringing by kernels.

Status FindDetails(const Job& job) {
    return FindDetail(job.device, LumaOf(job, 0), {LumaOf(job, 1), LumaOf(job, 2), LumaOf(job, 3)});
}
/// The second surface holds the filter.
Status FindFartherDetails(const Job& job) {
    constexpr uint32_t kSmall = 181;
    LogFilter filter;
    const Status status = ReadNumbers(job[1], filter);
    if (status != Status::Ok) return status;
    return FindDetail(job.device, LumaOf(job, 0), filter, {LumaOf(job, 2), LumaOf(job, 3), LumaOf(job, 4)},
                      job.id == kSmall);
}
Status AddDetails(const Job& job) {
    return AddDetail(job.device, LumaOf(job, 4), LumaOf(job, 0),
                     {LumaOf(job, 1), LumaOf(job, 2), LumaOf(job, 3)},
                     {job.Number(0), job.Number(1), job.Number(2), job.Number(3)});
}

Status FindRinging(const Job& job) {
    return DetectRinging(job.device, LumaOf(job, 0), {LumaOf(job, 1), LumaOf(job, 2), job.words[0]},
                         LumaOf(job, 3), job.words[1]);
}
Status BlurMaps(const Job& job) {
    RingingTable curve;
    const Status status = ReadNumbers(job[5], curve);
    if (status != Status::Ok) return status;
    return BlurRingingMaps(job.device, {LumaOf(job, 0), LumaOf(job, 1), job.words[2]},
                           {LumaOf(job, 2), LumaOf(job, 3), LumaOf(job, 4)}, curve, job.words[0],
                           job.words[1], job.words[3]);
}
Status SmoothSmall(const Job& job) {
    return SmoothQuarter(job.device, LumaOf(job, 0), LumaOf(job, 1), LumaOf(job, 2), job.words[0],
                         job.words[1], job.words[2]);
}
Status TakeRingingAway(const Job& job) {
    RingingTable dither;
    const Status status = ReadNumbers(job[3], dither);
    if (status != Status::Ok) return status;
    return RemoveRinging(job.device, LumaOf(job, 2), LumaOf(job, 0), LumaOf(job, 1),
                         {LumaOf(job, 4), LumaOf(job, 5), LumaOf(job, 6)}, dither, job.words[0],
                         static_cast<float>(static_cast<int32_t>(job.words[1])));
}

/// Three frames, of which each gives one field.
Status CompareFields(const Job& job) {
    return MeasureFields(job.device, LumaOf(job, 0), LumaOf(job, 1), LumaOf(job, 2), LumaOf(job, 3),
                         IsOdd(job));
}

using enum JobCondition;
constexpr JobRow kRestorationRows[] = {
    {24, None, 2, 1, EnhanceDetail},
    {31, None, 3, 1, DenoisePicture},
    {32, None, 3, 1, DenoisePicture},
    {33, None, 4, 7, JoinSmall},
    {34, None, 2, 2, Halve},
    {35, None, 2, 2, Halve},
    {52, None, 2, 1, EnhanceDetail},
    {66, None, 2, 0, FindSteps},
    {67, None, 2, 0, LimitSteps},
    {98, None, 3, 1, Spread},
    {99, None, 3, 1, Spread},
    {100, None, 11, 1, JoinFiveFields},
    {101, None, 11, 1, JoinFiveFields},
    {102, None, 5, 1, JoinFieldChroma},
    {103, None, 3, 1, CountChanges},
    {127, None, 3, 0, ComparePictures},
    {128, None, 4, 0, SumLines},
    {129, None, 2, 1, FindLevel},
    {131, None, 8, 4, FilterBlocks},
    {132, None, 4, 1, SumBlocks},
    {178, None, 4, 0, FindDetails},
    {179, None, 5, 0, FindFartherDetails},
    {180, None, 5, 4, AddDetails},
    {181, None, 5, 0, FindFartherDetails},
    {183, None, 4, 2, FindRinging},
    {184, None, 6, 4, BlurMaps},
    {185, None, 3, 3, SmoothSmall},
    {186, None, 7, 2, TakeRingingAway},
    {187, None, 4, 1, CompareFields},
};

}  // namespace

const std::span<const JobRow> kRestorationJobs = kRestorationRows;

}  // namespace mmd
