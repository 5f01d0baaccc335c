#include "videoproc/features/enhance/contrast/equalisation.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace mmd {
namespace {

constexpr float kHighestTone = 1023;

/// How far a node of the curve moves if the histogram would move it by 0 to 99 percent of the range: by
/// 0.2 * sqrt(move) - 0.1 * move, which is a Bezier curve. Small moves of up to 3 percent grow, and none
/// exceeds 10 percent. The length of its x axis, 0.2, doesn't change the table.
std::array<float, 100> MakeDeviationTable() {
    std::array<float, 100> table{};
    BuildBezierTable(table, 0.2f, {0, 0, 0.2f}, {0, 0.1f, 0.1f});
    return table;
}

/// Clamps a value. Compilers vectorise this, but not `std::clamp`.
float Limit(float value, float least, float most) { return std::min(std::max(value, least), most); }

/// Rounds a luma down to a ten-bit value. The signed cast is for compilers, too.
uint32_t ToTenBits(float value) {
    return static_cast<uint32_t>(static_cast<int32_t>(Limit(value, 0, kHighestTone)));
}

/// Makes a tone curve from a histogram. `FindNodes` finds a node for each bin, which is a point of the curve:
/// the bin's new luma. `Draw` connects the nodes by lines, and may mix these with the straight line, the
/// curve that changes nothing. `isPlain`: without smoothing, and without the tuning's `mix` and limits.
class Builder {
public:
    Builder(std::span<const float> histogram, const EqualisationTuning& tuning, const CurveRange& range,
            uint32_t pixels, bool isPlain)
        : histogram_(histogram),
          tuning_(tuning),
          low_(static_cast<float>(range.low)),
          height_(static_cast<float>(range.high) - low_),
          cap_(static_cast<float>(pixels) / 100 * tuning.clipPercent),
          isPlain_(isPlain) {}

    void FindNodes(const CurveSmoothing& smoothing);
    void Draw(ToneCurve& curve) const;

private:
    using Lines = std::array<float, std::tuple_size_v<ToneCurve>>;
    static constexpr int32_t kSize = std::tuple_size_v<Lines>;

    /// What a bin adds to the curve.
    float Capped(uint32_t bin) const { return std::min(histogram_[bin], cap_); }
    float Shape(float moved, const std::array<float, 100>& deviations) const;
    int32_t PlaceOf(uint32_t node) const;
    void DrawLines(Lines& lines) const;
    void Blend(Lines& lines, const std::array<int32_t, 2>& part, float share) const;

