#include "videoproc/features/enhance/contrast/contrast_curve.h"

#include <algorithm>

namespace mmd {
namespace {

constexpr uint32_t kAtOnce = 1024;                       // weight by which `SmoothedLuma` takes a new value
constexpr uint32_t kUsualBlack = 64, kUsualWhite = 940;  // of ten-bit studio range
constexpr int32_t kHighestLuma = 1023;

/// Clamps a value between two others, of which either may be the larger.
int32_t ClampBetween(int32_t value, int32_t a, int32_t b) {
    return std::clamp(value, std::min(a, b), std::max(a, b));
}

/// One coordinate of a cubic Bezier curve with four control points. Its parameter `t` goes from 0 to 1024.
class Bezier {
public:
    constexpr explicit Bezier(const std::array<int32_t, 4>& p)
        : start_(p[0]),
          first_(3 * (p[1] - p[0])),
          second_(3 * (p[2] - 2 * p[1] + p[0])),
          third_(p[3] - p[0] - second_ - first_) {}

    constexpr int32_t At(int64_t t) const {
        const int64_t slope = ((third_ * t * t + (1 << 19)) >> 20) + ((second_ * t + 512) >> 10) + first_;
        return static_cast<int32_t>((slope * t + 512) >> 10) + start_;
    }

private:
    int32_t start_, first_, second_, third_;
};

/// Writes a tone curve from left to right, with straight lines between its points.
class CurvePen {
public:
    explicit CurvePen(ToneCurve& curve) : curve_(curve) {}

