#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "videoproc/features/readback.h"

namespace mmd {

/// Finds out how noisy a stream is: the GPU compares each picture with the one before.
class NoiseEstimator {
public:
    explicit NoiseEstimator(MmdDeviceBase& device) : device_(device), levels_(device) {}

    /// Measures a picture by its luma.
    Status Measure(const HwSurface& luma);
    /// How strongly to denoise, 0 to 1, as the pictures so far suggest; empty until there were some.
    std::optional<float> Level() const { return count_ > 2 ? std::optional(level_) : std::nullopt; }

private:
    Status Compare(const HwSurface& current, const HwSurface& last);

    MmdDeviceBase& device_;
    std::array<OwnedSurface, 2> pictures_;
    OwnedSurface differences_;
    OwnedSurface rows_;
    Readback<std::array<float, 2>> levels_;
    uint32_t count_ = 0;
    float level_ = 0;
};

}  // namespace mmd
