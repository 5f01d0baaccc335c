/*
 * Sharpens 8-bit pictures in several ways and smooths motion vectors. FindDetail stores how much
 * pixels differ from their surroundings, with the least and most values near them; AddDetail reads
 * these maps later and lets Enhance amplify the differences. DrawDetail does both at once.
 * Alternatively, AddBand passes collect floats in an accumulator, the one with reach 1 first
 * because it starts from the pixel itself, and ApplyBands finally turns the sums into bytes.
 * Passes hand results on only through the buffers bound to them. The tables at the end connect
 * kernels and shaders with this code.
 */
#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstring>
#include <vector>

#include "programs/block_search.h"
#include "programs/code_words.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Sharpening: detail is the difference between a pixel and its surroundings, which is then amplified. Each
// work item does four pixels.

namespace sim {
namespace detail {
namespace {

constexpr uint32_t kPixels = 4;
constexpr uint32_t kMost = kPixels * kSpan;  ///< most pixels of a row at a time

/// Neighbourhoods of some pixels in a row.
struct Surroundings {
    // Callers must have clipped the pixels to the picture, with a count of at most kMost. Only
    // columns are clamped here: for y = 0 the picture is asked for row -1.
    Surroundings(const ByteRows& picture, uint32_t x, uint32_t y, uint32_t count) {
        const int64_t last = int64_t{picture.Width()} - 1;
        std::array<std::array<uint8_t, kMost + 2>, 3> rows;
        for (uint32_t i = 0; i < 3; ++i) {
            const uint8_t* const row = picture[int64_t{y} + i - 1];
            std::copy_n(row + x, count, rows[i].begin() + 1);
            // The border column stands in for the missing neighbour. In a picture 10 wide, pixels
            // 8 and 9 get column 7 on the left and column 9 again on the right.
            rows[i][0] = row[std::max(x, 1u) - 1];
            rows[i][count + 1] = row[std::min<int64_t>(int64_t{x} + count, last)];
        }
        for (uint32_t i = 0; i < count; ++i) {
            int sum = 0, low = 255, high = 0;
            for (const auto& row : rows)
                for (uint32_t k = i; k < i + 3; ++k) {
                    sum += row[k];
                    low = std::min<int>(low, row[k]);
                    high = std::max<int>(high, row[k]);
                }
            least[i] = uint8_t(low);
            most[i] = uint8_t(high);
            // Negative for a pixel brighter than its surroundings: 100 among eight pixels of 91
            // has a mean of 92 and gives -8. Enhance turns the sign round.
            difference[i] = float(sum) / 9 - float(rows[1][i + 1]);
        }
    }

    std::array<uint8_t, kMost> least, most;
    std::array<float, kMost> difference;  ///< mean of the neighbourhood minus the pixel
};

/// Limits of the enhancement, in 8-bit steps.
struct Limits {
    // Zero crossing and edge are compared with pixel differences, but overshoot is a fraction of
    // the local range and gain is a plain factor.
    float zeroCrossing, edge, overshoot, gain;
};

/// Amplifies a difference. Small ones are amplified less, as they may be noise, and so are those at edges.
uint8_t Enhance(uint8_t pixel, float difference, uint8_t least, uint8_t most, const Limits& limits) {
    const auto range = float(most - least);
    // Both factors go from 0 to 1, and the lower bounds of 1 prevent a division by zero. With gain
    // 2 and difference -8, wanted is 16. A zero crossing of 8 leaves that whole, while an edge
    // limit of 20 at a range of 40 halves it, so a pixel of 100 becomes 108.
    const float wanted = -limits.gain * difference,
                isClear = std::min(std::fabs(wanted) / std::max(limits.zeroCrossing, 1.0f), 1.0f),
                isNoEdge = std::min(limits.edge / std::max(range, 1.0f), 1.0f);
    // The result may leave the local range by a part of it: with least 80, most 120 and overshoot
    // 0.5, it stays within 60 and 140. In a flat area the range is 0, so the pixel can't change.
    const float value =
        std::clamp(float(pixel) + isClear * isNoEdge * wanted, float(least) - limits.overshoot * range,
                   float(most) + limits.overshoot * range);
    // Clamping first keeps the rounded value in a byte, as 255.5 is cut to 255.
    return uint8_t(std::clamp(value, 0.0f, 255.0f) + 0.5f);
}

/// Maps contain signed differences in half steps.
constexpr float kStepsInMap = 2;

// The large variant takes its difference from an 11 x 11 filter given as an argument, under other
// argument names. Least and most come from the 3 x 3 neighbourhood in both variants.
template <bool kIsLarge>
class FindDetail {
public:
    explicit FindDetail(const Arguments& a)
        : source_(a[kIsLarge ? "Input" : "dataSrc"]),
          map_(a[kIsLarge ? "Output" : "dataMap"]),
          most_(a[kIsLarge ? "Maxput" : "dataMax"]),
          least_(a[kIsLarge ? "Minput" : "dataMin"]) {
        if constexpr (kIsLarge) {
            // A buffer with fewer than 121 floats leaves the other weights at zero.
            const Buffer filter = a["Filter"];
            std::memcpy(filter_.data(), filter.memory.data(),
                        std::min(filter.memory.size(), sizeof(filter_)));
        }
    }

