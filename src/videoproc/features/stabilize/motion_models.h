#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "programs/block_search.h"
#include "services/pooled_memory.h"

namespace mmd {

/// A camera's motion: scale - 1, angle, and the way across and down in widths of the picture.
using CameraMotion = std::array<float, 4>;

/// A block of a picture and its place in the one before. The middle is 0; widths count as 1.
struct BlockMatch {
    float x = 0, y = 0;
    float toX = 0, toY = 0;
    std::array<int32_t, 2> vector{};  ///< half pixels
    float weight = 0;
    uint32_t model = 0;
    bool isValid = false;
    float error = 0;  ///< of its model; squared
};

struct MatchOptions {
    float leastSpan = 8196;    ///< of differences; flat blocks say little
    float doubtfulWeight = 0;  ///< at most
    bool capsDoubtful = true;
    bool flattensCosts = false;      ///< large differences then count less
    std::array<float, 2> margins{};  ///< pixels of the level that don't count, if `hasMargins`
    bool hasMargins = false;
};
PooledVector<BlockMatch> MatchBlocks(std::span<const programs::BlockVector> vectors,
                                     const programs::SearchLevel& level, const MatchOptions& options);

/// Turns, scales and moves.
struct Similarity {
    float x = 0, y = 0;
    float xx = 1, yx = 0, xy = 0, yy = 1;
    float scale = 1, angle = 0;
};

/// What some blocks of a picture do together.
struct MotionModel {
    CameraMotion motion{};
    float weight = 0;     ///< of the blocks that it suits
    float allWeight = 0;  ///< with those that went another way
    bool isUnreliable = false;
};
inline constexpr size_t kMostModels = 4;
using MotionModels = std::array<MotionModel, kMostModels>;

struct ModelSettings {
    uint32_t count = 2;
    float errorLimit = 4;          ///< pixels
    float leastShare = 0.003125f;  ///< of all blocks, as a weight
    float outlierDistance = 3;     ///< standard deviations
    uint32_t outlierRounds = 0;
    float nearness = 0.01f;  ///< up to which blocks of two pictures belong together
    uint32_t labelRounds = 16;
    int32_t peakRadius = 2;  ///< half pixels
};

/// Blocks keep the company of the picture before. The first model stands still, if there are more than one.
MotionModels FindModelsByNeighbours(PooledVector<BlockMatch>& blocks, std::span<const BlockMatch> before,
                                    const ModelSettings& settings, float width);
/// Each frequent vector is a model.
MotionModels FindModelsByVectors(PooledVector<BlockMatch>& blocks, const ModelSettings& settings,
                                 float width);

/// What the whole picture does. Only moves by nothing if its blocks don't agree.
Similarity FitSingleModel(PooledVector<BlockMatch>& blocks, float width);

}  // namespace mmd
