#pragma once

#include <array>
#include <cstdint>

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// Takes noise out of a picture: its pixels stay near those of the last one, which has lost its own.
class NoiseFilter {
public:
    /// `line` is the weight of a new value by how much both pictures differ around it: slope for 255 steps,
    /// start and least. `step` and `first` tell which lines of the new picture belong to the field. Both
    /// pictures have to stay.
    NoiseFilter(const ByteRows& now, const ByteRows& last, const std::array<float, 3>& line,
                uint32_t step = 1, uint32_t first = 0);

    /// Goes on with the last picture's parts where the new one has them. The noise is still that which was
    /// found without, as what comes from between pixels lacks the finest detail.
    void Follow(const ByteRows& moved) { last_ = moved; }
    /// Writes bytes of a line into `out`, where the line begins.
    void Run(uint32_t y, uint32_t begin, uint32_t end, uint8_t* out) const;

private:
    const uint8_t* NowAt(int64_t y) const;
    /// How much of it there is, in steps. It changes each pixel by itself, and things that move differ less
    /// from one to the next than over some of them. The quietest eighth of many small places tells.
    float FindNoise() const;

    const ByteRows now_;
    ByteRows last_;
    const std::array<float, 3> line_;
    const uint32_t step_, first_, width_, height_;
    const float noise_;
};

}  // namespace sim