    void operator()(const Span& span) const {
        if (!source_.Has(span.y)) return;
        // Items become pixels here: a span of 2 items from x = 3 covers pixels 12 to 19, or up to
        // 17 if the picture is 18 wide.
        const uint32_t first = kPixels * span.x;
        const uint32_t last = std::min({kPixels * (span.x + span.count), source_.Width(), map_.Width()});
        if (first >= last) return;
        Surroundings around(source_, first, span.y, last - first);
        // Replaces the 3 x 3 difference before it is stored; AddDetail reads the map alike for
        // both variants.
        if constexpr (kIsLarge) around.difference = Filter(first, span.y, last - first);
        std::copy_n(around.most.begin(), last - first, most_[span.y] + first);
        std::copy_n(around.least.begin(), last - first, least_[span.y] + first);
        for (uint32_t x = first; x < last; ++x) {
            const float steps = kStepsInMap * around.difference[x - first];
            // A difference of -3.3 is -6.6 half steps, rounded to -7 and stored as the byte 249,
            // which AddDetail reads back as -3.5. Differences beyond 63.5 either way are cut off,
            // since they wouldn't fit into the signed byte.
            map_[span.y][x] = uint8_t(int8_t(std::lround(std::clamp(steps, -127.0f, 127.0f))));
        }
    }

private:
    static constexpr int kReach = 5, kSize = 2 * kReach + 1;

    std::array<float, kMost> Filter(uint32_t first, uint32_t y, uint32_t count) const {
        std::array<float, kMost> sums{};
        for (int line = 0; line < kSize; ++line) {
            std::array<float, kMost + kSize> row;
            // Loads 5 more pixels on each side of the run, so near the left border the column
            // passed to At is negative.
            for (uint32_t i = 0; i < count + kSize - 1; ++i)
                row[i] = float(source_.At(int64_t{first} + i - kReach, int64_t{y} + line - kReach));
            for (int column = 0; column < kSize; ++column)
                for (uint32_t i = 0; i < count; ++i)
                    sums[i] += filter_[size_t(line * kSize + column)] * row[i + size_t(column)];
        }
        return sums;
    }

    const ByteRows source_, map_, most_, least_;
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
        // The first two settings are fractions of full brightness, so 0.1 becomes 25.5 steps;
        // overshoot and gain are used as they are.
        const std::array<float, 4> settings = a["filterSetting"];
        limits_ = {settings[0] * 255, settings[1] * 255, settings[2], settings[3]};
    }

    void operator()(const Span& span) const {
        if (!source_.Has(span.y) || !target_.Has(span.y)) return;
        const uint32_t last = std::min({kPixels * (span.x + span.count), source_.Width(), target_.Width()});
        // A result depends only on values at its own place in the source and the maps, so pixels
        // can be done in any order.
        for (uint32_t x = kPixels * span.x; x < last; ++x)
            target_[span.y][x] = Enhance(source_[span.y][x], float(int8_t(map_[span.y][x])) / kStepsInMap,
                                         least_[span.y][x], most_[span.y][x], limits_);
    }

private:
    const ByteRows source_, map_, most_, least_, target_;
    Limits limits_;
};

/// Both passes in one shader, with fixed limits. The gain is that for the sum of all nine differences.
class DrawDetail {
public:
    // Constants 0, 2 and 1 supply zero crossing, edge and gain, in the order of the fields of
    // Limits. The mean difference is a ninth of the sum, hence the factor 9: with a constant of
    // 0.5 and a mean difference of -2, wanted is 4.5 * 2 = 9.
    explicit DrawDetail(const DrawArguments& a)
        : named_(a.Sampled(0)),
          source_(named_),
          target_(a.Target(0)),
          place_(a.PlaceOf(0)),
          limits_{a.Constant(0)[0] * 255, a.Constant(2)[0] * 255, 0.5f, 9 * a.Constant(1)[0]} {}

