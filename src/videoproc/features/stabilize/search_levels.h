#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "programs/block_search.h"
#include "services/pooled_memory.h"
#include "videoproc/features/stabilize/motion_models.h"

namespace mmd {

/// The sizes in which a picture's blocks are searched, from the full size (level 0) down.
struct SearchLevels {
    static constexpr size_t kMost = 10;

    std::vector<programs::SearchLevel> levels;
    size_t coarsest = 0;             ///< level at which the search begins
    size_t finest = 0;               ///< level at which it ends
    std::array<uint32_t, 2> grid{};  ///< blocks of the coarsest level, without half ones at its edges

    const programs::SearchLevel& operator[](size_t level) const { return levels[level]; }
};

/// How a picture is divided into levels and blocks.
struct LevelSettings {
    std::array<uint32_t, 2> size{};  ///< of the picture
    /// Limits the smallest picture, only by the second number, n: that of `DoubleLevels` has a height of
    /// 32 * (n + 1) pixels, that of `HalveLevels` at most 2 * n rows of blocks.
    std::array<uint32_t, 2> smallest{1, 1};
    uint32_t mode = programs::kBlocks32;  ///< one of `BlockMode`
    /// Levels with blocks of 16 pixels: a bit for each, from the smallest picture on.
    uint32_t smallBlocks = 0;
    uint32_t parameter = 1;                       ///< for shaders: 1, or 2 for a motion field
    uint32_t coarsest = SearchLevels::kMost - 1;  ///< the highest level that may be searched
    int32_t finest = -1;  ///< the last level of the search; -1: chosen by the number of levels

    bool operator==(const LevelSettings&) const = default;
};
uint32_t BlockSizeOf(uint32_t mode);  ///< the width of a block, by `LevelSettings::mode`

/// Makes levels for the motion of the whole picture. The smallest has the height of the settings, and each
/// other is twice as large as the one before, but for the full size.
SearchLevels DoubleLevels(const LevelSettings& settings);
/// Makes levels for the motion of each part: first the full size, then always half of the one before.
SearchLevels HalveLevels(const LevelSettings& settings);

/// By which motion the search for a block begins. With all but `Blocks`, the searched block is also moved
/// against that motion, so that it should be found near its own position.
enum class PredictorSource : uint8_t {
    Nothing,      ///< none: at the block's own position
    Blocks,       ///< that of the nearest block in the smaller picture
    MovedBlocks,  ///< like `Blocks`, but the searched block is moved, too
    Frequent,     ///< the one that most blocks around it have in the smaller picture
    Model,        ///< that of the whole picture
};
struct PredictorInput {
    PredictorSource source{};
    const programs::SearchLevel* smaller = nullptr;  ///< the next smaller level; null for the coarsest one
    std::span<const BlockMatch> blocks{};            ///< what was found in that
    Similarity model{};                              ///< for `PredictorSource::Model`
    /// For `Frequent`: blocks count whose squared distance, in picture widths, is less than this divided by
    /// the number of blocks along the shorter side.
    float nearness = 2;
};
/// Makes the predictors for all blocks of a level, on the CPU.
PooledVector<programs::BlockPredictor> PredictBlocks(const programs::SearchLevel& level,
                                                     const PredictorInput& input);

}  // namespace mmd
