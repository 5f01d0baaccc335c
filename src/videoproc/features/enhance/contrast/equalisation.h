#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace mmd {

// Histogram equalisation: makes tone curves that give frequent lumas more of the range, so that a picture
// gains contrast where most of its pixels are. Luma has ten bits.

/// The new luma for each luma.
using ToneCurve = std::array<uint32_t, 1024>;

/// The most bins that a histogram may have. The number has to divide 1024.
inline constexpr size_t kMostBins = 256;

/// How a histogram becomes a curve, which has a node for each bin of the histogram, and lines between them.
struct EqualisationTuning {
    explicit constexpr EqualisationTuning(uint32_t binCount)
        : bins(binCount),
          firstBin(2 * binCount / 32),
          endBin(30 * binCount / 32),
          spreadFirstBin(8 * binCount / 32),
          spreadEndBin(24 * binCount / 32),
          clipFraction(0.05f / static_cast<float>(binCount / 32)) {}

    /// The position of the first node in its bin.
    enum class NodePlace : uint32_t { Start, Middle, End };

    uint32_t bins;              ///< of the histogram
    uint32_t firstBin, endBin;  ///< the bins that are equalised; the lumas of others stay as they are
    /// Pixels that are cut off high bins are spread over these bins, and from the first to the last high one.
    uint32_t spreadFirstBin, spreadEndBin;
    float clipFraction;       ///< of all pixels, that a bin may hold; the excess is spread over others
    bool clips = true;        ///< cuts high bins; else the histogram is only smoothed
    float clipPercent = 100;  ///< of all pixels, that a bin may add to the curve; the excess is ignored
    NodePlace nodePlace = NodePlace::End;
    float strength = 1;          ///< of the whole effect
    float mix = 0.35f;           ///< share of the equalised curve, against the straight line
    float maxDeviation = 0.05f;  ///< from the straight line, as a part of the whole range
    /// Mixes the equalised curve with the straight line, by `mix` and `maxDeviation`.
    bool blendsLinear = true;
    bool rollsOffDark = false;  ///< darkens the darkest lumas; only without `blendsLinear`

    bool operator==(const EqualisationTuning&) const = default;
};

/// Writes the histogram into `clipped`, with the excess of high bins spread over others. That limits the
/// slope of the curve, as a single frequent luma would get most of the range.
void ClipHistogram(std::span<const float> histogram, const EqualisationTuning& tuning, uint32_t pixels,
                   std::span<float> clipped);

struct HistogramMeasures {
    uint32_t mean = 0;
    uint32_t spread = 0;  ///< the standard deviation
};
HistogramMeasures MeasureHistogram(std::span<const float> histogram, uint32_t pixels);

/// A luma that is smoothed over several pictures.
class SmoothedLuma {
public:
    /// Moves 1 / `frames` of the way to a new luma, and then `weight` / 1024 of the rest.
    void MoveTowards(uint32_t luma, uint32_t frames, uint32_t weight);
    uint32_t Value() const { return (sum_ + 512) >> 10; }

private:
    uint32_t sum_ = 0;  ///< times 1024: whole numbers would stop before they arrive
};

/// How the nodes of a curve follow new ones.
struct CurveSmoothing {
    uint32_t frames = 128;   ///< a node first moves 1 / `frames` of the way to the new one, ...
    uint32_t weight = 1024;  ///< ... and then `weight` / 1024 of the rest: by default, it arrives at once
    /// The nodes of the last picture, one for each bin. Empty: the new ones are taken as they are.
    std::span<SmoothedLuma> nodes{};
};

/// What the curve makes of the lowest and of the highest luma.
struct CurveRange {
    uint32_t low = 0;
    uint32_t high = 1020;  ///< by default the highest 8-bit luma, 255, times 4

    bool operator==(const CurveRange&) const = default;
};

/// Makes the curve for a histogram from `ClipHistogram`. `pixels` were counted.
void BuildEqualisationCurve(ToneCurve& curve, std::span<const float> histogram,
                            const EqualisationTuning& tuning, const CurveRange& range, uint32_t pixels,
                            const CurveSmoothing& smoothing);
/// Makes the curve that histogram equalisation gives without smoothing, mixing and limits, to compare with.
void BuildPlainEqualisationCurve(ToneCurve& curve, std::span<const float> histogram,
                                 const EqualisationTuning& tuning, const CurveRange& range, uint32_t pixels);

/// Samples a quadratic Bezier curve with the control points {`x`, `y`} at even steps of x from 0 to `end`.
void BuildBezierTable(std::span<float> table, float end, const std::array<float, 3>& x,
                      const std::array<float, 3>& y);

}  // namespace mmd
