#pragma once

#include <cstdint>
#include <vector>

#include "simulator/gpu/engines/decode_target.h"

namespace sim {

/// Film grain synthesis of AV1. The driver calculates the grain patterns and scaling tables; the engine adds
/// them to decoded pictures.
class Av1Grain {
public:
    /// `grain` is the part of the picture record about film grain, `tables` the driver's buffer.
    Av1Grain(ByteView grain, ByteView tables, uint32_t bitDepth)
        : grain_(grain), tables_(tables), bitDepth_(bitDepth) {}

    /// Returns the picture with grain. Its planes are valid until the next call.
    PlanarPicture AddTo(const PlanarPicture& picture);

private:
    using Plane = std::vector<int32_t>;

    int32_t PatternAt(size_t plane, size_t row, size_t column) const;
    int32_t ScalingAt(size_t plane, int32_t sample) const;
    /// The grain for each sample of a plane, before it is scaled by the sample's value.
    Plane MakeNoise(size_t plane, uint32_t width, uint32_t height) const;

    ByteView grain_, tables_;
    uint32_t bitDepth_;
    std::array<std::vector<std::byte>, 3> samples_;
};

}  // namespace sim
