#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "programs/block_search.h"
#include "services/pooled_memory.h"
#include "videoproc/features/stabilize/motion_models.h"

namespace mmd {

/// The sizes of the pictures in which blocks are searched, the full one first.
struct SearchLevels {
    static constexpr size_t kMost = 10;

    std::vector<programs::SearchLevel> levels;
    size_t coarsest = 0;  ///< of those that are searched
    size_t finest = 0;
    std::array<uint32_t, 2> grid{};  ///< what programs are told: blocks inside the coarsest picture

    const programs::SearchLevel& operator[](size_t level) const { return levels[level]; }
};

struct LevelSettings {
    std::array<uint32_t, 2> size{};         ///< of the picture
    std::array<uint32_t, 2> setting{1, 1};  ///< grows with the smallest picture
    uint32_t mode = 0;                      ///< 0: large blocks; 1: 16 pixels wide; 2 and 3: 8
    uint32_t smallBlocks = 0;               ///< a bit for each picture from the smallest on
    uint32_t parameter = 1;
    uint32_t coarsest = SearchLevels::kMost - 1;  ///< at most
    int32_t finest = -1;                          ///< -1 leaves it open

    bool operator==(const LevelSettings&) const = default;
};
uint32_t BlockSizeOf(uint32_t mode);

/// From a small picture on each is twice as large, for motion that all of it shares.
SearchLevels DoubleLevels(const LevelSettings& settings);
/// From the full picture on each is half as large, for what each part does.
SearchLevels HalveLevels(const LevelSettings& settings);

/// From where the search for blocks starts.
enum class PredictorSource : uint8_t {
    Nothing,
    Blocks,      ///< what the nearest block of a smaller picture has found
    NearBlocks,  ///< the same, and the block itself moves, too
    Frequent,    ///< what many blocks around have found
    Model,       ///< what the whole picture does
};
struct PredictorInput {
    PredictorSource source{};
    const programs::SearchLevel* smaller = nullptr;
    std::span<const BlockMatch> blocks{};
    Similarity model{};
    float nearness = 2;  ///< of frequent vectors, in blocks of the level
};
PooledVector<programs::BlockPredictor> PredictBlocks(const programs::SearchLevel& level,
                                                     const PredictorInput& input);

}  // namespace mmd
