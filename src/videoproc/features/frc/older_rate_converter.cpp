#include "videoproc/features/frc/older_rate_converter.h"

#include <algorithm>

#include "gpu/surface_lock.h"
#include "module/device_services.h"
#include "programs/kernels/kernel_name.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "services/trace.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/frc/older_rate_converter_steps.h"
#include "videoproc/scaling/debug_text.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

// Kernels multiply vectors by 2^`kUnpackShift` / `kVectorDensity`, 64, to convert half pixels to 1/128.
constexpr float kVectorDensity = 2;  ///< vectors for each 16 pixels
constexpr int32_t kUnpackShift = 7;

}  // namespace

bool OlderRateConverter::IsAvailable(const FeatureSettings& settings) {
    using enum KernelName;
    return settings.HasKernels({HalvePicture, OlderSearch, OlderFilterVectors, OlderRefineVectors,
                                OlderShiftVectors, OlderInterpolate, OlderFindStillParts, OlderMergeMasks,
                                OlderBlur, OlderCorrectVectors}) &&
           settings.HasShaders({Shader::CountZones, Shader::CompareZones});
}

/// Output is two pictures late, which is so many output frames. Without a ratio, there is no delay.
uint32_t OlderRateConverter::GetHistoryDepth(RateRatio ratio) const {
    return ratio == RateRatio::FiveForTwo ? 5 : ratio == RateRatio::TwoForOne ? 4 : 0;
}

void OlderRateConverter::Reset() {
    blurred_.Clear();
    stillParts_.Clear();
    RestartVectorHistory();
}

/// Forgets all vectors, but keeps the blurred pictures.
void OlderRateConverter::RestartVectorHistory() {
    ForgetVectors();
    isFallback_ = false;
    expectedPhase_ = 1;
}

/// Makes the surfaces; a new size begins another video.
Status OlderRateConverter::EnsureResources(const VideoSurface& input) {
    const uint32_t width = input.GetWidth(), height = input.GetHeight();
    if (size_ != std::array{width, height}) Reset();
    size_ = {width, height};
    const bool isProtected = input.IsProtected();
    Status status =
        EnsureSurfaces(device_, {{stillHistory_, width / 2, height / 2}, {merged_, width / 2, height / 2}},
                       PictureRequest(isProtected));
    // These hold numbers for kernels. Sizes are in bytes.
    if (status == Status::Ok)
        status = EnsureSurfaces(
            device_, {{statistics_, 1024}, {kernelOutput_, 1024}, {accumulator_, 256}, {noSceneChange_, 64}},
            WorkspaceRequest(isProtected));
    if (status != Status::Ok) return status;
    if (fallback_ && fallback_->IsProtected() == isProtected) return Status::Ok;
    // The CPU reads this one, if a developer's setting says so.
    fallback_.reset();
    status = CreateSurface(device_, fallback_, 64, 1, SurfaceFormat::X8, CountsRequest(isProtected));
    return status == Status::Ok ? FillSurface(*fallback_, 0) : status;
}

/// Reads how smooth motion gets. Developers can also change `fallbackStrength_`, by a number or a preset.
void OlderRateConverter::UpdateStrength(const FilterRequest& request) {
    const FeatureSettings& settings = request.settings;
    const uint32_t byDefault = SettingsOf(device_).GetValue(Setting::FRCStrengthDefault);
    usesSceneChange_ = settings.TweakOr("FrcSceneChange", true);
    const uint32_t requested =
        request.rates.strength != 0 ? static_cast<uint32_t>(request.rates.strength * 100) : byDefault;
    const uint32_t smoothness = ToPercent(settings.TweakOr("FrcStrength", requested));
    fallbackStrength_ = ToPercent(settings.TweakOr("FrcFallbackStrength", fallbackStrength_));
    constexpr std::array<uint32_t, 3> kPresets{0, 50, 100};
    const auto preset = static_cast<int32_t>(settings.TweakOr("FrcFallbackPreset", ~0u));  // -1: none
    if (preset >= 0) fallbackStrength_ = kPresets[std::min<size_t>(static_cast<size_t>(preset), 2)];
    if (smoothness == smoothness_) return;
    smoothness_ = smoothness;
    const float part = static_cast<float>(smoothness) / 100;
    // With a smoothness of 0, interpolated frames equal the newer picture. `Shares` has defaults for 100.
    shares_ =
        smoothness == 100 ? Shares{} : Shares{.atStep1 = 1 - 0.3333f * part, .atStep3 = 1 - 0.5f * part};
}

