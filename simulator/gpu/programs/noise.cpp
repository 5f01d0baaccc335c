#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "programs/block_search.h"
#include "programs/code_words.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Filters that average still pictures over time, and what measures the noise.

namespace sim {
namespace noise {
namespace {

/// How much of a new value counts, by its difference to the old one.
class Weights {
public:
    Weights(float slope, float offset, float least) {
        for (int i = 0; i < 256; ++i)
            weights_[size_t(i)] = std::clamp(slope * float(i) / 255 + offset, least, 1.0f);
    }

    uint8_t Blend(int last, int current) const {
        const float weight = weights_[size_t(std::abs(current - last))];
        return uint8_t(std::lround(float(last) + weight * float(current - last)));
    }

private:
    std::array<float, 256> weights_;
};

template <bool kKeepsHistory>
class DenoiseByKernel {
public:
    explicit DenoiseByKernel(const Arguments& a)
        : last_(a["inputPrev"]),
          current_(a["inputCurr"]),
          history_(a[kKeepsHistory ? "dstRef" : "dstref"]),
          weights_(a["c0"], a["c1"], a["c2"]) {
        const std::array<int32_t, 4> rect = a["rect"];
        width_ = uint32_t(std::max(rect[2], 0)) * 4;
        lines_ = uint32_t(std::max(rect[3], 0));
        if constexpr (kKeepsHistory) {
            target_ = ByteRows(a["dstOut"]);
        } else {
            parity_ = uint32_t(int32_t(a["isOddField"]));
            step_ = uint32_t(int32_t(a["nextLine"]));
        }
    }

    void operator()(const Span& span) const {
        constexpr uint32_t kBytes = 16;
        const int64_t from = int64_t{span.y} * step_ + parity_;
        if (span.y >= lines_ || !current_.Has(from) || !history_.Has(span.y)) return;
        const uint32_t first = kBytes * span.x;
        const uint32_t last =
            std::min({first + kBytes * span.count, width_, current_.Width(), history_.Width()});
        const uint8_t *const current = current_[from], *const old = last_[span.y];
        for (uint32_t x = first; x < last; ++x) {
            const uint8_t value = weights_.Blend(old[x], current[x]);
            history_[span.y][x] = value;
            if constexpr (kKeepsHistory) target_[span.y][x] = value;
        }
    }

private:
    const ByteRows last_, current_, history_;
    const Weights weights_;
    ByteRows target_;
    uint32_t width_ = 0, lines_ = 0, parity_ = 0, step_ = 1;
};

template <bool kKeepsHistory>
class DenoiseByDrawing {
public:
    explicit DenoiseByDrawing(const DrawArguments& a)
        : named_(a.Sampled(0)),
          current_(named_),
          last_(a.Sampled(1)),
          target_(a.Target(0)),
          weights_(a.Constant(0)[0], a.Constant(1)[0], a.Constant(2)[0]),
          place_(a.PlaceOf(0)) {
        if (kKeepsHistory) history_ = ByteRows(a.Target(1));
    }

