#include "videoproc/features/enhance/scene_change_detector.h"
#include "videoproc/features/frc/film_analysis.h"
#include "videoproc/features/frc/motion_estimator.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/scaling/bicubic_scaler.h"

// What frame-rate conversion knows about a film: how blocks move and where a scene ends.

namespace mmd {
namespace {

const HwSurface& FilmPlane(const Job& job, size_t surface) { return *FindPlane(job[surface], 0); }
VectorPlanes FieldAt(const Job& job, size_t surface) {
    return {FilmPlane(job, surface), FilmPlane(job, surface + 1)};
}

/// Programs write all of these as they lie in the first one.
bool AreAlike(const Job& job, size_t first, size_t count) {
    const HwSurface& model = FilmPlane(job, first);
    for (size_t i = first + 1; i < first + count; ++i) {
        const HwSurface& plane = FilmPlane(job, i);
        if (plane.height != model.height ||
            plane.GetPitchInFormat(HwFormat::R32) != model.GetPitchInFormat(HwFormat::R32))
            return false;
    }
    return true;
}
bool HasWords(const HwSurface& plane, uint64_t words) {
    return uint64_t{plane.GetPitchInFormat(HwFormat::R32)} * plane.height >= words;
}

bool HaveRoom(const VectorCounts& counts) {
    const uint64_t width = 2 * uint64_t{counts.mostAcross} + 1, height = 2 * uint64_t{counts.mostDown} + 1;
    return counts.mostDown < 0x10000 && width <= counts.pitch &&
           HasWords(counts.histogram, counts.pitch * height);
}

Status HalveFilm(const Job& job) { return HalvePicture(job.device, FilmPlane(job, 1), FilmPlane(job, 0)); }
Status SearchFilm(const Job& job) {
    if (!AreAlike(job, 2, 2)) return Status::Failed;
    return SearchBlocks(job.device, FilmPlane(job, 0), FilmPlane(job, 1), FieldAt(job, 2));
}
template <uint32_t Kernel>
Status FilterField(const Job& job) {
    if (!AreAlike(job, 0, 4)) return Status::Failed;
    return FilterVectors(job.device, Kernel, FieldAt(job, 2), FieldAt(job, 0));
}
template <uint32_t Kernel>
Status RefineField(const Job& job) {
    if (!AreAlike(job, 2, 2) || !AreAlike(job, 4, 2)) return Status::Failed;
    VectorRefinement refinement{.first = FilmPlane(job, 0),
                                .second = FilmPlane(job, 1),
                                .from = FieldAt(job, 2),
                                .to = FieldAt(job, 4)};
    if (Kernel == MotionEstimator::kWithModel.refine) refinement.gain = job.words[0];
    return RefineVectors(job.device, Kernel, refinement);
}

// What most blocks do. The words tell how far they may move across and down, and the pitch of the counts.

Status CountMotion(const Job& job) {
    const VectorCounts counts{FilmPlane(job, 1), FilmPlane(job, 2), job.words[0], job.words[1], job.words[2]};
    return HaveRoom(counts) ? CountVectors(job.device, FilmPlane(job, 0), counts) : Status::Failed;
}
Status FindMotion(const Job& job) {
    const VectorCounts counts{FilmPlane(job, 0), FilmPlane(job, 1), job.words[0], job.words[1], job.words[2]};
    if (!HaveRoom(counts)) return Status::Failed;
    return FindMotionModel(job.device, FilmPlane(job, 2), counts, FilmPlane(job, 3), FilmPlane(job, 4));
}
Status StartMotion(const Job& job) {
    return StartMotionModel(job.device, FilmPlane(job, 0), FilmPlane(job, 1), job.words[0]);
}

constexpr uint32_t kLevelCounts = SceneChangeDetector::kZones * SceneChangeDetector::kLevels;

Status CountFilmLevels(const Job& job) {
    if (!HasWords(FilmPlane(job, 0), kLevelCounts)) return Status::Failed;
    return CountZoneLevels(job.device, FilmPlane(job, 0), FilmPlane(job, 1), job[1].GetWidth(),
                           job[1].GetHeight());
}
Status CompareFilmLevels(const Job& job) {
    if (!HasWords(FilmPlane(job, 0), kLevelCounts) || !HasWords(FilmPlane(job, 1), kLevelCounts))
        return Status::Failed;
    return CompareZoneLevels(job.device, {FilmPlane(job, 0), FilmPlane(job, 1), FilmPlane(job, 2),
                                          FilmPlane(job, 3), FilmPlane(job, 4)});
}

/// The older job has its target first.
Status BlurFilmByOlder(const Job& job) {
    return AreAlike(job, 0, 2) ? BlurFilm(job.device, kBlurForFrcQz, FilmPlane(job, 0), FilmPlane(job, 1))
                               : Status::Failed;
}
Status BlurFilmByNewer(const Job& job) {
    return AreAlike(job, 0, 2) ? BlurFilm(job.device, kBlurForFrcV2, FilmPlane(job, 1), FilmPlane(job, 0))
                               : Status::Failed;
}

constexpr uint32_t kMostZones = 16;

Status CountZones(const Job& job) {
    const uint32_t zones = job.words[0];
    if (zones == 0 || zones > kMostZones ||
        !HasWords(FilmPlane(job, 1), uint64_t{zones} * zones * SceneChangeDetector::kLevels))
        return Status::Failed;
    return CountFilmZones(job.device, FilmPlane(job, 1), FilmPlane(job, 0), zones);
}

Status CompareZones(const Job& job) {
    const uint32_t levels = job.words[0], down = job.words[1], across = job.words[2];
    const uint64_t words = uint64_t{across} * across * levels;
    const bool isKnown = levels == SceneChangeDetector::kLevels && down != 0 && down <= kMostZones &&
                         across != 0 && across <= kMostZones;
    if (!isKnown || !HasWords(FilmPlane(job, 0), words) || !HasWords(FilmPlane(job, 1), words))
        return Status::Failed;
    return CompareFilmZones(job.device,
                            {.histograms = FilmPlane(job, 1),
                             .lastHistograms = FilmPlane(job, 0),
                             .values = FilmPlane(job, 2),
                             .lastValues = FilmPlane(job, 3),
                             .result = FilmPlane(job, 4)},
                            levels, down, across);
}

using enum JobCondition;
constexpr JobRow kFrameRateRows[] = {
    {152, None, 2, 0, HalveFilm},
    {153, None, 4, 0, SearchFilm},
    {155, None, 4, 0, FilterField<MotionEstimator::kPlain.median>},
    {156, None, 6, 0, RefineField<15>},
    {157, None, 6, 0, RefineField<MotionEstimator::kPlain.refine>},
    {158, None, 2, 0, CountFilmLevels},
    {159, None, 5, 0, CompareFilmLevels},
    {160, None, 2, 0, BlurFilmByOlder},
    {330, None, 4, 0, FilterField<MotionEstimator::kWithModel.median>},
    {331, None, 6, 1, RefineField<MotionEstimator::kWithModel.refine>},
    {332, None, 5, 3, FindMotion},
    {333, None, 2, 1, StartMotion},
    {334, None, 3, 3, CountMotion},
    {335, None, 2, 0, BlurFilmByNewer},
    {340, None, 5, 3, CompareZones},
    {341, None, 2, 1, CountZones},
};

}  // namespace

const std::span<const JobRow> kFrameRateJobs = kFrameRateRows;

}  // namespace mmd