/// Compares the phase with the expected one. After others, parts of the search are missing: it begins anew.
void OlderRateConverter::CheckPhase(const FilterRequest& request) {
    constexpr uint32_t kShownFrames = 60;  // in which a debug text says that the phase was wrong
    const uint32_t phase = request.rates.phase;
    if (phase != expectedPhase_) {
        wrongPhase_.easy = kShownFrames;
        // Phases 1 and 4 both bring a new picture, so the vectors still fit.
        const bool isEasy = (phase == 1 && expectedPhase_ == 4) || (phase == 4 && expectedPhase_ == 1);
        if (!isEasy) {
            RestartVectorHistory();
            wrongPhase_.hard = kShownFrames;
        }
    }
    expectedPhase_ = phase >= CountPhases(request.rates.ratio) ? 1 : phase + 1;
}

/// Does the work of this output frame, and sets the picture that is shown for it.
Status OlderRateConverter::Filter(const FilterRequest& request, VideoSurface*& shown) {
    const VideoSurface* const newest = request.history.At(0);
    if (!newest) {
        TraceFailure(TraceCategory::Jobs);
        return Status::Failed;
    }
    Status status = EnsureResources(*newest);
    if (status != Status::Ok) return status;
    UpdateStrength(request);
    CheckPhase(request);
    const uint32_t phase = request.rates.phase;
    status = RunStep(request, request.rates.ratio == RateRatio::TwoForOne ? phase + 3 : phase, shown);
    ShowStates(request, shown);
    return status;
}

/// Does the work of one phase, and sets what is shown. `step` is the phase of a cadence with five frames for
/// two pictures; with two frames for one picture, the steps are 4 and 5.
///
///     1  takes a new picture; shows a frame at 2/3 from the fourth last to the third last one
///     2  searches the coarse levels; shows the third last picture
///     3  finishes the search; shows a frame at 1/2 from the third last to the second last picture
///     4  takes a new picture, and searches the coarse levels; shows the third last one
///     5  as 3, but the frame is at 1/3, or with two frames for one picture at 1/2
///
/// The positions in steps 1 and 3 are those for full strength.
Status OlderRateConverter::RunStep(const FilterRequest& request, uint32_t step, VideoSurface*& shown) {
    const size_t pictures = request.history.Count();
    // The picture that is shown unless a frame is interpolated; a newer one while there are few.
    shown = request.history.At(pictures >= 4 ? 2 : pictures >= 2 ? 1 : 0);
    // Interpolates between the picture with the age `older` and the next one, once there are enough vectors.
    const auto showBetween = [&](size_t older, float share) {
        constexpr size_t kFields = 3;  // of this pair of pictures, the pair before, and the pair after it
        if (pictures <= older || toOlder_.Count() < kFields) return Status::Ok;
        shown = &request.output;
        return Interpolate(request, older, share);
    };
    const auto search = [&](bool beginsFinest) {
        return estimator_.CountFrames() >= 2
                   ? estimator_.SearchCoarseLevels(SceneChange(), request.area, beginsFinest)
                   : Status::Ok;
    };
    switch (step) {
        case 1: {
            const Status status = AnalyseNewFrame(request);
            return status == Status::Ok ? showBetween(3, shares_.atStep1) : status;
        }
        case 2: return search(/*beginsFinest=*/true);
        case 3:
        case 5: {
            const Status status = FinishSearch();
            const float atStep5 = request.rates.ratio == RateRatio::TwoForOne ? 0.5f : 0.3333f;
            return status == Status::Ok ? showBetween(2, step == 3 ? shares_.atStep3 : atStep5) : status;
        }
        case 4: {
            Status status = AnalyseNewFrame(request);
            if (status == Status::Ok) status = search(/*beginsFinest=*/false);
            if (pictures < 3) return status;
            // This frame only shows a picture, so a failed search doesn't matter yet; the next ones need it.
            if (status != Status::Ok) Reset();
            shown = request.history.At(2);
            return Status::Ok;
        }
        default: return Status::Ok;
    }
}

