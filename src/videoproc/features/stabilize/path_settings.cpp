/*
 * Turns the strengths chosen by users and the named values of developers into one `PathSettings`.
 * Most fields start with the default of their struct, which is passed to `TweakOr` as the fallback
 * and so survives if no developer has set the name. Windows, turn limits and the margin get their
 * fallbacks from a preset for the user's strength instead. The kind of motion is settled first,
 * because the default number of models depends on it.
 */
#include "videoproc/features/stabilize/path_settings.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "videoproc/features/feature_settings.h"

namespace mmd {
namespace {

using Kind = PathSettings::Kind;

/// What the user's strength sets.
struct Preset {
    // Rounded to whole frames by `ReadLimits`. It sets the windows of angle, across and down, but
    // not that of scale.
    float window;     ///< `PathSettings::windows`, in frames
    float turnLimit;  ///< `PathSettings::limits` for scale and angle
    float margin;     ///< `PathSettings::limitMargin`
};
/// Returns the preset for a strength, interpolated. Strengths below 1 and from 4 on count as the default, 1.
Preset PresetFor(float strength) {
    // For strengths 1, 2 and 3, so a strength's index is one less than its number.
    constexpr Preset kPresets[] = {{16, 0.1f, 0}, {32, 0.2f, 0.05f}, {48, 0.2f, 0.1f}};
    // Written as a negated range so that NaN, for which both comparisons fail, gets the default
    // too.
    if (!(strength > 1 && strength < 4)) return kPresets[0];
    // Cuts off the fraction. After the test above this is 1, 2 or 3, which keeps `number - 1`
    // inside the array.
    const auto number = static_cast<size_t>(strength);
    const Preset& lower = kPresets[number - 1];
    // Above 3 there is no further preset, so both ends are the last one and 3.7 gives the same as
    // 3.
    const Preset& upper = kPresets[std::min(number, std::size(kPresets) - 1)];
    const float share = strength - static_cast<float>(number);
    // A strength of 2.5 has a share of 0.5 between the second and third presets: a window of 40
    // frames, a turn limit of 0.2 and a margin of 0.075.
    return {std::lerp(lower.window, upper.window, share), std::lerp(lower.turnLimit, upper.turnLimit, share),
            std::lerp(lower.margin, upper.margin, share)};
}

/// Reads how blocks are grouped by their motion: the defaults, unless developers have set other values.
ModelSettings ReadModels(const FeatureSettings& features, Kind kind) {
    ModelSettings models;
    // Separate parts get two models by default, a shared motion as many as there can be. A
    // developer's number is held between 1 and `kMostModels`.
    models.count =
        std::clamp(features.TweakOr("ShakeModels", kind == Kind::SeparateParts ? 2u : uint32_t{kMostModels}),
                   1u, uint32_t{kMostModels});
    models.errorLimit = features.TweakOr("ShakeErrorLimit", models.errorLimit);
    models.leastShare = features.TweakOr("ShakeLeastShare", models.leastShare);
    models.outlierDistance = features.TweakOr("ShakeOutliers", models.outlierDistance);
    // Unlike its neighbours, this falls back to 0 and not to the value that `ModelSettings` starts
    // with.
    models.outlierRounds = features.TweakOr("ShakeOutlierRounds", 0u);
    models.nearness = features.TweakOr("ShakeNearness", models.nearness);
    models.labelRounds = features.TweakOr("ShakeLabelRounds", models.labelRounds);
    // Read as unsigned and capped at 32 before the cast, so the signed result can't be negative.
    models.peakRadius = static_cast<int32_t>(
        std::min(features.TweakOr("ShakePeakRadius", static_cast<uint32_t>(models.peakRadius)), 32u));
    return models;
}

/// Reads the windows and limits, which follow the user's strength.
void ReadLimits(const FeatureSettings& features, PathSettings& path) {
    // A developer's strength replaces the user's before the preset is looked up, so it moves every
    // value derived from it.
    const Preset preset = PresetFor(features.TweakOr("ShakeStrength", features.Strengths().shakeStrength));
    // A strength of 1.3 gives 20.8 frames, which become 21.
    const auto usualWindow = static_cast<uint32_t>(std::lround(preset.window));
    const uint32_t window = features.TweakOr("ShakeWindow", usualWindow);
    // Angle falls back to the preset's window, not to `ShakeWindow`: setting that to 60 at
    // strength 1 changes across and down but leaves angle at 16. Scale keeps its own default at
    // every strength.
    path.windows = {features.TweakOr("ShakeScaleWindow", path.windows[0]),
                    features.TweakOr("ShakeAngleWindow", usualWindow), window, window};
    // A window of 0, which developers could set, becomes one frame.
    for (uint32_t& frames : path.windows) frames = std::max(frames, 1u);
    path.limitsCorrection = features.TweakOr("ShakeLimits", path.limitsCorrection);
    // Only scale and angle follow the strength; across and down keep the defaults of
    // `PathSettings`.
    path.limits = {features.TweakOr("ShakeScaleLimit", preset.turnLimit),
                   features.TweakOr("ShakeAngleLimit", preset.turnLimit),
                   features.TweakOr("ShakeAcrossLimit", path.limits[2]),
                   features.TweakOr("ShakeDownLimit", path.limits[3])};
    path.limitMargin = features.TweakOr("ShakeLimitMargin", preset.margin);
}

}  // namespace

/// Reads how the camera's path is found and smoothed: the defaults, unless users or developers change them.
PathSettings ReadPathSettings(const FeatureSettings& features, Kind kind) {
    constexpr float kWidth = 1920;  // developers set distances in pixels of this width
    PathSettings path;
    // Replaces a value by a developer's.
    const auto tune = [&](std::string_view name, auto& value) { value = features.TweakOr(name, value); };
    // The default is scaled to pixels for the fallback and the result scaled back. A developer's 5
    // is stored as 5 / 1920, which is 10 pixels in a picture 3840 wide.
    const auto tunePixels = [&](std::string_view name, float& value) {
        value = features.TweakOr(name, value * kWidth) / kWidth;
    };
    // Developers may also choose the older way with the newer search.
    path.kind = kind;
    // Works in one direction only: separate parts never become a shared motion. It has to precede
    // `ReadModels`, which gets the changed kind.
    if (kind == Kind::SharedMotion && features.TweakOr("ShakeVersion", 2u) != 2)
        path.kind = Kind::SeparateParts;
    path.models = ReadModels(features, path.kind);
    tune("ShakeLeastSpan", path.matches.leastSpan);
    tune("ShakeDoubtfulWeight", path.matches.doubtfulWeight);
    // The user's zoom is in per cent, so 95 becomes 0.95, whereas `ShakeZoom` is already the
    // fraction itself.
    path.zoom = std::clamp(features.TweakOr("ShakeZoom", features.Strengths().shakeZoom / 100), 0.1f, 100.0f);
    // Negative delays become 0 before the cast, as converting them to unsigned would be undefined.
    // Fractions are cut off, so 2.9 gives 2 frames.
    path.delay = static_cast<uint32_t>(std::max(features.Strengths().shakeDelay, 0.0f));

    tune("ShakeChangeLimit", path.changeLimit);
    tune("ShakeIgnoresUnreliable", path.ignoresUnreliable);
    tunePixels("ShakeMergeDistance", path.mergeDistance);
    tune("ShakeStrongShare", path.strongShare);
    tune("ShakeCoveredShare", path.coveredShare);
    tune("ShakeLoneModel", path.testsLoneModel);
    tunePixels("ShakeLoneStill", path.loneStillLimit);
    // A default of 0 stays 0 through the scaling, so the camera still never counts as still.
    tunePixels("ShakeStill", path.stillLimit);
    tune("ShakeSinglePath", path.hasSinglePath);
    tune("ShakeLeastPath", path.leastPathWeight);
    tune("ShakeMeanPath", path.takesMean);

    tune("ShakeDegree", path.degree);
    tune("ShakeFitError", path.fitErrorLimit);
    tune("ShakeFitShare", path.keptShare);
    tune("ShakeFitRounds", path.mostRemoved);
    tune("ShakeWeights", path.usesWeights);
    ReadLimits(features, path);

    tune("ShakeAdapts", path.adaptsStrength);
    tune("ShakeStrengthUp", path.strengthUp);
    tune("ShakeStrengthDown", path.strengthDown);
    tune("ShakeOvershoot", path.overshoot);
    tune("ShakeFade", path.fadeFrames);
    // The fallback is the user's choice to see the logo, not the default in `PathSettings`.
    path.reportsShake = features.TweakOr("ShakeReport", features.Strengths().showsShakeLogo);
    tune("ShakeSmoothing", path.shakeSmoothing);
    tune("ShakeLeak", path.shakeLeak);
    tune("ShakeLeast", path.shakeRange[0]);
    tune("ShakeMost", path.shakeRange[1]);
    tune("ShakeCodes", path.writesCodes);
    return path;
}

}  // namespace mmd
