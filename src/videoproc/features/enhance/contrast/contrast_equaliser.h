#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace mmd {

using LumaHistogram = std::array<uint32_t, 256>;  ///< pixels with each 8-bit luma
using LumaTable = std::array<float, 256>;         ///< a number for each 8-bit luma

/// Returns the factor for chroma that suits a luma table, from 1 on. It is larger the more unevenly the table
/// moves neighbouring lumas that are frequent. `moved`: how far each luma moves; `counts`: its pixels. Lumas
/// with at most `limit` pixels don't count, and separate those beside them.
float MeasureSpreadGain(std::span<const float> moved, std::span<const uint32_t> counts, uint32_t limit);

struct EqualiserSettings {
    float strength = 1;              ///< limits how far lumas move: 1 is 7.5 % of the range
    float displacementScale = 0.5f;  ///< by which the result is multiplied
    bool fadesHighlights = true;     ///< brightens bright lumas less, the brighter they are

    bool operator==(const EqualiserSettings&) const = default;
};

/// Makes the luma table that spreads a histogram evenly, on the CPU, for GPUs without `MakeLumaTable`.
class ContrastEqualiser {
public:
    /// Moves the table towards the one for this histogram, the faster the more the picture has changed.
    void MoveTable(const LumaHistogram& counts, uint32_t pixels, const EqualiserSettings& settings);

    /// The new luma for each luma.
    LumaTable Table() const;
    /// The factor for chroma that suits the table.
    float ChromaGain() const { return gain_; }

private:
    LumaTable moved_{};                     ///< how far each luma moves
    std::array<int32_t, 256> histogram_{};  ///< smoothed over the last pictures
    float gain_ = 1;
};

}  // namespace mmd