/// Adds the newest picture to the estimator, measures the scene change (`detector_`), and finds static parts.
Status OlderRateConverter::AnalyseNewFrame(const FilterRequest& request) {
    ReadFallback(request.settings);  // for a debug text: whether motion explained the last pictures
    VideoSurface& newest = *request.history.At(0);
    Status status = estimator_.PushFrame(newest);
    const VideoSurface* const half = status == Status::Ok ? estimator_.NewestLevel(1) : nullptr;
    if (!half) return status == Status::Ok ? Status::Failed : status;
    status = blurred_.Advance(device_, half->GetWidth(), half->GetHeight(), SurfaceFormat::X8,
                              half->IsProtected());
    if (status != Status::Ok) return status;
    status = BlurLuma(device_, KernelName::OlderBlur, *blurred_.At(0)->MainPlane(), *half->MainPlane());
    if (status == Status::Ok) status = detector_.Measure(newest, request.area);
    return status == Status::Ok && blurred_.Count() >= 2 ? FindStillParts() : status;
}

/// Makes the mask of static parts for the last two pictures.
Status OlderRateConverter::FindStillParts() {
    const Status status = stillParts_.Advance(device_, merged_->GetWidth(), merged_->GetHeight(),
                                              SurfaceFormat::X8, merged_->IsProtected());
    if (status != Status::Ok) return status;
    return older_rate::FindStillParts(device_, {.before = *blurred_.At(1)->MainPlane(),
                                                .now = *blurred_.At(0)->MainPlane(),
                                                .history = *stillHistory_->MainPlane(),
                                                .parts = *stillParts_.At(0)->MainPlane()});
}

/// Searches the finest level, and converts the vectors for interpolation, corrected by any earlier ones.
Status OlderRateConverter::FinishSearch() {
    if (estimator_.CountFrames() < 2) return Status::Ok;
    const bool hasHistory = toOlder_.Count() >= 2;
    Status status = estimator_.SearchFinestLevel();
    if (status == Status::Ok) status = AdvanceVectors();
    if (status != Status::Ok) return status;
    const MotionField &toOlder = estimator_.FinestField(MotionEstimator::kToOlder),
                      &toNewer = estimator_.FinestField(MotionEstimator::kToNewer);
    const VectorPair from = PairOf(*toOlder.vectors, *toNewer.vectors),
                     to = PairOf(*toOlder_.At(0), *toNewer_.At(0));
    if (!hasHistory) return older_rate::ShiftVectors(device_, {from, to, kUnpackShift, kVectorDensity});
    const MotionLimits limits =
        FindMotionLimits(kVectorBlock * toOlder.vectors->GetWidth(), fallbackStrength_);
    return older_rate::CorrectVectors(
        device_, {.from = from,
                  .differences = PairOf(*toOlder.differences, *toNewer.differences),
                  .to = to,
                  .last = *toOlder_.At(1)->MainPlane(),
                  .output = *kernelOutput_->MainPlane(),  // these three: the kernel's own
                  .statistics = *statistics_->MainPlane(),
                  .accumulator = *accumulator_->MainPlane(),
                  .sceneChange = SceneChange(),
                  .fallback = *fallback_->MainPlane(),  // gets whether to only blend
                  .longVector = limits.longVector,
                  .hidden = limits.hidden,
                  .shift = 6,
                  .unpackShift = kUnpackShift,
                  .density = kVectorDensity,
                  .timeDivisor = 4,
                  .fallbackStrength = static_cast<int32_t>(fallbackStrength_)});
}

/// Makes the mask of static parts for a frame at `share` between the picture of age `older` and the next.
Status OlderRateConverter::MergeMasks(const FilterRequest& request, size_t older, float share) {
    const VideoSurface *const before = blurred_.At(older), *const after = blurred_.At(older - 1),
                              *const parts = stillParts_.At(older - 1);
    if (toOlder_.Count() < 2 || !before || !after || !parts) return Status::Failed;
    return older_rate::MergeMasks(device_,
                                  {.before = *before->MainPlane(),
                                   .after = *after->MainPlane(),
                                   .moved = PairOf(*toOlder_.At(1), *toNewer_.At(1)),
                                   .from = *parts->MainPlane(),
                                   .to = *merged_->MainPlane(),
                                   .fallback = *fallback_->MainPlane(),
                                   .pixel = 2,  // masks have half the size
                                   .share = share,
                                   .block = kVectorBlock},
                                  &request.area);
}

