#include "videoproc/features/stabilize/motion_models.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <optional>

#include "services/trace.h"

// A block's vector is weighted by how clearly it fits better than others. Blocks are grouped by their motion,
// and each group gets the model that fits it best, without the blocks that it doesn't suit.

namespace mmd {
namespace {

constexpr float kStrongWeight = 0.05f;  // two blocks above it prove a rotation or a change of scale

/// Weighted sums over the blocks of a model, from which it is fitted. `x_` is the sum of where blocks were,
/// `toX_` of where they went, and `toXy_` that of toX * y. Blocks can be removed again.
class Moments {
public:
    void Add(const BlockMatch& block, float sign = 1) {
        const double w = double{sign} * block.weight, x = block.x, y = block.y;
        const double toX = block.toX, toY = block.toY;
        if (block.weight > kStrongWeight) strongBlocks_ += sign > 0 ? 1 : -1;
        weight_ += w;
        x_ += w * x;
        y_ += w * y;
        toX_ += w * toX;
        toY_ += w * toY;
        xx_ += w * x * x;
        yy_ += w * y * y;
        xy_ += w * x * y;
        toXx_ += w * toX * x;
        toXy_ += w * toX * y;
        toYx_ += w * toY * x;
        toYy_ += w * toY * y;
    }
    void Remove(const BlockMatch& block) { Add(block, -1); }
    float Weight() const { return static_cast<float>(weight_); }
    Similarity Fit(bool onlyMoves) const;

private:
    void FitRotation(Similarity& model) const;

    double weight_ = 0, x_ = 0, y_ = 0, toX_ = 0, toY_ = 0;
    double xx_ = 0, yy_ = 0, xy_ = 0, toXx_ = 0, toXy_ = 0, toYx_ = 0, toYy_ = 0;
    int32_t strongBlocks_ = 0;
};

/// Returns the best transform by least squares. `onlyMoves`: without scale and rotation.
Similarity Moments::Fit(bool onlyMoves) const {
    Similarity model;
    if (weight_ <= 0) return model;
    if (!onlyMoves && strongBlocks_ >= 2) FitRotation(model);
    model.x = static_cast<float>((toX_ - model.xx * x_ - model.xy * y_) / weight_);
    model.y = static_cast<float>((toY_ - model.yx * x_ - model.yy * y_) / weight_);
    return model;
}

/// Solves the normal equations for any linear transform, and sets the scale and rotation that are nearest
/// to it. A direction in which the blocks have no spread keeps that of the identity.
void Moments::FitRotation(Similarity& model) const {
    constexpr double kLeast = 0.0001;
    const double yy = weight_ * yy_ - y_ * y_, xx = weight_ * xx_ - x_ * x_, xy = weight_ * xy_ - x_ * y_;
    if (std::fabs(yy) <= kLeast || std::fabs(xx) <= kLeast) return;
    const double toXx = weight_ * toXx_ - toX_ * x_, toXy = weight_ * toXy_ - toX_ * y_;
    const double toYx = weight_ * toYx_ - toY_ * x_, toYy = weight_ * toYy_ - toY_ * y_;
    const double spreadX = xx - xy * xy / yy, spreadY = yy - xy * xy / xx;
    const bool hasSpreadX = std::fabs(spreadX) > kLeast, hasSpreadY = std::fabs(spreadY) > kLeast;
    const double fitXx = hasSpreadX ? (toXx - toXy * xy / yy) / spreadX : 1;
    const double fitXy = hasSpreadY ? (toXy - toXx * xy / xx) / spreadY : 0;
    const double fitYx = hasSpreadX ? (toYx - toYy * xy / yy) / spreadX : 0;
    const double fitYy = hasSpreadY ? (toYy - toYx * xy / xx) / spreadY : 1;
    model.scale = static_cast<float>(std::hypot(fitYx - fitXy, fitXx + fitYy) / 2);
    model.angle = static_cast<float>(std::atan2(fitYx - fitXy, fitXx + fitYy));
    model.xx = model.yy = model.scale * std::cos(model.angle);
    model.yx = model.scale * std::sin(model.angle);
    model.xy = -model.yx;
}

/// The squared distance between where a block was and where the model says.
float ErrorOf(const BlockMatch& block, const Similarity& model) {
    const float x = block.toX - (model.xx * block.x + model.xy * block.y + model.x);
    const float y = block.toY - (model.yx * block.x + model.yy * block.y + model.y);
    return x * x + y * y;
}

/// The valid blocks of a model, and their sums. Those that the model doesn't suit are removed.
class ModelBlocks {
public:
    /// Without a `model`, takes all blocks.
    explicit ModelBlocks(PooledVector<BlockMatch>& all, std::optional<uint32_t> model = {}) {
        for (BlockMatch& block : all) {
            if (!block.isValid || (model && block.model != *model)) continue;
            blocks_.push_back(&block);
            sums_.Add(block);
        }
    }

