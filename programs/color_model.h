#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <limits>

namespace programs {

// How the skin tones of a video are learnt from histograms of its colours, by the GPU and by the CPU alike,
// and how colours are changed by their hue.

inline constexpr uint32_t kColorBins = 256;

/// The bins of a colour in the histograms of hue and saturation. Hues are rotated so that skin is in the
/// middle bins; saturation has a bin for each 8-bit step. `u` and `v` are 0 for grey.
struct ColorPlace {
    float hue = 0;
    float saturation = 0;

    static ColorPlace Of(float u, float v) {
        constexpr float kTurn = 6.2831853f,
                        kSkin = 0.37f;  // a full turn in radians; the hue of skin, 133 degrees
        const float turn = std::atan2(v, u) / kTurn - kSkin + 1.5f;
        return {(turn - std::floor(turn)) * kColorBins, std::hypot(u, v)};
    }
};

/// Tables of skin tones store a hue's change in eighths of a bin, plus 128.
inline constexpr float kSkinTurnsPerBin = 8;

/// A peak of a histogram, as a normal distribution that was fitted to it.
struct ColorPeak {
    float centre = 0;  ///< in bins
    float height = 0;
    float width = 0;  ///< variance
    float error = 0;  ///< how badly it fits, relative to its height
};

using ColorHistogram = std::array<float, kColorBins>;

/// What is known about a video's skin tones. Each picture's histograms adapt it. GPUs store it like this.
struct ColorModel {
    ColorHistogram hues{}, smoothHues{}, saturations{};  ///< averages over the pictures so far
    ColorPeak hue, saturation;                           ///< of skin
    float lumaScale = 1;  ///< bright and dark videos have skin of other saturation

    /// Adapts the model to a picture.
    void Learn(const ColorHistogram& newHues, const ColorHistogram& newSaturations, float meanLuma);

private:
    /// Heights up to this are no peak. Errors: of what can't be chosen, and of what doesn't fit at all.
    static constexpr float kNoPeak = 1.1920929e-7f, kWorst = std::numeric_limits<float>::max(),
                           kNoFit = kWorst / 2;

    static float BinOf(const ColorHistogram& bins, int bin) {
        return bins[size_t(std::clamp(bin, 0, int(kColorBins) - 1))];
    }
    /// A valid bin, also for values in the GPU's memory that aren't numbers.
    static int BinAt(float centre) { return int(std::fmax(0.0f, std::fmin(centre, float(kColorBins - 1)))); }
    /// The average of a bin and its neighbours.
    static float HeightAt(const ColorHistogram& bins, int bin) {
        return (BinOf(bins, bin - 1) + BinOf(bins, bin) + BinOf(bins, bin + 1)) / 3;
    }

    /// How much a normal distribution differs from the histogram within 16 bins of its centre.
    static float FitError(const ColorHistogram& bins, int centre, float height, float width) {
        if (height <= kNoPeak) return kNoFit;
        float sum = 0;
        for (int d = std::max(-centre, -16); d <= std::min(255 - centre, 16); ++d) {
            const float bell = height * std::exp(float(-d * d) / (2 * std::max(width, kNoPeak)));
            const float miss = bell - BinOf(bins, centre + d);
            sum += miss * miss;
        }
        return std::sqrt(sum) / height;
    }

    /// The distribution that fits best, with its centre within `radius` of a bin and a variance between `low`
    /// and `high`, which bisection narrows down.
    static ColorPeak FitPeak(const ColorHistogram& bins, int centre, int radius, float low, float high) {
        ColorPeak best{.error = kWorst};
        for (int k = centre - radius; k < centre + radius; ++k) {
            const float height = HeightAt(bins, k);
            float from = low, to = high, middle = low;
            float fromError = FitError(bins, k, height, from), toError = FitError(bins, k, height, to);
            float error = fromError;
            for (int step = 0; step < 6; ++step) {
                middle = (from + to) / 2;
                error = FitError(bins, k, height, middle);
                const bool replacesLow = fromError > toError;
                (replacesLow ? from : to) = middle;
                (replacesLow ? fromError : toError) = error;
                if (std::abs(error - (replacesLow ? toError : fromError)) <= 0.001f) break;
            }
            if (error <= best.error) best = {float(k), height, middle, error};
        }
        return best;
    }

    /// Weights the error of a peak at `bin`. Once skin is known, only lower bins than its own are possible,
    /// the nearest first: light moves skin that way.
    float Prefer(float error, int bin, bool isKnown) const {
        if (error >= kNoFit) return kWorst;
        if (!isKnown) return error;
        return float(bin) > hue.centre ? kWorst : error * std::sqrt(hue.centre - float(bin));
    }

    /// Moves a peak by `part` of the way to a new one.
    static void Move(ColorPeak& peak, const ColorPeak& fit, float part) {
        peak.centre += (fit.centre - peak.centre) * part;
        peak.height += (fit.height - peak.height) * part;
        peak.width += (fit.width - peak.width) * part;
    }