    /// Draws a line from the last point to {x, y}. Ignores points to the left of the last one.
    void DrawTo(int32_t x, int32_t y) {
        if (x < last_) return;
        curve_[x] = static_cast<uint32_t>(std::clamp(y, 0, kHighestLuma));
        const int32_t width = x - last_;
        const auto from = static_cast<int32_t>(curve_[last_]);
        if (width > 0) {
            const int32_t slope = (static_cast<int32_t>(curve_[x]) - from) * 1024 / width;
            for (int32_t i = 1; i < width; ++i)
                curve_[last_ + i] =
                    static_cast<uint32_t>(std::clamp(from + ((i * slope + 512) >> 10), 0, kHighestLuma));
        }
        last_ = x;
    }

private:
    ToneCurve& curve_;
    int32_t last_ = 0;  // x of the last point
};

/// Moves `level`, the luma of dark or bright pixels, towards `next`, that of the darkest or brightest ones,
/// if the picture has more such pixels than usual; if it has fewer, away from it.
float MoveLevel(float level, float next, float usualPercent, float percent) {
    if (usualPercent <= 0) return level;
    const float factor = usualPercent > percent ? 0.5f : 2.0f;  // away from `next`, or towards it
    return level + (level - next) * (usualPercent - percent) / usualPercent * factor;
}

}  // namespace

/// Compares a picture with the last two, and finds a new scene if it differs from both. If it only differs
/// from the last one, which seemed to begin a scene, that was a flash, and the scene before goes on.
ContrastCurve::Scene ContrastCurve::SceneDetector::ClassifyScene(uint32_t mean, uint32_t spread) {
    const Picture now{mean, spread};
    // Pictures differ if their means are 80 apart, their spreads 179, or both accordingly less.
    const auto isFarFrom = [&](const Picture& old) {
        const auto distance = [](uint32_t a, uint32_t b) { return a > b ? a - b : b - a; };
        return 18 * distance(now.mean, old.mean) + 8 * distance(now.spread, old.spread) >= 1431;
    };
    Scene scene = Scene::Same;
    if (!hasPictures_ || (isFarFrom(last_) && isFarFrom(before_)))
        scene = Scene::New;
    else if (wasNew_ && isFarFrom(last_))
        scene = Scene::Back;
    before_ = hasPictures_ ? last_ : now;
    last_ = now;
    hasPictures_ = true;
    wasNew_ = scene == Scene::New;
    return scene;
}

/// Returns the next picture's weight in the smoothed values, of 1024: all if a scene begins, else `slowly`.
/// After a flash, `smooth_` continues with the values from before it.
uint32_t ContrastCurve::FollowScene(uint32_t mean, uint32_t spread, uint32_t slowly) {
    const Scene scene = scenes_.ClassifyScene(mean, spread);
    if (scene == Scene::New) beforeScene_ = smooth_;
    if (scene == Scene::Back) smooth_ = beforeScene_;
    return scene == Scene::New ? kAtOnce : slowly;
}

/// Smooths black, white and mean over the scene, and draws the curve from black to white. It bends towards
/// `reference`: the same two lumas, or those that `FollowBlocks` has moved.
void ContrastCurve::ComputeStatisticsCurve(const LumaStatistics& luma) {
    // Values first go 1 / `smoothingFrames` of the way to new ones, and then 32 / 1024 of the rest.
    constexpr uint32_t kSlowly = 32;
    const uint32_t weight = FollowScene(luma.mean, luma.spread, kSlowly);
    const uint32_t frames = tuning.smoothingFrames;
    smooth_.black.MoveTowards(tuning.followsBlack ? std::min(luma.black, tuning.blackLimit) : kUsualBlack,
                              frames, weight);
    smooth_.white.MoveTowards(tuning.followsWhite ? std::max(luma.white, tuning.whiteLimit) : kUsualWhite,
                              frames, weight);
    smooth_.mean.MoveTowards(luma.mean, frames, weight);
    const Ends reference = tuning.adaptsToBlocks ? FollowBlocks(luma, weight)
                                                 : Ends{smooth_.black.Value(), smooth_.white.Value()};
    slope_ = tuning.makesCurve ? DrawStatisticsCurve(reference) : kUnitSlope;
}

/// Returns the black and white towards which the curve bends if the tuning has `adaptsToBlocks`. They move by
/// how many pixels are dark and bright (`blockSums`), from the smoothed ones to the tuning's limits.
ContrastCurve::Ends ContrastCurve::FollowBlocks(const LumaStatistics& luma, uint32_t weight) {
    const float percent = 100 / static_cast<float>(std::max(luma.pixels, 1u));
    const auto& sums = luma.blockSums;
    const auto& levels = tuning.blockLevels;
    const float dark =
        MoveLevel(levels[1], levels[0], tuning.darkPercent, (0.25f * sums[0] + 0.75f * sums[1]) * percent);
    const float bright =
        MoveLevel(levels[2], levels[3], tuning.brightPercent, (0.75f * sums[2] + 0.25f * sums[3]) * percent);
    const auto target = [](float level) { return static_cast<int32_t>(4 * std::clamp(level, 0.0f, 255.0f)); };
    const auto limit = [](int32_t luma10, uint32_t smoothed, uint32_t end) {
        return static_cast<uint32_t>(
            ClampBetween(luma10, static_cast<int32_t>(smoothed), static_cast<int32_t>(end)));
    };
    smooth_.blockBlack.MoveTowards(
        tuning.followsBlack ? limit(target(dark), smooth_.black.Value(), tuning.blackCeiling) : kUsualBlack,
        tuning.smoothingFrames, weight);
    smooth_.blockWhite.MoveTowards(
        tuning.followsWhite ? limit(target(bright), smooth_.white.Value(), tuning.whiteFloor) : kUsualWhite,
        tuning.smoothingFrames, weight);
    return {smooth_.blockBlack.Value(), smooth_.blockWhite.Value()};
}

/// Returns the luma that black becomes, and `lowerPercent` for this picture. The brighter the smoothed mean,
/// the darker is that luma, and the farther from black the curve bends.
std::array<uint32_t, 2> ContrastCurve::LiftBlack() const {
    if (!tuning.followsBlack) return {tuning.output.low, tuning.lowerPercent};
    const auto& means = tuning.liftMeans;
    const auto& levels = tuning.liftLevels;
    const auto mean = static_cast<int32_t>(smooth_.mean.Value());
    int32_t level = mean < means.front() ? levels.front() : levels.back();
    for (size_t i = 0; i + 1 < means.size(); ++i) {
        if (mean < means[i] || mean >= means[i + 1]) continue;
        const int32_t width = means[i + 1] - means[i];
        const int32_t slope = ((levels[i + 1] - levels[i]) * 2048 + (width + 1) / 2) / width;
        level = levels[i] + ((mean - means[i]) * slope + 1024) / 2048;
    }
    level = std::min(std::max(level, levels.back()), levels.front());
    const int32_t moved = mean <= 240 ? (mean - 238) / 4 : (mean - 235) / 10;  // percent; below 0 if dark
    return {std::max(static_cast<uint32_t>(level), tuning.output.low),
            static_cast<uint32_t>(std::max(static_cast<int32_t>(tuning.lowerPercent) + moved, 0))};
}

/// Returns by how much the curve is brighter at its lower bend, and darker at its upper one, to soften its
/// ends. `white`: the smoothed white; `dark` and `bright`: the black and white towards which it bends. If
/// `white` is above 768, a `bright` farther below it softens the upper end less.
std::array<int32_t, 2> ContrastCurve::FindShoulders(int32_t dark, int32_t bright, int32_t white) const {
    if (!tuning.adaptsToBlocks || !tuning.bendsEnds) return {0, 0};
    // Up to 24 for a low black (0 from 256 on), and up to 40 for a low mean (0 from 512 on).
    const int32_t lower = ((6144 - 24 * std::min(dark, 256)) >> 8) +
                          ((20480 - 40 * std::min(static_cast<int32_t>(smooth_.mean.Value()), 512)) >> 9);
    constexpr int32_t kNone = 768;  // the upper shoulder falls from 128, if `bright` is `white`, to 0 here
    if (white == kNone) return {lower, 0};
    return {lower, 128 * (ClampBetween(bright, white, kNone) - kNone) / (white - kNone)};
}

/// Draws the curve from statistics: flat up to black, a Bezier curve from black to white, and flat from there
/// on. With `adaptsToBlocks`, lines to the ends replace the flat parts. `reference`, the smoothed or adapted
/// black and white, sets where the curve bends. Returns the slope of its middle, times `kUnitSlope`.
uint32_t ContrastCurve::DrawStatisticsCurve(const Ends& reference) {
    const auto [low, lowerPercent] = LiftBlack();
    const auto bottom = static_cast<int32_t>(low), top = static_cast<int32_t>(tuning.output.high);
    auto black = static_cast<int32_t>(smooth_.black.Value()),
         white = static_cast<int32_t>(smooth_.white.Value());
    const auto dark = static_cast<int32_t>(reference.black), bright = static_cast<int32_t>(reference.white);
    const auto [lowerShoulder, upperShoulder] = FindShoulders(dark, bright, white);
    if (tuning.adaptsToBlocks) {
        black = ClampBetween(black, static_cast<int32_t>(tuning.blackLimit), kUsualBlack);
        white = ClampBetween(white, static_cast<int32_t>(tuning.whiteLimit), kUsualWhite);
    }
    const int32_t lowerBend =
        ClampBetween(black + (dark - black) * static_cast<int32_t>(lowerPercent) / 100, black, white);
    // The 64 makes the curve bend a little below white even if `bright` is `white`.
    const int32_t upperBend = ClampBetween(
        white - (white - bright + 64) * static_cast<int32_t>(tuning.upperPercent) / 100, black, white);
    const Bezier across({black, lowerBend, upperBend, white});  // old lumas; below, the new ones
    const Bezier up({bottom, bottom + lowerShoulder, top - upperShoulder, top});

    CurvePen pen(curve_);
    for (int32_t x = 0; x <= 1024; x += 32) {
        const int32_t place = std::min(x, kHighestLuma);
        if (x < black) {
            pen.DrawTo(x, tuning.adaptsToBlocks ? bottom * x / black : bottom);
        } else if (x < white) {
            const int32_t t = (x - black) * 1024 / (white - black);
            pen.DrawTo(std::clamp(across.At(t), 0, kHighestLuma), std::min(up.At(t), top));
        } else {
            const bool rises = tuning.adaptsToBlocks && white < kHighestLuma;
            pen.DrawTo(place,
                       rises ? top + (place - white) * (kHighestLuma - top) / (kHighestLuma - white) : top);
        }
    }
    return SlopeBetween(curve_, static_cast<uint32_t>(lowerBend), static_cast<uint32_t>(upperBend));
}

/// Returns the mean slope between two lumas, times `kUnitSlope`, limited to 0.8 to 1.2: the gain of chroma.
uint32_t ContrastCurve::SlopeBetween(const ToneCurve& curve, uint32_t from, uint32_t to) {
    constexpr int32_t kLeast = 1638, kMost = 2457;  // 0.8 and 1.2
    if (from >= to || to >= curve.size()) return kUnitSlope;
    const auto rise = static_cast<int32_t>(curve[to]) - static_cast<int32_t>(curve[from]);
    const int32_t slope = rise * int32_t{kUnitSlope} / static_cast<int32_t>(to - from);
    return static_cast<uint32_t>(std::clamp(slope, kLeast, kMost));
}

/// Equalises the histogram, and smooths the curve over the scene.
void ContrastCurve::ComputeHistogramCurve(std::span<const float> histogram, uint32_t pixels) {
    constexpr uint32_t kSlowly = 8;  // of 1024
    const EqualisationTuning& equalisation = tuning.equalisation;
    const uint32_t bins = equalisation.bins, step = 1024 / bins;  // lumas of each bin
    const std::span clipped = std::span(clipped_).first(bins);
    ClipHistogram(histogram, equalisation, pixels, clipped);
    const HistogramMeasures measures = MeasureHistogram(clipped, pixels);

    // Black and white are the first and the last bin with more than a hundredth of the pixels.
    const auto isPopulated = [&](float count) { return count > static_cast<float>(pixels / 100); };
    const auto first = std::ranges::find_if(clipped, isPopulated);
    const auto firstBin = clipped.rend() - 1;  // the search for white leaves it out, and ends there
    const auto last = std::find_if(clipped.rbegin(), firstBin, isPopulated);
    const uint32_t low = first == clipped.end() ? 0 : static_cast<uint32_t>(first - clipped.begin()) * step;
    const uint32_t high = last == firstBin ? kHighestLuma : static_cast<uint32_t>(firstBin - last) * step;

    const uint32_t weight = FollowScene(measures.mean, measures.spread, kSlowly);
    smooth_.black.MoveTowards(low, tuning.smoothingFrames, weight);
    smooth_.white.MoveTowards(high, tuning.smoothingFrames, weight);
    smooth_.mean.MoveTowards(measures.mean, tuning.smoothingFrames, weight);
    BuildEqualisationCurve(curve_, clipped, equalisation, tuning.output, pixels,
                           {std::max(tuning.smoothingFrames, 1u), weight,
                            std::span(smooth_.nodes).first(tuning.smoothsNodes ? bins : 0)});
    if (tuning.makesPlainCurve)
        BuildPlainEqualisationCurve(plainCurve_, clipped, equalisation, tuning.output, pixels);
    slope_ = SlopeBetween(curve_, low, high);
}

}  // namespace mmd