    const Moments& Sums() const { return sums_; }
    /// The block that the model misses by most; null without blocks.
    BlockMatch* FindWorst(const Similarity& model) {
        BlockMatch* worst = nullptr;
        for (BlockMatch* const block : blocks_) {
            block->error = ErrorOf(*block, model);
            if (!worst || block->error > worst->error) worst = block;
        }
        return worst;
    }
    void Remove(BlockMatch& block) {
        block.isValid = false;
        sums_.Remove(block);
        std::erase(blocks_, &block);
    }
    bool RejectOutliers(const Similarity& model, const ModelSettings& settings, float width);

private:
    PooledVector<BlockMatch*> blocks_;
    Moments sums_;
};

/// Removes the worst block and all outliers, if the model misses any by more than `errorLimit` pixels.
/// Returns false if it suits all blocks, and true without blocks. Blocks that fit far better than most
/// are outliers, too, though the model suits them.
bool ModelBlocks::RejectOutliers(const Similarity& model, const ModelSettings& settings, float width) {
    BlockMatch* const worst = FindWorst(model);
    if (!worst) return true;
    if (std::sqrt(worst->error) * width <= settings.errorLimit) return false;
    double sum = 0, squares = 0;
    for (const BlockMatch* const block : blocks_) sum += block->error;
    const auto count = static_cast<double>(blocks_.size());
    const double mean = sum / count;
    for (const BlockMatch* const block : blocks_) squares += (block->error - mean) * (block->error - mean);
    const double limit = settings.outlierDistance * std::sqrt(squares / std::max(count - 1, 1.0));
    PooledVector<BlockMatch*> outliers{worst};
    for (BlockMatch* const block : blocks_)
        if (block != worst && std::fabs(block->error - mean) > limit) outliers.push_back(block);
    for (BlockMatch* const block : outliers) Remove(*block);
    return true;
}

/// Fits a model to the blocks that were assigned to it, removes those that it doesn't suit, and repeats that
/// until it suits all, too few are left or `outlierRounds` is reached. Only in the first case it is reliable.
/// `fit` makes a transform from the sums.
template <typename Fit>
MotionModel FitRobustly(PooledVector<BlockMatch>& all, uint32_t index, const ModelSettings& settings,
                        float width, Fit fit) {
    ModelBlocks blocks(all, index);
    const float least = static_cast<float>(all.size()) * settings.leastShare;
    MotionModel model{.allWeight = blocks.Sums().Weight()};
    Similarity found;
    for (uint32_t round = 0; round < std::max(settings.outlierRounds, 1u); ++round) {
        found = fit(blocks.Sums());
        model.weight = std::max(blocks.Sums().Weight(), 0.0f);
        const bool isEnough = model.weight > least;
        model.isUnreliable = blocks.RejectOutliers(found, settings, width);
        if (!model.isUnreliable || !isEnough) break;
    }
    if (!model.isUnreliable) model.motion = {found.scale - 1, found.angle, found.x, found.y};
    return model;
}

/// The first of several models stands still, for blocks that don't move with the camera, such as logos.
bool IsStill(uint32_t model, const ModelSettings& settings) { return model == 0 && settings.count > 1; }

/// A weight that falls from 1 with the squared distance, and is 0 from 2 on.
float Nearness(float squaredDistance) {
    constexpr float kFarthest = 2;
    return squaredDistance >= kFarthest ? 0 : std::exp(-squaredDistance);
}

using Similarities = std::array<Similarity, kMostModels>;

/// Returns first guesses: the first model is still, each other has the vector farthest from those before it.
/// If no vector is far enough, it moves by a tenth of the picture's width more than the one before.
Similarities SeedModels(std::span<const BlockMatch> blocks, uint32_t count, float width) {
    constexpr float kLeastWeight = 0.1f, kLeastDistance = 2, kSpread = 0.1f;
    Similarities models{};
    for (uint32_t k = 1; k < count; ++k) {
        float best = 0;
        models[k].x = models[k - 1].x + kSpread;
        models[k].y = models[k - 1].y + kSpread;
        for (const BlockMatch& block : blocks) {
            if (!block.isValid || block.weight <= kLeastWeight) continue;
            const float x = block.toX - block.x, y = block.toY - block.y;
            float nearest = INFINITY;
            for (uint32_t i = 0; i < k; ++i)
                nearest = std::min(nearest, std::hypot(x - models[i].x, y - models[i].y) * width);
            if (nearest < kLeastDistance || nearest * block.weight <= best) continue;
            best = nearest * block.weight;
            models[k].x = x;
            models[k].y = y;
        }
    }
    return models;
}

/// Returns for each model how many of the blocks around this one it had in the last picture, by their
/// weights. The sum is limited, so that a block's own motion counts more.
std::array<float, kMostModels> FindPriors(const BlockMatch& block, std::span<const BlockMatch> before,
                                          const ModelSettings& settings) {
    constexpr float kMost = 0.5f;
    std::array<float, kMostModels> priors{};
    float all = 0;
    for (const BlockMatch& other : before) {
        if (other.model >= settings.count) continue;
        const float x = other.x - block.toX, y = other.y - block.toY;
        const float prior = Nearness((x * x + y * y) / settings.nearness) * block.weight * other.weight;
        priors[other.model] += prior;
        all += prior;
    }
    if (all > kMost)
        for (float& prior : priors) prior *= kMost / all;
    return priors;
}

/// Assigns each block to a model, and fits the models to their blocks, until no block changes any more.
Similarities LabelBlocks(PooledVector<BlockMatch>& blocks, std::span<const BlockMatch> before,
                         const ModelSettings& settings, float width) {
    constexpr float kFirstFitShare = 0.01f, kLeastWeight = 0.5f;
    Similarities models = SeedModels(blocks, settings.count, width);
    PooledVector<std::array<float, kMostModels>> priors;
    for (const BlockMatch& block : blocks) priors.push_back(FindPriors(block, before, settings));
    for (uint32_t round = 0; round < settings.labelRounds; ++round) {
        const bool repeatsOldLabels = round == 0 && !before.empty();
        bool hasChanged = false;
        for (size_t i = 0; i < blocks.size(); ++i) {
            BlockMatch& block = blocks[i];
            if (!block.isValid) continue;
            float best = -1;
            uint32_t label = 0;
            for (uint32_t k = 0; k < settings.count; ++k) {
                const float error = ErrorOf(block, models[k]) * width * width;
                const float fit = Nearness(IsStill(k, settings) ? 2 * error : error);  // has to fit better
                const float score = (repeatsOldLabels ? kFirstFitShare : 1) * fit + priors[i][k];
                if (score <= best) continue;
                best = score;
                label = k;
            }
            hasChanged = hasChanged || label != block.model;
            block.model = label;
        }
        // The first round mostly repeats the last picture's models, which the next ones have to confirm.
        if (!hasChanged && !repeatsOldLabels) break;
        for (uint32_t k = 0; k < settings.count; ++k) {
            const Moments sums = ModelBlocks(blocks, k).Sums();
            // Models with fewer blocks keep their motion.
            if (!IsStill(k, settings) && (settings.count == 1 || sums.Weight() > kLeastWeight))
                models[k] = sums.Fit(/*onlyMoves=*/false);
        }
    }
    return models;
}

constexpr int32_t kCells = 64, kStillCell = kCells / 2;  // of the histogram, in each direction

/// A cell of the histogram of vectors. Each is half a pixel wide; longer vectors are in the outermost cells.
struct Cell {
    int32_t x = 0, y = 0;

