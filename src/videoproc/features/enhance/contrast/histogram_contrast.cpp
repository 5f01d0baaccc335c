#include "videoproc/features/enhance/contrast/histogram_contrast.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "gpu/surface_lock.h"
#include "module/device_base.h"
#include "services/traced.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/features/enhance/contrast/contrast_graph.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

constexpr uint32_t kDitherSize = 16;  // lines of noise, and groups of four pixels in each

/// Random numbers by the xorshift method. They are the same on all machines.
class XorShift {
public:
    uint32_t Next() {
        const uint32_t mixed = state_[0] ^ state_[0] << 11;
        std::ranges::rotate(state_, state_.begin() + 1);
        const uint32_t last = state_[2];
        return state_[3] = last ^ last >> 19 ^ mixed ^ mixed >> 8;
    }

private:
    std::array<uint32_t, 4> state_{123456789, 362436069, 521288629, 88675123};
};

/// Reads how the curve is made. Curves from histograms aren't smoothed, unless a developer's tool overrides
/// the tuning: then they are by default, like curves from statistics.
ContrastTuning ReadTuning(const FeatureSettings& features, bool usesHistogram) {
    ContrastTuning tuning(32);
    if (usesHistogram) tuning.smoothingFrames = 1;
    if (!features.TweakOr("contrastTuneOverride", false)) return tuning;
    // A tool may set any number, also a negative one. The histogram has 32 bins.
    const auto bin = [&](const char* name, uint32_t usual) {
        const auto tuned = static_cast<int32_t>(features.TweakOr(name, usual));
        return static_cast<uint32_t>(std::clamp(tuned, 0, 32));
    };
    const auto part = [&](const char* name, float usual) {
        return std::clamp(features.TweakOr(name, usual), 0.0f, 1.0f);
    };
    EqualisationTuning& equalisation = tuning.equalisation;
    // Mode 0 takes only the equalised curve, others mix it with a straight line. That sets most defaults.
    const bool blends = features.TweakOr("contrastMode", 1u) != 0;
    equalisation.blendsLinear = blends;
    equalisation.nodePlace = static_cast<EqualisationTuning::NodePlace>(
        std::min(features.TweakOr("contrastParamA", blends ? 2u : 0u), 2u));
    equalisation.strength = features.TweakOr("contrastParamB", blends ? 1.0f : 0.75f);
    equalisation.rollsOffDark = features.TweakOr("contrastSwitchC", !blends);
    equalisation.clips = features.TweakOr("contrastParamD", blends ? 2u : 0u) != 0;  // 1 and 2 do the same
    equalisation.firstBin = bin("contrastParamE", blends ? 2 : 0);
    equalisation.endBin = std::max(bin("contrastParamF", blends ? 30 : 32), equalisation.firstBin);
    equalisation.clipPercent = features.TweakOr("contrastParamG", blends ? 100.0f : 2.8f);
    equalisation.mix = features.TweakOr("contrastParamI", 0.35f);
    equalisation.maxDeviation = part("contrastParamJ", 0.05f);
    equalisation.spreadFirstBin = bin("contrastParamL", 8);
    equalisation.spreadEndBin = bin("contrastParamM", 24);
    equalisation.clipFraction = part("contrastParamN", 0.05f);
    tuning.output.low = std::min(features.TweakOr("contrastLumaLow", 0u), 511u);
    tuning.output.high = std::clamp(features.TweakOr("contrastLumaHigh", 1020u), 512u, 1024u);
    tuning.smoothingFrames = std::max(features.TweakOr("contrastSmoothingFrames", 128u), 1u);
    tuning.smoothsNodes = features.TweakOr("contrastSwitchK", true);
    if (!features.TweakOr("contrastAdaptiveChroma", true)) {
        const uint32_t gain = features.TweakOr("contrastFixedChromaGain", kUnitSlope);
        tuning.fixedChromaGain = gain != 0 ? gain : kUnitSlope;
    }
    return tuning;
}

/// Raises luma of studio range to a power. Values outside of the range stay.
float RaiseStudioLuma(float luma, float exponent) {
    constexpr float kBlack = 16, kRange = 219;
    const float place = (luma * 255 - kBlack) / kRange;
    return place <= 0 || place >= 1 ? luma : (std::pow(place, exponent) * kRange + kBlack) / 255;
}

