#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace mmd {

using LumaHistogram = std::array<uint32_t, 256>;
using LumaTable = std::array<float, 256>;

/// How a luma table changes the colours beside it: more, the more unevenly it moves lumas that follow each
/// other. Lumas with at most `limit` pixels part them.
float MeasureSpreadGain(std::span<const float> moved, std::span<const uint32_t> counts, uint32_t limit);

struct EqualiserSettings {
    float strength = 1;
    float displacementScale = 0.5f;
    bool fadesHighlights = true;

    bool operator==(const EqualiserSettings&) const = default;
};

/// Moves lumas towards an even histogram, as far as the picture allows. GPUs do the same by themselves.
class ContrastEqualiser {
public:
    /// An unchanged picture moves the table slowly, another one at once.
    void MoveTable(const LumaHistogram& counts, uint32_t pixels, const EqualiserSettings& settings);

    LumaTable Table() const;
    float ChromaGain() const { return gain_; }

private:
    LumaTable moved_{};
    std::array<int32_t, 256> histogram_{};
    float gain_ = 1;
};

}  // namespace mmd
