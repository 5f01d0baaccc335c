#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "programs/block_search.h"
#include "services/pooled_memory.h"

namespace mmd {

/// A camera's motion: scale less 1, angle in radians, then across and down in picture widths.
using CameraMotion = std::array<float, 4>;

/// A block, and where it was in the picture before. Positions count from the middle, in picture widths.
struct BlockMatch {
    float x = 0, y = 0;
    float toX = 0, toY = 0;           ///< in the picture before
    std::array<int32_t, 2> vector{};  ///< the way there, in half pixels of the size that was searched
    float weight = 0;                 ///< how clearly this was the best match, 0 to 1
    uint32_t model = 0;               ///< index of the model that the block belongs to
    bool isValid = false;             ///< false: the block doesn't count
    float error = 0;                  ///< squared distance to where its model moves it
};

/// How the vectors of a search become weighted blocks. A match's cost is the difference of both blocks.
struct MatchOptions {
    /// The least range of costs that weights are relative to: flat blocks weigh less.
    float leastSpan = 8196;
    float doubtfulWeight = 0;  ///< the most for blocks that don't move with the others, if `capsDoubtful`
    bool capsDoubtful = true;
    bool flattensCosts = false;      ///< squeezes the lowest and the highest costs
    std::array<float, 2> margins{};  ///< pixels at the edges whose blocks don't count, if `hasMargins`
    bool hasMargins = false;
};
/// Turns the vectors that were found in a level into weighted blocks.
PooledVector<BlockMatch> MatchBlocks(std::span<const programs::BlockVector> vectors,
                                     const programs::SearchLevel& level, const MatchOptions& options);

/// A transform that scales, rotates and moves: a matrix, and the scale and angle that it has.
struct Similarity {
    float x = 0, y = 0;
    float xx = 1, yx = 0, xy = 0, yy = 1;
    float scale = 1, angle = 0;
};

/// The common motion of some blocks of a picture.
struct MotionModel {
    CameraMotion motion{};
    float weight = 0;           ///< sum over the blocks that it suits
    float allWeight = 0;        ///< sum over all blocks that were assigned to it
    bool isUnreliable = false;  ///< too few blocks agree; `motion` is 0 then
};
inline constexpr size_t kMostModels = 4;
using MotionModels = std::array<MotionModel, kMostModels>;

/// How blocks are grouped, and a `MotionModel` is fitted to each group.
struct ModelSettings {
    uint32_t count = 2;            ///< of models
    float errorLimit = 4;          ///< pixels by which a model may miss a block
    float leastShare = 0.003125f;  ///< the weight that a model needs, as a part of the number of all blocks
    float outlierDistance = 3;     ///< standard deviations of the error from which on blocks are removed
    uint32_t outlierRounds = 0;    ///< how often that is done at most; 0: fewer times for more blocks
    float nearness = 0.01f;        ///< squared distance up to which blocks of two pictures belong together
    uint32_t labelRounds = 16;     ///< how often blocks are assigned to models at most
    int32_t peakRadius = 2;        ///< half pixels by which the vectors of two models differ at least
};

/// Finds a motion for each group of blocks that move alike. Blocks tend to join the group that was near them
/// in the picture before. The first of several models stands still. `width`: of the whole picture, in pixels.
MotionModels FindModelsByNeighbours(PooledVector<BlockMatch>& blocks, std::span<const BlockMatch> before,
                                    const ModelSettings& settings, float width);
/// Finds a motion for each of the most frequent vectors, from the blocks with similar ones.
MotionModels FindModelsByVectors(PooledVector<BlockMatch>& blocks, const ModelSettings& settings,
                                 float width);

/// Finds the motion that suits most blocks. If too few agree, it only scales and rotates.
Similarity FitSingleModel(PooledVector<BlockMatch>& blocks, float width);

}  // namespace mmd