    explicit Cell(const std::array<int32_t, 2>& vector)
        : x(std::clamp(vector[0] + kStillCell, 0, kCells - 1)),
          y(std::clamp(vector[1] + kStillCell, 0, kCells - 1)) {}
    Cell(int32_t column, int32_t row) : x(column), y(row) {}
    bool IsStill() const { return x == kStillCell && y == kStillCell; }
    bool IsNear(const Cell& other, int32_t radius) const {
        return std::abs(x - other.x) <= radius && std::abs(y - other.y) <= radius;
    }
};

/// Sums up the weights of blocks with the same vector, to find the most frequent vectors (`FindPeaks`).
class VectorHistogram {
public:
    explicit VectorHistogram(std::span<const BlockMatch> blocks) : weights_(size_t{kCells * kCells}) {
        for (const BlockMatch& block : blocks) {
            const Cell cell(block.vector);
            weights_[size_t(cell.x * kCells + cell.y)] += block.weight;
            first_ = {std::min(first_.x, cell.x), std::min(first_.y, cell.y)};
            last_ = {std::max(last_.x, cell.x), std::max(last_.y, cell.y)};
        }
    }

    PooledVector<Cell> FindPeaks(uint32_t most, int32_t radius) const;

private:
    std::optional<Cell> FindNextPeak(std::span<const Cell> peaks, int32_t radius) const;
    float At(const Cell& cell) const { return weights_[size_t(cell.x * kCells + cell.y)]; }
    bool IsHighest(const Cell& cell, int32_t radius) const {
        for (int32_t x = std::max(cell.x - radius, 0); x <= std::min(cell.x + radius, kCells - 1); ++x)
            for (int32_t y = std::max(cell.y - radius, 0); y <= std::min(cell.y + radius, kCells - 1); ++y)
                if (At({x, y}) > At(cell)) return false;
        return true;
    }

