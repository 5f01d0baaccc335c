#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/common/readback.h"

namespace mmd {

// The passes of the measurement.

/// Writes the absolute difference of both pictures, a byte for each pixel.
Status CompareLuma(GpuDevice& device, const HwSurface& current, const HwSurface& last,
                   const HwSurface& differences);
/// Writes two 32-bit values for each line into `lines`: how many small differences it has, and their sum.
Status SumNoise(GpuDevice& device, const HwSurface& current, const HwSurface& last,
                const HwSurface& differences, const HwSurface& lines);
/// Writes the mean difference of the quietest lines, where nothing moves, into `level`: 8-bit steps, a float.
Status FindNoiseLevel(GpuDevice& device, const HwSurface& lines, const HwSurface& level, uint32_t lineCount);

/// Measures how noisy a stream is: the GPU compares each picture with the one before, and the CPU reads the
/// result with the next picture, so that it needn't wait.
class NoiseEstimator {
public:
    explicit NoiseEstimator(GpuDevice& device) : device_(device), levels_(device) {}

    Status Measure(const HwSurface& luma);
    /// Returns how strongly to denoise, 0 to 1; empty until the third picture.
    std::optional<float> Level() const { return level_; }
    /// Returns memory that begins with the last two pictures' noise, from `FindNoiseLevel`. Null before that.
    const HwSurface* GetLevelBuffer() const { return levels_.Last(); }
    void Restart();  ///< begins another stream

private:
    Status Compare(const HwSurface& current, const HwSurface& last);

    GpuDevice& device_;
    std::array<OwnedSurface, 2> pictures_;   ///< luma of the last two pictures, by turns
    OwnedSurface differences_;               ///< from `CompareLuma`
    OwnedSurface rows_;                      ///< from `SumNoise`
    Readback<std::array<float, 2>> levels_;  ///< from `FindNoiseLevel`; only the first number is used
    uint32_t count_ = 0;                     ///< pictures so far
    std::optional<float> level_;             ///< as `Level` returns it
};

}  // namespace mmd
