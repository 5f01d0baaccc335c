#pragma once

#include <array>
#include <cstdint>

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// Temporal noise filter: mixes a picture with the previous one, which is already filtered, as far as they
/// differ by no more than noise.
class NoiseFilter {
public:
    /// `line` determines the weight of the new pixel by the difference of both pictures around it: slope (for
    /// a difference of 255), offset and minimum. `step` and `first` select the lines of a field in `now`.
    /// Both pictures must outlive the filter.
    NoiseFilter(const ByteRows& now, const ByteRows& last, const std::array<float, 3>& line,
                uint32_t step = 1, uint32_t first = 0);

    /// Replaces the previous picture by a motion-compensated one. The noise that was measured before still
    /// counts, since interpolation between pixels removes the finest detail.
    void Follow(const ByteRows& moved) { last_ = moved; }
    /// Filters bytes `begin` to `end` of a line. `out` is the start of the line.
    void Run(uint32_t y, uint32_t begin, uint32_t end, uint8_t* out) const;

private:
    const uint8_t* NowAt(int64_t y) const;
    /// Measures the noise, in 8-bit steps. Noise changes each pixel independently, while moving objects
    /// differ less between neighbours than over several pixels. The quietest eighth of many small areas
    /// determines the result.
    float FindNoise() const;

    const ByteRows now_;
    ByteRows last_;
    const std::array<float, 3> line_;
    const uint32_t step_, first_, width_, height_;
    const float noise_;
};

}  // namespace sim