    void operator()(const Span& span) const {
        const Span from = FindElement(place_, named_, span);
        const uint32_t first = 4 * from.x, last = std::min(first + 4 * span.count, current_.Width());
        const uint8_t *const current = current_[from.y], *const old = last_[from.y];
        for (uint32_t x = first; x < last; ++x) {
            const uint8_t value = weights_.Blend(old[x], current[x]);
            target_[span.y][x] = value;
            if (kKeepsHistory) history_[span.y][x] = value;
        }
    }

private:
    const Texture named_;
    const ByteRows current_, last_, target_;
    const Weights weights_;
    const PicturePlace place_;
    ByteRows history_;
};

uint32_t Word(const ShaderArguments& a, uint32_t place) {
    return std::bit_cast<uint32_t>(a.Constant(place, 1)[0]);
}

/// A byte for each pixel: how far two pictures differ.
void CompareFrames(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const ByteRows current(a.Loaded(0)), last(a.Loaded(1));
    const std::array<uint32_t, 4> size = std::bit_cast<std::array<uint32_t, 4>>(a.Constant(0, 1));
    const ByteRows result(a.Memory(12), size[0]);
    if (!a.AreValid()) return;
    const uint32_t width = std::min({size[0], current.Width(), last.Width()});
    ForEachBand(std::min(size[1], result.Height()), width, [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < end; ++y) {
            const uint8_t *const one = current[y], *const other = last[y];
            uint8_t* const out = result[y];
            for (uint32_t x = 0; x < width; ++x) out[x] = uint8_t(std::abs(one[x] - other[x]));
        }
    });
}

struct RowSum {
    uint32_t count;
    uint32_t sum;
};

/// Things that move differ, too, but smooth and still parts of a row show the noise alone: its quietest
/// quarter counts. Large differences are never noise.
RowSum SumQuietParts(const uint8_t* differences, uint32_t width) {
    constexpr uint8_t kMoving = 16;
    constexpr uint32_t kPart = 32;
    std::vector<RowSum> parts;
    for (uint32_t first = 0; first < width; first += kPart) {
        RowSum part{};
        for (uint32_t x = first; x < std::min(first + kPart, width); ++x) {
            part.count += differences[x] < kMoving ? 1 : 0;
            part.sum += differences[x] < kMoving ? differences[x] : 0;
        }
        if (part.count > kPart / 2) parts.push_back(part);
    }
    std::ranges::sort(parts, [](const RowSum& a, const RowSum& b) {
        return uint64_t{a.sum} * b.count < uint64_t{b.sum} * a.count;
    });
    parts.resize((parts.size() + 3) / 4);
    RowSum row{};
    for (const RowSum& part : parts) {
        row.count += part.count;
        row.sum += part.sum;
    }
    return row;
}

void SumRows(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const std::array<uint32_t, 4> size = std::bit_cast<std::array<uint32_t, 4>>(a.Constant(0, 1));
    const ByteRows differences(a.Memory(12), size[0]);
    const Buffer sums = a.Memory(13);
    if (!a.AreValid()) return;
    const auto rows =
        uint32_t(std::min<size_t>({size[1], differences.Height(), sums.memory.size() / sizeof(RowSum)}));
    for (uint32_t y = 0; y < rows; ++y) {
        const RowSum row = SumQuietParts(differences[y], size[0]);
        std::memcpy(&sums.memory[y * sizeof(row)], &row, sizeof(row));
    }
}

/// Still areas show the noise alone, so the quietest quarter of the rows tells.
void FindNoise(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer sums = a.Memory(12), result = a.Memory(13);
    if (!a.AreValid() || result.memory.size() < sizeof(float)) return;
    const size_t rows = std::min<size_t>(Word(a, 1), sums.memory.size() / sizeof(RowSum));
    std::vector<float> means;
    for (size_t i = 0; i < rows; ++i) {
        RowSum row;
        std::memcpy(&row, &sums.memory[i * sizeof(row)], sizeof(row));
        if (row.count != 0) means.push_back(float(row.sum) / float(row.count));
    }
    std::ranges::sort(means);
    means.resize((means.size() + 3) / 4);
    constexpr float kAboveQuietest = 1.2f;  // as noise is everywhere
    float level = 0;
    for (const float mean : means) level += kAboveQuietest * mean / float(means.size());
    std::memcpy(result.memory.data(), &level, sizeof(level));
}

constexpr size_t kBlockBytes = 16;

/// Against the last picture and its filtered form. A group of threads does a block of 64 by 8 pixels, and
/// tells how much that changed.
class DenoiseBlocks {
public:
    explicit DenoiseBlocks(const ShaderArguments& a)
        : source_(a.Loaded(0)),
          lastResult_(a.Loaded(1)),
          lastSource_(a.Loaded(2)),
          vectors_(a.Memory(12)),
          vectorsAcross_(Word(a, 12) / 2),
          target_(a.Memory(13), Word(a, 11)),
          blocks_(a.Memory(14)),
          weights_(a.Constant(13, 1)) {}