    const std::span<const float> histogram_;
    const EqualisationTuning& tuning_;
    const float low_, height_;  // the lowest luma that the curve gives, and from there to the highest
    const float cap_;           // pixels of a bin that count at most
    const bool isPlain_;
    std::array<uint32_t, kMostBins> nodes_{};  // the new luma of each bin
};

/// Lets a node follow the new one slowly, and returns where it is.
uint32_t SmoothNode(uint32_t node, uint32_t index, const CurveSmoothing& smoothing) {
    if (smoothing.nodes.empty()) return node;
    SmoothedLuma& smoothed = smoothing.nodes[index];
    smoothed.MoveTowards(node, smoothing.frames, smoothing.weight);
    return smoothed.Value();
}

/// Gives each bin its new luma: in proportion to the pixels below it, within the bins that are equalised.
void Builder::FindNodes(const CurveSmoothing& smoothing) {
    static const std::array deviations = MakeDeviationTable();
    const auto bins = static_cast<float>(tuning_.bins);
    const auto first = static_cast<float>(tuning_.firstBin), end = static_cast<float>(tuning_.endBin);
    // `straight` is a bin's old luma, `place` its new one, both as parts of the range.
    float total = 0, sum = 0, previous = 0;
    for (uint32_t i = tuning_.firstBin; i < tuning_.endBin; ++i) total += Capped(i);
    for (uint32_t i = 0; i < tuning_.bins; ++i) {
        const float straight = static_cast<float>(i) / bins;
        float place = i < tuning_.firstBin ? first / bins : end / bins;
        if (i >= tuning_.firstBin && i < tuning_.endBin) {
            float moved = total > 0 ? sum / total * (end - first) / bins + first / bins - straight : 0;
            sum += Capped(i);
            if (!tuning_.blendsLinear) moved = Shape(moved, deviations);
            place = straight + moved;
        }
        // `Shape` can make the curve fall. Then this node is put 2 lumas above the last one.
        if (!tuning_.blendsLinear && previous > place) place = previous + 2 / height_;
        previous = place;
        nodes_[i] = SmoothNode(ToTenBits(std::clamp(place, 0.0f, 1.0f) * height_ + low_), i, smoothing);
    }
}

/// Returns how far a node moves, by the deviation table, if the histogram would move it by `moved`.
float Builder::Shape(float moved, const std::array<float, 100>& deviations) const {
    if (isPlain_) return tuning_.strength * moved;
    const size_t percent = std::min<size_t>(static_cast<size_t>(std::abs(moved) * 100), 99);
    return std::copysign(tuning_.strength * deviations[percent], moved);
}

/// Writes the curve through the nodes. `blendsLinear` mixes it with the line on which lumas stay as they are.
void Builder::Draw(ToneCurve& curve) const {
    Lines lines;
    DrawLines(lines);
    if (tuning_.blendsLinear) {
        const uint32_t step = 1024 / tuning_.bins;
        const auto first = static_cast<int32_t>(tuning_.firstBin * step),
                   end = static_cast<int32_t>(tuning_.endBin * step);
        // Lumas outside of the equalised bins stay, except in the plain curve, which has no `mix` or limits.
        const float inside = isPlain_ ? tuning_.strength : tuning_.strength * tuning_.mix,
                    outside = isPlain_ ? tuning_.strength : 0;
        Blend(lines, {0, first}, outside);
        Blend(lines, {first, end}, inside);
        Blend(lines, {end, kSize}, outside);
    }
    std::ranges::transform(lines, curve.begin(), ToTenBits);
}

/// The old luma of a node. The first one lies at the end of its bin, or at `nodePlace`, the last one at
/// the start of its bin, and those between them ever further from the end: by `node * step / bins`.
int32_t Builder::PlaceOf(uint32_t node) const {
    const uint32_t step = 1024 / tuning_.bins;
    uint32_t place = (node + 1) * step - node * step / tuning_.bins - 1;
    if (node == 0 && tuning_.nodePlace == EqualisationTuning::NodePlace::Start) place = 0;
    if (node == 0 && tuning_.nodePlace == EqualisationTuning::NodePlace::Middle) place = step / 2;
    return static_cast<int32_t>(place);
}

/// Draws lines from node to node, level ones before the first and after the last.
void Builder::DrawLines(Lines& lines) const {
    int32_t x = 0;
    for (uint32_t right = 0; x < kSize; ++right) {
        const bool isLast = right == tuning_.bins;
        const int32_t begin = x, end = isLast ? kSize : PlaceOf(right);
        const auto a = static_cast<float>(nodes_[right == 0 ? 0 : right - 1]);
        const auto b = static_cast<float>(nodes_[isLast ? right - 1 : right]);
        for (; x < end; ++x)
            lines[static_cast<size_t>(x)] =
                a + (b - a) * static_cast<float>(x - begin) / static_cast<float>(end - begin);
    }
}

/// Mixes `share` of the curve in `part` with the straight line, and stays within `maxDeviation` of that line.
void Builder::Blend(Lines& lines, const std::array<int32_t, 2>& part, float share) const {
    const float most =
        isPlain_ ? std::numeric_limits<float>::infinity() : tuning_.maxDeviation * kHighestTone;
    const float low = low_, height = height_;
    for (int32_t x = part[0]; x < part[1]; ++x) {
        float& line = lines[static_cast<size_t>(x)];
        const float straight = height * static_cast<float>(x) / 1024 + low;
        line = Limit((1 - share) * straight + share * line, straight - most, straight + most);
    }
}

/// Darkens the lowest eighth of a curve that has brightened it, most where it is darkest, to keep black.
void RollOffDark(ToneCurve& curve, uint32_t low) {
    constexpr size_t kRolled = 128, kKnee = 64;  // lumas that change, and the one that tells how much
    const auto newKnee = static_cast<float>(curve[kKnee]);
    if (curve[kKnee] <= low + kKnee) return;
    std::array<float, kRolled> gains{};
    // The gains rise from 0 at black to 1 at the end: the faster, the more the knee was brightened.
    BuildBezierTable(gains, 1, {0, kRolled / newKnee - 0.5f, 1}, {0, 0.5f, 1});
    for (size_t i = 0; i < kRolled; ++i) {
        const auto start = static_cast<float>(low);
        curve[i] = ToTenBits((static_cast<float>(curve[i]) - start) * gains[i] + start);
    }
}

/// Smooths the histogram: averages each bin with those above it. Bins beyond the last one count as empty.
void AverageBins(std::span<const float> histogram, uint32_t bins, std::span<float> averaged) {
    const uint32_t box = bins / 8;
    for (uint32_t i = 0; i < bins; ++i) {
        const std::span<const float> part = histogram.subspan(i, std::min(box, bins - i));
        averaged[i] = std::accumulate(part.begin(), part.end(), 0.0f) / static_cast<float>(box);
    }
}

}  // namespace

