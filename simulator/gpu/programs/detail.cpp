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
    constexpr float kRounding = 10;
    return lost * std::min(std::fabs(lost) / (kRounding * softness), 1.0f);
}

/// The limits of what is added, in steps of 255.
struct Limits {
    float zeroCrossing;
    float edge;
    float overshoot;
    float gain;
};

/// `difference` is what the pixel needs more. Small ones add less and less, as they may be noise, and so do
/// those where hardly anything is to be seen.
uint8_t Enhance(int pixel, float difference, int least, int most, const Limits& limits) {
    constexpr float kClear = 1.0f / 12;
    const auto range = float(most - least);
    const float change = limits.gain * difference * std::min(range * kClear, 1.0f),
                widened = limits.overshoot * range;
    const float certainty = std::min(8 * std::fabs(change) / std::max(limits.zeroCrossing, 0.01f), 1.0f);
    constexpr float kMostPerEdge = 2;  // soft edges lack more than fine detail does
    const float mostAdded = kMostPerEdge * limits.edge;
    const float added = std::clamp(certainty * change, -mostAdded, mostAdded);
    const float value = std::clamp(float(pixel) + added, float(least) - widened, float(most) + widened);
    return uint8_t(std::clamp(value, 0.0f, 255.0f) + 0.5f);
}

/// Maps of differences have a sign and half steps.
constexpr float kStepsInMap = 2;
/// How much of what was lost comes back. The library's usual gains are 1.9 for small pictures and 3 for
/// others: both bring back all, and higher ones a little more.
float FindPart(float gain) {
    constexpr float kAll = 1.9f, kBeyond = 0.25f;
    const float part = gain / kAll;
    return part <= 1 ? part : 1 + kBeyond * (part - 1);
}
constexpr float kUsualDrawnGain = 2;

template <bool kIsLarge>
class FindDetail {
public:
    explicit FindDetail(const Arguments& a)
        : source_(a[kIsLarge ? "Input" : "dataSrc"]),
          map_(a[kIsLarge ? "Output" : "dataMap"]),
          most_(a[kIsLarge ? "Maxput" : "dataMax"]),
          least_(a[kIsLarge ? "Minput" : "dataMin"]),
          softness_(FindSoftness(source_)),
          weights_(RestoringWeights(softness_)) {
        if constexpr (kIsLarge) {
            filterWeight_ = kPerNearest * std::exchange(weights_.nearest, 0);
            const Buffer filter = a["Filter"];
            std::memcpy(filter_.data(), filter.memory.data(),
                        std::min(filter.memory.size(), sizeof(filter_)));
            // The weight that all have in common takes away the mean of all. That of the nearest pixels tells
            // more.
            const float common = filter_[0];
            for (float& weight : filter_) ownWeight_ += weight -= common;
        }
    }

    void operator()(const Span& span) const {
        if (!source_.Has(span.y)) return;
        const uint32_t first = kPixels * span.x;
        const uint32_t last = std::min({kPixels * (span.x + span.count), source_.Width(), map_.Width()});
        if (first >= last) return;
        const uint32_t count = last - first;
        uint8_t* const map = map_[span.y] + first;
        if (softness_ == 0) {
            // All pixels stay as they are.
            for (const ByteRows* const limit : {&most_, &least_})
                std::copy_n(source_[span.y] + first, count, (*limit)[span.y] + first);
            std::fill_n(map, count, uint8_t{0});
            return;
        }
        const Surroundings around(source_, first, span.y, count, weights_);
        std::copy_n(around.most.begin(), count, most_[span.y] + first);
        std::copy_n(around.least.begin(), count, least_[span.y] + first);
        for (uint32_t i = 0; i < count; ++i) {
            float lost = around.lost[i];
            if constexpr (kIsLarge) lost += filterWeight_ * Filter(first + i, span.y);
            const float steps = std::clamp(kStepsInMap * FadeRounding(lost, softness_), -127.0f, 127.0f);
            map[i] = uint8_t(int8_t(std::lround(steps)));
        }
    }

private:
    static constexpr int kReach = 5, kSize = 2 * kReach + 1;
    /// The filter stands in for the nearest pixels, from which it differs in strength.
    static constexpr float kPerNearest = 1.65f;

    float Filter(int64_t x, int64_t y) const {
        const auto across = [&](int64_t row) {
            return source_.At(x - 1, row) + 2 * source_.At(x, row) + source_.At(x + 1, row);
        };
        float sum = -ownWeight_ * float(across(y - 1) + 2 * across(y) + across(y + 1)) / 16;
        size_t next = 0;
        for (int64_t row = y - kReach; row <= y + kReach; ++row) {
            const uint8_t* const line = source_[row];
            for (int64_t column = x - kReach; column <= x + kReach; ++column)
                sum += filter_[next++] * float(line[std::clamp<int64_t>(column, 0, source_.Width() - 1)]);
        }
        return -sum;
    }

    const ByteRows source_, map_, most_, least_;
    const float softness_;
    LostWeights weights_;
    float filterWeight_ = 0, ownWeight_ = 0;
    std::array<float, kSize * kSize> filter_{};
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
        limits_ = {settings[0] * 255, settings[1] * 255, settings[2], FindPart(settings[3]) / kStepsInMap};
    }

    void operator()(const Span& span) const {
        if (!source_.Has(span.y) || !target_.Has(span.y)) return;
        const uint32_t last = std::min({kPixels * (span.x + span.count), source_.Width(), target_.Width()});
        const uint8_t *const source = source_[span.y], *const map = map_[span.y],
                             *const least = least_[span.y], *const most = most_[span.y];
        uint8_t* const target = target_[span.y];
        for (uint32_t x = kPixels * span.x; x < last; ++x)
            target[x] = Enhance(source[x], float(int8_t(map[x])), least[x], most[x], limits_);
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
          softness_(FindSoftness(source_)),
          limits_{a.Constant(0)[0] * 255, a.Constant(2)[0] * 255, 0.1f,
                  4 * a.Constant(1)[0] / kUsualDrawnGain} {}

    void operator()(const Span& span) const {
        const Span from = FindElement(place_, named_, span);
        const uint32_t first = kPixels * from.x;
        const uint32_t last = std::min(first + kPixels * span.count, source_.Width());
        uint8_t* const out = target_[span.y] + kPixels * size_t{span.x};
        if (first >= last) return;
        const uint32_t count = last - first;
        const uint8_t* const own = source_[from.y] + first;
        if (softness_ == 0) {
            std::copy_n(own, count, out);
            return;
        }
        const Surroundings around(source_, first, from.y, count, RestoringWeights(softness_));
        for (uint32_t i = 0; i < count; ++i)
            out[i] = Enhance(own[i], FadeRounding(around.lost[i], softness_), around.least[i], around.most[i],
                             limits_);
    }

private:
    const Texture named_;
    const ByteRows source_, target_;
    const PicturePlace place_;
    const float softness_;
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
                const float added = std::max(1 - part * part, 0.0f) * difference * factor * strength;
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