/// Makes the frame at the position `share` between the picture with the age `older` and the next one.
Status OlderRateConverter::Interpolate(const FilterRequest& request, size_t older, float share) {
    const Status status = MergeMasks(request, older, share);
    if (status != Status::Ok) return status;
    VideoSurface *const before = request.history.At(older), *const after = request.history.At(older - 1);
    if (!before || !after || toOlder_.Count() < 3 || toNewer_.Count() < 2) return Status::Failed;
    // Index 1 has the vectors between these pictures, 0 those of the next pair, 2 those of the pair before.
    return older_rate::Interpolate(device_,
                                   {.older = *before,
                                    .newer = *after,
                                    .output = request.output,
                                    .moved = PairOf(*toOlder_.At(1), *toNewer_.At(1)),
                                    .vectorsBefore = *toOlder_.At(2)->MainPlane(),
                                    .vectorsAfter = *toNewer_.At(0)->MainPlane(),
                                    .still = *merged_->MainPlane(),
                                    .fallback = *fallback_->MainPlane(),
                                    .share = share,
                                    .block = kVectorBlock,
                                    .hasHistory = true,
                                    .usesStill = true,
                                    .drawsMarks = request.settings.TweakOr("FrcMarks", false)},
                                   /*usesHidden=*/false, &request.area);
}

/// Reads whether motion explained the last pictures, if a developer's setting says so.
void OlderRateConverter::ReadFallback(const FeatureSettings& settings) {
    uint32_t fallback = 0;
    if (settings.TweakOr("FrcReadsFallback", false)) {
        const SurfaceLock lock(*fallback_, VideoSurface::kReadOnly);
        if (!ReadRecord(lock.Bytes(), fallback)) {
            TraceFailure(TraceCategory::Jobs);
            return;
        }
    }
    isFallback_ = fallback != 0;
}

/// Writes wrong phases and failed motion searches into the frame, for developers.
void OlderRateConverter::ShowStates(const FilterRequest& request, VideoSurface*& shown) {
    const bool areShown = request.settings.TweakOr("FrcLabels", false);
    if (areShown && shown != &request.output && BlitSurface(request.output, *shown) == Status::Ok)
        shown = &request.output;
    if (areShown && wrongPhase_.hard != 0)
        DrawLabel(request.output, "WRONG PHASE(HARD CASE)", /*line=*/0);
    else if (areShown && wrongPhase_.easy != 0)
        DrawLabel(request.output, "WRONG PHASE(EASY CASE)", /*line=*/0);
    if (areShown && isFallback_) DrawLabel(request.output, "GLOBAL FALLBACK", /*line=*/1);
    for (uint32_t* const framesToShow : {&wrongPhase_.easy, &wrongPhase_.hard})
        if (*framesToShow > 0) --*framesToShow;
}

/// Writes a text into the upper right corner, on its own background.
Status OlderRateConverter::DrawLabel(VideoSurface& output, std::string_view text, uint32_t line) {
    constexpr uint32_t kWidth = 192, kHeight = 16;
    if (output.GetWidth() < kWidth || output.GetHeight() < kHeight * (line + 1)) return Status::Failed;
    Status status =
        EnsureSurface(device_, label_, kWidth, kHeight, SurfaceFormat::NV12, output.IsProtected());
    if (status == Status::Ok) status = FillSurface(*label_, label_->GetClearValue());
    if (status == Status::Ok)
        status = DrawDebugTextOnPlane(device_, *FindPlane(*label_, 0), text, {.foreground = 255});
    if (status != Status::Ok) return status;
    const auto right = static_cast<float>(output.GetWidth()), top = static_cast<float>(kHeight * line);
    return BlitSurface(output, *label_, {right - kWidth, top, right, top + kHeight}, WholeRect(*label_));
}

}  // namespace mmd
