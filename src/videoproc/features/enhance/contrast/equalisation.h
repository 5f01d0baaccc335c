#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace mmd {

/// A luma of ten bits for each luma of ten bits.
using ToneCurve = std::array<uint32_t, 1024>;

/// The most bins that histograms of luma have here.
inline constexpr size_t kMostBins = 256;

/// How a histogram becomes a curve that gives frequent tones more room. Bins are counted in those of the
/// histogram.
struct EqualisationTuning {
    explicit constexpr EqualisationTuning(uint32_t binCount)
        : bins(binCount),
          firstBin(2 * binCount / 32),
          endBin(30 * binCount / 32),
          spreadFirstBin(8 * binCount / 32),
          spreadEndBin(24 * binCount / 32),
          clipFraction(0.05f / static_cast<float>(binCount / 32)) {}

    /// Where the curve of the first bin begins in it.
    enum class NodePlace : uint32_t { Start, Middle, End };

    uint32_t bins;
    uint32_t firstBin, endBin;              ///< what is equalised; the rest stays as it is
    uint32_t spreadFirstBin, spreadEndBin;  ///< at least where clipped counts go
    float clipFraction;                     ///< of all pixels, that a bin may hold
    bool clips = true;                      ///< else the histogram is only smoothed
    float clipPercent = 100;                ///< the same once more, for the sum of all bins
    NodePlace nodePlace = NodePlace::End;
    float strength = 1;
    float mix = 0.35f;           ///< how much of the equalised curve is taken
    float maxDeviation = 0.05f;  ///< from the straight line, as a part of the whole range
    bool blendsLinear = true;    ///< else the curve is the equalised one alone
    bool rollsOffDark = false;   ///< without blending

    bool operator==(const EqualisationTuning&) const = default;
};

/// Cuts high bins and spreads what was cut over others.
void ClipHistogram(std::span<const float> histogram, const EqualisationTuning& tuning, uint32_t pixels,
                   std::span<float> clipped);

struct HistogramMeasures {
    uint32_t mean = 0;    ///< ten bits, as the next
    uint32_t spread = 0;  ///< the standard deviation
};
HistogramMeasures MeasureHistogram(std::span<const float> histogram, uint32_t pixels);

/// Moves towards new codes: `weight` / 1024 of the way, and 1 / `frames` before that. It keeps parts of
/// codes, else it would stop on its way.
class SmoothedCode {
public:
    void MoveTowards(uint32_t code, uint32_t frames, uint32_t weight);
    uint32_t Value() const { return (sum_ + 512) >> 10; }

private:
    uint32_t sum_ = 0;
};

/// How the curve's points follow new ones.
struct CurveSmoothing {
    uint32_t frames = 128;
    uint32_t weight = 1024;
    std::span<SmoothedCode> nodes{};  ///< of the last picture, one for each bin; none to take the new ones
};

/// Lumas that the curve gives to black and white.
struct CurveRange {
    uint32_t low = 0;
    uint32_t high = 1020;

    bool operator==(const CurveRange&) const = default;
};

void BuildEqualisationCurve(ToneCurve& curve, std::span<const float> histogram,
                            const EqualisationTuning& tuning, const CurveRange& range, uint32_t pixels,
                            const CurveSmoothing& smoothing);
/// To compare with: not smoothed, not limited and without the shaping of small steps.
void BuildPlainEqualisationCurve(ToneCurve& curve, std::span<const float> histogram,
                                 const EqualisationTuning& tuning, const CurveRange& range, uint32_t pixels);

/// Samples the curve of three control points from 0 to `end`.
void BuildBezierTable(std::span<float> table, float end, const std::array<float, 3>& x,
                      const std::array<float, 3>& y);

}  // namespace mmd
