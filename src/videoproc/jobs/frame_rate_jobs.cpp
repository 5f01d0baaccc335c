#include <algorithm>
#include <initializer_list>

#include "programs/kernels/kernel_name.h"
#include "videoproc/features/enhance/scene_change_detector.h"
#include "videoproc/features/frc/motion_estimator.h"
#include "videoproc/features/frc/newer_rate_converter_steps.h"
#include "videoproc/features/frc/older_rate_converter_steps.h"
#include "videoproc/jobs/job_lists.h"

// Jobs that run the kernels of frame rate conversion: motion search, scene changes, and interpolated frames.
// A job is a single step of it that developers' tools run by number, to see what one GPU program does. They
// pass surfaces and words, which are 32-bit arguments. A motion field is two surfaces: a vector for each
// block, and how much the block differs from the one in the other picture to which that leads.

namespace mmd {
namespace {

/// Returns the motion field that begins with this surface.
VectorPlanes FieldAt(const Job& job, size_t surface) { return {job.Plane(surface), job.Plane(surface + 1)}; }

/// Whether these surfaces have the same pitch and height. The kernels are only told those of the first one.
bool AreAlike(const Job& job, std::initializer_list<size_t> surfaces) {
    const HwSurface& model = job.Plane(*surfaces.begin());
    return std::ranges::all_of(surfaces, [&](size_t surface) {
        const HwSurface& plane = job.Plane(surface);
        return plane.height == model.height &&
               plane.GetPitchInFormat(HwFormat::R32) == model.GetPitchInFormat(HwFormat::R32);
    });
}
/// Whether vectors, which have 16 bits, can be shifted by so many bits.
bool IsShift(uint32_t word) { return word < 16; }
bool HasWords(const HwSurface& plane, uint64_t words) {
    return uint64_t{plane.GetPitchInFormat(HwFormat::R32)} * plane.height >= words;
}

/// Whether the histogram has a count for each vector up to the longest one, in all directions.
bool IsHistogramLargeEnough(const VectorCounts& counts) {
    const uint64_t width = 2 * uint64_t{counts.mostAcross} + 1, height = 2 * uint64_t{counts.mostDown} + 1;
    return counts.mostDown < 0x10000 && width <= counts.pitch &&
           HasWords(counts.histogram, counts.pitch * height);
}

/// Downscales luma 2:1. Surfaces: luma, downscaled luma.
Status HalveVideo(const Job& job) {
    const HwSurface &luma = job.Plane(0), &half = job.Plane(1);
    const bool isLargeEnough =
        2 * half.GetWidthInFormat(HwFormat::R8) >= luma.GetWidthInFormat(HwFormat::R8) &&
        2 * half.height >= luma.height;
    return isLargeEnough ? HalvePicture(job.device, half, luma) : Status::Failed;
}
/// Searches for each block of a picture in the last one. Surfaces: luma, last luma, motion field.
Status SearchVideo(const Job& job) {
    if (!AreAlike(job, {2, 3})) return Status::Failed;
    return SearchBlocks(job.device, job.Plane(0), job.Plane(1), FieldAt(job, 2));
}
/// Searches like `SearchVideo`, but begins with vectors of the other direction (`reverse`), of a smaller size
/// (`coarser`), and of the last picture. `leadsToNewer`: vectors lead from the older picture.
Status SearchVideoWithHistory(const Job& job) {
    if (!AreAlike(job, {2, 3, 5, 6, 7})) return Status::Failed;
    return SearchWithHistory(job.device, {.first = job.Plane(0),
                                          .second = job.Plane(1),
                                          .field = {job.Plane(2), job.Plane(7)},
                                          .reverse = job.Plane(3),
                                          .coarser = job.Plane(4),
                                          .last = job.Plane(5),
                                          .lastReverse = job.Plane(6),
                                          .leadsToNewer = job.words[0] != 0,
                                          .sceneChange = job.Plane(8)});
}
/// Searches like `SearchVideoWithHistory`, but also tries the vector that most blocks have (`model`), and
/// perhaps half pixels (`findsHalves`). `hasVectors`: the field holds those of a smaller picture.
Status SearchVideoWithModel(const Job& job) {
    if (!AreAlike(job, {2, 4, 5})) return Status::Failed;
    return SearchWithModel(job.device, {.first = job.Plane(0),
                                        .second = job.Plane(1),
                                        .field = {job.Plane(2), job.Plane(5)},
                                        .model = job.Plane(3),
                                        .last = job.Plane(4),
                                        .leadsToNewer = job.words[1] != 0,  // the first word is reserved
                                        .sceneChange = job.Plane(6),
                                        .findsHalves = job.words[2] != 0,
                                        .hasVectors = job.words[3] != 0});
}
/// Replaces each vector by the median of those around it. Surfaces: motion field, filtered motion field.
template <KernelName Kernel>
Status FilterField(const Job& job) {
    if (!AreAlike(job, {0, 1, 2, 3})) return Status::Failed;
    return FilterVectors(job.device, Kernel, FieldAt(job, 2), FieldAt(job, 0));
}
/// Divides blocks in four. Surfaces: luma, last luma, motion field, new field. The newer kernel also
/// multiplies vectors by the word: 2 converts whole pixels to half ones.
template <KernelName Kernel>
Status RefineField(const Job& job) {
    if (!AreAlike(job, {2, 3}) || !AreAlike(job, {4, 5})) return Status::Failed;
    VectorRefinement refinement{
        .first = job.Plane(0), .second = job.Plane(1), .from = FieldAt(job, 2), .to = FieldAt(job, 4)};
    if (Kernel == KernelName::NewerRefineVectors) refinement.gain = job.words[0];
    return RefineVectors(job.device, Kernel, refinement);
}

// Find the vector that most blocks have. The words are the longest vectors that are counted, horizontally and
// vertically, and the pitch of the histogram; for `StartMotion`, how many sizes the search goes through.
// Surfaces of `CountMotion`: vectors, histogram, sum; of `FindMotion`: histogram, sum, the result, and two
// for the kernel's own use; of `StartMotion`: the last result, scene change.

Status CountMotion(const Job& job) {
    const VectorCounts counts{job.Plane(1), job.Plane(2), job.words[0], job.words[1], job.words[2]};
    return IsHistogramLargeEnough(counts) ? CountVectors(job.device, job.Plane(0), counts) : Status::Failed;
}
Status FindMotion(const Job& job) {
    const VectorCounts counts{job.Plane(0), job.Plane(1), job.words[0], job.words[1], job.words[2]};
    if (!IsHistogramLargeEnough(counts)) return Status::Failed;
    return FindMotionModel(job.device, job.Plane(2), counts, job.Plane(3), job.Plane(4));
}
Status StartMotion(const Job& job) {
    return IsShift(job.words[0]) ? StartMotionModel(job.device, job.Plane(0), job.Plane(1), job.words[0])
                                 : Status::Failed;
}

// Find scene changes by luma histograms of zones: shaders have 3x3, the kernels further below any number.
// Surfaces to count: histograms, luma. To compare: histograms, last ones, values, last values, result.

constexpr uint32_t kLevelCounts = SceneChangeDetector::kZones * SceneChangeDetector::kLevels;

Status CountLumaLevels(const Job& job) {
    if (!HasWords(job.Plane(0), kLevelCounts)) return Status::Failed;
    return CountZoneLevels(job.device, job.Plane(0), job.Plane(1), job[1].GetWidth(), job[1].GetHeight());
}
Status CompareLumaLevels(const Job& job) {
    if (!HasWords(job.Plane(0), kLevelCounts) || !HasWords(job.Plane(1), kLevelCounts)) return Status::Failed;
    return CompareZoneLevels(job.device,
                             {job.Plane(0), job.Plane(1), job.Plane(2), job.Plane(3), job.Plane(4)});
}

// Blur luma. Tools pass the target first for the older converter's kernel, the source for the newer one's.
template <KernelName Kernel, size_t Target>
Status BlurPlane(const Job& job) {
    return AreAlike(job, {0, 1}) ? BlurLuma(job.device, Kernel, job.Plane(Target), job.Plane(1 - Target))
                                 : Status::Failed;
}

constexpr uint32_t kMostZones = 16;  // horizontally and vertically

/// Counts the lumas of each zone. Surfaces: luma, histograms. Word: the number of zones in each direction.
Status CountZones(const Job& job) {
    const uint32_t zones = job.words[0];
    if (zones == 0 || zones > kMostZones ||
        !HasWords(job.Plane(1), uint64_t{zones} * zones * SceneChangeDetector::kLevels))
        return Status::Failed;
    return CountZonesByKernel(job.device, job.Plane(1), job.Plane(0), zones);
}

/// Finds a scene change. Surfaces: last histograms, histograms, values, last values, result. Words: levels of
/// a histogram, zones vertically and horizontally.
Status CompareZones(const Job& job) {
    const uint32_t levels = job.words[0], down = job.words[1], across = job.words[2];
    const uint64_t words = uint64_t{across} * across * levels;  // as the kernel's work items are counted
    const bool isValid = levels == SceneChangeDetector::kLevels && down != 0 && down <= kMostZones &&
                         across != 0 && across <= kMostZones;
    if (!isValid || !HasWords(job.Plane(0), words) || !HasWords(job.Plane(1), words)) return Status::Failed;
    return CompareZonesByKernel(job.device,
                                {job.Plane(1), job.Plane(0), job.Plane(2), job.Plane(3), job.Plane(4)},
                                levels, down, across);
}

// Make interpolated frames: the first five jobs by the older converter's kernels, the others by the newer's.
// `still`: mask of static parts; `history`: how long each pixel has been static. `fallback` isn't 0 if motion
// explains too little of the pictures; `difficult`: mask of blocks that it doesn't explain. `longVector` and
// `hidden` limit the length of vectors, and how much one picture hides of the other. `share`: the frame's
// position between both, 0 to 1; `block`: width of a block.

/// Returns the vectors to the older picture and, in the next surface, those to the newer one.
VectorPair PairAt(const Job& job, size_t toOlder) { return PairOf(job[toOlder], job[toOlder + 1]); }
bool IsShare(float number) { return number >= 0 && number <= 1; }

/// Converts vectors to 1/128 pixels: times 2^`shift`, divided by `density` (vectors for each 16 pixels).
Status ShiftOlderVectors(const Job& job) {
    if (!AreAlike(job, {0, 1, 2, 3}) || !IsShift(job.words[0]) || !(job.Number(1) > 0)) return Status::Failed;
    return older_rate::ShiftVectors(job.device, {.from = PairAt(job, 0),
                                                 .to = PairAt(job, 2),
                                                 .shift = static_cast<int32_t>(job.words[0]),
                                                 .density = job.Number(1)});
}
Status FindStillPartsByOlder(const Job& job) {
    if (!AreAlike(job, {0, 1, 2, 3})) return Status::Failed;
    return older_rate::FindStillParts(
        job.device,
        {.before = job.Plane(0), .now = job.Plane(1), .history = job.Plane(3), .parts = job.Plane(2)});
}
/// Moves the mask of static parts to the interpolated frame. `pixel`: video pixels for one of the mask.
Status MergeMasksJob(const Job& job) {
    if (!AreAlike(job, {4, 5}) || !IsShare(job.Number(1)) || job.words[2] == 0) return Status::Failed;
    return older_rate::MergeMasks(job.device,
                                  {.before = job.Plane(0),
                                   .after = job.Plane(1),
                                   .moved = PairAt(job, 2),
                                   .from = job.Plane(4),
                                   .to = job.Plane(5),
                                   .fallback = job.Plane(6),
                                   .pixel = static_cast<float>(job.words[0]),
                                   .share = job.Number(1),
                                   .block = job.words[2]},
                                  /*area=*/nullptr);
}
/// `vectorsBefore` and `vectorsAfter` are of the pairs of pictures before and after. `usesHidden`: looks for
/// blocks that one picture hides. Tools also pass a seventh surface and a fourth word, which aren't read.
Status InterpolateByOlder(const Job& job) {
    if (!AreAlike(job, {0, 1, 8}) || job.words[4] == 0 || !IsShare(job.Number(5))) return Status::Failed;
    return older_rate::Interpolate(job.device,
                                   {.older = job[0],
                                    .newer = job[1],
                                    .output = job[8],
                                    .moved = PairAt(job, 2),
                                    .vectorsBefore = job.Plane(4),
                                    .vectorsAfter = job.Plane(5),
                                    .still = job.Plane(7),
                                    .fallback = job.Plane(9),
                                    .share = job.Number(5),
                                    .block = job.words[4],
                                    .hasHistory = job.words[0] != 0,
                                    .usesStill = job.words[1] != 0,
                                    .drawsMarks = false},
                                   /*usesHidden=*/job.words[2] != 0, /*area=*/nullptr);
}
/// Converts vectors like `ShiftOlderVectors`, but by `unpackShift`; corrects them by those of the pictures
/// before (`last`); and judges whether motion explains the pictures (`fallbackStrength`, 0 to 100). `output`,
/// `statistics` and `accumulator` are the kernel's own.
Status CorrectOlderVectors(const Job& job) {
    if (!AreAlike(job, {0, 1, 2, 3, 4, 5, 6}) || !IsShift(job.words[2]) || !IsShift(job.words[3]) ||
        !(job.Number(4) > 0) || job.words[5] == 0 || job.words[6] > 100)
        return Status::Failed;
    return older_rate::CorrectVectors(job.device, {.from = PairAt(job, 0),
                                                   .differences = PairAt(job, 5),
                                                   .to = PairAt(job, 2),
                                                   .last = job.Plane(4),
                                                   .output = job.Plane(7),
                                                   .statistics = job.Plane(8),
                                                   .accumulator = job.Plane(9),
                                                   .sceneChange = job.Plane(10),
                                                   .fallback = job.Plane(11),
                                                   .longVector = static_cast<int32_t>(job.words[0]),
                                                   .hidden = static_cast<int32_t>(job.words[1]),
                                                   .shift = static_cast<int32_t>(job.words[2]),
                                                   .unpackShift = static_cast<int32_t>(job.words[3]),
                                                   .density = job.Number(4),
                                                   .timeDivisor = job.words[5],
                                                   .fallbackStrength = static_cast<int32_t>(job.words[6])});
}

/// `shrunk`: how much smaller these pictures are than the video.
Status FindStillPartsByNewer(const Job& job) {
    if (!AreAlike(job, {0, 1, 4, 5}) || !(job.Number(0) > 0) || job.words[1] == 0) return Status::Failed;
    return newer_rate::FindStillParts(job.device, {.before = job.Plane(0),
                                                   .now = job.Plane(1),
                                                   .moved = PairAt(job, 2),
                                                   .history = job.Plane(4),
                                                   .parts = job.Plane(5),
                                                   .shrunk = job.Number(0),
                                                   .block = job.words[1]});
}
Status ShiftNewerVectors(const Job& job) {
    if (!AreAlike(job, {0, 1, 2, 3}) || !IsShift(job.words[0])) return Status::Failed;
    return newer_rate::ShiftVectors(job.device, {.from = PairAt(job, 0),
                                                 .to = PairAt(job, 2),
                                                 .statistics = job.Plane(4),
                                                 .fallback = job.Plane(5),
                                                 .difficult = job.Plane(6),
                                                 .shift = job.words[0],
                                                 .findsDifficultBlocks = job.words[1] != 0});
}
/// Like `CorrectOlderVectors`. No program reads the tenth surface.
Status CorrectNewerVectors(const Job& job) {
    if (!AreAlike(job, {0, 1, 2, 3, 4, 5, 6, 7, 8}) || !IsShift(job.words[0]) || job.words[2] > 100)
        return Status::Failed;
    return newer_rate::CorrectVectors(job.device, {.from = PairAt(job, 0),
                                                   .differences = PairAt(job, 2),
                                                   .to = PairAt(job, 4),
                                                   .last = PairAt(job, 6),
                                                   .lastButOne = job.Plane(8),
                                                   .statistics = job.Plane(10),
                                                   .accumulator = job.Plane(11),
                                                   .sceneChange = job.Plane(12),
                                                   .fallback = job.Plane(13),
                                                   .difficult = job.Plane(14),
                                                   .shift = job.words[0],
                                                   .timeCoefficient = job.words[1],
                                                   .fallbackStrength = job.words[2],
                                                   .longVector = job.words[3],
                                                   .hidden = job.words[4],
                                                   .findsDifficultBlocks = job.words[5] != 0});
}
/// Like `InterpolateByOlder`. `drawsMarks` shows how blocks are made. The last argument is `difficult`.
Status InterpolateByNewer(const Job& job) {
    if (!AreAlike(job, {0, 1, 2}) || job.words[0] == 0 || !IsShare(job.Number(4))) return Status::Failed;
    return newer_rate::Interpolate(job.device,
                                   {.older = job[0],
                                    .newer = job[1],
                                    .output = job[2],
                                    .moved = PairAt(job, 5),
                                    .vectorsBefore = job.Plane(7),
                                    .vectorsAfter = job.Plane(4),
                                    .still = job.Plane(3),
                                    .fallback = job.Plane(8),
                                    .share = job.Number(4),  // a float, unlike the other words
                                    .block = job.words[0],
                                    .hasHistory = job.words[1] != 0,
                                    .usesStill = job.words[2] != 0,
                                    .drawsMarks = job.words[5] != 0},
                                   job.words[3] != 0 ? &job.Plane(9) : nullptr);
}

constexpr JobRow kFrameRateRows[] = {
    // job, number of surfaces, of words, function, needs (a bit for each surface that must have chroma)
    {KernelJob::HalveVideo, 2, 0, HalveVideo},
    {KernelJob::SearchVideo, 4, 0, SearchVideo},
    {KernelJob::SearchVideoWithHistory, 9, 1, SearchVideoWithHistory},
    {KernelJob::FilterField, 4, 0, FilterField<KernelName::OlderFilterVectors>},
    {KernelJob::RefineField, 6, 0, RefineField<KernelName::OlderRefineOnce>},
    {KernelJob::RefineSingleLayer, 6, 0, RefineField<KernelName::OlderRefineVectors>},
    {Shader::CountZones, 2, 0, CountLumaLevels},
    {Shader::CompareZones, 5, 0, CompareLumaLevels},
    {KernelJob::BlurByOlder, 2, 0, BlurPlane<KernelName::OlderBlur, 0>},
    {KernelJob::ShiftOlderVectors, 4, 2, ShiftOlderVectors},
    {KernelJob::FindStillPartsByOlder, 4, 0, FindStillPartsByOlder},
    {KernelJob::MergeMasks, 7, 3, MergeMasksJob},
    {KernelJob::InterpolateByOlder, 10, 6, InterpolateByOlder, {.chroma = 0b100000011}},
    {KernelJob::CorrectOlderVectors, 12, 7, CorrectOlderVectors},
    {KernelJob::SearchVideoWithModel, 7, 4, SearchVideoWithModel},
    {KernelJob::FilterFieldWithModel, 4, 0, FilterField<KernelName::NewerFilterVectors>},
    {KernelJob::RefineFieldWithModel, 6, 1, RefineField<KernelName::NewerRefineVectors>},
    {KernelJob::FindMotion, 5, 3, FindMotion},
    {KernelJob::StartMotion, 2, 1, StartMotion},
    {KernelJob::CountMotion, 3, 3, CountMotion},
    {KernelJob::BlurByNewer, 2, 0, BlurPlane<KernelName::NewerBlur, 1>},
    {KernelJob::FindStillPartsByNewer, 6, 2, FindStillPartsByNewer},
    {KernelJob::ShiftNewerVectors, 7, 2, ShiftNewerVectors},
    {KernelJob::CorrectNewerVectors, 15, 6, CorrectNewerVectors},
    {KernelJob::InterpolateByNewer, 10, 6, InterpolateByNewer, {.chroma = 0b111}},
    {KernelJob::CompareVideoZones, 5, 3, CompareZones},
    {KernelJob::CountVideoZones, 2, 1, CountZones},
};

}  // namespace

const std::span<const JobRow> kFrameRateJobs = kFrameRateRows;

}  // namespace mmd
