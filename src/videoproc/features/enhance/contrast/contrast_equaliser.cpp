#include "videoproc/features/enhance/contrast/contrast_equaliser.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numeric>

namespace mmd {
namespace {

constexpr uint32_t kFirstMoved = 20, kMovedEnd = 236,
                   kMovedLumas = kMovedEnd - kFirstMoved;  // the lumas that may move
constexpr float kClipFraction = 0.00625f;                  // of all pixels, that may have the same luma

/// Finds how far each luma should move to spread the histogram of one picture evenly. The constructor does
/// all steps: it equalises, limits the moves, and keeps frequent lumas about where they are.
class Displacements {
public:
    Displacements(const LumaHistogram& counts, uint32_t pixels, const EqualiserSettings& settings);

    const LumaTable& Moved() const { return moved_; }
    float ChromaGain() const { return MeasureSpreadGain(moved_, counts_, cap_); }

private:
    /// The means of the most frequent lumas, which are those with more than `cap_` pixels.
    struct Frequent {
        float luma = 0, move = 0;
    };

    void Equalise();
    void Limit(float strength);
    void Centre();
    Frequent FindFrequent() const;
    float FreeBins(uint32_t end, int32_t step, float wanted) const;
    float CountDarkBins(float wanted) const;
    /// The distance of a luma above the pivot, from 0 to 1.
    float FromPivot(uint32_t luma) const {
        return static_cast<float>(luma - pivot_) / static_cast<float>(kMovedEnd - 1 - pivot_);
    }

