#pragma once

#include <cstdint>
#include <optional>

#include "mmd/video_command_records.h"

namespace mmd {

inline constexpr int kMaxFeatureLevel = 7;

/// The result of a search for the best feature level.
struct BestLevel {
    int level;
    bool passed;  ///< false if not even this level fits
};

/// Calculates which feature level a GPU and its memory can run for a video while they also show the desktop,
/// and which clocks that takes. A feature level is a fixed set of video-processing features:
///
///   0     simple deinterlacing
///   1     better deinterlacing, pulldown removal
///   2     the same at a higher cost; only runs if callers ask for this level
///   3     as 1, with stabilisation of shaky videos
///   4     as 1, with denoising, contrast and detail enhancement
///   5     as 4, with stabilisation
///   6, 7  best deinterlacing, the other features of 4, frame rate conversion; 7 is for more than 30 pictures
///         per second
class BandwidthModel {
public:
    BandwidthModel(uint32_t family, uint32_t revision);

    /// The highest level that the GPU supports.
    int GetNativeMaxLevel() const;
    /// The highest level that the searches consider: the override if there is one, else the native one.
    int GetMaxLevel() const { return maxLevel_.value_or(GetNativeMaxLevel()); }
    void SetMaxLevelOverride(int level) { maxLevel_ = level; }
    void ClearMaxLevelOverride() { maxLevel_.reset(); }

    /// Whether the level fits into memory bandwidth and GPU clock. Stores in `totals` what it needs, and adds
    /// it to what is there for an additional video (`inputs.multipleStream`).
    bool RunModel(int level, const BandwidthInputs& inputs, BandwidthTotals& totals) const;
    /// Like `RunModel`, but first checks whether the GPU supports the level at all.
    bool CheckLevel(int level, const BandwidthInputs& inputs, BandwidthTotals& totals) const;

    /// Finds the highest level without stabilisation that fits.
    BestLevel FindBestLevel(const BandwidthInputs& inputs, BandwidthTotals& totals) const;
    /// Finds the highest level with stabilisation that fits.
    BestLevel FindBestSvLevel(const BandwidthInputs& inputs, BandwidthTotals& totals) const;

    /// Whether none of the inputs that the model needs is 0.
    static bool HasAllInputs(const BandwidthInputs& inputs);

private:
    struct Family;
    static const Family& FamilyOf(uint32_t family, uint32_t revision);
    bool Assess(int level, const BandwidthInputs& inputs, BandwidthTotals& totals) const;

    const Family& family_;
    std::optional<int> maxLevel_;  ///< the override
};

}  // namespace mmd
