/*
 * Filters noise out of pictures with the help of the previous one, and measures noise, on plain
 * rows of bytes. The two span classes and `DenoiseBlocks` settle which bytes to do and leave the
 * filtering itself to `NoiseFilter`. Measuring takes three programs in a row that pass data on
 * through memory: `CompareFrames` writes differences, `SumRows` reduces each row of them to a
 * count and a sum, and `FindNoise` turns these into one level. Likewise `AverageBlocks` needs the
 * reports that `DenoiseBlocks` leaves behind. The tables at the end tie each program to its entry
 * point.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <span>
#include <vector>

#include "programs/block_search.h"
#include "programs/code_words.h"
#include "programs/shaders/noise_records.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/noise_filter.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Temporal noise filters, and programs that measure noise.

namespace sim {
namespace noise {
namespace {

// With `kKeepsHistory` whole frames are filtered, line by line, and the result goes to both the
// history and `dstOut`. Without it, input lines are picked by parity and step, and the history is
// the only output.
template <bool kKeepsHistory>
class DenoiseByKernel {
public:
    explicit DenoiseByKernel(const Arguments& a)
        : current_(a["inputCurr"]),
          history_(a[kKeepsHistory ? "dstRef" : "dstref"]),
          parity_(kKeepsHistory ? 0 : uint32_t(int32_t(a["isOddField"]))),
          step_(kKeepsHistory ? 1 : uint32_t(int32_t(a["nextLine"]))),
          filter_(current_, ByteRows(a["inputPrev"]), {a["c0"], a["c1"], a["c2"]}, step_, parity_) {
        // Only the last entry counts, as the limit for `span.y`. A negative one becomes 0, so that
        // every span returns early instead of the limit wrapping to a huge number.
        const std::array<int32_t, 4> rect = a["rect"];
        lines_ = uint32_t(std::max(rect[3], 0));
        if constexpr (kKeepsHistory) target_ = ByteRows(a["dstOut"]);
    }

    void operator()(const Span& span) const {
        constexpr uint32_t kBytes = 4;
        if (span.y >= lines_ || !current_.Has(int64_t{span.y} * step_ + parity_) || !history_.Has(span.y))
            return;
        const uint32_t first = kBytes * span.x;
        // Cuts the span to the narrower picture: 8 items from x = 10 are bytes 40 to 72, or 40 to
        // 70 if a picture is 70 bytes wide. A span wholly outside ends with `first >= last`.
        const uint32_t last = std::min({first + kBytes * span.count, current_.Width(), history_.Width()});
        if (first >= last) return;
        filter_.Run(span.y, first, last, history_[span.y]);
        // Has to follow the filter, as it copies the bytes just written to the history.
        if constexpr (kKeepsHistory)
            std::copy(history_[span.y] + first, history_[span.y] + last, target_[span.y] + first);
    }

private:
    // Members are initialised in the order of declaration, and `filter_` is built from `current_`,
    // `step_` and `parity_`, so these have to stay before it.
    const ByteRows current_, history_;
    const uint32_t parity_, step_;
    const NoiseFilter filter_;
    ByteRows target_;
    uint32_t lines_ = 0;
};

// The same filter for draws. Without `kKeepsHistory`, `history_` is merely another view of the
// target, and nothing is copied to it.
template <bool kKeepsHistory>
class DenoiseByDrawing {
public:
    explicit DenoiseByDrawing(const DrawArguments& a)
        : named_(a.Sampled(0)),
          current_(named_),
          target_(a.Target(0)),
          history_(kKeepsHistory ? ByteRows(a.Target(1)) : target_),
          filter_(current_, ByteRows(a.Sampled(1)), {a.Constant(0)[0], a.Constant(1)[0], a.Constant(2)[0]}),
          place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        // The line read, `y`, comes from the place in the texture and can differ from the line
        // written, `span.y`. The byte range applies to both.
        const auto [first, last, y] = FindBytes(place_, named_, span, current_.Width());
        if (first >= last) return;
        filter_.Run(y, first, last, target_[span.y]);
        if (kKeepsHistory)
            std::copy(target_[span.y] + first, target_[span.y] + last, history_[span.y] + first);
    }

private:
    // The order matters here too: `current_` needs `named_`, `history_` needs `target_`, and
    // `filter_` needs `current_`.
    const Texture named_;
    const ByteRows current_, target_, history_;
    const NoiseFilter filter_;
    const PicturePlace place_;
};

namespace records = programs::records;

/// Absolute difference of two pictures, one byte for each pixel.
void CompareFrames(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const ByteRows current(a.Loaded(0)), last(a.Loaded(1));
    const programs::PictureSize size = a.Record<records::CompareFrames>().pictures[0];
    const ByteRows result(a.Memory(12), size.width);
    if (!a.AreValid()) return;
    const uint32_t width = std::min({size.width, current.Width(), last.Width()});
    ForEachBand(std::min(size.height, result.Height()), width, [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < end; ++y) {
            const uint8_t *const one = current[y], *const other = last[y];
            uint8_t* const out = result[y];
            // Bytes are promoted to int before subtracting, so 10 and 250 give -240 and then 240,
            // which still fits a byte.
            for (uint32_t x = 0; x < width; ++x) out[x] = uint8_t(std::abs(one[x] - other[x]));
        }
    });
}

// Also the layout in memory between `SumRows` and `FindNoise`, which both copy it as raw bytes; a
// change here affects both.
struct RowSum {
    uint32_t count;
    uint32_t sum;
};

/// Only adds small differences, as large ones are motion.
RowSum SumSmall(std::span<const uint8_t> differences) {
    // Large differences are left out of the count as well, so they don't dilute the mean: 2, 40
    // and 4 give a count of 2 and a sum of 6. A row with nothing but motion has a count of 0.
    constexpr uint8_t kMoving = 16;
    RowSum row{};
    for (const uint8_t difference : differences) {
        if (difference >= kMoving) continue;
        ++row.count;
        row.sum += difference;
    }
    return row;
}

void SumRows(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const programs::PictureSize size = a.Record<records::CompareFrames>().pictures[0];
    const ByteRows differences(a.Memory(12), size.width);
    const Buffer sums = a.Memory(13);
    if (!a.AreValid()) return;
    // As many rows as the record asks for, the differences hold and the sums have room for.
    const auto rows =
        uint32_t(std::min<size_t>({size.height, differences.Height(), sums.memory.size() / sizeof(RowSum)}));
    for (uint32_t y = 0; y < rows; ++y) {
        const RowSum row = SumSmall({differences[y], size.width});
        std::memcpy(&sums.memory[y * sizeof(row)], &row, sizeof(row));
    }
}

/// The noise level, from the quietest quarter of the rows: static areas only change by noise.
void FindNoise(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer sums = a.Memory(12), result = a.Memory(13);
    const uint32_t lines = a.Record<records::FindNoiseLevel>().lines;
    if (!a.AreValid() || result.memory.size() < sizeof(float)) return;
    const size_t rows = std::min<size_t>(lines, sums.memory.size() / sizeof(RowSum));
    std::vector<float> means;
    for (size_t i = 0; i < rows; ++i) {
        RowSum row;
        std::memcpy(&row, &sums.memory[i * sizeof(row)], sizeof(row));
        // Rows without any small difference say nothing about noise, and would divide by zero.
        if (row.count != 0) means.push_back(float(row.sum) / float(row.count));
    }
    std::ranges::sort(means);
    // Rounds up, so that a single row still counts: 10 means leave the 3 lowest, 1 leaves 1. With
    // none, the loop below doesn't run and the level is 0.
    means.resize((means.size() + 3) / 4);
    float level = 0;
    for (const float mean : means) level += mean / float(means.size());
    std::memcpy(result.memory.data(), &level, sizeof(level));
}

/// Parameters for `NoiseFilter`: the new picture's first weight determines how large differences are that
/// aren't noise, the last picture's weight how much that counts.
std::array<float, 3> LineFor(const std::array<float, 4>& weights) {
    constexpr float kNoise = 1.5f, kPerWeight = 3.4f;
    // Over differences in steps of a byte, the line has the value `least` at `kNoise` and reaches
    // 1 after `kPerWeight` times the first weight more. Weights of 1, 3 and 2 give a `least` of
    // 1/3, a slope of about 0.196, and so 50, 0.039 and 0.333; the line is at 1 for a difference
    // of 4.9. The lower bounds of 1 keep the divisor of the slope from reaching zero.
    const float least = 1 / (1 + (weights[1] - 1) * std::max(weights[2] - 1, 1.0f)),
                slope = (1 - least) / (kPerWeight * std::max(weights[0], 1.0f));
    return {slope * 255, least - slope * kNoise, least};
}

/// Motion compensation: the previous picture with each block shifted by its vector, in half pixels. Pixels
/// from outside the picture are unknown, so these aren't shifted.
std::vector<uint8_t> Follow(const ByteRows& last, const Buffer& vectors, uint32_t across) {
    constexpr uint32_t kBlock = 16;
    std::vector<uint8_t> moved;
    // Pixels are appended line by line without gaps, so the result has to be read with the width
    // of `last` as its pitch.
    moved.reserve(size_t{last.Width()} * last.Height());
    for (uint32_t y = 0; y < last.Height(); ++y)
        for (uint32_t left = 0; left < last.Width(); left += kBlock) {
            programs::BlockVector block;
            const size_t place = (size_t{y / kBlock} * across + left / kBlock) * sizeof(block);
            if (place + sizeof(block) <= vectors.memory.size())
                std::memcpy(&block, &vectors.memory[place], sizeof(block));
            const auto [right, down] = block.vector;
            for (uint32_t x = left; x < std::min(left + kBlock, last.Width()); ++x) {
                // The shift rounds down and the lowest bit is the half that remains, also for
                // negative vectors: -3 is -2 whole pixels and one half, thus -1.5.
                int64_t column = x + (right >> 1), row = y + (down >> 1);
                // As `x` and `y` are unsigned, a place before the edge may turn up as a huge
                // number rather than a negative one. The upper limits catch that.
                if (column < 0 || column >= last.Width() || !last.Has(row)) {
                    column = x;
                    row = y;
                }
                // The mean of four pixels, rounded. For whole vectors all four are the same one
                // and its value is kept; for half a pixel to the right, 10 and 13 give (46 + 2) /
                // 4 = 12.
                moved.push_back(uint8_t((last.At(column, row) + last.At(column + (right & 1), row) +
                                         last.At(column, row + (down & 1)) +
                                         last.At(column + (right & 1), row + (down & 1)) + 2) /
                                        4));
            }
        }
    return moved;
}

// Distance between the reports of two blocks. `DenoiseBlocks` writes one float at the start of
// each and `AverageBlocks` reads it there; the rest isn't touched.
constexpr size_t kBlockBytes = 16;

/// Filters against the motion-compensated previous picture. Each group of threads does 64 x 8 pixels, and
/// reports by how much they changed.
void DenoiseBlocks(const Dispatch& dispatch) {
    constexpr uint32_t kWidth = 64, kHeight = 8;
    const ShaderArguments a(dispatch.bindings);
    const auto told = a.Record<records::DenoiseBlocks>();
    const ByteRows now(a.Loaded(0)), target(a.Memory(13), told.pitch);
    const Buffer blocks = a.Memory(14);
    if (!a.AreValid()) return;
    const ByteRows last = ByteRows(a.Loaded(1)).CutTo(now.Width(), now.Height());
    NoiseFilter filter(now, last, LineFor(told.weights));
    // The filter gets a view of these bytes, so `moved` has to live until all bands are done.
    std::vector<uint8_t> moved = Follow(last, a.Memory(12), told.vectorsAcross / 2);
    filter.Follow(ByteRows(Buffer{std::as_writable_bytes(std::span(moved))}, last.Width()));
    const auto& [across, down, deep] = dispatch.block.groups;
    // 512 is the number of pixels in a group, 64 x 8. Bands share the filter, but each writes just
    // its own lines and reports.
    ForEachBand(down, 512 * across, [&](uint32_t begin, uint32_t end) {
        for (uint32_t row = begin; row < end; ++row)
            for (uint32_t column = 0; column < across; ++column) {
                // Groups beyond the right edge get an empty range and report 0.
                const uint32_t left = std::min(kWidth * column, last.Width()),
                               right = std::min(left + kWidth, last.Width());
                float changes = 0;
                for (uint32_t y = kHeight * row; y < kHeight * (row + 1) && last.Has(y) && target.Has(y);
                     ++y) {
                    filter.Run(y, left, right, target[y]);
                    for (uint32_t x = left; x < right; ++x)
                        changes += float(std::abs(now[y][x] - target[y][x]));
                }
                // Divides by the full size also where the picture cuts a block: 16 columns that
                // each change by 4 report 16 * 8 * 4 / 512 = 1.
                changes /= kWidth * kHeight;
                const size_t place = kBlockBytes * (row * across + column);
                if (place + sizeof(changes) <= blocks.memory.size())
                    std::memcpy(&blocks.memory[place], &changes, sizeof(changes));
            }
    });
}

/// The mean change of all blocks.
void AverageBlocks(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer blocks = a.Memory(12), result = a.Memory(14);
    const size_t count =
        std::min<size_t>(a.Record<records::AverageBlocks>().blocks, blocks.memory.size() / kBlockBytes);
    // Without blocks the result keeps what it held, whereas `FindNoise` writes 0 when it has no
    // rows.
    if (!a.AreValid() || count == 0 || result.memory.size() < sizeof(float)) return;
    float sum = 0;
    for (size_t i = 0; i < count; ++i) {
        float changes;
        std::memcpy(&changes, &blocks.memory[kBlockBytes * i], sizeof(changes));
        sum += changes;
    }
    sum /= float(count);
    std::memcpy(result.memory.data(), &sum, sizeof(sum));
}

// The classes work on one span at a time and need `RunKernel` to be called for a dispatch; the
// functions take the whole dispatch themselves.
constexpr ComputeProgram kFilters[] = {
    {KernelName::DenoiseField, RunKernel<DenoiseByKernel<false>>},
    {KernelName::DenoiseFrame, RunKernel<DenoiseByKernel<true>>},
    {Shader::CompareFrames, CompareFrames},
    {Shader::SumNoise, SumRows},
    {Shader::FindNoiseLevel, FindNoise},
    {Shader::DenoiseBlocks, DenoiseBlocks},
    {Shader::AverageBlocks, AverageBlocks},
};

constexpr DrawnProgram kDrawnFilters[] = {
    {Shader::DenoiseWithHistory, RunPixels<DenoiseByDrawing<true>>},
    {Shader::Denoise, RunPixels<DenoiseByDrawing<false>>},
};

}  // namespace
}  // namespace noise

// These only refer to the tables, which is fine as those last as long as the program.
const std::span<const ComputeProgram> kNoisePrograms = noise::kFilters;
const std::span<const DrawnProgram> kDrawnNoisePrograms = noise::kDrawnFilters;

}  // namespace sim