/// The noise for dither, up to half an 8-bit step. All video processors of a device share it.
class DitherNoise {
public:
    /// Returns `count` values. Those of each picture begin one value later, and repeat after 128 pictures.
    std::span<const float> For(uint32_t picture, size_t count) {
        constexpr size_t kRepeat = 128;
        for (values_.reserve(kRepeat + count); values_.size() < kRepeat + count;)
            values_.push_back((static_cast<float>(random_.Next()) * 0x1p-32f - 0.5f) / 255);
        return std::span(values_).subspan(picture % kRepeat, count);
    }

private:
    XorShift random_;
    std::vector<float> values_;
};

/// The curve that the device's last video processor has left, for pictures of this size.
struct ContrastRecord {
    std::optional<ContrastCurve> curve;
    std::array<uint32_t, 2> size{};
};

}  // namespace

/// Continues with the curve of the device's last video processor, if there is one.
HistogramContrast::HistogramContrast(GpuDevice& device) : device_(device), pyramid_(device) {
    const auto record = device.Get<ContrastRecord>();
    const auto& [curve, size] = *record;
    if (!curve) return;
    curve_ = *curve;
    size_ = size;
    hasJumped_ = true;  // after a seek, or in another video, the curve must change at once
}

HistogramContrast::~HistogramContrast() {
    const auto record = device_.Get<ContrastRecord>();
    if (size_[0] != 0) *record = {curve_, size_};
}

HistogramContrastSettings ReadHistogramContrastSettings(const FeatureSettings& features, bool adjustsContrast,
                                                        float gamma) {
    // The setting's name is that of a side effect: `WriteTable` then takes the video's range into account.
    const bool keepsHue = features.TweakOr("curveVideoRange", gamma != 1);
    const bool usesHistogram = features.TweakOr("contrastByHistogram", true);
    const bool canMeasure =
        usesHistogram
            ? features.HasShaders({Shader::CountBlockLumas, Shader::JoinBlockCounts, Shader::SumBlockCounts})
            : features.HasShaders({Shader::FindBlockLimits, Shader::JoinBlockLimits, Shader::SumBlockSquares,
                                   Shader::JoinBlockSquares});
    const bool canDraw =
        keepsHue ? features.HasShaders({Shader::ApplyRgbCurveToLuma, Shader::ApplyRgbCurveToChroma})
                 : features.HasShaders({Shader::ApplyLumaCurve, Shader::ApplyChromaGain});
    HistogramContrastSettings settings{.adjustsContrast = adjustsContrast && canMeasure && canDraw,
                                       .gamma = canDraw ? gamma : 1,
                                       .usesHistogram = usesHistogram,
                                       .keepsHue = keepsHue,
                                       .hasDither = features.TweakOr("curveDitherOn", true),
                                       .tuning = ReadTuning(features, usesHistogram),
                                       .showsCurve = features.TweakOr("curveGraphOn", false),
                                       .showsHistogram = features.TweakOr("contrastHistogramGraphOn", false)};
    settings.tuning.makesPlainCurve = settings.showsCurve;
    if (!usesHistogram) {
        settings.tuning.lowerPercent = features.TweakOr("CurveLowerPercent", 55u);
        settings.tuning.upperPercent = features.TweakOr("CurveUpperPercent", 75u);
        if (!features.TweakOr("CurveFullRange", true)) settings.tuning.output = {64, 940};
    }
    return settings;
}

