#include "videoproc/features/stabilize/search_levels.h"

#include <algorithm>
#include <cmath>

#include "services/bytes.h"

// Levels are the sizes in which blocks are searched. Predictors tell where each block's search begins.

namespace mmd {
namespace {

using programs::BlockPredictor;
using programs::SearchLevel;

constexpr uint32_t kLargeBlock = 32;

/// Divides a level into blocks of this size. `mode`: a `BlockMode`, by which the shader is chosen.
void SetBlocks(SearchLevel& level, uint32_t size, uint32_t mode) {
    level.blockSize = level.step = {size, size};
    level.groupSize = {size / 4, size};  // a thread for every four pixels of a row
    level.mode = mode;
}

/// Sets which levels are searched. `finest` is the last one, unless the settings choose another.
void ChooseLevels(SearchLevels& all, const LevelSettings& settings, size_t finest) {
    const size_t last = all.levels.size() - 1;
    all.coarsest = std::min<size_t>(settings.coarsest, last);
    all.finest = std::min(settings.finest < 0 ? finest : static_cast<size_t>(settings.finest), all.coarsest);
    all.levels[0].parameter = settings.parameter;  // the others keep 1
    all.grid = {all.levels[all.coarsest].across, all.levels[all.coarsest].down};
}

/// The first pixel of a block. In centred levels, blocks begin half a block inside the picture.
std::array<int32_t, 2> PlaceOf(const SearchLevel& level, uint32_t column, uint32_t row) {
    const auto place = [&](uint32_t index, size_t axis) {
        return static_cast<int32_t>(index * level.step[axis] +
                                    (level.isCentred != 0 ? level.step[axis] / 2 : 0));
    };
    return {place(column, 0), place(row, 1)};
}

int32_t Round(float value) { return static_cast<int32_t>(std::floor(value + 0.5f)); }

/// Predicts the vectors of a level's blocks, by the source that the input names.
class Predictor {
public:
    Predictor(const SearchLevel& level, const PredictorInput& input)
        : level_(level),
          input_(input),
          width_(static_cast<float>(level.width)),
          height_(static_cast<float>(level.height)) {}

    std::array<int32_t, 2> Find(const std::array<int32_t, 2>& place) const;

private:
    std::array<int32_t, 2> FindNearest(float x, float y) const;
    std::array<int32_t, 2> FindFrequent(float u, float v) const;
    /// A block's motion in pixels of this level.
    std::array<int32_t, 2> VectorOf(const BlockMatch& block) const {
        return {Round((block.toX - block.x) * width_), Round((block.toY - block.y) * width_)};
    }

