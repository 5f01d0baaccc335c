#include "videoproc/features/enhance/holistic/edge_noise_remover.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "gpu/instruments/perf_scope.h"
#include "services/traced.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/holistic/adaptation_passes.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

// The GPU makes the spectrum of some lines of each picture. By that, `LowDetailDetector` recognises upscaled
// video, which needs a stronger filter, and in full HD one in a smaller size.

namespace mmd {
namespace {

constexpr float kTiny = 1.1920929e-7f;  // avoids divisions by 0

bool IsFullHd(const VideoSurface& source) {
    const uint32_t pixels = source.GetWidth() * source.GetHeight();
    return pixels >= 1920 * 1080 && pixels <= 1920 * 1088;
}

using Spectrum = LowDetailDetector::Spectrum;

/// Averages each value with `radius` neighbours on each side. The last value's neighbour is the first one.
Spectrum BoxFilter(const Spectrum& values, size_t radius) {
    Spectrum result{};
    for (size_t i = 0; i < values.size(); ++i) {
        for (size_t k = 0; k <= 2 * radius; ++k)
            result[i] += values[(i + values.size() + k - radius) % values.size()];
        result[i] /= static_cast<float>(2 * radius + 1);
    }
    return result;
}

}  // namespace

/// Divides the power above `cutoff` by that below, without the first frequency, the mean brightness.
float LowDetailDetector::HighFrequencyRatio(const Spectrum& spectrum, size_t cutoff) {
    constexpr size_t kHalf = 127;
    const auto begin = spectrum.begin();
    const float total = std::accumulate(begin, begin + kHalf, 0.0f);
    const float high = std::accumulate(begin + cutoff + 1, begin + kHalf, 0.0f);
    return high / std::max(total - high - spectrum[0], kTiny);
}

/// Looks for the frequency at which the detail of an upscaled picture ends, and its spectrum falls steeply.
/// Returns less than 1 if there is one: at middle frequencies, with a flat spectrum above it.
float LowDetailDetector::SpectrumDip(const Spectrum& spectrum, uint32_t width) {
    // The slope of the smoothed spectrum on a logarithmic scale. Its second half mirrors the first.
    constexpr size_t kHalf = 128;
    Spectrum levels;
    for (size_t i = 0; i < kHalf; ++i)
        levels[i] = levels[255 - i] = std::log(spectrum[std::max<size_t>(i, 1)] + kTiny);
    const Spectrum smooth = BoxFilter(BoxFilter(levels, 12), 8);
    Spectrum slope;
    for (size_t i = 0; i < 255; ++i) slope[i] = smooth[i + 1] - smooth[i];
    slope[255] = slope[254];

    // The steepest fall, and the middle of the range in which it is at least half as steep.
    size_t steepest = 0;
    float least = 0;
    for (size_t i = 0; i < kHalf; ++i)
        if (slope[i] <= least) {
            least = slope[i];
            steepest = i;
        }
    const float depth = -least;
    size_t low = steepest, high = steepest;
    while (low > 0 && -slope[low] > depth / 2) --low;
    while (high < kHalf && -slope[high] > depth / 2) ++high;
    const float centre = static_cast<float>(low + high) / 256;

    // How many times steeper the fall is than at two higher frequencies.
    const float size = (std::max(static_cast<float>(width), 720.0f) - 720) / 1200 * 1.6f + 1;
    const float farSlope = std::min(slope[102], slope[103]), nearSlope = std::min(slope[89], slope[90]);
    const float far = depth / (std::abs(farSlope) * size + kTiny),
                near = depth / (std::abs(nearSlope) * size + kTiny);
    const float both = std::min(near, 1.5f * far);
    float dip = (farSlope >= 0 ? std::max(0.7f, 0.07f * far) : 0.05f * far) +
                (nearSlope >= 0 ? std::max(0.7f, 0.3f * both) : 0.2f * both);

    // A fall in other frequencies counts little, and the result hardly changes between similar pictures.
    if (centre < 0.27f || centre > 0.53f) dip = std::min(dip, 0.3f);
    if (const float change = dip / (lastDip_ + kTiny); change >= 0.03f && change <= 30)
        dip = 0.6f * lastDip_ + 0.4f * dip;
    lastDip_ = 1.18f * dip;
    return 1 / (dip + kTiny);
}

/// Decides by the last 15 pictures whether the video was upscaled. It can only be found to be near the
/// beginning of a scene, and then counts as upscaled while its values stay below somewhat higher limits.
void LowDetailDetector::AddSpectrum(const Spectrum& spectrum, uint32_t width, bool isFullHd) {
    const float ratio = HighFrequencyRatio(spectrum, /*cutoff=*/isFullHd ? 48 : 64);
    ratios_[pictures_ % kHistory] = ratio;
    dips_[pictures_ % kHistory] = SpectrumDip(spectrum, width);
    ++pictures_;
    const auto count = std::min<size_t>(pictures_, kHistory);
    const auto mean = [count](const auto& history) {
        return std::accumulate(history.begin(), history.begin() + count, 0.0f) / static_cast<float>(count);
    };
    const float meanRatio = mean(ratios_), meanDip = mean(dips_);
    if (std::abs(ratio - meanRatio) > 0.75f * meanRatio) start_ = pictures_;  // a new scene
    // Only the first pictures of a scene can make it count as upscaled.
    if (!hasLowDetail_ && pictures_ - start_ > kHistory) return;
    const float mostRatio = hasLowDetail_ ? 0.2025f : 0.15f, mostDip = hasLowDetail_ ? 1.45f : 1;
    hasLowDetail_ = meanRatio > 0 && meanRatio < mostRatio && meanDip > 0 && meanDip < mostDip;
}

/// Reads what to remove, and how strongly, and whether the GPU has all shaders.
bool EdgeNoiseRemover::Prepare(const EnhancementRequest& request) {
    constexpr float kGoldenPart = 0.618034f;
    const FeatureSettings& features = request.settings;
    isRepeated_ = request.isRepeated;
    const bool isFixed = features.TweakOr("MosquitoNoiseFixedStrength",
                                          features.AdaptsItself(FeatureSettings::Adaptive::MosquitoNoise)) ||
                         features.TweakOr("NoiseEstimator", false);
    // `ComprArtifRemov`, against compression artefacts, looks for upscaled video, which has low detail.
    wanted_ = {.removesNoise = features.TweakOr(
                   "RemovesMosquitoNoise", features.IsOn(VqFeature::MosquitoNR, ArtefactModes::kByContent)),
               .findsLowDetail =
                   features.TweakOr("FindsLowDetail", features.IsOn(VqFeature::ComprArtifRemov)) &&
                   features.HasShaders({Shader::TakeSamples, Shader::FindSpectra, Shader::FindMeanPower,
                                        Shader::FindFiltered, Shader::AddFiltered}),
               .strength = isFixed ? kGoldenPart
                                   : features.TweakOr("MosquitoNoiseStrength",
                                                      ToFraction(features.Strengths().mosquitoNoise)),
               .mode = features.TweakOr("MosquitoNoiseMode", 0u),  // unless a developer's tool sets it
               .smallWidth = features.TweakOr("LowDetailWidth", 720u),
               .smallHeight = features.TweakOr("LowDetailHeight", 480u),
               .gamma = features.TweakOr("LowDetailGamma", 2.2f),
               .showsLowDetail = features.TweakOr("ShowsLowDetail", false)};
    if (const uint32_t known = features.TweakOr("HasLowDetail", 2u); known < 2)
        wanted_.hasLowDetail = known == 1;
    return request.choice.adaptation.removesMosquitoNoise &&
           features.HasShaders({Shader::FindEdges, Shader::SpreadEdges, Shader::FindTexture,
                                Shader::FindNoisyPixels, Shader::AverageNoise});
}

/// Makes the spectrum of a picture on the GPU, and passes that of the picture before to the detector.
Status EdgeNoiseRemover::FollowSpectrum(VideoSurface& source, const SurfaceRect& area) {
    constexpr uint32_t kNumbers = 2 * 128 * 256;  // two for each of 256 samples of 128 lines
    Status status = EnsureSurfaces(
        device_,
        {{samples_, kNumbers, 1, SurfaceFormat::XRGB8888}, {spectra_, kNumbers, 1, SurfaceFormat::XRGB8888}},
        WorkspaceRequest(source.IsProtected()));
    if (status == Status::Ok) status = EnsureSpectrumFactors(device_, factors_);
    const HwSurface* const power = spectrum_.Target(source.IsProtected());
    if (status == Status::Ok && !power) status = Traced(TraceCategory::VideoProcessing, Status::OutOfMemory);
    if (status != Status::Ok) return status;
    const HwSurface &luma = *source.MainPlane(), &samples = *samples_->MainPlane(),
                    &spectra = *spectra_->MainPlane();
    const PlanePart part = FindPlanePart(luma, area);
    // The shader takes samples from the picture's first pixel on, up to the end of the part.
    status = TakeSpectrumSamples(samples, luma, part.right, part.bottom);
    if (status == Status::Ok) status = FindSpectra(spectra, samples, *factors_->MainPlane());
    if (status == Status::Ok) status = FindMeanPower(*power, spectra);
    if (status != Status::Ok) return status;
    if (const auto last = spectrum_.Next()) detector_.AddSpectrum(*last, source.GetWidth(), IsFullHd(source));
    return status;
}

void EdgeNoiseRemover::ForgetSpectrum() {
    detector_ = {};
    spectrum_.Reset();
}

void EdgeNoiseRemover::Restart() {
    ForgetSpectrum();
    filter_.Restart();
}

Status EdgeNoiseRemover::Estimate(VideoSurface& source, const SurfaceRect& area,
                                  const EdgeNoiseSettings& settings, bool isRepeated) {
    constexpr uint32_t kSmallest = 256;  // the shader takes as many samples of a line
    if (isRepeated && settings == settings_) return Status::Ok;
    const PerfScope sections[]{{device_, perf_section::kAdaptation},
                               {device_, perf_section::kRemoveEdgeNoise}};
    settings_ = settings;
    const bool isNew = source.GetWidth() != width_ || source.GetHeight() != height_;
    width_ = source.GetWidth();
    height_ = source.GetHeight();
    const bool looks = settings.findsLowDetail && width_ > kSmallest && height_ > kSmallest;
    if (isNew || !looks) ForgetSpectrum();
    Status status = looks ? FollowSpectrum(source, area) : Status::Ok;
    if (status != Status::Ok) return status;
    filters_ = settings.removesNoise || HasLowDetail();
    worksSmall_ = HasLowDetail() && IsFullHd(source);
    if (!filters_) return status;
    if (!worksSmall_) return filter_.Estimate(source, HasLowDetail() ? 1 : settings.strength, settings.mode);
    status = EnsureSurface(device_, small_, settings.smallWidth, settings.smallHeight, source.GetFormat(),
                           source.IsProtected());
    // `ScalePlanes` uses the bilinear filter, as better ones would spread the noise.
    if (status == Status::Ok)
        status = ScalePlanes(*small_->GetPlane(PlaneRole::Frame), *source.GetPlane(PlaneRole::Frame),
                             WholeRect(*small_), WholeRect(source));
    return status == Status::Ok ? filter_.Estimate(*small_, /*strength=*/1, settings.mode) : status;
}

/// Filters luma where `Estimate` has found noise: in a smaller size if the picture was upscaled to full HD.
Status EdgeNoiseRemover::Apply(VideoSurface& target, VideoSurface& source, const SurfaceRect& area) {
    const PerfScope sections[]{{device_, perf_section::kAdaptation},
                               {device_, perf_section::kRemoveEdgeNoise}};
    const Status status =
        worksSmall_ ? ApplyToSmall(target, source, area) : filter_.Apply(target, source, area);
    if (status != Status::Ok || !HasLowDetail() || !settings_.showsLowDetail) return status;
    const HwSurface& luma = *target.MainPlane();
    const Status marked = FillPlane(luma, {128, 128, 160, 160}, 0xE0);  // a light frame
    return marked == Status::Ok ? FillPlane(luma, {132, 132, 156, 156}, 0x20) : marked;
}

/// Filters the smaller picture, and adds the upscaled change to the large one.
Status EdgeNoiseRemover::ApplyToSmall(VideoSurface& target, VideoSurface& source, const SurfaceRect& area) {
    const uint32_t width = small_->GetWidth(), height = small_->GetHeight();
    const SurfaceFormat format = source.GetFormat();
    Status status = EnsureSurfaces(device_,
                                   {{smallResult_, width, height, format},
                                    {change_, width, height, format},
                                    {largeChange_, width_, height_, format}},
                                   PictureRequest(source.IsProtected()));
    if (status == Status::Ok) status = filter_.Apply(*smallResult_, *small_, WholeRect(*small_));
    if (status != Status::Ok) return status;
    // The shader stores changes around 128, so that negative ones fit into 8 bits.
    const SurfaceRect all = WholeRect(*small_);
    status = RunPass(device_, passes::kSubtractSmall,
                     {.targets = {change_->MainPlane()},
                      .images = {small_->MainPlane(), smallResult_->MainPlane()},
                      .to = all,
                      .from = all,
                      .constants = FloatConstants({{0, /*factor=*/1, 1, 1}})});
    if (status == Status::Ok) status = BlitSurface(*largeChange_, *change_);
    if (status != Status::Ok) return status;
    const auto gamma = FloatConstants({{0, settings_.gamma, settings_.gamma, settings_.gamma}});
    return RunPass(device_, passes::kAddFiltered,
                   {.targets = {target.MainPlane()},
                    .images = {source.MainPlane(), largeChange_->MainPlane()},
                    .to = area,
                    .from = area,
                    .constants = gamma});
}

}  // namespace mmd