void SmoothedLuma::MoveTowards(uint32_t luma, uint32_t frames, uint32_t weight) {
    frames = std::max(frames, 1u);
    const uint64_t slow = ((frames - 1ull) * sum_ + (frames + 1) / 2 + luma * 1024ull) / frames;
    sum_ = static_cast<uint32_t>(((1024 - weight) * slow + 512 + weight * luma * 1024ull) >> 10);
}

void ClipHistogram(std::span<const float> histogram, const EqualisationTuning& tuning, uint32_t pixels,
                   std::span<float> clipped) {
    const uint32_t bins = tuning.bins;
    if (!tuning.clips) return AverageBins(histogram, bins, clipped);
    const float cap = static_cast<float>(pixels) * tuning.clipFraction;
    float excess = 0;
    uint32_t first = 0, end = 0;  // of the clipped bins
    for (uint32_t i = 0; i < bins; ++i) {
        clipped[i] = std::clamp(histogram[i], 0.0f, cap);
        if (histogram[i] <= clipped[i]) continue;
        if (excess == 0) first = i;
        end = i + 1;
        excess += histogram[i] - clipped[i];
    }
    first = std::min(first, tuning.spreadFirstBin);
    end = std::max(end, tuning.spreadEndBin);
    for (uint32_t i = first; i < end; ++i) clipped[i] += excess / static_cast<float>(end - first);
}

HistogramMeasures MeasureHistogram(std::span<const float> histogram, uint32_t pixels) {
    if (pixels == 0) return {};
    const auto step = static_cast<float>(1024 / histogram.size()), all = static_cast<float>(pixels);
    float mean = 0, variance = 0;
    for (size_t i = 0; i < histogram.size(); ++i) mean += static_cast<float>(i) * step * histogram[i] / all;
    for (size_t i = 0; i < histogram.size(); ++i) {
        const float distance = static_cast<float>(i) * step - mean;
        variance += distance * distance * histogram[i] / all;
    }
    return {static_cast<uint32_t>(mean), static_cast<uint32_t>(std::sqrt(variance))};
}

void BuildEqualisationCurve(ToneCurve& curve, std::span<const float> histogram,
                            const EqualisationTuning& tuning, const CurveRange& range, uint32_t pixels,
                            const CurveSmoothing& smoothing) {
    Builder builder(histogram, tuning, range, pixels, /*isPlain=*/false);
    builder.FindNodes(smoothing);
    builder.Draw(curve);
    if (tuning.rollsOffDark && !tuning.blendsLinear) RollOffDark(curve, range.low);
}

void BuildPlainEqualisationCurve(ToneCurve& curve, std::span<const float> histogram,
                                 const EqualisationTuning& tuning, const CurveRange& range, uint32_t pixels) {
    Builder builder(histogram, tuning, range, pixels, /*isPlain=*/true);
    builder.FindNodes({});
    builder.Draw(curve);
}

void BuildBezierTable(std::span<float> table, float end, const std::array<float, 3>& x,
                      const std::array<float, 3>& y) {
    const auto size = static_cast<float>(table.size());
    const auto between = [](float a, float b, float t) { return a + (b - a) * t; };
    // `t` goes in even steps, x doesn't: entries that are skipped are interpolated. The last step is the end.
    size_t last = 0;  // the last entry written
    for (size_t i = 0; i <= table.size(); ++i) {
        const float t = (static_cast<float>(i) * end / size - x[0]) / (x[2] - x[0]);
        const float across = between(between(x[0], x[1], t), between(x[1], x[2], t), t);
        const float up = std::min(between(between(y[0], y[1], t), between(y[1], y[2], t), t), y[2]);
        const float place = across / (end / size);
        if (place < static_cast<float>(last)) continue;
        const size_t index = std::min(static_cast<size_t>(place), table.size() - 1);
        for (size_t k = last + 1; k < index; ++k)
            table[k] =
                between(table[last], up, static_cast<float>(k - last) / static_cast<float>(index - last));
        table[index] = up;
        last = index;
    }
}

}  // namespace mmd