/// Draws the picture with a curve from the last one's measurement, and measures it for the next one.
Status HistogramContrast::Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                                  const HistogramContrastSettings& settings, bool isRepeated,
                                  const std::optional<SurfaceRect>& shown) {
    const PerfScope sections[]{{device_, perf_section::kHistogramContrastStage},
                               {device_, perf_section::kHistogramContrast},
                               {device_, perf_section::kHistogramCurve}};  // tools know all three
    // A repeated picture keeps its dither, and its curve unless a developer changes the tuning.
    const bool keepsCurve = isRepeated && hasMeasuredLast_ && curve_.tuning == settings.tuning;
    if (isRepeated) --pictures_;  // its number, by which dither is chosen, stays that of the last call
    Status status = Status::Ok;
    if (!settings.adjustsContrast && !isRepeated) ExpireCurve();  // this picture isn't measured
    if (settings.adjustsContrast && !keepsCurve)
        status = UpdateCurve(*source.MainPlane(), shown.value_or(area), settings);
    if (settings.adjustsContrast || !isRepeated)
        hasMeasuredLast_ = settings.adjustsContrast && status == Status::Ok;
    if (status == Status::Ok) status = WriteTable(settings);
    if (status == Status::Ok && !settings.keepsHue) status = WriteDither(settings.hasDither);
    if (status == Status::Ok) status = Draw(target, source, area, settings);
    ++pictures_;
    if (status != Status::Ok) return status;
    if (settings.showsCurve || settings.showsHistogram)
        Traced(TraceCategory::VideoProcessing,
               DrawContrastGraph(target,
                                 {.curve = settings.showsCurve ? &curve_.Curve() : nullptr,
                                  .plainCurve = &curve_.PlainCurve(),
                                  .histogram = settings.showsHistogram ? std::span<const float>(histogram_)
                                                                       : std::span<const float>(),
                                  .clippedHistogram = curve_.ClippedHistogram()}));
    return Status::Ok;
}

/// Measures a picture, and makes the curve from the measurement of the one before.
Status HistogramContrast::UpdateCurve(const HwSurface& luma, const SurfaceRect& area,
                                      const HistogramContrastSettings& settings) {
    const auto pixels = static_cast<uint32_t>((area.right - area.left) * (area.bottom - area.top));
    std::optional<CoarseHistogram> counts;
    std::optional<LumaStatistics> measures;
    const auto measure = [&] {
        return settings.usesHistogram ? pyramid_.Count(luma, area, counts)
                                      : pyramid_.Measure(luma, area, measures);
    };
    // After a seek the last picture may be of another scene. This one is measured twice, so that the second
    // call returns its own measurement.
    const bool hasNewScene = std::exchange(hasJumped_, false) && size_[0] != 0;
    Status status = hasNewScene ? measure() : Status::Ok;
    if (status == Status::Ok) status = measure();
    const std::array size{luma.width, luma.height};
    // Another tuning takes effect at once, and pictures of another size are another stream. If only the area
    // changes, as while the user zooms, the curve stays.
    if (curve_.tuning != settings.tuning || size != size_) {
        curve_ = ContrastCurve(settings.tuning.equalisation.bins);
        curve_.tuning = settings.tuning;
    }
    size_ = size;
    // The first picture has no measurement before it, and keeps its contrast.
    if (counts) curve_.ComputeHistogramCurve(histogram_ = *counts, pixels);
    if (measures) curve_.ComputeStatisticsCurve(*measures);
    return status;
}

/// Writes the new luma for each 8-bit luma: first the contrast, then the gamma.
Status HistogramContrast::WriteTable(const HistogramContrastSettings& settings) {
    constexpr uint32_t kLumas = 256;
    if (!table_) {
        const Status status =
            CreateSurface(device_, table_, kLumas, 1, SurfaceFormat::XRGB8888, kWrittenByCpu);
        if (status != Status::Ok) return status;
    }
    std::array<float, kLumas> lumas;
    const ToneCurve& curve = curve_.Curve();
    for (size_t i = 0; i < lumas.size(); ++i) {
        // The mean of four ten-bit values, plus half a ten-bit step (2 / 4) and half an 8-bit one (2).
        const auto sum =
            static_cast<float>(curve[4 * i] + curve[4 * i + 1] + curve[4 * i + 2] + curve[4 * i + 3]);
        lumas[i] = settings.adjustsContrast ? std::min(((sum + 2) * 0.25f + 2) / 1020, 1.0f)
                                            : static_cast<float>(i) / 255;
    }
    // Without `keepsHue`, luma is always raised as if it had full range.
    const bool isStudio = settings.keepsHue && !settings.hasFullRange;
    if (settings.gamma != 1)
        for (float& luma : lumas)
            luma = isStudio ? RaiseStudioLuma(luma, settings.gamma) : std::pow(luma, settings.gamma);
    return WriteBytes(*table_, std::as_bytes(std::span(lumas)));
}

