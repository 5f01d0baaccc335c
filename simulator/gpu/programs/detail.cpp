#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <utility>
#include <vector>

#include "programs/code_words.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/surroundings.h"
#include "simulator/gpu/shading/draw.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Detail: how a pixel differs from what lies around it, and more of that. Work items hold four pixels.

namespace sim {
namespace detail {
namespace {

constexpr uint32_t kPixels = 4;

/// The softer a picture, the more it takes to bring back what it lost, and the more its rounding stands out,
/// as dots along blurred edges. So little ones of these differences fade.
float FadeRounding(float lost, float softness) {
    constexpr float kRounding = 14;
    if (softness == 0) return 0;
    return lost * std::min(std::fabs(lost) / (kRounding * softness), 1.0f);
}

/// How much more of its detail a picture gets.
struct Amount {
    float lost;  ///< of what it lost
    float own;   ///< of how pixels stand out as it is
};
/// A gain of 1 brings all back that was lost. Who wants more gets it, whether anything was lost or not.
Amount AmountFor(float gain) {
    constexpr float kBeyond = 0.25f, kOwn = 2;
    const float beyond = std::max(gain - 1, 0.0f);
    return {.lost = std::min(gain, 1.0f) + kBeyond * beyond, .own = kOwn * beyond};
}

/// The limits of what is added, in steps of 255.
struct Limits {
    float zeroCrossing;
    float edge;
    float overshoot;
    Amount amount;
};

/// What a pixel needs more.
struct Difference {
    float lost = 0;
    float own = 0;  ///< to its surroundings
};

/// The range of brightness next to a pixel.
struct Range {
    float least, most;
};
/// Where noise alone makes the range, nothing is to be seen.
Range WithoutNoise(uint8_t pixel, uint8_t least, uint8_t most, float noise) {
    const float part = 3 * noise;
    return {std::min(float(pixel), float(least) + part), std::max(float(pixel), float(most) - part)};
}

/// Small differences add less and less, as they may be noise, and so do those where hardly anything is to be
/// seen.
uint8_t Enhance(uint8_t pixel, const Difference& difference, const Range& around, const Limits& limits) {
    constexpr float kClear = 1.0f / 12, kFarOut = 8;
    const float range = around.most - around.least, widened = limits.overshoot * range;
    const float lost = limits.amount.lost * difference.lost;
    const float certainty = std::min(8 * std::fabs(lost) / std::max(limits.zeroCrossing, 0.01f), 1.0f);
    // What stands out far needs hardly more.
    const float own = limits.amount.own * difference.own / (1 + std::fabs(difference.own) / kFarOut);
    constexpr float kMostPerEdge = 2;  // soft edges lack more than fine detail does
    const float mostAdded = kMostPerEdge * limits.edge;
    const float added =
        std::clamp((certainty * lost + own) * std::min(range * kClear, 1.0f), -mostAdded, mostAdded);
    const float value = std::clamp(float(pixel) + added, around.least - widened, around.most + widened);
    return uint8_t(std::clamp(value, 0.0f, 255.0f) + 0.5f);
}

/// How a pixel differs from all of its surroundings, in place of what it lost.
constexpr LostWeights kOwn{.nearest = 2, .further = -1};

/// Maps of differences have a sign and half steps.
constexpr float kStepsInMap = 2;

/// What the library asks for unless the user wants more. Small pictures get less.
float UsualGain(const ByteRows& picture) {
    constexpr uint32_t kSmall = 768 * 576;
    return picture.Width() * picture.Height() <= kSmall ? 1.93f : 2.97f;
}

template <bool kIsLarge>
class FindDetail {
public:
    explicit FindDetail(const Arguments& a)
        : source_(a[kIsLarge ? "Input" : "dataSrc"]),
          map_(a[kIsLarge ? "Output" : "dataMap"]),
          most_(a[kIsLarge ? "Maxput" : "dataMax"]),
          least_(a[kIsLarge ? "Minput" : "dataMin"]),
          look_(LookAt(source_)),
          weights_(RestoringWeights(look_.softness)) {
        if constexpr (kIsLarge) ReadFilter(a["Filter"]);
    }