    const SearchLevel& level_;
    const PredictorInput& input_;
    const float width_, height_;  // of the level, in pixels
};

/// Returns the vector for the block whose first pixel is `place`.
std::array<int32_t, 2> Predictor::Find(const std::array<int32_t, 2>& place) const {
    const float x = (static_cast<float>(place[0]) + static_cast<float>(level_.blockSize[0]) / 2),
                y = (static_cast<float>(place[1]) + static_cast<float>(level_.blockSize[1]) / 2);
    // The same position from the middle, in widths of the picture, as in `BlockMatch` and `Similarity`.
    const float u = x / width_ - 0.5f, v = (y - height_ / 2) / width_;
    switch (input_.source) {
        case PredictorSource::Nothing: return {};
        case PredictorSource::Blocks:
        case PredictorSource::MovedBlocks: return FindNearest(x, y);
        case PredictorSource::Frequent: return FindFrequent(u, v);
        case PredictorSource::Model: break;
    }
    const Similarity& model = input_.model;
    return {Round(width_ * (model.xx * u + model.xy * v + model.x - u)),
            Round(width_ * (model.yx * u + model.yy * v + model.y - v))};
}

/// The vector of the smaller picture's block at the same position.
std::array<int32_t, 2> Predictor::FindNearest(float x, float y) const {
    if (!input_.smaller || input_.blocks.empty()) return {};
    const SearchLevel& smaller = *input_.smaller;
    const auto find = [&](float place, float size, size_t axis) {
        const float scaled = place / size * static_cast<float>(axis == 0 ? smaller.width : smaller.height);
        const auto first = static_cast<float>(PlaceOf(smaller, 0, 0)[axis]);
        const uint32_t blocks = axis == 0 ? smaller.across : smaller.down;
        return static_cast<size_t>(std::clamp((scaled - first) / static_cast<float>(smaller.step[axis]), 0.0f,
                                              static_cast<float>(blocks - 1)));
    };
    const size_t index = find(y, height_, 1) * smaller.across + find(x, width_, 0);
    return index < input_.blocks.size() ? VectorOf(input_.blocks[index]) : std::array<int32_t, 2>{};
}

/// The vector that most blocks around have, the nearer ones counting more.
std::array<int32_t, 2> Predictor::FindFrequent(float u, float v) const {
    constexpr int32_t kSide = 96, kMiddle = kSide / 2;  // of a histogram of vectors, in pixels
    constexpr float kDecay = 150;                       // of a block's weight with its squared distance
    const float limit =
        input_.nearness / static_cast<float>(std::max(std::min(level_.across, level_.down), 1u));
    PooledVector<float> weights(size_t{kSide * kSide});
    for (const BlockMatch& block : input_.blocks) {
        const float distance = (block.x - u) * (block.x - u) + (block.y - v) * (block.y - v);
        if (distance >= limit) continue;
        const auto [x, y] = VectorOf(block);
        const auto cell = [](int32_t part) { return std::clamp(part + kMiddle, 0, kSide - 1); };
        weights[static_cast<size_t>(cell(y) * kSide + cell(x))] +=
            block.weight * std::exp(-kDecay * distance);
    }
    const auto best = std::ranges::max_element(weights);
    if (*best <= 0) return {};
    const auto index = static_cast<int32_t>(best - weights.begin());
    return {index % kSide - kMiddle, index / kSide - kMiddle};
}

}  // namespace

uint32_t BlockSizeOf(uint32_t mode) {
    constexpr std::array<uint32_t, 4> kSizes{kLargeBlock, 16, 8, 8};
    return kSizes[std::min<size_t>(mode, kSizes.size() - 1)];
}

/// Builds the levels from the smallest to the full size, then reverses them. For 1920 x 1080 pixels, they
/// have 113 x 64, 226 x 128, 452 x 256, 904 x 512 and 1920 x 1080; the three smallest are searched.
SearchLevels DoubleLevels(const LevelSettings& settings) {
    constexpr float kNearlyFull = 2.7f;  // the full size may be up to so much larger than the level below
    const auto& [fullWidth, fullHeight] = settings.size;
    SearchLevels all;
    uint32_t height = (settings.smallest[1] + 1) * kLargeBlock, width = height * fullWidth / fullHeight;
    // Each level is twice as large as the one before, except for the last one, which has the full size.
    for (uint32_t i = 0; i < SearchLevels::kMost; ++i) {
        SearchLevel level{.width = width, .height = height};
        SetBlocks(level, (settings.smallBlocks >> i & 1) != 0 ? 16 : kLargeBlock, settings.mode);
        // Half a block stays free at each edge of the picture, so there is one less than would fit.
        const auto blocks = [&](uint32_t size) {
            return size < 2 * level.blockSize[0] ? 1 : (size - level.blockSize[0]) / level.blockSize[0];
        };
        level.across = blocks(width);
        level.down = blocks(height);
        level.blocks = level.across * level.down;
        level.scale = {static_cast<float>(fullWidth) / static_cast<float>(width),
                       static_cast<float>(fullHeight) / static_cast<float>(height)};
        all.levels.push_back(level);
        if (width == fullWidth && height == fullHeight) break;
        const bool isLast = level.scale[0] <= kNearlyFull || level.scale[1] <= kNearlyFull;
        width = isLast ? fullWidth : 2 * width;
        height = isLast ? fullHeight : 2 * height;
    }
    std::ranges::reverse(all.levels);
    for (size_t i = 0; i < all.levels.size(); ++i) all.levels[i].index = static_cast<uint32_t>(i);
    ChooseLevels(all, settings, /*finest=*/all.levels.size() < 3 ? 0 : all.levels.size() - 3);
    // The coarsest level has few blocks, so it gets one more in each direction, which reach its edges.
    SearchLevel& coarsest = all.levels[all.coarsest];
    coarsest.blocks = ++coarsest.across * ++coarsest.down;
    coarsest.isCentred = 0;
    return all;
}

SearchLevels HalveLevels(const LevelSettings& settings) {
    const uint32_t block = BlockSizeOf(settings.mode);
    const auto& [fullWidth, fullHeight] = settings.size;
    SearchLevels all;
    uint32_t width = fullWidth, height = fullHeight;
    do {
        SearchLevel level{
            .index = static_cast<uint32_t>(all.levels.size()), .width = width, .height = height};
        SetBlocks(level, block, settings.mode);
        level.isCentred = 0;
        level.across = DivideUp(width, block);
        level.down = DivideUp(height, block);
        level.blocks = level.across * level.down;
        level.scale = {static_cast<float>(fullWidth) / static_cast<float>(width),
                       static_cast<float>(fullHeight) / static_cast<float>(height)};
        all.levels.push_back(level);
        width = std::max(width / 2, 1u);
        height = std::max(height / 2, 1u);
    } while (all.levels.back().down > 2 * settings.smallest[1] && all.levels.size() < SearchLevels::kMost);
    ChooseLevels(all, settings, /*finest=*/0);
    return all;
}

PooledVector<BlockPredictor> PredictBlocks(const SearchLevel& level, const PredictorInput& input) {
    const Predictor predictor(level, input);
    const bool movesBlocks = input.source != PredictorSource::Blocks;
    PooledVector<BlockPredictor> predictors;
    predictors.reserve(size_t{level.across} * level.down);
    for (uint32_t row = 0; row < level.down; ++row)
        for (uint32_t column = 0; column < level.across; ++column) {
            BlockPredictor block{.place = PlaceOf(level, column, row)};
            block.vector = predictor.Find(block.place);
            // The shader adds the vector to the block's position to begin its search there. Moving the block
            // the opposite way, by up to half its size, keeps the search near the original position.
            for (size_t axis = 0; axis < 2 && movesBlocks; ++axis) {
                const auto half = static_cast<int32_t>(level.blockSize[axis] / 2);
                block.place[axis] -= std::clamp(block.vector[axis], -half, half - 1);
            }
            predictors.push_back(block);
        }
    return predictors;
}

}  // namespace mmd