    PooledVector<float> weights_;
    Cell first_{kCells, kCells}, last_{-1, -1};  ///< around all cells that have a weight
};

/// Returns up to `most` cells that have the highest weight within `radius`, the heaviest first.
PooledVector<Cell> VectorHistogram::FindPeaks(uint32_t most, int32_t radius) const {
    PooledVector<Cell> peaks;
    while (peaks.size() < most) {
        const std::optional<Cell> next = FindNextPeak(peaks, radius);
        if (!next) break;
        peaks.push_back(*next);
    }
    return peaks;
}

/// Returns the heaviest peak that isn't within `radius` of the `peaks` found so far; empty if there is none.
std::optional<Cell> VectorHistogram::FindNextPeak(std::span<const Cell> peaks, int32_t radius) const {
    std::optional<Cell> best;
    for (int32_t x = first_.x; x <= last_.x; ++x)
        for (int32_t y = first_.y; y <= last_.y; ++y) {
            const Cell cell(x, y);
            const auto isNear = [&](const Cell& peak) { return peak.IsNear(cell, radius); };
            if (At(cell) > (best ? At(*best) : 0) && IsHighest(cell, radius) &&
                std::ranges::none_of(peaks, isNear))
                best = cell;
        }
    return best;
}

uint32_t FindNearest(const Cell& cell, std::span<const Cell> peaks) {
    const auto distance = [&](const Cell& peak) {
        return (peak.x - cell.x) * (peak.x - cell.x) + (peak.y - cell.y) * (peak.y - cell.y);
    };
    return static_cast<uint32_t>(std::ranges::min_element(peaks, {}, distance) - peaks.begin());
}

/// Flattens the lowest and the highest costs, the differences of matched blocks, so that these hardly change
/// weights. Returns the middle one of three lines: `low` up to 520, `medium` up to 9283, and then `high`.
int32_t Flatten(int32_t cost) {
    const int32_t low = cost / 64, medium = cost - 512, high = cost / 16 + 8192;
    return std::max(std::min(medium, high), std::min(std::max(medium, high), low));
}

}  // namespace

/// A block's weight is how much better its match is than the next best one, over the range of all costs.
PooledVector<BlockMatch> MatchBlocks(std::span<const programs::BlockVector> vectors,
                                     const programs::SearchLevel& level, const MatchOptions& options) {
    const auto width = static_cast<float>(level.width), height = static_cast<float>(level.height);
    PooledVector<BlockMatch> blocks;
    blocks.reserve(vectors.size());
    for (const programs::BlockVector& found : vectors) {
        std::array costs{found.least, found.next, found.most};
        if (!std::ranges::is_sorted(costs)) TraceFailure(TraceCategory::Motion);
        if (options.flattensCosts)
            for (int32_t& cost : costs) cost = Flatten(cost);
        const auto x = static_cast<float>(found.middle[0]), y = static_cast<float>(found.middle[1]);
        BlockMatch block{.x = x / width - 0.5f, .y = (y - height / 2) / width, .vector = found.vector};
        block.toX = block.x + static_cast<float>(found.vector[0]) / (2 * width);
        block.toY = block.y + static_cast<float>(found.vector[1]) / (2 * width);
        const float span = std::max(static_cast<float>(costs[2] - costs[0]), options.leastSpan);
        block.weight = std::max(static_cast<float>(costs[1] - costs[0]), 0.0f) / span;
        if (options.capsDoubtful && found.isDoubtful != 0)
            block.weight = std::min(block.weight, options.doubtfulWeight);
        const auto& [marginX, marginY] = options.margins;
        block.isValid = block.weight > 0 && (!options.hasMargins || (x > marginX && x < width - marginX &&
                                                                     y > marginY && y < height - marginY));
        blocks.push_back(block);
    }
    return blocks;
}

MotionModels FindModelsByNeighbours(PooledVector<BlockMatch>& blocks, std::span<const BlockMatch> before,
                                    const ModelSettings& settings, float width) {
    LabelBlocks(blocks, before, settings, width);
    MotionModels models{};
    for (uint32_t k = 0; k < settings.count; ++k)
        models[k] = FitRobustly(blocks, k, settings, width, [&](const Moments& sums) {
            return IsStill(k, settings) ? Similarity{} : sums.Fit(/*onlyMoves=*/false);
        });
    return models;
}

/// Assigns each block to the nearest frequent vector. Models only move; one whose vector is 0 is still.
MotionModels FindModelsByVectors(PooledVector<BlockMatch>& blocks, const ModelSettings& settings,
                                 float width) {
    const PooledVector<Cell> peaks = VectorHistogram(blocks).FindPeaks(settings.count, settings.peakRadius);
    for (BlockMatch& block : blocks) block.model = FindNearest(Cell(block.vector), peaks);
    MotionModels models{};
    for (uint32_t k = 0; k < settings.count; ++k)
        models[k] = FitRobustly(blocks, k, settings, width, [&](const Moments& sums) {
            return k < peaks.size() && peaks[k].IsStill() ? Similarity{} : sums.Fit(/*onlyMoves=*/true);
        });
    return models;
}

/// Fits a model to all blocks, and removes the worst one, until it misses none by more than four pixels.
Similarity FitSingleModel(PooledVector<BlockMatch>& all, float width) {
    constexpr float kErrorLimit = 4, kLeastShare = 0.003125f;
    ModelBlocks blocks(all);
    const float least = static_cast<float>(all.size()) * kLeastShare;
    Similarity model;
    do {
        model = blocks.Sums().Fit(/*onlyMoves=*/false);
        BlockMatch* const worst = blocks.FindWorst(model);
        if (!worst) break;
        if (std::sqrt(worst->error) * width <= kErrorLimit) return model;
        blocks.Remove(*worst);
    } while (blocks.Sums().Weight() > least);
    model.x = model.y = 0;  // too few blocks agree, so the picture counts as not moved
    return model;
}

}  // namespace mmd
