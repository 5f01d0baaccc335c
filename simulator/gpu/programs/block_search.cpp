/*
 * Finds how blocks of a picture moved since another one, and which of its lines are dark bars.
 * Predictors give each block a place and an expected vector; `Search` compares all positions
 * around it, and `PassPredictorsOn` scales the vectors found in a smaller picture into predictors
 * for a larger one. Large blocks get half-pixel vectors straight from the search, while small ones
 * are refined afterwards against pictures shifted by half a pixel. For bars, the means and
 * variances of lines are measured first and then classified. Stages share data only through bound
 * buffers, so their order matters.
 */
#include "programs/block_search.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <span>
#include <vector>

#include "programs/shaders/border_records.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/programs/vectors.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Block matching for stabilisation and for motion compensation, and detection of black bars.

namespace sim {
namespace block_search {
namespace {

using programs::BlockPredictor;
using programs::BlockVector;
using programs::SearchLevel;

// Views the buffer's memory as items without copying it, so the span is valid only as long as that
// memory. Bytes at the end that don't fill an item are left out.
template <typename T>
std::span<T> ItemsIn(const Buffer& buffer) {
    return {reinterpret_cast<T*>(buffer.memory.data()), buffer.memory.size() / sizeof(T)};
}

constexpr int32_t kLargest = 32;  // largest size of a block

// Constants arrive as floats, but these hold the bits of integers. Converting the value instead of
// the bits would give a wrong number.
int32_t Whole(const ShaderArguments& a, uint32_t index, uint32_t part = 0) {
    return std::bit_cast<int32_t>(a.Constant(index, 1)[part]);
}

/// Rounds a vector to half pixels. Each block rounds at another threshold, so that the mean of all blocks is
/// much more precise.
std::array<int32_t, 2> RoundToHalves(const std::array<float, 2>& pixels, uint32_t index) {
    // The fractions spread the thresholds evenly over 0 to 1. A vector of 3.3 pixels is 6.6
    // halves: block 0 adds 0.5 and gets 7, block 1 adds 0.2549 and gets 6, so that the mean of
    // many blocks comes close to 6.6.
    constexpr std::array kSteps{0.7549f, 0.5698f};
    std::array<int32_t, 2> halves;
    for (size_t i = 0; i < 2; ++i)
        halves[i] = int32_t(std::floor(2 * pixels[i] + std::fmod(0.5f + float(index) * kSteps[i], 1.0f)));
    return halves;
}

/// Marks blocks as doubtful that move differently from most: they belong to moving objects, not to the
/// camera's motion.
void DoubtOthers(std::span<BlockVector> blocks) {
    constexpr float kFar = 4;  // half pixels
    std::array<int32_t, 2> camera{};
    for (size_t axis = 0; axis < 2; ++axis) {
        // A copy, because `nth_element` reorders its input and the blocks must keep their places.
        // The median of each axis is used as it ignores a minority of blocks that move otherwise.
        // There must be at least one block.
        std::vector<int32_t> ways;
        for (const BlockVector& block : blocks) ways.push_back(block.vector[axis]);
        std::ranges::nth_element(ways, ways.begin() + std::ssize(ways) / 2);
        camera[axis] = ways[ways.size() / 2];
    }
    // The distance must exceed two whole pixels: a block that is off by 3 halves on both axes has
    // a distance of 4.24 and is doubtful, one that is off by 4 on a single axis isn't.
    for (BlockVector& block : blocks)
        block.isDoubtful =
            std::hypot(float(block.vector[0] - camera[0]), float(block.vector[1] - camera[1])) > kFar;
}

/// Compares a block with all positions around the expected one. `kFollowsCamera`: for stabilisation, also
/// finds fractions of a pixel.
template <bool kFollowsCamera>
BlockVector Find(const ByteRows& now, const ByteRows& before, const BlockPredictor& from, int32_t size,
                 uint32_t index) {
    // The results are stored divided by `kLowered`, though the search compares full values.
    // Positions up to `kElsewhere` from the best one don't count as alternatives, as they nearly
    // match anyway.
    constexpr int32_t kLowered = 8, kElsewhere = 2;
    // The search covers as many positions as the block has pixels, from -`half` to `half` - 1 on
    // both axes. This is why `differences` suffices for blocks up to `kLargest`.
    const int32_t half = size / 2;
    std::array<uint32_t, 32 * 32> differences;
    uint32_t least = UINT32_MAX, most = 0;
    int32_t nearest = INT32_MAX;
    std::array<int32_t, 2> best{};
    for (int32_t y = -half; y < half; ++y)
        for (int32_t x = -half; x < half; ++x) {
            const uint32_t difference =
                DifferenceOf(now, before, from.place[0], from.place[1], size,
                             {int16_t(from.vector[0] + x), int16_t(from.vector[1] + y)});
            differences[size_t((y + half) * size + x + half)] = difference;
            most = std::max(most, difference);
            const int32_t distance = x * x + y * y;
            // Among equal differences, the position closest to the expected one wins. A block
            // without any detail thus keeps its predicted vector instead of drifting to the first
            // corner that was tried.
            if (difference > least || (difference == least && distance >= nearest)) continue;
            least = difference;
            nearest = distance;
            best = {x, y};
        }
    // The best match away from the minimum. If it is close to `least`, the block fits in several
    // places and its vector says little. It stays at `most` if no position is far enough away, as
    // for blocks of 2 pixels.
    uint32_t next = most;
    for (int32_t y = -half; y < half; ++y)
        for (int32_t x = -half; x < half; ++x)
            if (std::max(std::abs(x - best[0]), std::abs(y - best[1])) > kElsewhere)
                next = std::min(next, differences[size_t((y + half) * size + x + half)]);
    const auto [x, y] = best;
    const std::array vector{from.vector[0] + x, from.vector[1] + y};
    // Vectors are stored in half pixels, hence the doubling, and places as the middle of the block
    // instead of its corner.
    BlockVector found{.least = int32_t(least) / kLowered,
                      .next = int32_t(next) / kLowered,
                      .most = int32_t(most) / kLowered,
                      .vector = {2 * vector[0], 2 * vector[1]},
                      .middle = {from.place[0] + half, from.place[1] + half}};
    if (!kFollowsCamera) return found;  // `RefineToHalves` finds half pixels then
    // Interpolate the minimum: differences increase equally on both sides of it.
    const auto find = [&](int32_t place, int32_t step) {
        // At the limit of the search one of the neighbours is missing, so the whole position is
        // kept.
        if (place == -half || place == half - 1) return 0.0f;
        // `step` is the distance of neighbours in the list: 1 for columns and `size` for rows.
        const uint32_t* const middle = differences.data() + (y + half) * size + x + half;
        const auto behind = float(*(middle - step)), ahead = float(*(middle + step)),
                   rise = std::max(behind, ahead) - float(least);
        // With 50 behind, 10 at the minimum and 30 ahead, the rise is 40 and the result (50 - 30)
        // / 80 = 0.25 pixels ahead. It stays within half a pixel. Equal values on both sides and
        // in the middle would divide 0 by 0.
        return rise == 0 ? 0.0f : (behind - ahead) / (2 * rise);
    };
    found.vector = RoundToHalves({float(vector[0]) + find(x, 1), float(vector[1]) + find(y, size)}, index);
    return found;
}

template <bool kFollowsCamera>
void Search(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const auto width = uint32_t(Whole(a, programs::kLevelSize));
    const ByteRows now = ByteRows(a.Loaded(0)).CutTo(width), before = ByteRows(a.Loaded(1)).CutTo(width);
    const auto from = ItemsIn<const BlockPredictor>(a.Memory(12));
    const auto to = ItemsIn<BlockVector>(a.Memory(13));
    // The constant is the first position of the search, minus half the block size: -8 means blocks
    // of 16.
    const int32_t size = -2 * Whole(a, programs::kSearchFrom);
    if (!a.AreValid() || size <= 0 || size > kLargest) return;
    // One group handles one block, but no more than fit into the lists of predictors and results.
    const size_t count = std::min({from.size(), to.size(), size_t{dispatch.block.groups[0]},
                                   size_t(Whole(a, programs::kVectorBytes)) / sizeof(BlockVector)});
    // `DoubtOthers` can't take a median of nothing.
    if (count == 0) return;
    // A block takes as long as several rows of other programs.
    constexpr uint32_t kRows = 16;
    ForEachBand(uint32_t(count) * kRows, 4096, [&](uint32_t first, uint32_t last) {
        // A block belongs to the band that contains its first row, so none is searched twice or
        // left out. Rows 0 to 19 contain blocks 0 and 1, and rows 20 to 39 begin with (20 + 15) /
        // 16 = 2.
        for (uint32_t i = (first + kRows - 1) / kRows; i * kRows < last; ++i)
            to[i] = Find<kFollowsCamera>(now, before, from[i], size, i);
    });
    // Must follow the whole search, as the median needs the vectors of all blocks.
    DoubtOthers(to.first(count));
}

/// Position of a block. Centred blocks are offset by half a step, unless that many blocks fill the picture
/// anyway.
int32_t PlaceOf(const SearchLevel& level, uint32_t index, size_t axis) {
    const auto& [right, below] = level.step;
    // With steps of 16 in a width of 1920, 119 blocks need 1912 pixels and start at 8, but 120
    // would need 1928 and start at 0. Both axes must have room, or neither is offset.
    const bool hasEdges = level.isCentred != 0 && level.across * right + right / 2 <= level.width &&
                          level.down * below + below / 2 <= level.height;
    return int32_t(level.step[axis] * index + (hasEdges ? level.step[axis] / 2 : 0));
}

// Fills the list row by row and stops when it is full. `find` receives the place of the block, so
// that is set first.
void Predict(const SearchLevel& level, std::span<BlockPredictor> to, auto find) {
    for (uint32_t y = 0; y < level.down; ++y)
        for (uint32_t x = 0; x < level.across; ++x) {
            const size_t i = size_t{y} * level.across + x;
            if (i >= to.size()) return;
            to[i].place = {PlaceOf(level, x, 0), PlaceOf(level, y, 1)};
            to[i].vector = find(to[i].place);
        }
}

void StartPredictors(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const auto to = ItemsIn<BlockPredictor>(a.Memory(12));
    const SearchLevel level = FirstOf<SearchLevel>(a.Memory(13));
    // Without earlier results, the search begins around each block's own place.
    if (a.AreValid()) Predict(level, to, [](const auto&) { return std::array<int32_t, 2>{}; });
}

/// The expected position of each block, from the nearest block's motion in the smaller picture.
void PassPredictorsOn(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const auto to = ItemsIn<BlockPredictor>(a.Memory(12));
    const auto found = ItemsIn<const BlockVector>(a.Memory(13));
    const SearchLevel level = FirstOf<SearchLevel>(a.Memory(14)),
                      smaller = FirstOf<SearchLevel>(a.Memory(15));
    const size_t count = std::min(found.size(), size_t{smaller.across} * smaller.down);
    if (!a.AreValid() || count == 0) return;
    // Pixels of this level for each pixel of the smaller one. The lower bound avoids a division by
    // zero.
    const std::array ratio{float(level.width) / float(std::max(smaller.width, 1u)),
                           float(level.height) / float(std::max(smaller.height, 1u))};
    Predict(level, to, [&](const std::array<int32_t, 2>& place) {
        std::array<uint32_t, 2> index{};
        for (size_t axis = 0; axis < 2; ++axis) {
            // The middle of the block in pixels of the smaller picture. At ratio 2, a block of 16
            // at 64 has its middle at 36; with steps of 16 from 0 that is 2.25, so block 2 is
            // used.
            const float middle = (float(place[axis]) + float(level.blockSize[axis]) / 2) / ratio[axis];
            const float start = float(PlaceOf(smaller, 0, axis));
            const uint32_t blocks = axis == 0 ? smaller.across : smaller.down;
            // Clamped before the conversion, as a negative float has no defined value as an
            // unsigned integer.
            index[axis] = uint32_t(std::clamp((middle - start) / float(std::max(smaller.step[axis], 1u)),
                                              0.0f, float(blocks - 1)));
        }
        const BlockVector& near = found[std::min<size_t>(index[1] * smaller.across + index[0], count - 1)];
        // Found vectors are in half pixels but predictors in whole ones, hence the division by 2:
        // 6 halves at ratio 2 are 3 small pixels and become 6.
        return std::array{int32_t(std::lround(float(near.vector[0]) * ratio[0] / 2)),
                          int32_t(std::lround(float(near.vector[1]) * ratio[1] / 2))};
    });
}

// Black bars.

struct Line {
    uint32_t mean = 0, variance = 0, squares = 0, sum = 0;
};

// Computes the statistics of `count` values that `at` returns. The sum of squares fits 32 bits for
// up to 66051 bytes of 255.
template <typename At>
Line Measure(uint32_t count, At at) {
    Line line;
    for (uint32_t i = 0; i < count; ++i) {
        const auto value = uint32_t(at(i));
        line.sum += value;
        line.squares += value * value;
    }
    // An empty line keeps its zeros, and the divisions below are avoided.
    if (count == 0) return line;
    line.mean = line.sum / count;
    const uint32_t squares = line.squares / count;
    // The mean of squares minus the square of the mean: 10 and 20 give 250 - 225 = 25. The minimum
    // keeps the unsigned difference from wrapping around.
    line.variance = squares - std::min(squares, line.mean * line.mean);
    return line;
}

/// Mean and variance of each row or column, in a list each. For rows, lists of the sums of squares and of
/// values follow.
void MeasureLines(const Dispatch& dispatch, bool areRows) {
    const ShaderArguments a(dispatch.bindings);
    const ByteRows picture(a.Loaded(0));
    const auto to = ItemsIn<uint32_t>(a.Memory(12));
    const auto told = a.Record<programs::records::MeasureLines>();
    const uint32_t width = told.picture.width, height = told.picture.height;
    const size_t lines = areRows ? height : width;
    // The lists follow each other, each with an entry for every line. For 1080 rows the means
    // begin at 0, variances at 1080, squares at 2160 and sums at 3240.
    if (!a.AreValid() || to.size() < lines * (areRows ? 4 : 2)) return;
    // One thread for each row, two for each column.
    const auto& [across, down, layers] = dispatch.block.globalSize;
    for (uint32_t i = 0; i < (areRows ? down : across / 2); ++i) {
        const Line line = areRows ? Measure(width, [&](uint32_t x) { return picture.At(x, i); })
                                  : Measure(height, [&](uint32_t y) { return picture.At(i, y); });
        to[i] = line.mean;
        to[lines + i] = line.variance;
        if (!areRows) continue;
        to[2 * lines + i] = line.squares;
        to[3 * lines + i] = line.sum;
    }
}
void MeasureRows(const Dispatch& dispatch) { MeasureLines(dispatch, true); }
void MeasureColumns(const Dispatch& dispatch) { MeasureLines(dispatch, false); }

/// Marks lines that aren't dark, and dark lines after which the picture begins.
void FindDarkLines(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const auto to = ItemsIn<uint8_t>(a.Memory(12));
    const auto lines = ItemsIn<const uint32_t>(a.Memory(13));
    const auto told = a.Record<programs::records::FindDarkLines>();
    const auto count = int32_t(told.lines);
    if (!a.AreValid() || count <= 0 || lines.size() < 2 * size_t(count) || to.size() < size_t(count)) return;
    // A line is bright if its mean or its variance reaches the threshold, so a dark line with some
    // content isn't part of a bar. Lines outside the picture aren't bright.
    const auto isBright = [&](int32_t i) {
        return i >= 0 && i < count &&
               (lines[size_t(i)] >= told.dark || lines[size_t(count + i)] >= told.flat);
    };
    constexpr uint32_t kMarks = 4;  // lines of a thread
    for (int32_t i = 0; i < int32_t(dispatch.block.globalSize[0] * kMarks); ++i) {
        // Towards the middle of the picture: downwards or to the right in the first half, back in
        // the second.
        const int32_t inwards = i < count / 2 ? 1 : -1;
        to[size_t(i)] = isBright(i) ? 1 : isBright(i + inwards) ? 2 : isBright(i + 2 * inwards) ? 4 : 0;
    }
}

// Motion vectors with half-pixel precision.

/// Writes the picture shifted by half a pixel horizontally, and below it one shifted vertically.
void MakeHalves(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const int32_t width = Whole(a, 2), height = Whole(a, 3), pitch = Whole(a, 4), toPitch = Whole(a, 5);
    // Pitches count units of four bytes.
    const ByteRows to(a.Memory(12), 4 * uint32_t(toPitch)), from(a.Memory(13), 4 * uint32_t(pitch));
    if (!a.AreValid() || to.Height() < 2 * uint32_t(height)) return;
    ForEachBand(uint32_t(height), uint32_t(width), [&](uint32_t first, uint32_t last) {
        for (auto y = int32_t(first); y < int32_t(last); ++y)
            for (int32_t x = 0; x < width; ++x) {
                const int value = from.At(x, y);
                // Adding 1 rounds halves up: 10 and 13 give 12. The last column has no neighbour,
                // so it is averaged with itself and stays as it is; the last row does the same
                // below.
                to[y][x] = uint8_t((value + from.At(std::min(x + 1, width - 1), y) + 1) / 2);
                // The vertically shifted picture begins `height` rows down, where `RefineToHalves`
                // looks for it. The target thus needs twice the height.
                to[height + y][x] = uint8_t((value + from.At(x, std::min(y + 1, height - 1)) + 1) / 2);
            }
    });
}

/// Writes the picture shifted by half a pixel in both directions, from the horizontally shifted one.
void MakeDiagonal(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const int32_t width = Whole(a, 2), height = Whole(a, 3), pitch = Whole(a, 4), toPitch = Whole(a, 5);
    const ByteRows to(a.Memory(12), 4 * uint32_t(toPitch)), from(a.Memory(13), 4 * uint32_t(pitch));
    if (!a.AreValid() || to.Height() < uint32_t(height)) return;
    ForEachBand(uint32_t(height), uint32_t(width), [&](uint32_t first, uint32_t last) {
        for (auto y = int32_t(first); y < int32_t(last); ++y)
            for (int32_t x = 0; x < width; ++x)
                to[y][x] = uint8_t((from.At(x, y) + from.At(x, std::min(y + 1, height - 1)) + 1) / 2);
    });
}

/// Moves each vector to the best of the half-pixel positions around it.
void RefineToHalves(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const ByteRows now(a.Loaded(0)), whole(a.Loaded(1)), halves(a.Loaded(2)), diagonal(a.Loaded(3));
    const auto vectors = ItemsIn<BlockVector>(a.Memory(12));
    const int32_t margin = Whole(a, 8), across = Whole(a, 9), down = Whole(a, 10), height = Whole(a, 11);
    if (!a.AreValid() || across <= 0 || down <= 0) return;
    const int32_t size = int32_t(dispatch.block.localSize[1]);
    const size_t count = std::min(vectors.size(), size_t(across) * size_t(down));
    const auto difference = [&](const BlockVector& block, int64_t right, int64_t below) {
        uint32_t sum = 0;
        const int64_t left = int64_t{block.middle[0]} - size / 2, top = int64_t{block.middle[1]} - size / 2;
        const int64_t x0 = right >> 1, y0 = below >> 1;
        const bool isRight = (right & 1) != 0, isLower = (below & 1) != 0;
        const ByteRows& from = isRight && isLower ? diagonal : isRight || isLower ? halves : whole;
        for (int64_t y = top; y < std::min<int64_t>(top + size, height); ++y) {
            const int64_t row =
                std::clamp<int64_t>(y + y0, 0, height - 1) + (isLower && !isRight ? height : 0);
            for (int64_t x = left; x < left + size; ++x)
                sum += uint32_t(std::abs(now.At(x, y) - from.At(x + x0, row)));
        }
        return sum;
    };
    ForEachBand(uint32_t(count), uint32_t(9 * size * size), [&](uint32_t first, uint32_t last) {
        for (uint32_t i = first; i < last; ++i) {
            BlockVector& block = vectors[i];
            const int64_t right = block.vector[0], below = block.vector[1];
            uint32_t least = difference(block, right, below);
            for (int32_t y = -1; y <= 1; ++y)
                for (int32_t x = -1; x <= 1; ++x) {
                    const uint32_t found = difference(block, right + x, below + y) + uint32_t(margin);
                    if (found >= least) continue;
                    least = found;
                    block.vector = {int32_t(right + x), int32_t(below + y)};
                }
        }
    });
}

/// For developers: shows which blocks were found. Doubtful ones are darker, lost ones black.
void ShowBlocks(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const ByteRows from(a.Loaded(0));
    const auto vectors = ItemsIn<const BlockVector>(a.Memory(12));
    const ByteRows to(a.Memory(14), 16 * uint32_t(Whole(a, 5)));
    const int32_t across = Whole(a, 9), mode = Whole(a, 12), doubtful = Whole(a, 13), lost = Whole(a, 14);
    const size_t count = std::min(vectors.size(), size_t(Whole(a, 10)) / 2);
    if (!a.AreValid() || across <= 0) return;
    const bool showsBlocksOnly = mode == 2 || mode == 4;
    const uint32_t width = std::min(from.Width(), to.Width()), height = std::min(from.Height(), to.Height());
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) to[y][x] = showsBlocksOnly ? 0 : from[y][x];
    constexpr int32_t kHalf = 16, kGrey = 128;
    for (const BlockVector& block : vectors.first(count))
        for (int32_t y = std::max(block.middle[1] - kHalf, 0);
             y < std::min(block.middle[1] + kHalf, int32_t(height)); ++y)
            for (int32_t x = std::max(block.middle[0] - kHalf, 0);
                 x < std::min(block.middle[0] + kHalf, int32_t(width)); ++x) {
                const int value = showsBlocksOnly ? kGrey : from[y][x];
                to[y][x] = uint8_t(block.least >= lost ? 0 : block.least >= doubtful ? value / 2 : value);
            }
}

constexpr ComputeProgram kPrograms[] = {
    {Shader::SearchLargeBlocks, Search<true>},    {Shader::ShowBlocks, ShowBlocks},
    {Shader::MeasureRows, MeasureRows},           {Shader::MeasureColumns, MeasureColumns},
    {Shader::FindDarkLines, FindDarkLines},       {Shader::SearchSmallBlocks, Search<false>},
    {Shader::MakeHalfPixels, MakeHalves},         {Shader::MakeDiagonalPixels, MakeDiagonal},
    {Shader::RefineToHalfPixels, RefineToHalves}, {Shader::StartPredictors, StartPredictors},
    {Shader::PassPredictorsOn, PassPredictorsOn},
};

}  // namespace
}  // namespace block_search

const std::span<const ComputeProgram> kBlockSearchShaders = block_search::kPrograms;

}  // namespace sim
