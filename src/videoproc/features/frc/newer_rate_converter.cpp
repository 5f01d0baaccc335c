#include "videoproc/features/frc/newer_rate_converter.h"

#include "gpu/instruments/perf_scope.h"
#include "programs/kernels/kernel_name.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/frc/newer_rate_converter_steps.h"
#include "videoproc/passes/plane_blit.h"

// The motion search for a new picture is spread over two output frames: the one that brings the picture
// searches backward, the next one forward. That then corrects the vectors by earlier ones, for interpolation.

namespace mmd {
namespace {

/// Returns where a frame of this phase lies between two pictures: 0 for the older one, up to 1 for the newer.
/// Uneven frames need one frame less of delay, as those that bring a picture (1 and 4) show one unchanged.
float ShareOf(RateRatio ratio, uint32_t phase, bool isEvenlySpaced) {
    constexpr std::array kUneven{0.0f, 0.3333f, 0.6666f, 0.0f, 0.5f}, kEven{0.0f, 0.4f, 0.8f, 0.2f, 0.6f};
    if (ratio == RateRatio::TwoForOne) return phase == 1 ? 0.0f : 0.5f;
    return (isEvenlySpaced ? kEven : kUneven)[phase - 1];
}

}  // namespace

bool NewerRateConverter::IsAvailable(const FeatureSettings& settings) {
    using enum KernelName;
    return settings.HasKernels({HalvePicture, NewerSearch, NewerFilterVectors, NewerRefineVectors,
                                FindMotionModel, StartMotionModel, CountVectors, NewerBlur,
                                NewerFindStillParts, NewerCorrectVectors, NewerShiftVectors, BlendPictures,
                                NewerInterpolate, NewerInterpolateDifficult, CompareZones, CountZones});
}

/// Output is two pictures late: 4 output frames of `TwoForOne`, or 5 of `FiveForTwo`, where 4 are enough if
/// frames aren't evenly spaced (see `ShareOf`). Why it is 5 without a ratio isn't known.
uint32_t NewerRateConverter::GetHistoryDepth(RateRatio ratio) const {
    if (ratio == RateRatio::TwoForOne || (ratio == RateRatio::FiveForTwo && !options_.isEvenlySpaced))
        return 4;
    return 5;
}

/// Reads the next frame's options. The quality keeps the last choice of developers even after they take back
/// that setting; all other options follow the settings at once.
void NewerRateConverter::UpdateSettings(const FeatureSettings& settings) {
    Options options{.quality = options_.quality};
    if (settings.Tuned("FrcFast", false))
        options.quality = Quality::Fast;
    else if (settings.Tuned("FrcEven", false))
        options.quality = Quality::Best;
    else if (settings.Tuned("FrcBlendOnly", false))
        options.quality = Quality::BlendOnly;
    estimator_.SearchAllLevels(options.quality == Quality::Best);
    if (options.quality == Quality::Fast) options.analysisLevel = 2;
    usesSceneChange_ = settings.Tuned("FrcSceneChange", true);
    const auto strength = static_cast<uint32_t>(settings.Strengths().frameRateConversion * 100);
    options.strength = ToPercent(settings.Tuned("FrcStrength", strength));
    options.drawsMarks = settings.Tuned("FrcMarks", false);
    options.isEvenlySpaced = settings.Tuned("FrcEvenPhases", options.quality == Quality::Best);
    options.findsDifficultBlocks = settings.Tuned("FrcJudgesBlocks", options.quality == Quality::Fast);
    options_ = options;
}

/// Makes the surfaces (the smallest hold numbers for kernels). Another size begins another video.
Status NewerRateConverter::EnsureResources(const VideoSurface& input) {
    const uint32_t width = input.GetWidth(), height = input.GetHeight(), level = options_.analysisLevel;
    if (size_ != std::array{width, height, level}) Reset();
    size_ = {width, height, level};
    const uint32_t blocks = DivideUp(width, kVectorBlock), blocksDown = DivideUp(height, kVectorBlock);
    return EnsureSurfaces(device_,
                          {{stillHistory_, width >> level, height >> level},
                           {stillParts_, width >> level, height >> level},
                           {difficult_, static_cast<uint32_t>(AlignUp(blocks, 4)), blocksDown},
                           {accumulator_, 1024},
                           {statistics_, 1024},
                           {noChange_, 64},
                           {fallback_, 64}},
                          PictureRequest(input.IsProtected()));
}

void NewerRateConverter::Reset() {
    lastShare_.reset();
    isDelayed_ = false;
    blurred_.Clear();
    RestartVectorHistory();
}

/// Forgets all vectors, but keeps the blurred pictures.
void NewerRateConverter::RestartVectorHistory() {
    ForgetVectors();
    isPending_ = false;
}

/// Finishes the motion search of the last new picture, interpolates the due frame, and begins another search.
Status NewerRateConverter::Filter(const FilterRequest& request, VideoSurface*& shown) {
    const PerfScope section(device_, perf_section::kFrameRate);
    UpdateSettings(request.settings);
    // The newest picture may have another size than the one that is shown, and then begins another video.
    const VideoSurface* const newest = request.history.At(0);
    Status status = EnsureResources(newest ? *newest : request.input);
    if (status != Status::Ok) return status;
    const uint32_t phase = request.rates.phase;
    if (!request.rates.IsWanted() || phase > (request.rates.ratio == RateRatio::TwoForOne ? 2 : 5)) {
        Reset();
        shown = &request.input;
        return status;
    }
    const bool bringsPicture = IsNewInputPhase(request.rates.ratio, phase);
    const float share = ShareOf(request.rates.ratio, phase, options_.isEvenlySpaced);
    // Evenly spaced frames also lie between pictures when a new one comes, whose motion isn't known yet. From
    // then on, each frame shows what was due at the one before.
    isDelayed_ = isDelayed_ || (bringsPicture && share != 0);
    const size_t delay = isDelayed_ && bringsPicture ? 1 : 0;
    const float shownShare = isDelayed_ ? lastShare_.value_or(0) : share;
    const bool isReady = request.history.Count() >= 3 + delay && forward_.Count() >= 2;
    const bool isBetween = shownShare != 0 && isReady;
    bool hasSearchedAhead = false;
    if (isPending_) {
        if (estimator_.CountFrames() >= 2) {
            status = estimator_.Estimate(MotionEstimator::kAhead, SceneChange());
            hasSearchedAhead = true;
        }
        if (status == Status::Ok) status = UpdateVectorFields();
        isPending_ = false;
    }
    if (isBetween && status == Status::Ok) status = Interpolate(request, shownShare, delay);
    if (bringsPicture) {
        // If two new pictures come in a row, this frame has just finished the search for the last one, and
        // begins none: the vectors begin anew with the next picture.
        if (status == Status::Ok) status = AnalyseNewFrame(request.history);
        if (hasSearchedAhead) {
            RestartVectorHistory();
        } else if (status == Status::Ok) {
            isPending_ = estimator_.CountFrames() >= 2;
            status = estimator_.Estimate(MotionEstimator::kBack, SceneChange());
        }
    }
    shown = isBetween ? &request.output : isReady ? request.history.At(2) : &request.input;
    lastShare_ = share;
    return status;
}

/// Gives the estimator the newest picture, measures the scene change, and finds static parts of those before.
Status NewerRateConverter::AnalyseNewFrame(const FrameHistory& history) {
    VideoSurface* const newest = history.At(0);
    if (!newest) return Status::Failed;
    Status status = estimator_.PushFrame(*newest);
    if (status != Status::Ok) return status;
    // If this fails, the last result stays.
    static_cast<void>(detector_.Measure(*newest, WholeRect(*newest)));
    const VideoSurface* const level = estimator_.NewestLevel(options_.analysisLevel);
    if (!level) return Status::Failed;
    status = blurred_.Advance(device_, level->GetWidth(), level->GetHeight(), SurfaceFormat::X8,
                              level->IsProtected());
    if (status != Status::Ok) return status;
    status = BlurLuma(device_, KernelName::NewerBlur, *blurred_.At(0)->MainPlane(), *level->MainPlane());
    const bool hasMotion = blurred_.Count() >= 3 && forward_.Count() >= 1 && backward_.Count() >= 1;
    return status == Status::Ok && hasMotion ? FindStillParts() : status;
}

/// Updates the mask of static parts, such as logos, by the last two pictures whose motion is known.
Status NewerRateConverter::FindStillParts() {
    return newer_rate::FindStillParts(device_, {.before = *blurred_.At(2)->MainPlane(),
                                                .now = *blurred_.At(1)->MainPlane(),
                                                .moved = PairOf(*forward_.At(0), *backward_.At(0)),
                                                .history = *stillHistory_->MainPlane(),
                                                .parts = *stillParts_->MainPlane(),
                                                .shrunk = static_cast<float>(1u << options_.analysisLevel),
                                                .block = kVectorBlock});
}

/// Turns the vectors of a finished search into those for interpolation, corrected by any earlier ones.
Status NewerRateConverter::UpdateVectorFields() {
    constexpr uint32_t kHalfPixelShift = 6;  // from half pixels to 1/128, the unit of interpolation
    const MotionField &back = estimator_.FinestField(MotionEstimator::kBack),
                      &ahead = estimator_.FinestField(MotionEstimator::kAhead);
    const bool hasHistory = forward_.Count() > 1 && backward_.Count() > 1;
    const Status status = AdvanceVectors();
    if (status != Status::Ok) return status;
    const VectorPair from = PairOf(*back.vectors, *ahead.vectors),
                     to = PairOf(*forward_.At(0), *backward_.At(0));
    if (!hasHistory)
        return newer_rate::ShiftVectors(device_, {.from = from,
                                                  .to = to,
                                                  .statistics = *statistics_->MainPlane(),
                                                  .fallback = *fallback_->MainPlane(),
                                                  .difficult = *difficult_->MainPlane(),
                                                  .shift = kHalfPixelShift,
                                                  .findsDifficultBlocks = options_.findsDifficultBlocks});
    auto [longVector, hidden] = FindMotionLimits(size_[0], options_.strength);
    if (size_[0] > 2280) {  // `FindMotionLimits` returns the same for all pictures above full HD
        longVector = longVector * 15 / 10;
        hidden = hidden * 15 / 10;
    }
    return newer_rate::CorrectVectors(device_, {.from = from,
                                                .differences = PairOf(*back.differences, *ahead.differences),
                                                .to = to,
                                                .last = PairOf(*forward_.At(1), *backward_.At(1)),
                                                .lastButOne = *forward_.At(2)->MainPlane(),
                                                .statistics = *statistics_->MainPlane(),
                                                .accumulator = *accumulator_->MainPlane(),
                                                .sceneChange = SceneChange(),
                                                .fallback = *fallback_->MainPlane(),
                                                .difficult = *difficult_->MainPlane(),
                                                .shift = kHalfPixelShift,
                                                .timeCoefficient = 25,  // what it does isn't known
                                                .strength = options_.strength,
                                                .longVector = static_cast<uint32_t>(longVector),
                                                .hidden = static_cast<uint32_t>(hidden),
                                                .findsDifficultBlocks = options_.findsDifficultBlocks});
}

/// Makes the frame at the position `share` between two pictures. `delay`: how many have come since, 0 or 1.
Status NewerRateConverter::Interpolate(const FilterRequest& request, float share, size_t delay) {
    VideoSurface *const older = request.history.At(2 + delay), *const newer = request.history.At(1 + delay);
    if (!older || !newer) return Status::Failed;
    if (options_.quality == Quality::BlendOnly)
        return newer_rate::Blend(device_, *older, *newer, request.output, share);
    if (forward_.Count() < 2 || backward_.Count() < 2) return Status::Failed;
    const bool hasHistory = forward_.Count() > 2;
    return newer_rate::Interpolate(device_,
                                   {.older = *older,
                                    .newer = *newer,
                                    .output = request.output,
                                    .moved = PairOf(*forward_.At(1), *backward_.At(1)),
                                    .before = *forward_.At(hasHistory ? 2 : 1)->MainPlane(),
                                    .after = *backward_.At(0)->MainPlane(),
                                    .still = *stillParts_->MainPlane(),
                                    .fallback = *fallback_->MainPlane(),
                                    .share = share,
                                    .block = kVectorBlock,
                                    .hasHistory = hasHistory,
                                    .usesStill = true,
                                    .drawsMarks = options_.drawsMarks},
                                   options_.findsDifficultBlocks ? difficult_->MainPlane() : nullptr);
}

}  // namespace mmd