    // Find the peaks of skin in the histograms. `part`: weight of this picture. `isKnown`: skin was found
    // before.
    void FindHue(float part, bool isKnown);
    void FindSaturation(float part, bool isKnown);
};

inline void ColorModel::Learn(const ColorHistogram& newHues, const ColorHistogram& newSaturations,
                              float meanLuma) {
    // Only bins in which skin can be count.
    constexpr size_t kFirstHue = 89, kLastHue = 165, kLastSaturation = 88;
    // The more the hues change, the more this picture counts; a new scene replaces all that was learnt.
    float difference = 0, total = 0;
    for (size_t i = kFirstHue; i <= kLastHue; ++i) {
        difference += std::abs(hues[i] - newHues[i]);
        total += newHues[i];
    }
    float change = std::clamp(std::max(difference, 1.0f) / std::max(total, 1.0f), 1 / 128.0f, 1.0f);
    if (change > 0.9f) change = 1;
    const float part = change * change;
    for (size_t i = kFirstHue; i <= kLastHue; ++i) hues[i] += (newHues[i] - hues[i]) * part;
    for (size_t i = 0; i <= kLastSaturation; ++i)
        saturations[i] += (newSaturations[i] - saturations[i]) * part;
    for (int i = 1; i < 255; ++i)
        smoothHues[size_t(i)] = HeightAt(hues, i) * (1 - float(std::abs(i - 128)) / 128);

    const bool isKnown = 1 - part > 0.9f && hue.error < 1;
    FindHue(part, isKnown);
    const float light = std::clamp(std::abs((meanLuma - 72) / 112) + 0.5f, 0.5f, 1.5f);
    lumaScale += (light - lumaScale) * part;
    FindSaturation(part, isKnown);
}

inline void ColorModel::FindHue(float part, bool isKnown) {
    int best = 105;
    float least = kWorst;
    for (int k = 105; k <= 148; ++k) {
        const float error = Prefer(FitError(smoothHues, k, BinOf(smoothHues, k), 16), k, isKnown);
        if (error > least || error == kWorst) continue;  // the last one of equals wins
        least = error;
        best = k;
    }
    const ColorPeak fit = FitPeak(smoothHues, best, 3, 11, 52);
    Move(hue, fit, part);
    const bool isNear = std::abs(fit.centre - hue.centre) <= 3;
    const float error = FitError(smoothHues, BinAt(isNear ? fit.centre : hue.centre), hue.height, hue.width);
    hue.error += ((error > 0 && error < kNoFit ? error : 1) - hue.error) * part;
}

inline void ColorModel::FindSaturation(float part, bool isKnown) {
    // Find the centre of the saturations that are above the average, and then the best peak near it.
    float floor = 0;
    for (size_t i = 22; i < 48; ++i) floor += saturations[i] / 26;
    float weights = 0, sum = 0;
    for (int i = BinAt(lumaScale * 18); i < BinAt(lumaScale * 68); ++i) {
        const float above = std::max(0.0f, BinOf(saturations, i) - floor);
        weights += above * above;
        sum += float(i) * above * above;
    }
    float middle = sum / (weights > 0 ? weights : 1);
    if (middle < 5) middle = 28;
    int best = BinAt(middle);
    float least = kWorst;
    for (int k = int(middle - 3); float(k) < middle + 3; ++k) {
        const float error = Prefer(FitError(saturations, k, HeightAt(saturations, k), 32), k, isKnown);
        if (error >= least) continue;
        least = error;
        best = k;
    }
    const ColorPeak fit = FitPeak(saturations, best, 2, 24, 48);
    Move(saturation, fit, part);
    saturation.error = fit.error;
    // Without a clear peak, nothing is known about skin.
    if (hue.height < 20)
        hue.error = 1;
    else if (floor * 1.3f > saturation.height)
        hue.error += saturation.height <= kNoPeak ? 1 : std::min(1.0f, floor / saturation.height - 0.3f);
}

/// How colours in one of six sectors of hue are changed. Ramps and windows weight the change: it rises from 0
/// at the first value to 1 at the second, and falls from the third to the fourth. Angles are radians.
struct alignas(16) ColorSector {
    std::array<float, 4> lumaRamp{};  ///< luma goes from 0 to 1
    float range = 256;
    std::array<float, 4> hueWindow{};  ///< by distance from `centre`
    float unused = 0;
    std::array<float, 4> saturationRamp{};  ///< grey is 0
    float middle = 128;
    float centre = 0;  ///< hue in the middle of the sector
    float gain = 1;    ///< of saturation
    float weight = 1;
    float hueShift = 0;  ///< by which hues turn
    float scale = 1;
    std::array<float, 2> shift{};  ///< added to U and V, for whites
    std::array<float, 2> spare{};
};
static_assert(sizeof(ColorSector) == 96);

inline constexpr size_t kColorSectors = 6;

}  // namespace programs
