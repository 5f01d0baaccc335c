#pragma once

#include <cstdint>
#include <optional>

#include "mmd/video_command_records.h"

namespace mmd {

/// The highest level of video features.
inline constexpr int kMaxFeatureLevel = 7;

/// What a search for the best level found.
struct BestLevel {
    int level;
    bool passed;  ///< false: not even this level fits
};

/// Which level of video features a GPU and its memory can run beside the desktop, and which clocks it takes.
/// Each level stands for a fixed set of features; higher ones do more.
class BandwidthModel {
public:
    BandwidthModel(uint32_t family, uint32_t revision);

    int GetNativeMaxLevel() const;
    /// The highest level that is considered: the GPU's own, unless the caller set another.
    int GetMaxLevel() const { return maxLevel_.value_or(GetNativeMaxLevel()); }
    void SetMaxLevelOverride(int level) { maxLevel_ = level; }
    void ClearMaxLevelOverride() { maxLevel_.reset(); }

    /// Whether the level fits, with no further question. `totals` gets what it needs.
    bool RunModel(int level, const BandwidthInputs& inputs, BandwidthTotals& totals) const;
    /// Whether the GPU may run the level at all, and whether it fits.
    bool CheckLevel(int level, const BandwidthInputs& inputs, BandwidthTotals& totals) const;

    BestLevel FindBestLevel(const BandwidthInputs& inputs, BandwidthTotals& totals) const;
    /// The same among the levels that steady the camera.
    BestLevel FindBestSvLevel(const BandwidthInputs& inputs, BandwidthTotals& totals) const;

    /// Whether all facts are there that the model needs.
    static bool HasAllInputs(const BandwidthInputs& inputs);

private:
    struct Family;
    static const Family& FamilyOf(uint32_t family, uint32_t revision);

    bool IsMemoryShort(const BandwidthInputs& inputs) const;
    /// Whether a search looks at `level`, which steps above the basic ones.
    bool IsEnhancedLevelOpen(int level, const BandwidthInputs& inputs) const;

    const Family& family_;
    std::optional<int> maxLevel_;
};

}  // namespace mmd
