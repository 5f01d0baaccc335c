#include "videoproc/features/frc/newer_rate_converter.h"

#include "gpu/instruments/perf_scope.h"
#include "programs/kernels/kernel_name.h"
#include "services/bytes.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/frc/newer_rate_converter_steps.h"
#include "videoproc/passes/plane_blit.h"

// The motion search for a new picture is spread over two output frames: the one that brings the picture
// searches the vectors to the older picture, the next frame those to the newer one. The latter then corrects
// both by earlier vectors, for interpolation.

namespace mmd {
namespace {

/// Returns where a frame of this phase lies between two pictures: 0 for the older one, up to 1 for the newer.
/// With five frames for two pictures, these lie between the pictures A, B and C like this:
///
///     phase             1         2        3        4        5
///     unevenly spaced   A         1/3 A-B  2/3 A-B  B        1/2 B-C
///     evenly spaced     A         0.4 A-B  0.8 A-B  0.2 B-C  0.6 B-C
///     the latter shown  last 0.6  A        0.4 A-B  0.8 A-B  0.2 B-C  (a frame later, see `isDelayed_`)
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
/// phase 4 shows a picture as it is (see `ShareOf`).
uint32_t NewerRateConverter::GetHistoryDepth(RateRatio ratio) const {
    if (ratio == RateRatio::TwoForOne || (ratio == RateRatio::FiveForTwo && !options_.isEvenlySpaced))
        return 4;
    return 5;
}

/// Reads the next frame's options. The quality stays as it is when developers take back the setting that
/// chose it, so they need `FrcEven` to return to the best one. All other options follow the settings at once.
void NewerRateConverter::UpdateSettings(const FeatureSettings& settings) {
    Options options{.quality = options_.quality};
    if (settings.TweakOr("FrcFast", false))
        options.quality = Quality::Fast;
    else if (settings.TweakOr("FrcEven", false))
        options.quality = Quality::Best;
    else if (settings.TweakOr("FrcBlendOnly", false))
        options.quality = Quality::BlendOnly;
    estimator_.SearchAllLevels(options.quality == Quality::Best);
    if (options.quality == Quality::Fast) options.analysisLevel = 2;
    usesSceneChange_ = settings.TweakOr("FrcSceneChange", true);
    const auto strength = static_cast<uint32_t>(settings.Strengths().frameRateConversion * 100);
    options.fallbackStrength = ToPercent(settings.TweakOr("FrcStrength", strength));
    options.drawsMarks = settings.TweakOr("FrcMarks", false);
    options.isEvenlySpaced = settings.TweakOr("FrcEvenPhases", options.quality == Quality::Best);
    options.findsDifficultBlocks = settings.TweakOr("FrcJudgesBlocks", options.quality == Quality::Fast);
    options_ = options;
}

/// Makes the surfaces. Another size begins another video.
Status NewerRateConverter::EnsureResources(const VideoSurface& input) {
    const uint32_t width = input.GetWidth(), height = input.GetHeight(), level = options_.analysisLevel;
    if (size_ != std::array{width, height, level}) Reset();
    size_ = {width, height, level};
    const uint32_t blocks = DivideUp(width, kVectorBlock), blocksDown = DivideUp(height, kVectorBlock);
    // The last four hold numbers for kernels. Sizes are in bytes.
    return EnsureSurfaces(device_,
                          {{stillHistory_, width >> level, height >> level},
                           {stillParts_, width >> level, height >> level},
                           {difficult_, static_cast<uint32_t>(AlignUp(blocks, 4)), blocksDown},
                           {accumulator_, 1024},
                           {statistics_, 1024},
                           {noSceneChange_, 64},
                           {fallback_, 64}},
                          PictureRequest(input.IsProtected()));
}

void NewerRateConverter::Reset() {
    lastDueShare_.reset();
    isDelayed_ = false;
    blurred_.Clear();
    RestartVectorHistory();
}

/// Forgets all vectors, but keeps the blurred pictures.
void NewerRateConverter::RestartVectorHistory() {
    ForgetVectors();
    isPending_ = false;
}

/// Finishes the motion search of the last new picture, interpolates a frame, and begins another search.
Status NewerRateConverter::Filter(const FilterRequest& request, VideoSurface*& shown) {
    const PerfScope section(device_, perf_section::kFrameRate);
    UpdateSettings(request.settings);
    // The newest picture may have another size than the one that is shown, and then begins another video.
    const VideoSurface* const newest = request.history.At(0);
    Status status = EnsureResources(newest ? *newest : request.input);
    if (status != Status::Ok) return status;

    const uint32_t phase = request.rates.phase;
    if (!request.rates.IsWanted() || phase > CountPhases(request.rates.ratio)) {
        Reset();
        shown = &request.input;
        return status;
    }
    const bool bringsPicture = IsNewInputPhase(request.rates.ratio, phase);
    const float dueShare = ShareOf(request.rates.ratio, phase, options_.isEvenlySpaced);
    // Evenly spaced frames also lie between pictures when a new one comes, whose motion isn't known yet. From
    // then on, each call shows the frame that was due at the call before.
    isDelayed_ = isDelayed_ || (bringsPicture && dueShare != 0);
    const float shownShare = isDelayed_ ? lastDueShare_.value_or(0) : dueShare;
    const size_t picturesSinceDue = isDelayed_ && bringsPicture ? 1 : 0;
    const bool isReady = request.history.Count() >= 3 + picturesSinceDue && toOlder_.Count() >= 2;
    const bool isBetween = shownShare != 0 && isReady;
    // Complete the vectors of the last new picture, whose motion was only searched in one direction yet.
    const bool hasJustSearched = isPending_ && estimator_.CountFrames() >= 2;
    if (hasJustSearched) status = estimator_.Estimate(MotionEstimator::kToNewer, SceneChange());
    if (isPending_ && status == Status::Ok) status = UpdateVectorFields();
    isPending_ = false;
    if (isBetween && status == Status::Ok) status = Interpolate(request, shownShare, picturesSinceDue);
    if (bringsPicture) {
        // If two new pictures come in a row, this frame has just finished the search for the last one, and
        // begins none: the vectors begin anew with the next picture.
        if (status == Status::Ok) status = AnalyseNewFrame(request.history);
        if (hasJustSearched) {
            RestartVectorHistory();
        } else if (status == Status::Ok) {
            isPending_ = estimator_.CountFrames() >= 2;
            status = estimator_.Estimate(MotionEstimator::kToOlder, SceneChange());
        }
    }
    shown = isBetween ? &request.output : isReady ? request.history.At(2) : &request.input;
    lastDueShare_ = dueShare;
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
    const bool hasMotion = blurred_.Count() >= 3 && toOlder_.Count() >= 1 && toNewer_.Count() >= 1;
    return status == Status::Ok && hasMotion ? FindStillParts() : status;
}

/// Updates the mask of static parts, such as logos, by the last two pictures whose motion is known.
Status NewerRateConverter::FindStillParts() {
    return newer_rate::FindStillParts(device_, {.before = *blurred_.At(2)->MainPlane(),
                                                .now = *blurred_.At(1)->MainPlane(),
                                                .moved = PairOf(*toOlder_.At(0), *toNewer_.At(0)),
                                                .history = *stillHistory_->MainPlane(),
                                                .parts = *stillParts_->MainPlane(),
                                                .shrunk = static_cast<float>(1u << options_.analysisLevel),
                                                .block = kVectorBlock});
}

/// Turns the vectors of a finished search into those for interpolation, corrected by any earlier ones.
Status NewerRateConverter::UpdateVectorFields() {
    constexpr uint32_t kHalfPixelShift = 6;  // from half pixels to 1/128, the unit of interpolation
    const MotionField &toOlder = estimator_.FinestField(MotionEstimator::kToOlder),
                      &toNewer = estimator_.FinestField(MotionEstimator::kToNewer);
    const bool hasHistory = toOlder_.Count() > 1 && toNewer_.Count() > 1;
    const Status status = AdvanceVectors();
    if (status != Status::Ok) return status;
    const VectorPair from = PairOf(*toOlder.vectors, *toNewer.vectors),
                     to = PairOf(*toOlder_.At(0), *toNewer_.At(0));
    if (!hasHistory)
        return newer_rate::ShiftVectors(device_, {.from = from,
                                                  .to = to,
                                                  .statistics = *statistics_->MainPlane(),
                                                  .fallback = *fallback_->MainPlane(),
                                                  .difficult = *difficult_->MainPlane(),
                                                  .shift = kHalfPixelShift,
                                                  .findsDifficultBlocks = options_.findsDifficultBlocks});
    // Beyond these limits, motion can't be followed: the length of vectors, and how much pictures hide.
    auto [longVector, hidden] = FindMotionLimits(size_[0], options_.fallbackStrength);
    // `FindMotionLimits` only grows up to full HD.
    constexpr uint32_t kWidestWithSameLimits = 2280;
    if (size_[0] > kWidestWithSameLimits) {
        longVector = longVector * 15 / 10;
        hidden = hidden * 15 / 10;
    }
    return newer_rate::CorrectVectors(device_,
                                      {.from = from,
                                       .differences = PairOf(*toOlder.differences, *toNewer.differences),
                                       .to = to,
                                       .last = PairOf(*toOlder_.At(1), *toNewer_.At(1)),
                                       .lastButOne = *toOlder_.At(2)->MainPlane(),
                                       .statistics = *statistics_->MainPlane(),    // the kernel's own
                                       .accumulator = *accumulator_->MainPlane(),  // the kernel's own
                                       .sceneChange = SceneChange(),
                                       .fallback = *fallback_->MainPlane(),    // gets whether to only blend
                                       .difficult = *difficult_->MainPlane(),  // gets where motion fails
                                       .shift = kHalfPixelShift,
                                       .timeCoefficient = 25,
                                       .fallbackStrength = options_.fallbackStrength,
                                       .longVector = static_cast<uint32_t>(longVector),
                                       .hidden = static_cast<uint32_t>(hidden),
                                       .findsDifficultBlocks = options_.findsDifficultBlocks});
}

/// Makes the frame at `share` between two pictures: the second and third newest ones when the frame was due.
/// `picturesSinceDue`: how many have come since then, 0 or 1.
Status NewerRateConverter::Interpolate(const FilterRequest& request, float share, size_t picturesSinceDue) {
    VideoSurface* const older = request.history.At(2 + picturesSinceDue);
    VideoSurface* const newer = request.history.At(1 + picturesSinceDue);
    if (!older || !newer) return Status::Failed;
    if (options_.quality == Quality::BlendOnly)
        return newer_rate::Blend(device_, *older, *newer, request.output, share);
    if (toOlder_.Count() < 2 || toNewer_.Count() < 2) return Status::Failed;
    // Index 1 has the vectors between these pictures, 0 those of the next pair, 2 those of the pair before.
    const bool hasHistory = toOlder_.Count() > 2;
    return newer_rate::Interpolate(device_,
                                   {.older = *older,
                                    .newer = *newer,
                                    .output = request.output,
                                    .moved = PairOf(*toOlder_.At(1), *toNewer_.At(1)),
                                    .vectorsBefore = *toOlder_.At(hasHistory ? 2 : 1)->MainPlane(),
                                    .vectorsAfter = *toNewer_.At(0)->MainPlane(),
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