/// Fills the dither surface, which the shader always reads, with new noise for each picture, or with zeros.
Status HistogramContrast::WriteDither(bool isOn) {
    if (dither_ && !isOn && !isNoisy_) return Status::Ok;  // still zeros
    if (!dither_) {
        const Status status =
            CreateSurface(device_, dither_, kDitherSize, kDitherSize, SurfaceFormat::X32B32G32R32F,
                          {.heapType = HeapType::Upload, .cpuUse = CpuUse::Writes});
        if (status != Status::Ok) return status;
        isNoisy_ = true;  // new memory may hold anything
    }
    SurfaceLock lock(*dither_, VideoSurface::kDiscard);
    if (lock.Result() != Status::Ok) return lock.Result();
    if (isOn) {
        const auto noise = device_.Get<DitherNoise>();
        std::ranges::copy(std::as_bytes(noise->For(pictures_, lock.Bytes().size() / sizeof(float))),
                          lock.Bytes().begin());
    } else {
        std::ranges::fill(lock.Bytes(), std::byte{});
    }
    isNoisy_ = isOn;
    return lock.Unlock();
}

/// Draws the picture with the curve. To keep hues, shaders convert each pixel to RGB, change that and convert
/// it back, by the BT.709 matrix for all videos; else chroma gets a gain that suits the curve.
Status HistogramContrast::Draw(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                               const HistogramContrastSettings& settings) const {
    const HwSurface &luma = *source.MainPlane(), &newLuma = *target.MainPlane();
    const HwSurface &chroma = *FindPlane(source, 1), &newChroma = *FindPlane(target, 1);
    const HwSurface& table = *table_->MainPlane();
    const SurfaceRect pairs = chroma.ScaleRectToSurface(area);
    if (settings.keepsHue) {
        const CscMatrix matrix(settings.hasFullRange ? ColorConversion::FullBt709ToRgb
                                                     : ColorConversion::Bt709ToStudioRgb);
        const auto& rows = matrix.Rows();
        // The shader makes dither from the size of luma in words and the number of the picture. The first
        // picture has none, as its number is 0. The shaders also expect the `{1}` below.
        std::array<float, 4> dither{};
        constexpr uint32_t kNumbers = 1 << 24;  // beyond, a float is the same for several pictures in a row
        if (settings.hasDither && pictures_ != 0)
            dither = {static_cast<float>(luma.GetWidthInFormat(HwFormat::R8G8B8A8)),
                      static_cast<float>(luma.height), static_cast<float>(pictures_ % kNumbers)};
        const Status status =
            RunPass(device_, passes::kApplyRgbCurveToLuma,
                    {.targets = {&newLuma},
                     .images = {&luma, &chroma, &table},
                     .to = area,
                     .from = area,
                     .constants = FloatConstants({rows[0], rows[1], rows[2], {1}, dither})});
        if (status != Status::Ok) return status;
        return RunPass(device_, passes::kApplyRgbCurveToChroma,
                       {.targets = {&newChroma},
                        .images = {&luma, &chroma, &table},
                        .to = pairs,
                        .from = pairs,
                        .constants = FloatConstants({rows[0], rows[1], rows[2], {1}})});
    }
    const auto constants =
        FloatConstants({{kDitherSize, kDitherSize, settings.hasDither && pictures_ != 0 ? 1.0f : 0.0f}});
    const Status status = RunPass(device_, passes::kApplyCurveWithDither,
                                  {.targets = {&newLuma},
                                   .images = {&luma, &table, dither_->MainPlane()},
                                   .to = area,
                                   .from = area,
                                   .constants = constants});
    if (status != Status::Ok) return status;
    return DrawWithChromaGain(
        newChroma, chroma, pairs,
        settings.adjustsContrast ? static_cast<float>(curve_.ChromaGain()) : kUnitSlope);
}

Status DrawWithChromaGain(const HwSurface& target, const HwSurface& source, const SurfaceRect& area,
                          float gain) {
    // Maps the limits of the gain, 1638 and 2457, to exactly 0.8 and 1.2.
    constexpr float kStep = 2.0f / 4095, kLeast = 1638, kLeastFactor = 0.8f, kGrey = 128.0f / 255;
    const float factor = (gain - kLeast) * kStep + kLeastFactor;
    const auto constants = FloatConstants({{factor, factor, factor, factor}, {kGrey, kGrey, kGrey, kGrey}});
    return RunPass(
        target.owner->Surface().Device(), passes::kScaleChromaGain,
        {.targets = {&target}, .images = {&source}, .to = area, .from = area, .constants = constants});
}

}  // namespace mmd
