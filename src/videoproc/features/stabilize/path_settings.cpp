#include "videoproc/features/stabilize/path_settings.h"

#include <algorithm>

#include "videoproc/features/feature_settings.h"

namespace mmd {
namespace {

using Kind = PathSettings::Kind;

struct Preset {
    uint32_t window;
    float turnLimit;
    float margin;
};
constexpr Preset PresetFor(uint32_t strength) {
    if (strength == 2) return {32, 0.2f, 0.05f};
    if (strength == 3) return {48, 0.2f, 0.1f};
    return {16, 0.1f, 0};
}

ModelSettings ReadModels(const FeatureSettings& features, Kind kind) {
    ModelSettings models;
    models.count =
        std::clamp(features.Tuned("ShakeModels", kind == Kind::SeparateParts ? 2u : uint32_t{kMostModels}),
                   1u, uint32_t{kMostModels});
    models.errorLimit = features.Tuned("ShakeErrorLimit", models.errorLimit);
    models.leastShare = features.Tuned("ShakeLeastShare", models.leastShare);
    models.outlierDistance = features.Tuned("ShakeOutliers", models.outlierDistance);
    models.outlierRounds = features.Tuned("ShakeOutlierRounds", 0u);
    models.nearness = features.Tuned("ShakeNearness", models.nearness);
    models.labelRounds = features.Tuned("ShakeLabelRounds", models.labelRounds);
    models.peakRadius = static_cast<int32_t>(
        std::min(features.Tuned("ShakePeakRadius", static_cast<uint32_t>(models.peakRadius)), 32u));
    return models;
}

void ReadLimits(const FeatureSettings& features, PathSettings& path) {
    const auto strength = static_cast<uint32_t>(std::max(features.Strengths().shakeStrength, 0.0f));
    const Preset preset = PresetFor(features.Tuned("ShakeStrength", strength));
    const uint32_t window = features.Tuned("ShakeWindow", preset.window);
    path.windows = {features.Tuned("ShakeScaleWindow", path.windows[0]),
                    features.Tuned("ShakeAngleWindow", preset.window), window, window};
    for (uint32_t& frames : path.windows) frames = std::max(frames, 1u);
    path.limitsCorrection = features.Tuned("ShakeLimits", path.limitsCorrection);
    path.limits = {features.Tuned("ShakeScaleLimit", preset.turnLimit),
                   features.Tuned("ShakeAngleLimit", preset.turnLimit),
                   features.Tuned("ShakeAcrossLimit", path.limits[2]),
                   features.Tuned("ShakeDownLimit", path.limits[3])};
    path.limitMargin = features.Tuned("ShakeLimitMargin", preset.margin);
}

}  // namespace

PathSettings ReadPathSettings(const FeatureSettings& features, Kind kind) {
    constexpr float kWidth = 1920;  // that some values are meant for
    PathSettings path;
    const auto tune = [&](std::string_view name, auto& value) { value = features.Tuned(name, value); };
    const auto tunePixels = [&](std::string_view name, float& value) {
        value = features.Tuned(name, value * kWidth) / kWidth;
    };
    path.kind = kind;
    if (kind == Kind::SharedMotion && features.Tuned("ShakeVersion", 2u) != 2)
        path.kind = Kind::SeparateParts;
    path.models = ReadModels(features, path.kind);
    tune("ShakeLeastSpan", path.matches.leastSpan);
    tune("ShakeDoubtfulWeight", path.matches.doubtfulWeight);
    path.zoom = std::clamp(features.Tuned("ShakeZoom", features.Strengths().shakeZoom / 100), 0.1f, 100.0f);
    path.delay = static_cast<uint32_t>(std::max(features.Strengths().shakeDelay, 0.0f));

    tune("ShakeChangeLimit", path.changeLimit);
    tune("ShakeIgnoresUnreliable", path.ignoresUnreliable);
    tunePixels("ShakeMergeDistance", path.mergeDistance);
    tune("ShakeStrongShare", path.strongShare);
    tune("ShakeCoveredShare", path.coveredShare);
    tune("ShakeLoneModel", path.testsLoneModel);
    tunePixels("ShakeLoneStill", path.loneStillLimit);
    tunePixels("ShakeStill", path.stillLimit);
    tune("ShakeSinglePath", path.hasSinglePath);
    tune("ShakeLeastPath", path.leastPathWeight);
    tune("ShakeMeanPath", path.takesMean);

    tune("ShakeDegree", path.degree);
    tune("ShakeFitError", path.fitErrorLimit);
    tune("ShakeFitShare", path.keptShare);
    tune("ShakeFitRounds", path.fitRounds);
    tune("ShakeWeights", path.usesWeights);
    ReadLimits(features, path);

    tune("ShakeAdapts", path.adaptsStrength);
    tune("ShakeStrengthUp", path.strengthUp);
    tune("ShakeStrengthDown", path.strengthDown);
    tune("ShakeOvershoot", path.overshoot);
    tune("ShakeFade", path.fadeFrames);
    path.reportsShake = features.Tuned("ShakeReport", features.Strengths().showsShakeLogo);
    tune("ShakeSmoothing", path.shakeSmoothing);
    tune("ShakeLeak", path.shakeLeak);
    tune("ShakeLeast", path.shakeRange[0]);
    tune("ShakeMost", path.shakeRange[1]);
    tune("ShakeCodes", path.writesCodes);
    return path;
}

}  // namespace mmd