    void operator()(const Span& span) const {
        if (!source_.Has(span.y)) return;
        const uint32_t first = kPixels * span.x;
        const uint32_t last = std::min({kPixels * (span.x + span.count), source_.Width(), map_.Width()});
        if (first >= last) return;
        const uint32_t count = last - first;
        const uint8_t* const own = source_[span.y] + first;
        Surroundings around(source_, first, span.y, count, weights_);
        if constexpr (kIsLarge) AddFilter(first, span.y, count, around.lost.data());
        for (uint32_t i = 0; i < count; ++i) {
            const Range range = WithoutNoise(own[i], around.least[i], around.most[i], look_.noise);
            most_[span.y][first + i] = uint8_t(std::lround(range.most));
            least_[span.y][first + i] = uint8_t(std::lround(range.least));
            const float steps = kStepsInMap * FadeRounding(around.lost[i], look_.softness);
            map_[span.y][first + i] = uint8_t(int8_t(std::lround(std::clamp(steps, -127.0f, 127.0f))));
        }
    }

private:
    static constexpr int kReach = 5, kSize = 2 * kReach + 1;
    struct Tap {
        int x, y;
        float weight;
    };

    /// The filter stands in for the nearest pixels, so it treats the finest waves as those do.
    void ReadFilter(const Buffer& buffer) {
        std::array<float, kSize * kSize> filter{};
        std::memcpy(filter.data(), buffer.memory.data(), std::min(buffer.memory.size(), sizeof(filter)));
        // The weight that all have in common takes away the mean of all. That of the nearest pixels tells
        // more.
        const float common = filter[0];
        float all = 0, finest = 0;
        for (float& weight : filter) {
            weight = common - weight;
            constexpr float kNothing = 0.001f;
            if (std::fabs(weight) < kNothing) weight = 0;
            all += weight;
        }
        for (int i = 0; i < 9; ++i) {
            const int x = i % 3 - 1, y = i / 3 - 1;
            filter[size_t((y + kReach) * kSize + x + kReach)] -=
                all * float((2 - std::abs(x)) * (2 - std::abs(y))) / 16;
        }
        for (size_t i = 0; i < filter.size(); ++i) finest += i % 2 == 0 ? filter[i] : -filter[i];
        if (!(finest > 0)) return;
        const float scale = std::exchange(weights_.nearest, 0) / finest;
        for (int i = 0; i < kSize * kSize; ++i)
            if (const float weight = filter[size_t(i)]; weight != 0)
                taps_.push_back({i % kSize - kReach, i / kSize - kReach, scale * weight});
    }
    void AddFilter(uint32_t first, uint32_t y, uint32_t count, float* sums) const {
        const int64_t last = int64_t{source_.Width()} - 1;
        for (const Tap& tap : taps_) {
            const uint8_t* const row = source_[int64_t{y} + tap.y];
            const int64_t left = int64_t{first} + tap.x;
            if (left >= 0 && left + count <= last + 1)
                for (uint32_t i = 0; i < count; ++i) sums[i] += tap.weight * float(row[left + i]);
            else
                for (uint32_t i = 0; i < count; ++i)
                    sums[i] += tap.weight * float(row[std::clamp<int64_t>(left + i, 0, last)]);
        }
    }

    const ByteRows source_, map_, most_, least_;
    const Look look_;
    LostWeights weights_;
    std::vector<Tap> taps_;
};

class AddDetail {
public:
    explicit AddDetail(const Arguments& a)
        : source_(a["dataSrc"]),
          map_(a["dataMap"]),
          most_(a["dataMax"]),
          least_(a["dataMin"]),
          target_(a["dataDst"]) {
        const std::array<float, 4> settings = a["filterSetting"];
        limits_ = {settings[0] * 255, settings[1] * 255, settings[2],
                   AmountFor(settings[3] / UsualGain(source_))};
    }

    void operator()(const Span& span) const {
        if (!source_.Has(span.y) || !target_.Has(span.y)) return;
        const uint32_t first = kPixels * span.x;
        const uint32_t last = std::min({kPixels * (span.x + span.count), source_.Width(), target_.Width()});
        if (first >= last) return;
        std::array<float, Surroundings::kMost> own{};
        if (limits_.amount.own > 0) own = Surroundings(source_, first, span.y, last - first, kOwn).lost;
        const uint8_t *const source = source_[span.y], *const map = map_[span.y],
                             *const least = least_[span.y], *const most = most_[span.y];
        uint8_t* const target = target_[span.y];
        for (uint32_t x = first; x < last; ++x)
            target[x] = Enhance(source[x], {float(int8_t(map[x])) / kStepsInMap, own[x - first]},
                                {float(least[x]), float(most[x])}, limits_);
    }

private:
    const ByteRows source_, map_, most_, least_, target_;
    Limits limits_;
};

/// Both steps in one, with limits that don't change.
class DrawDetail {
public:
    explicit DrawDetail(const DrawArguments& a)
        : named_(a.Sampled(0)),
          source_(named_),
          target_(a.Target(0)),
          place_(a.PlaceOf(0)),
          look_(LookAt(source_)),
          limits_{a.Constant(0)[0] * 255, a.Constant(2)[0] * 255, 0.5f, AmountFor(GainOf(a.Constant(1)[0]))} {
    }

