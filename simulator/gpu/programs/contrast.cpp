/*
 * Counts the lumas of a picture, derives a table for 256 lumas from the counts, and applies it to
 * a picture in later dispatches. State kept in buffers lets the table follow a video gradually and
 * jump at large changes. One table maker balances its displacements around the mean luma, the
 * other judges scene changes to choose its speed. Further programs clean and sharpen luma, or
 * scale chroma by a gain that is told or read from a buffer. Counting adds to what a buffer holds,
 * so the programs that apply a table also clear counts.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>
#include <span>
#include <vector>

#include "programs/shaders/contrast_records.h"
#include "simulator/gpu/programs/noise_filter.h"
#include "simulator/gpu/programs/plane_shader.h"
#include "simulator/gpu/programs/program_lists.h"

// Programs that enhance contrast: they count lumas, and spread them over the whole range by a table.

namespace sim {
namespace {

constexpr uint32_t kLumas = 256;

// Adds to the counts without clearing them, so several dispatches for parts of a picture can share
// one histogram; `MapLumas` sets them back to 0.
void CountLumas(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::CountLumas>();
    const ByteRows source = a.Plane(0);
    const std::span counts = a.Values<uint32_t>(0, kLumas);
    if (!a.AreValid()) return;
    const uint32_t left = 4 * told.left;
    const PlanePart part =
        PlanePart{left, told.top, std::min(4 * told.size.width, a.EndOfColumns()), told.size.height}.CutTo(
            source);
    for (uint32_t y = part.top; y < part.bottom; ++y)
        for (uint32_t x = part.left; x < part.right; ++x) ++counts[source[y][x]];
}

/// Applies the table to the picture, and clears the counts, which were only needed for the table.
void MapLumas(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::MapLumas>();
    const ByteRows source = a.Plane(0), target = a.Plane(0, 4 * told.pitch);
    const std::span table = a.Values<float>(1, kLumas);
    const std::span counts = a.Values<uint32_t>(2, kLumas);
    if (!a.AreValid()) return;
    std::array<uint8_t, kLumas> lumas;
    std::ranges::transform(table, lumas.begin(), ToByte);
    const uint32_t left = 4 * told.left;
    ForEachPartRow({left, told.top, a.EndOfColumns(), told.size.height}, source, target,
                   [&](const uint8_t* from, uint8_t* to, uint32_t count) {
                       for (uint32_t x = 0; x < count; ++x) to[x] = lumas[from[x]];
                   });
    std::ranges::fill(counts, 0u);
}

/// The gain in the arguments; if that is 0, the one that another program has stored.
float FindGain(const PlaneArguments& a, float told) {
    const std::span stored = a.Values<float>(1, 1);
    // The callers test `AreValid` only after this function, so a missing buffer has to be caught
    // here, before its first value is read.
    return told != 0 || stored.empty() ? told : stored[0];
}

// Moves samples away from grey or towards it. For bytes grey is 128, so a gain of 1.5 turns 138
// into 10 * 1.5 + 128 = 143; for 16-bit samples grey is 32768.
template <typename Sample>
void ScaleChromaOf(const PlaneArguments& a) {
    constexpr uint32_t kGrey = 1 << (8 * sizeof(Sample) - 1), kFour = 4 * sizeof(Sample);
    constexpr auto kMost = float(std::numeric_limits<Sample>::max());
    const auto told = a.Record<records::ScaleChroma>();
    const ByteRows source = a.Plane(0), target = a.Plane(0, 4 * told.pitch);
    const float gain = FindGain(a, told.gain);
    if (!a.AreValid()) return;
    const uint32_t left = kFour * told.left;
    ForEachPartRow({left, told.top, a.EndOfColumns(kFour), told.top + told.size.height}, source, target,
                   [&](const uint8_t* from, uint8_t* to, uint32_t count) {
                       const auto* const old = reinterpret_cast<const Sample*>(from);
                       auto* const changed = reinterpret_cast<Sample*>(to);
                       for (uint32_t x = 0; x < count / sizeof(Sample); ++x)
                           changed[x] =
                               Sample(std::clamp((float(old[x]) - kGrey) * gain + kGrey, 0.0f, kMost) + 0.5f);
                   });
}

void ScaleChroma(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    if (a.Plane(0).ElementBytes() > 4)
        ScaleChromaOf<uint16_t>(a);
    else
        ScaleChromaOf<uint8_t>(a);
}

/// Changes saturation. The gain decreases for dark and bright luma, since colours would clip there.
void ScaleChromaByLuma(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::ScaleChromaByLuma>();
    const ByteRows luma = a.Plane(0), source = a.Plane(1), target = a.Plane(0, 4 * told.pitch);
    const float gain = FindGain(a, told.gain);
    const float low = told.limits[3], high = told.limits[4], darkWidth = told.limits[5],
                brightWidth = told.limits[6];
    if (!a.AreValid()) return;
    // Both ramps are 1 from `low` to `high` and fall to 0 one width beyond, where the gain is 1
    // and colours stay unchanged. With a gain of 1.4, `low` 40 and `darkWidth` 20, luma 30 has a
    // ramp of 0.5 and a gain of 1.2.
    std::array<float, kLumas> gains;
    for (uint32_t i = 0; i < kLumas; ++i) {
        const float dark = (float(i) - low + darkWidth) / darkWidth;
        const float bright = (high + brightWidth - float(i)) / brightWidth;
        gains[i] = 1 + (gain - 1) * std::clamp(std::min(dark, bright), 0.0f, 1.0f);
    }
    const uint32_t left = 4 * told.left;
    const PlanePart part =
        PlanePart{left, told.top, a.EndOfColumns(), std::min<uint32_t>(told.chroma.height, a.EndOfRows())}
            .CutTo(source)
            .CutTo(target);
    for (uint32_t y = part.top; y < part.bottom; ++y)
        for (uint32_t x = part.left; x < part.right; ++x) {
            // Chroma has half the resolution of luma, with U and V in turns. Bytes 6 and 7 of row
            // 5 are one pair, and both use the luma in column 6 of row 10.
            const int around = luma.At(x / 2 * 2, 2 * int64_t{y});
            target[y][x] = ToByte((float(source.At(x, y)) - 128) * gains[uint32_t(around)] + 128);
        }
}

// Histogram equalisation.

/// State from one picture to the next; zeros at the start.
struct EqualiserState {
    std::array<float, kLumas> moved;
    std::array<float, kLumas> histogram;
    // Kept without the 1, so that zeroed memory means a gain of 1, just as zeros in `moved` mean
    // unchanged lumas.
    float gainAboveOne;
};

// Computes by how much lumas are moved, not where they end up; `MakeLumaTable` adds the luma
// itself. `Find` equalises lumas 20 to 235, limits the moves and takes back their common part, and
// `Gain` measures how uneven the result is.
class Equaliser {
public:
    // The thresholds grow with the picture: 1920 x 1080 pixels give a `cap_` of 12960 and a
    // `fewDark_` of 6480. `most_` grows with the strength up to 107.5; a strength of 1 gives
    // 16.125.
    Equaliser(std::span<const uint32_t> counts, float pixels, float strength)
        : counts_(counts.begin(), counts.end()),
          cap_(std::floor(pixels * 0.00625f)),
          few_(std::floor(std::ranges::max(counts_) * 0.01f)),
          fewDark_(std::floor(pixels * 0.003125f)),
          most_(std::min(strength * 0.15f, 1.0f) * 107.5f) {}

    std::array<float, kLumas> Find(float scale, bool fades) const {
        std::array<float, kLumas> moved = Even();
        // The limit also depends on how many lumas are well used: with 30 of them it is 10, even
        // if `most_` is 16. Larger moves are not cut off, but all are scaled down together.
        const float used = float(std::ranges::count_if(counts_, [&](float c) { return c > few_; }));
        const float range = most_ > 0 ? std::min(most_, used / 3) : 0;
        float farthest = 0;
        for (const float m : moved) farthest = std::max(farthest, std::abs(m));
        const float squeeze = farthest > range ? range / farthest : 1;
        for (float& m : moved) m *= squeeze;

        // The mean move and the mean luma, taken from lumas with more than `cap_` pixels. If there
        // are none, both are 0 and the pivot becomes 21.
        float weight = 0, mean = 0, place = 0;
        for (uint32_t i = 0; i < kLumas; ++i) {
            const float count = counts_[i] > cap_ ? counts_[i] : 0;
            weight += count;
            mean += count * moved[i];
            place += count * float(i);
        }
        mean = weight > 0 ? std::clamp(mean / weight, -range / 2, range / 2) : 0;
        place = weight > 0 ? place / weight : 0;
        const int pivot = int(std::clamp(place, 21.0f, 234.0f) + 0.5f);
        const float up = std::max(CountEmpty(20, 1, mean), CountNearlyBlack(mean));
        // The mean move is taken back only as far as there is spare room. If it is 5, and lumas 21
        // to 23 are empty but 24 is well used, `up` and `shift` are both 4. For a negative mean,
        // the empty lumas below 235 set the limit.
        const float shift = std::max(-CountEmpty(235, -1, -mean), std::min(up, mean));
        const float down = shift / float(235 - pivot), rise = shift / float(pivot - 20);
        // Subtracts a ramp that grows from 0 at luma 21 to nearly `shift` at the pivot and returns
        // to about 0 at 234. With a shift of 4 and pivot 120, the pivot loses 99 * 0.04 = 3.96.
        // The pivot is clamped to 21 to 234, so neither divisor can be 0.
        for (int i = 21; i < 235; ++i) {
            const bool isAbove = i >= pivot;
            float& m = moved[uint32_t(i)];
            m -= isAbove ? float(pivot - 21) * rise - float(i - pivot) * down : float(i - 21) * rise;
            if (fades && isAbove && m > 0) m *= float(235 - i) / float(235 - pivot);
        }
        for (uint32_t i = 20; i < 235; ++i) moved[i] *= scale;
        return moved;
    }

    /// How differently neighbouring lumas that many pixels have are moved.
    float Gain(const std::array<float, kLumas>& moved) const {
        float sum = 0, weight = 1;
        uint32_t begin = 0;
        // A run consists of neighbouring lumas above `cap_`; the turn at 256 closes the last one.
        // Its mean deviation, divided by its length, counts by its pixels: moves of 0, 2 and 4
        // with 900 pixels add 4 / 9 * 900 = 400, so the gain is 400 / 901 + 1, about 1.44. Since
        // `weight` starts at 1, a picture without runs has a gain of 1.
        for (uint32_t i = 0; i <= kLumas; ++i) {
            if (i < kLumas && (counts_[i] > cap_ || i + 1 == kLumas)) continue;
            const uint32_t length = i - begin;
            if (length > 1 && begin + 1 < kLumas) {
                const std::span run = std::span(moved).subspan(begin, length);
                const float mean = std::accumulate(run.begin(), run.end(), 0.0f) / float(length);
                float pixels = std::accumulate(&counts_[begin], counts_.data() + i, 0.0f), distance = 0;
                if (i == kLumas) pixels += cap_ + 1;
                for (const float m : run) distance += std::abs(m - mean);
                sum += distance / float(length * length) * pixels;
                weight += pixels;
            }
            begin = i + 1;
        }
        return sum / weight + 1;
    }

private:
    // Equalises a clipped histogram: pixels above `cap_` are shared out over the 216 lumas from 20
    // to 235, which limits how steep the result gets. If these all have the same count, luma 100
    // has 81 shares of 216 below or at it, and moves by 20 + 81 - 100 = 1. If the total is 0,
    // nothing moves.
    std::array<float, kLumas> Even() const {
        std::array<float, kLumas> moved{};
        float excess = 0, total = 0, sum = 0;
        for (const float count : counts_) excess += std::max(count - cap_, 0.0f);
        excess = std::floor(excess / 216);
        for (uint32_t i = 20; i < 236; ++i) total += std::min(counts_[i], cap_) + excess;
        for (uint32_t i = 20; i < 236 && total > 0; ++i) {
            sum += std::min(counts_[i], cap_) + excess;
            moved[i] = 20 + sum * 216 / total - float(i);
        }
        return moved;
    }
    // Counts sparsely used lumas inwards from `end`, up to `wanted`, and returns at least 1.
    // `wanted` is at most half of `most_`, so 53.75, which keeps the index within the counts.
    float CountEmpty(int end, int step, float wanted) const {
        int i = 1;
        while (float(i) < wanted && counts_[uint32_t(end + step * i)] <= few_) ++i;
        return float(i);
    }
    // Treats the darkest lumas as spare until together they have `fewDark_` pixels. The luma that
    // reaches this sum is still included; the result is 0 if `wanted` is 1 or less.
    float CountNearlyBlack(float wanted) const {
        float sum = 0;
        int found = 0;
        for (int i = 1; float(i) < std::ceil(wanted) && sum < fewDark_; ++i) {
            found = i;
            sum += counts_[uint32_t(20 + i)];
        }
        return float(found);
    }

    // Has to be declared before `few_`, whose initialiser reads it.
    const std::vector<float> counts_;
    const float cap_, few_, fewDark_, most_;
};

void MakeLumaTable(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const std::span counts = a.Values<uint32_t>(0, kLumas);
    const std::span table = a.Values<float>(1, kLumas);
    const std::span gain = a.Values<float>(2, 1);
    const std::span kept = a.Values<EqualiserState>(3, 1);
    const auto told = a.Record<records::MakeLumaTable>();
    const auto pixels = float(told.pixels);
    if (!a.AreValid()) return;
    EqualiserState& state = kept[0];
    if (pixels > 0 && std::ranges::any_of(counts, [](uint32_t count) { return count != 0; })) {
        const Equaliser equaliser(counts, pixels, told.strength);
        const std::array<float, kLumas> moved =
            equaliser.Find(told.displacementScale, told.fadesHighlights != 0);
        // The larger the change of the histogram, the faster the state follows. If 50000 of
        // 1000000 pixels get another luma, `change` is 100000 and the rate 25/256. Below 1/256 of
        // the pixels the rate is 0. Compared with zeroed state, a fully counted picture has a rate
        // of 1 and is taken over at once.
        float change = 0;
        for (uint32_t i = 0; i < kLumas; ++i) change += std::abs(float(counts[i]) - state.histogram[i]);
        const float rate = std::min(std::floor(change * 256 / pixels) / 256, 1.0f);
        for (uint32_t i = 0; i < kLumas; ++i) {
            state.histogram[i] += std::trunc((float(counts[i]) - state.histogram[i]) * rate);
            state.moved[i] += (moved[i] - state.moved[i]) * rate;
        }
        state.gainAboveOne += (equaliser.Gain(moved) - 1 - state.gainAboveOne) * rate;
    }
    for (uint32_t i = 0; i < kLumas; ++i) table[i] = float(i) + state.moved[i];
    gain[0] = 1 + state.gainAboveOne;
}

// The table of `MakeContrastTable`: one third of the way from a linear curve to full histogram equalisation.

struct CurveState {
    uint32_t isFilled;
    std::array<float, 2> means, spreads;  // mean and variance of the last two pictures
    uint32_t wasNew;                      // 1: the last picture started a scene
};

// Makes the whole table in the span that starts at 0, 0. The object is constant, so curves and
// scene state live in buffers between pictures. Curves use a scale of about 4 per luma, which
// `Blend` divides out at the end.
class MakeCurveTable {
public:
    explicit MakeCurveTable(const Arguments& a)
        : histogram_(a["pHistogram"]),
          table_(a["pLUT"]),
          shadow_(a["pCurveShadowDC"]),
          state_(a["pDCAnalysisState"]),
          pixels_(a["totalPixels"]),
          threshold_(a["threshold"]),
          first_(a["curveStart"]),
          end_(a["curveEnd"]),
          init_(a["init"]) {}

    void operator()(const Span& span) const {
        constexpr size_t kNumbers = kLumas * sizeof(float);
        if (span.x != 0 || span.y != 0 || histogram_.memory.size() < kNumbers ||
            table_.memory.size() < kNumbers || shadow_.memory.size() < 2 * kNumbers ||
            state_.memory.size() < sizeof(CurveState) || end_ > kLumas || first_ >= end_)
            return;
        std::array<uint32_t, kLumas> counts;
        std::array<float, kLumas> table;
        std::array<std::array<float, kLumas>, 2> nodes;  // curves of this scene and of the one before
        CurveState state;
        std::memcpy(&counts, histogram_.memory.data(), sizeof(counts));
        std::memcpy(&nodes, shadow_.memory.data(), sizeof(nodes));
        std::memcpy(&state, state_.memory.data(), sizeof(state));
        // With an empty state `JudgeScene` reports a new scene, so the next counted picture
        // replaces this straight line completely.
        if (init_ != 0) {
            state = {};
            for (uint32_t i = 0; i < kLumas; ++i) nodes[0][i] = nodes[1][i] = float(4 * i);
        }
        if (std::ranges::any_of(counts, [](uint32_t count) { return count != 0; }))
            Follow(counts, nodes, state);
        for (uint32_t i = 0; i < kLumas; ++i) table[i] = Blend(i, nodes[0]);
        std::memcpy(shadow_.memory.data(), &nodes, sizeof(nodes));
        std::memcpy(state_.memory.data(), &state, sizeof(state));
        std::memcpy(table_.memory.data(), &table, sizeof(table));
    }

private:
    void Follow(const std::array<uint32_t, kLumas>& counts, std::array<std::array<float, kLumas>, 2>& kept,
                CurveState& state) const {
        std::array<float, kLumas> clipped;
        float excess = 0;
        // Pixels above the threshold are spread over lumas 64 to 191, widened to include the
        // clipped lumas. If just luma 30 is above it, by 1620 pixels, the 162 lumas from 30 to 191
        // get 10 each.
        uint32_t begin = 64, end = 192;
        for (uint32_t i = 0; i < kLumas; ++i) {
            clipped[i] = float(std::min(counts[i], threshold_));
            if (counts[i] <= threshold_) continue;
            excess += float(counts[i] - threshold_);
            begin = std::min(begin, i);
            end = std::max(end, i + 1);
        }
        for (uint32_t i = begin; i < end; ++i) clipped[i] += excess / float(end - begin);
        auto& [nodes, nodesBefore] = kept;
        // Has to run before the nodes are changed, since it may save or restore them.
        const bool isNew = JudgeScene(clipped, state, nodes, nodesBefore);
        const float weight = isNew ? 1 : 8 / 1024.0f;
        const float total = std::accumulate(&clipped[first_], clipped.data() + end_, 0.0f);
        float sum = 0;
        for (uint32_t i = 0; i < kLumas; ++i) {
            float place = float(std::clamp(i, first_, end_));
            if (i >= first_ && i < end_) {
                // `sum` doesn't contain luma `i` yet, so `first_` maps to itself. With a range of
                // 16 to 236 and half of the total below `i`, the place is 16 + 0.5 * 220 = 126.
                place = total > 0 ? float(first_) + sum / total * float(end_ - first_) : float(i);
                sum += clipped[i];
            }
            const float wanted = place * 1020 / kLumas;
            nodes[i] += (wanted - nodes[i]) * (weight + (1 - weight) / 128);
        }
    }

    /// After a single different picture, such as a flash, the scene before it continues.
    bool JudgeScene(const std::array<float, kLumas>& counts, CurveState& state,
                    std::array<float, kLumas>& nodes, std::array<float, kLumas>& nodesBefore) const {
        float mean = 0, variance = 0;
        for (uint32_t i = 0; i < kLumas; ++i) mean += float(4 * i) * counts[i] / float(pixels_);
        for (uint32_t i = 0; i < kLumas; ++i)
            variance += (float(4 * i) - mean) * (float(4 * i) - mean) * counts[i] / float(pixels_);
        const float spread = std::sqrt(variance);
        // Pictures not yet known count as far, so the first one after a reset starts a scene. With
        // equal spreads, a mean is far if it differs by more than 1001 / 0.7 / 18 = 79.4, which is
        // almost 20 lumas.
        std::array<bool, 2> isFar{true, true};
        for (uint32_t i = 0; i < state.isFilled; ++i)
            isFar[i] =
                0.7f * (8 * std::abs(spread - state.spreads[i]) + 18 * std::abs(mean - state.means[i])) >
                1001;
        const bool isNew = isFar[0] && isFar[1];
        // A flash is far from both pictures before it, so the curve of the scene is saved. If the
        // next picture is far from the flash but near the older one, the saved curve returns, and
        // `Follow` continues it slowly.
        if (isNew)
            nodesBefore = nodes;
        else if (isFar[0] && state.wasNew != 0)
            nodes = nodesBefore;
        state = {std::min(state.isFilled + 1, 2u), {mean, state.means[0]}, {spread, state.spreads[0]}, isNew};
        return isNew;
    }

    float Blend(uint32_t luma, const std::array<float, kLumas>& nodes) const {
        const float straight = float(luma) * 1020 / kLumas;
        if (luma < first_ || luma >= end_) return straight / 4;
        // Goes 35% of the way to the curve, but at most 51.15 / 4, about 12.8 lumas. For luma 100
        // the straight line is at 398.4; a node of 600 gives 469.0, which is cut to 449.6, so the
        // table gets 112.4.
        return std::clamp(0.65f * straight + 0.35f * nodes[luma], straight - 51.15f, straight + 51.15f) / 4;
    }

    const Buffer histogram_, table_, shadow_, state_;
    const uint32_t pixels_, threshold_, first_, end_, init_;
};

/// Reduces noise by averaging with the next picture, and sharpens fine detail. The output is delayed by one
/// picture.
template <bool kHasContrast, typename Sample>
class DelayedEnhancer {
public:
    explicit DelayedEnhancer(const PlaneArguments& a)
        : a_(a),
          told_(a.Record<records::EnhanceDelayed>()),
          source_(a.Plane(0)),
          last_(a.Plane(1)),
          target_(a.Written(0)),
          kept_(a.Written(1)) {
        std::iota(lumas_.begin(), lumas_.end(), 0.0f);
        if constexpr (kHasContrast) {
            const std::span table = a.Values<float>(0, kLumas);
            std::ranges::fill(a.Values<uint32_t>(1, kLumas), 0u);  // counts of the previous picture
            counts_ = a.Values<uint32_t>(2, kLumas);
            if (a.AreValid()) std::ranges::copy(table, lumas_.begin());
            // The extra entry repeats the last one, since `Tone` reads the entry after luma 255 as
            // well.
            lumas_.back() = lumas_[kLumas - 1];
        }
    }

    // `target_` gets the last picture, sharpened and mapped, while `kept_` gets the present one
    // after noise reduction. The two need `kept_` and `last_` in separate memory, because
    // `Sharpen` still reads neighbours from `last_` while `kept_` is written.
    void Run() const {
        if (!a_.AreValid()) return;
        const uint32_t left = 4 * told_.left, top = told_.top,
                       bottom = std::min(told_.bottom, source_.Height());
        const uint32_t right =
            std::min({4 * told_.right, uint32_t(source_.Width() / sizeof(Sample)), a_.EndOfColumns()});
        if (left >= right || top >= bottom) return;
        const Bytes now(source_), last(last_);
        std::optional<NoiseFilter> filter;
        if ((told_.modes & records::kCleansDelayed) != 0)
            filter.emplace(now.rows, last.rows, std::array{told_.noise[0], told_.noise[1], told_.noise[2]});
        ForEachBand(bottom - top, right, [&](uint32_t begin, uint32_t end) {
            std::vector<uint8_t> clean(right);
            for (uint32_t y = top + begin; y < top + end; ++y) {
                if (!target_.Has(y) || !kept_.Has(y)) continue;
                const uint8_t* const noisy = now.rows[y];
                if (filter)
                    filter->Run(y, left, right, clean.data());
                else
                    std::copy(noisy + left, noisy + right, clean.begin() + left);
                // A 16-bit sample of 32832 is luma 128.25. If its byte of 128 is cleaned to 130,
                // the result is 130.25, stored as 33344, with the fraction intact.
                for (uint32_t x = left; x < right; ++x) {
                    // Only add the change, so that ten-bit precision is kept.
                    SamplesOf(kept_, y)[x] = ToSample(At(source_, x, y) + float(clean[x] - noisy[x]));
                    SamplesOf(target_, y)[x] =
                        ToSample(Tone(strength_ != 0 ? Sharpen(x, y) : At(last_, x, y)));
                }
            }
        });
        // Counts the present picture, which the output doesn't show yet. This comes after the
        // bands, in one loop, so that no two bands raise the same count.
        if constexpr (kHasContrast)
            for (uint32_t y = top; y < bottom; ++y)
                for (uint32_t x = left; x < right; ++x) ++counts_[SamplesOf(source_, y)[x] / kStep];
    }

private:
    static constexpr uint32_t kStep =
        1 << 8 * (sizeof(Sample) - 1);  // distance of two 8-bit values in the samples

    /// The plane with one byte for each sample, for the noise filter.
    struct Bytes {
        explicit Bytes(const ByteRows& plane) : rows(plane) {
            if constexpr (sizeof(Sample) == 1) return;
            const uint32_t width = plane.Width() / sizeof(Sample);
            memory.resize(size_t{width} * plane.Height());
            for (uint32_t y = 0; y < plane.Height(); ++y)
                std::transform(SamplesOf(plane, y), SamplesOf(plane, y) + width, &memory[size_t{y} * width],
                               [](Sample sample) { return uint8_t(sample / kStep); });
            rows = ByteRows(Buffer{std::as_writable_bytes(std::span(memory))}, width);
        }
        // The `rows` of a copy would still refer to the memory of the original.
        Bytes(const Bytes&) = delete;
        Bytes& operator=(const Bytes&) = delete;

        std::vector<uint8_t> memory;
        ByteRows rows;
    };

    static Sample* SamplesOf(const ByteRows& rows, int64_t y) { return reinterpret_cast<Sample*>(rows[y]); }
    static float At(const ByteRows& rows, int64_t x, int64_t y) {
        const int64_t last = rows.Width() / sizeof(Sample) - 1;
        return float(SamplesOf(rows, y)[std::clamp<int64_t>(x, 0, last)]) / kStep;
    }
    static Sample ToSample(float luma) {
        return Sample(std::clamp(luma * kStep, 0.0f, float(std::numeric_limits<Sample>::max())) + 0.5f);
    }

    // Adds the difference from the mean of 3 x 3 samples, in full up to a local contrast of `low_`
    // and not at all from `high_` on. With limits of 10 and 50, a contrast of 30 halves it.
    float Sharpen(int64_t x, int64_t y) const {
        const float own = At(last_, x, y);
        float sum = 0, lowest = own, highest = own;
        for (int64_t i = 0; i < 9; ++i) {
            const float near = At(last_, x + i % 3 - 1, y + i / 3 - 1);
            sum += near;
            lowest = std::min(lowest, near);
            highest = std::max(highest, near);
        }
        const float isFine = std::clamp((high_ - (highest - lowest)) / (high_ - low_), 0.0f, 1.0f);
        return own + strength_ * isFine * (own - sum / 9);
    }
    /// Applies the table, interpolated between its entries.
    float Tone(float luma) const {
        if constexpr (sizeof(Sample) == 1) return lumas_[ToSample(luma)];
        const float place = std::clamp(luma, 0.0f, float(kLumas - 1));
        const auto below = size_t(place);
        return lumas_[below] + (lumas_[below + 1] - lumas_[below]) * (place - float(below));
    }

    // A reference, so the arguments have to outlive the enhancer, as they do in `EnhanceDelayed`.
    const PlaneArguments& a_;
    const records::EnhanceDelayed told_;
    const ByteRows source_, last_, target_, kept_;
    std::array<float, kLumas + 1> lumas_;
    std::span<uint32_t> counts_;
    const float strength_ = (told_.modes & records::kSharpensDelayed) != 0 ? told_.detail[0] : 0,
                low_ = told_.detail[1] * 255, high_ = told_.detail[2] * 255;
};

template <bool kHasContrast>
void EnhanceDelayed(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    if (a.Plane(0).ElementBytes() > 4)
        DelayedEnhancer<kHasContrast, uint16_t>(a).Run();
    else
        DelayedEnhancer<kHasContrast, uint8_t>(a).Run();
}

constexpr ComputeProgram kContrastList[] = {
    {KernelName::MakeContrastTable, RunKernel<MakeCurveTable>},
    {Shader::CountLumas, CountLumas},
    {Shader::MapLumas, MapLumas},
    {Shader::ScaleChroma, ScaleChroma},
    {Shader::MakeLumaTable, MakeLumaTable},
    {Shader::EnhanceDelayedByTable, EnhanceDelayed<true>},
    {Shader::EnhanceDelayed, EnhanceDelayed<false>},
    {Shader::ScaleChromaByLuma, ScaleChromaByLuma},
};

}  // namespace

const std::span<const ComputeProgram> kContrastShaders = kContrastList;

}  // namespace sim
