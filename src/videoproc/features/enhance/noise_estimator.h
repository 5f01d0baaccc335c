#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/common/readback.h"

namespace mmd {

// The steps of the measurement.

/// A byte for each pixel: how far both pictures differ.
Status CompareLuma(GpuDevice& device, const HwSurface& current, const HwSurface& last,
                   const HwSurface& differences);
/// Eight bytes for each line.
Status SumNoise(GpuDevice& device, const HwSurface& current, const HwSurface& last,
                const HwSurface& differences, const HwSurface& lines);
/// A number: how large differences are where nothing moves.
Status FindNoiseLevel(GpuDevice& device, const HwSurface& lines, const HwSurface& level, uint32_t lineCount);

/// Finds out how noisy a stream is: the GPU compares each picture with the one before.
class NoiseEstimator {
public:
    explicit NoiseEstimator(GpuDevice& device) : device_(device), levels_(device) {}

    /// Measures a picture by its luma.
    Status Measure(const HwSurface& luma);
    /// How strongly to denoise, 0 to 1, as the pictures so far suggest; empty until there were some.
    std::optional<float> Level() const { return level_; }
    /// The mean difference of the last two pictures comes first, for programs that go on from there. Null
    /// until there were two.
    const HwSurface* GetLevelBuffer() const { return levels_.Last(); }
    /// What follows is another stream.
    void Restart();

private:
    Status Compare(const HwSurface& current, const HwSurface& last);

    GpuDevice& device_;
    std::array<OwnedSurface, 2> pictures_;
    OwnedSurface differences_;
    OwnedSurface rows_;
    Readback<std::array<float, 2>> levels_;
    uint32_t count_ = 0;
    std::optional<float> level_;
};

}  // namespace mmd