    void Run(uint32_t column, uint32_t row, uint32_t index) const {
        constexpr uint32_t kWidth = 64, kHeight = 8;
        const uint32_t first = kWidth * column, last = std::min(first + kWidth, source_.Width());
        float changes = 0;
        for (uint32_t y = kHeight * row; y < kHeight * (row + 1); ++y) {
            if (!source_.Has(y) || !target_.Has(y)) break;
            const uint8_t* const now = source_[y];
            uint8_t* const out = target_[y];
            std::array<int32_t, 2> way{};
            for (uint32_t x = first; x < last; ++x) {
                if (x % kVectorBlock == 0) way = FindWay(x, y);
                const int filtered = Find(lastResult_, x, y, way), before = Find(lastSource_, x, y, way);
                const int change = std::max(std::abs(now[x] - before), std::abs(now[x] - filtered));
                changes += float(change);
                // References count less as they differ more than the first weight allows.
                const float trust = weights_[0] / (weights_[0] + float(change)) + weights_[3];
                const float one = (weights_[1] - 1) * trust, other = (weights_[2] - 1) * trust;
                out[x] = uint8_t(std::lround((now[x] + one * float(filtered) + other * float(before)) /
                                             (1 + one + other)));
            }
        }
        changes /= kWidth * kHeight;
        const size_t place = kBlockBytes * index;
        if (place + sizeof(changes) <= blocks_.memory.size())
            std::memcpy(&blocks_.memory[place], &changes, sizeof(changes));
    }

private:
    static constexpr uint32_t kVectorBlock = 16;

    /// Where the pixel's block was in the last picture, in half pixels.
    std::array<int32_t, 2> FindWay(uint32_t x, uint32_t y) const {
        const size_t index = size_t{y / kVectorBlock} * vectorsAcross_ + x / kVectorBlock;
        programs::BlockVector found;
        if (vectorsAcross_ == 0 || (index + 1) * sizeof(found) > vectors_.memory.size()) return {};
        std::memcpy(&found, &vectors_.memory[index * sizeof(found)], sizeof(found));
        return found.vector;
    }
    /// `way` counts half pixels.
    static int Find(const ByteRows& rows, uint32_t x, uint32_t y, const std::array<int32_t, 2>& way) {
        const int64_t u = int64_t{x} + (way[0] >> 1), v = int64_t{y} + (way[1] >> 1);
        const int right = way[0] & 1, below = way[1] & 1;
        if (right + below == 0) return rows.At(u, v);
        return (rows.At(u, v) + rows.At(u + right, v) + rows.At(u, v + below) +
                rows.At(u + right, v + below) + 2) /
               4;
    }

    const ByteRows source_, lastResult_, lastSource_;
    const Buffer vectors_;
    const uint32_t vectorsAcross_;
    const ByteRows target_;
    const Buffer blocks_;
    const std::array<float, 4> weights_;
};

void RunDenoiseBlocks(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const DenoiseBlocks program(a);
    if (!a.AreValid()) return;
    const auto& [across, down, deep] = dispatch.block.groups;
    ForEachBand(down, 512 * across, [&](uint32_t begin, uint32_t end) {
        for (uint32_t row = begin; row < end; ++row)
            for (uint32_t column = 0; column < across; ++column)
                program.Run(column, row, row * across + column);
    });
}

/// The mean of what the blocks changed.
void AverageBlocks(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer blocks = a.Memory(12), result = a.Memory(14);
    const size_t count = std::min<size_t>(Word(a, 4), blocks.memory.size() / kBlockBytes);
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

constexpr ComputeProgram kFilters[] = {
    {152, RunKernel<DenoiseByKernel<false>>},      {153, RunKernel<DenoiseByKernel<true>>},
    {programs::kFirstShader + 127, CompareFrames}, {programs::kFirstShader + 128, SumRows},
    {programs::kFirstShader + 129, FindNoise},     {programs::kFirstShader + 131, RunDenoiseBlocks},
    {programs::kFirstShader + 132, AverageBlocks},
};

constexpr DrawnProgram kDrawnFilters[] = {
    {programs::kFirstShader + 31, RunPixels<DenoiseByDrawing<true>>},
    {programs::kFirstShader + 32, RunPixels<DenoiseByDrawing<false>>},
};

}  // namespace
}  // namespace noise

const std::span<const ComputeProgram> kNoisePrograms = noise::kFilters;
const std::span<const DrawnProgram> kDrawnNoisePrograms = noise::kDrawnFilters;

}  // namespace sim