    void operator()(const Span& span) const {
        const auto [first, last, y] = FindBytes(place_, named_, span, source_.Width());
        if (first >= last) return;
        uint8_t* const out = target_[span.y] + kPixels * size_t{span.x};
        const uint32_t count = last - first;
        const uint8_t* const pixels = source_[y] + first;
        const Surroundings around(source_, first, y, count, RestoringWeights(look_.softness));
        std::array<float, Surroundings::kMost> own{};
        if (limits_.amount.own > 0) own = Surroundings(source_, first, y, count, kOwn).lost;
        for (uint32_t i = 0; i < count; ++i)
            out[i] = Enhance(pixels[i], {FadeRounding(around.lost[i], look_.softness), own[i]},
                             WithoutNoise(pixels[i], around.least[i], around.most[i], look_.noise), limits_);
    }

private:
    /// The user's strength, of which a little is usual.
    static float GainOf(float strength) {
        constexpr float kUsual = 0.09f, kRange = 1.2f;
        return strength < kUsual ? strength / kUsual : 1 + kRange * (strength - kUsual);
    }

    const Texture named_;
    const ByteRows source_, target_;
    const PicturePlace place_;
    const Look look_;
    const Limits limits_;
};

/// What a stage of the enhancement in three bands is told.
struct BandWords {
    uint32_t width;
    uint32_t height;
    uint32_t groups;  // of four pixels in a row
    uint32_t pitch;   // in words
    std::array<float, 3> values;
    uint32_t unused;
};
static_assert(sizeof(BandWords) == 32);

BandWords ReadBand(const ShaderArguments& a, uint32_t place) {
    const std::array<std::array<float, 4>, 2> words{a.Constant(place, 1), a.Constant(place + 1, 1)};
    return std::bit_cast<BandWords>(words);
}

float ReadFloat(const Buffer& buffer, size_t index) {
    float value = 0;
    if ((index + 1) * sizeof(value) <= buffer.memory.size())
        std::memcpy(&value, &buffer.memory[index * sizeof(value)], sizeof(value));
    return value;
}
void WriteFloat(const Buffer& buffer, size_t index, float value) {
    if ((index + 1) * sizeof(value) <= buffer.memory.size())
        std::memcpy(&buffer.memory[index * sizeof(value)], &value, sizeof(value));
}

/// Adds to each pixel how it differs from the mean of those so near. Where that is much, an edge stands out
/// as it is. The accumulator has a number for each pixel, row by row.
template <int kReach, uint32_t kPlace, uint32_t kLumaSlot>
void AddBand(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const BandWords band = ReadBand(a, kPlace);
    const Buffer sums = a.Memory(12);
    const ByteRows luma(a.Memory(kLumaSlot), 4 * band.pitch);
    if (!a.AreValid() || luma.Height() == 0) return;
    const auto [strength, factor, threshold] = band.values;
    constexpr float kRounding = 2, kLikeNoise = 6;
    const float little = kRounding + kLikeNoise * LookAt(luma).noise;
    const float perThreshold = 1 / std::max(threshold, 0.01f);
    const size_t stride = size_t{kPixels} * band.groups;
    const int64_t width = std::min(band.width, luma.Width());
    ForEachBand(std::min(band.height, luma.Height()), band.width, [&](uint32_t begin, uint32_t end) {
        // Sums of columns, of which each row changes two pixels, make the mean of a square cheap.
        std::vector<int> columns(static_cast<size_t>(width));
        const auto add = [&](int64_t row, int sign) {
            const uint8_t* const line = luma[std::clamp<int64_t>(row, 0, int64_t{band.height} - 1)];
            for (size_t x = 0; x < columns.size(); ++x) columns[x] += sign * line[x];
        };
        const auto columnAt = [&](int64_t x) {
            return columns[size_t(std::clamp<int64_t>(x, 0, width - 1))];
        };
        for (int64_t row = begin - int64_t{kReach} - 1; row < int64_t{begin} + kReach; ++row) add(row, 1);
        for (int64_t y = begin; y < int64_t{end}; ++y) {
            add(y + kReach, 1);
            add(y - kReach - 1, -1);
            int sum = 0;
            for (int64_t x = -kReach - 1; x < kReach; ++x) sum += columnAt(x);
            for (int64_t x = 0; x < width; ++x) {
                sum += columnAt(x + kReach) - columnAt(x - kReach - 1);
                constexpr int kSize = 2 * kReach + 1;
                const auto pixel = float(luma[y][x]);
                const float difference = pixel - float(sum) / (kSize * kSize);
                const size_t place = size_t(y) * stride + size_t(x);
                const float last = kReach == 1 ? pixel : ReadFloat(sums, place);
                // It fades towards edges: one limit for all would leave dots along them.
                const float part = difference * perThreshold;
                // Smooth areas differ by noise and by what whole numbers leave out, which would become grain.
                const float seen = std::min(std::fabs(difference) / little, 1.0f);
                const float added = std::max(1 - part * part, 0.0f) * seen * difference * factor * strength;
                WriteFloat(sums, place, last + added);
            }
        }
    });
}

void ApplyBands(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const BandWords words = ReadBand(a, 2);
    const ByteRows luma(a.Memory(12), 4 * words.pitch);
    const Buffer sums = a.Memory(13);
    if (!a.AreValid()) return;
    const auto [low, high, unused] = words.values;
    for (uint32_t y = 0; y < std::min(words.height, luma.Height()); ++y)
        for (uint32_t x = 0; x < std::min(words.width, luma.Width()); ++x)
            luma[y][x] = uint8_t(
                std::lround(std::clamp(ReadFloat(sums, size_t{kPixels} * words.groups * y + x), low, high)));
}

/// What a search for motion found in a block.
struct BlockVector {
    std::array<int32_t, 4> costs;
    std::array<int32_t, 2> vector;
    std::array<int32_t, 2> place;
};
static_assert(sizeof(BlockVector) == 32);

/// The middle one of the vectors around, for each direction; or plain copies.
template <bool kFilters>
void FilterVectors(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer to = a.Memory(12), from = a.Memory(13);
    const auto across = std::bit_cast<uint32_t>(a.Constant(2, 1)[0]),
               down = std::bit_cast<uint32_t>(a.Constant(3, 1)[0]);
    const size_t blocks = std::min(to.memory.size(), from.memory.size()) / sizeof(BlockVector);
    if (!a.AreValid() || size_t{across} * down > blocks) return;
    const auto read = [&](int64_t x, int64_t y) {
        BlockVector block;
        const size_t index = size_t(std::clamp<int64_t>(y, 0, int64_t{down} - 1)) * across +
                             size_t(std::clamp<int64_t>(x, 0, int64_t{across} - 1));
        std::memcpy(&block, &from.memory[index * sizeof(block)], sizeof(block));
        return block;
    };
    for (uint32_t y = 0; y < down; ++y)
        for (uint32_t x = 0; x < across; ++x) {
            BlockVector block = read(x, y);
            for (size_t direction = 0; kFilters && direction < 2; ++direction) {
                std::array<int32_t, 9> around;
                for (int i = 0; i < 9; ++i)
                    around[size_t(i)] =
                        read(int64_t{x} + i % 3 - 1, int64_t{y} + i / 3 - 1).vector[direction];
                std::ranges::nth_element(around, around.begin() + 4);
                block.vector[direction] = around[4];
            }
            std::memcpy(&to.memory[(size_t{y} * across + x) * sizeof(block)], &block, sizeof(block));
        }
}

constexpr ComputeProgram kPrograms[] = {
    {KernelName::FindDetail, RunKernel<FindDetail<false>>},
    {KernelName::FindDetailFurther, RunKernel<FindDetail<true>>},
    {KernelName::AddDetail, RunKernel<AddDetail>},
    {KernelName::FindDetailFurtherSmall, RunKernel<FindDetail<true>>},
    {Shader::ApplyBands, ApplyBands},
    {Shader::AddFineBand, AddBand<1, 5, 16>},
    {Shader::AddMiddleBand, AddBand<3, 8, 16>},
    {Shader::AddCoarseBand, AddBand<7, 5, 13>},
    {Shader::FilterVectors, FilterVectors<true>},
    {Shader::CopyVectors, FilterVectors<false>},
};

constexpr DrawnProgram kDraws[] = {
    {Shader::EnhanceDetail, RunPixels<DrawDetail>},
    {Shader::EnhanceDetailOld, RunPixels<DrawDetail>},
};

}  // namespace
}  // namespace detail

const std::span<const ComputeProgram> kDetailPrograms = detail::kPrograms;
const std::span<const DrawnProgram> kDrawnDetailPrograms = detail::kDraws;

}  // namespace sim
