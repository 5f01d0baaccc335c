#pragma once

#include <cstdint>
#include <vector>

#include "simulator/gpu/engines/decode_target.h"

namespace sim {

/// Adds film grain to pictures from the patterns and tables that the driver has made.
class Av1Grain {
public:
    /// `grain` is the part of the picture record that is about it, `tables` the driver's.
    Av1Grain(ByteView grain, ByteView tables, uint32_t bitDepth)
        : grain_(grain), tables_(tables), bitDepth_(bitDepth) {}

    /// The planes live in this object.
    PlanarPicture AddTo(const PlanarPicture& picture);

private:
    using Plane = std::vector<int32_t>;

    int32_t PatternAt(size_t plane, size_t row, size_t column) const;
    int32_t ScalingAt(size_t plane, int32_t sample) const;
    /// What is added to each sample, before its value counts.
    Plane MakeNoise(size_t plane, uint32_t width, uint32_t height) const;

    ByteView grain_, tables_;
    uint32_t bitDepth_;
    std::array<std::vector<std::byte>, 3> samples_;
};

}  // namespace sim