    const LumaHistogram& counts_;
    const uint32_t pixels_;             // of the picture
    const uint32_t cap_;                // pixels with a luma, above which the histogram is clipped
    const uint32_t few_;                // pixels up to which a luma counts as unused
    LumaTable moved_{};                 // how far each luma moves
    float range_ = 0;                   // the farthest that a luma may move
    uint32_t pivot_ = kFirstMoved + 1;  // the mean of the most frequent lumas
};

Displacements::Displacements(const LumaHistogram& counts, uint32_t pixels, const EqualiserSettings& settings)
    : counts_(counts),
      pixels_(pixels),
      cap_(static_cast<uint32_t>(static_cast<float>(pixels) * kClipFraction)),
      few_(*std::ranges::max_element(counts) / 100) {
    Equalise();
    Limit(settings.strength);
    Centre();
    if (settings.fadesHighlights)
        for (uint32_t i = pivot_; i < kMovedEnd - 1; ++i)
            if (moved_[i] > 0) moved_[i] *= 1 - FromPivot(i);
    for (uint32_t i = kFirstMoved; i < kMovedEnd - 1; ++i) moved_[i] *= settings.displacementScale;
}

/// Spreads the clipped histogram evenly. The pixels that were clipped count for all lumas.
void Displacements::Equalise() {
    LumaHistogram clipped;
    uint32_t excess = 0;
    for (size_t i = 0; i < clipped.size(); ++i) {
        clipped[i] = std::min(counts_[i], cap_);
        excess += counts_[i] - clipped[i];
    }
    const std::span part = std::span(clipped).subspan(kFirstMoved, kMovedLumas);
    for (uint32_t& count : part) count += excess / kMovedLumas;
    const auto total = std::accumulate(part.begin(), part.end(), uint64_t{0});
    uint64_t sum = 0;
    for (uint32_t i = kFirstMoved; i < kMovedEnd && total > 0; ++i) {
        sum += clipped[i];
        moved_[i] = static_cast<float>(kFirstMoved) +
                    static_cast<float>(sum * kMovedLumas) / static_cast<float>(total) - static_cast<float>(i);
    }
}

/// Scales all moves so that none exceeds the limit: at most a third of the number of different lumas.
void Displacements::Limit(float strength) {
    constexpr float kStrength = 0.15f;  // of half the range, for a strength of 1
    const float most = std::clamp(strength * kStrength, 0.0f, 1.0f) * (kMovedLumas - 1) * 0.5f;
    const auto used =
        static_cast<float>(std::ranges::count_if(counts_, [this](uint32_t count) { return count > few_; }));
    range_ = most > 0 ? most * std::min(1.0f, used / (most * 3)) : 0;
    float farthest = 0;
    for (const float move : moved_) farthest = std::max(farthest, std::abs(move));
    if (farthest > range_)
        for (float& move : moved_) move *= range_ / farthest;
}

/// Shifts all moves so that the most frequent lumas stay about where they are. The shift may only darken by
/// as many lumas as are nearly unused at the dark end, and brighten by those at the bright end: otherwise
/// dark or bright details would be lost.
void Displacements::Centre() {
    const Frequent frequent = FindFrequent();
    const float move = std::clamp(frequent.move, -range_ / 2, range_ / 2);
    const float mostDarkening = std::max(FreeBins(kFirstMoved, 1, move), CountDarkBins(move));
    const float shift = std::max(-FreeBins(kMovedEnd - 1, -1, -move), std::min(mostDarkening, move));
    pivot_ = static_cast<uint32_t>(std::clamp(frequent.luma, kFirstMoved + 1.0f, kMovedEnd - 2.0f) + 0.5f);
    // Subtract about `shift` at the pivot, and less towards both ends.
    const auto below = static_cast<float>(pivot_ - kFirstMoved);
    for (uint32_t i = kFirstMoved + 1; i < pivot_; ++i)
        moved_[i] -= static_cast<float>(i - kFirstMoved - 1) * shift / below;
    const float shiftAtPivot = static_cast<float>(pivot_ - kFirstMoved - 1) * shift / below;
    for (uint32_t i = pivot_; i < kMovedEnd - 1; ++i)
        moved_[i] -= shiftAtPivot -
                     static_cast<float>(i - pivot_) * shift / static_cast<float>(kMovedEnd - 1 - pivot_);
}

Displacements::Frequent Displacements::FindFrequent() const {
    float weight = 0, move = 0, luma = 0;
    for (uint32_t i = 0; i < counts_.size(); ++i) {
        if (counts_[i] <= cap_) continue;
        const auto count = static_cast<float>(counts_[i]);
        weight += count;
        move += count * moved_[i];
        luma += count * static_cast<float>(i);
    }
    return weight > 0 ? Frequent{.luma = luma / weight, .move = move / weight} : Frequent{};
}

/// Counts `end` and the lumas next to it, by steps of `step`, that few pixels have; at most `wanted`.
float Displacements::FreeBins(uint32_t end, int32_t step, float wanted) const {
    const auto most = std::max(static_cast<int32_t>(std::ceil(wanted)), 1);
    int32_t free = 1;
    while (free < most && counts_[static_cast<uint32_t>(static_cast<int32_t>(end) + step * free)] <= few_)
        ++free;
    return static_cast<float>(free);
}

/// Counts the darkest lumas that together have about 0.3 % of the pixels; at most `wanted`.
float Displacements::CountDarkBins(float wanted) const {
    const auto limit = static_cast<uint32_t>(static_cast<float>(pixels_) * 0.05f * 0.0625f);
    const auto end = static_cast<int32_t>(std::ceil(wanted));
    uint32_t sum = 0;
    int32_t found = 0;
    for (int32_t i = 1; i < end && sum < limit; ++i) {
        found = i;
        sum += counts_[kFirstMoved + static_cast<uint32_t>(i)];
    }
    return static_cast<float>(found);
}

}  // namespace

/// Returns the factor for chroma: 1 plus how unevenly `moved` moves neighbouring lumas, weighted by their
/// pixels. Only runs of at least two lumas with more than `limit` pixels count.
float MeasureSpreadGain(std::span<const float> moved, std::span<const uint32_t> counts, uint32_t limit) {
    const size_t last = counts.size() - 1;
    // The last luma always counts as frequent, as it does for the shader.
    const auto countAt = [&](size_t i) { return counts[i] + (i == last ? limit + 1 : 0); };
    double sum = 0, weight = 1;  // 1 avoids a division by 0
    for (size_t begin = 0; begin < last;) {
        size_t end = begin;
        while (end <= last && countAt(end) > limit) ++end;
        const size_t length = end - begin;
        if (length >= 2) {  // a run of frequent lumas
            double mean = 0, distance = 0, pixels = 0;
            for (size_t i = begin; i < end; ++i) {
                mean += double{moved[i]} / static_cast<double>(length);
                pixels += countAt(i);
            }
            for (size_t i = begin; i < end; ++i) distance += std::abs(moved[i] - mean);
            // The mean distance is divided by the length again, so long runs count less.
            sum += distance / static_cast<double>(length * length) * pixels;
            weight += pixels;
        }
        begin = std::max(end, begin + 1);
    }
    return static_cast<float>(sum / weight + 1);
}

void ContrastEqualiser::MoveTable(const LumaHistogram& counts, uint32_t pixels,
                                  const EqualiserSettings& settings) {
    if (pixels == 0) return;
    const Displacements wanted(counts, pixels, settings);
    uint64_t difference = 0;
    for (size_t i = 0; i < counts.size(); ++i)
        difference += static_cast<uint64_t>(std::abs(int64_t{counts[i]} - histogram_[i]));
    // How much the histogram has changed, in parts of 256, is also how far the table moves.
    const auto rate = static_cast<int64_t>(std::min<uint64_t>(256, difference * 256 / pixels));
    const float part = static_cast<float>(rate) / 256;
    for (size_t i = 0; i < counts.size(); ++i) {
        histogram_[i] += static_cast<int32_t>((int64_t{counts[i]} - histogram_[i]) * rate / 256);
        moved_[i] += (wanted.Moved()[i] - moved_[i]) * part;
    }
    gain_ += (wanted.ChromaGain() - gain_) * part;
}

LumaTable ContrastEqualiser::Table() const {
    LumaTable table;
    for (size_t i = 0; i < table.size(); ++i) table[i] = static_cast<float>(i) + moved_[i];
    return table;
}

}  // namespace mmd