    void operator()(const Span& span) const {
        const auto [first, last, y] = FindBytes(place_, named_, span, source_.Width());
        if (first >= last) return;
        // Output goes to the place of the span, while the pixels read start at the column and row
        // that FindBytes returned.
        uint8_t* const out = target_[span.y] + kPixels * size_t{span.x};
        const Surroundings around(source_, first, y, last - first);
        for (uint32_t i = 0; i < last - first; ++i)
            out[i] = Enhance(source_[y][first + i], around.difference[i], around.least[i], around.most[i],
                             limits_);
    }

private:
    // Must be declared before source_, which is initialised from it.
    const Texture named_;
    const ByteRows source_, target_;
    const PicturePlace place_;
    const Limits limits_;
};

/// Arguments of a pass that enhances detail in three frequency bands.
struct BandWords {
    uint32_t width;
    uint32_t height;
    uint32_t groups;  // groups of four pixels in a row
    uint32_t pitch;   // in dwords
    // Their meaning depends on the pass: strength, factor and threshold in AddBand, lowest and
    // highest result in ApplyBands.
    std::array<float, 3> values;
    uint32_t unused;
};
// The structure must fill exactly two constants of four words, as ReadBand reinterprets them.
static_assert(sizeof(BandWords) == 32);

BandWords ReadBand(const ShaderArguments& a, uint32_t place) {
    const std::array<std::array<float, 4>, 2> words{a.Constant(place, 1), a.Constant(place + 1, 1)};
    // The constants arrive as floats, but some hold the bits of integers, so they are
    // reinterpreted and not converted.
    return std::bit_cast<BandWords>(words);
}

float ReadFloat(const Buffer& buffer, size_t index) {
    float value = 0;
    // An index past the end reads as 0, and WriteFloat ignores one, so a short accumulator loses
    // pixels but isn't overrun.
    if ((index + 1) * sizeof(value) <= buffer.memory.size())
        std::memcpy(&value, &buffer.memory[index * sizeof(value)], sizeof(value));
    return value;
}
void WriteFloat(const Buffer& buffer, size_t index, float value) {
    if ((index + 1) * sizeof(value) <= buffer.memory.size())
        std::memcpy(&buffer.memory[index * sizeof(value)], &value, sizeof(value));
}

/// Adds a band to the accumulator, which has a float for each pixel: the difference between the pixel and the
/// mean of the square around it, `kReach` pixels in each direction. Large differences are edges, and aren't
/// amplified.
template <int kReach, uint32_t kPlace, uint32_t kLumaSlot>
void AddBand(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const BandWords band = ReadBand(a, kPlace);
    const Buffer sums = a.Memory(12);
    const ByteRows luma(a.Memory(kLumaSlot), 4 * band.pitch);
    if (!a.AreValid() || luma.Height() == 0) return;
    const auto [strength, factor, threshold] = band.values;
    constexpr float kRounding = 2;
    // The lower bound avoids a division by zero when the threshold is 0.
    const float perThreshold = 1 / std::max(threshold, 0.01f);
    // Floats from one accumulator row to the next, which can exceed the width: 480 groups give
    // 1920 even if only 1918 pixels are used. ApplyBands has to compute the same place.
    const size_t stride = size_t{kPixels} * band.groups;
    const int64_t width = std::min(band.width, luma.Width());
    ForEachBand(std::min(band.height, luma.Height()), band.width, [&](uint32_t begin, uint32_t end) {
        // Keep a sum for each column, so that each row only has to add and subtract one pixel.
        std::vector<int> columns(static_cast<size_t>(width));
        // Rows outside the picture count as its first or last row. As adding and subtracting clamp
        // in the same way, a repeated row leaves the sums as often as it entered them.
        const auto add = [&](int64_t row, int sign) {
            const uint8_t* const line = luma[std::clamp<int64_t>(row, 0, int64_t{band.height} - 1)];
            for (size_t x = 0; x < columns.size(); ++x) columns[x] += sign * line[x];
        };
        const auto columnAt = [&](int64_t x) {
            return columns[size_t(std::clamp<int64_t>(x, 0, width - 1))];
        };
        // Fills the sums for the row before the first, because the loop below begins by moving the
        // window down. With reach 1 and begin 8, rows 6 to 8 are added here; row 8 then adds 9 and
        // drops 6.
        for (int64_t row = begin - int64_t{kReach} - 1; row < int64_t{begin} + kReach; ++row) add(row, 1);
        for (int64_t y = begin; y < int64_t{end}; ++y) {
            add(y + kReach, 1);
            add(y - kReach - 1, -1);
            int sum = 0;
            // Likewise starts with the window around x = -1, which the first step moves to x = 0.
            for (int64_t x = -kReach - 1; x < kReach; ++x) sum += columnAt(x);
            for (int64_t x = 0; x < width; ++x) {
                sum += columnAt(x + kReach) - columnAt(x - kReach - 1);
                constexpr int kSize = 2 * kReach + 1;
                const auto pixel = float(luma[y][x]);
                // Pixel minus mean, the opposite sign of Surroundings, so this difference is added
                // without negating it. The square has 9, 49 or 225 pixels for a reach of 1, 3 or
                // 7.
                const float difference = pixel - float(sum) / (kSize * kSize);
                const size_t place = size_t(y) * stride + size_t(x);
                // Reach 1 ignores what the accumulator held before and so starts it afresh; run
                // after another band, it would discard that band.
                const float last = kReach == 1 ? pixel : ReadFloat(sums, place);
                // Reduce the gain gradually towards edges: a fixed limit would leave dots along them.
                const float part = difference * perThreshold;
                // Ignore differences caused by rounding, which would become grain in smooth areas.
                const float seen = std::min(std::fabs(difference) / kRounding, 1.0f);
                // With threshold 20, a difference of 10 keeps 1 - 0.25 of itself and adds 7.5
                // times factor and strength. From a difference of 20 on, nothing is added. A
                // difference of 1 counts about half, because of the rounding limit.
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
    // Clamping comes before the conversion to a byte, so both limits have to lie within 0 and 255.
    // A pixel without an entry in the accumulator reads as 0 and becomes the lower limit.
    const auto [low, high, unused] = words.values;
    for (uint32_t y = 0; y < std::min(words.height, luma.Height()); ++y)
        for (uint32_t x = 0; x < std::min(words.width, luma.Width()); ++x)
            luma[y][x] = uint8_t(
                std::lround(std::clamp(ReadFloat(sums, size_t{kPixels} * words.groups * y + x), low, high)));
}

/// Median filter for motion vectors, for each direction; without `kFilters`, a copy.
template <bool kFilters>
void FilterVectors(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer to = a.Memory(12), from = a.Memory(13);
    const auto across = std::bit_cast<uint32_t>(a.Constant(2, 1)[0]),
               down = std::bit_cast<uint32_t>(a.Constant(3, 1)[0]);
    const size_t blocks = std::min(to.memory.size(), from.memory.size()) / sizeof(programs::BlockVector);
    // Multiplied as size_t so that the product can't wrap in 32 bits. If the grid doesn't fit both
    // buffers, nothing is written at all.
    if (!a.AreValid() || size_t{across} * down > blocks) return;
    const auto read = [&](int64_t x, int64_t y) {
        programs::BlockVector block;
        // Neighbours outside the grid repeat the nearest block, so a corner block counts four
        // times in its own median.
        const size_t index = size_t(std::clamp<int64_t>(y, 0, int64_t{down} - 1)) * across +
                             size_t(std::clamp<int64_t>(x, 0, int64_t{across} - 1));
        std::memcpy(&block, &from.memory[index * sizeof(block)], sizeof(block));
        return block;
    };
    for (uint32_t y = 0; y < down; ++y)
        for (uint32_t x = 0; x < across; ++x) {
            // Starts from a copy of the whole block, so whatever the filter doesn't replace passes
            // through unchanged.
            programs::BlockVector block = read(x, y);
            for (size_t direction = 0; kFilters && direction < 2; ++direction) {
                std::array<int32_t, 9> around;
                for (int i = 0; i < 9; ++i)
                    around[size_t(i)] =
                        read(int64_t{x} + i % 3 - 1, int64_t{y} + i / 3 - 1).vector[direction];
                // Puts the fifth smallest of nine values in the middle, so a single 60 among eight
                // 4s yields 4. Directions are filtered separately, and the resulting vector may be
                // one that none of the blocks had.
                std::ranges::nth_element(around, around.begin() + 4);
                block.vector[direction] = around[4];
            }
            // Results go to a separate buffer because later blocks still need the unfiltered
            // neighbours; the two buffers must not overlap.
            std::memcpy(&to.memory[(size_t{y} * across + x) * sizeof(block)], &block, sizeof(block));
        }
}

// The arguments of AddBand are the reach, the first of its two constants and the slot of the luma.
// Fine and coarse bands use the same constants but different slots.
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
