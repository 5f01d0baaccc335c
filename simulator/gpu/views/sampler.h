#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/work.h"

namespace sim {

/// What a sampler returns for coordinates outside the image.
enum class AddressMode : uint8_t { Repeat = 0, MirroredRepeat = 1, ClampToEdge = 2, ClampToBorder = 6 };

enum class Filter : uint8_t {
    Point,
    Linear,
    FourTaps,  // the filter in the registers; bilinear if none was loaded
};

/// How a program filters an image, and what it reads outside of it.
struct Sampler {
    AddressMode across{};
    AddressMode down{};
    Filter filter{};
    std::array<float, 4> border{};
    const ScalerTaps* taps = nullptr;
};

/// Reads a sampler descriptor of four dwords, and its border colour from a table in memory. Returns nothing,
/// with a fault, if it is invalid.
std::optional<Sampler> ReadSampler(const Work& work, const RegisterFile& registers,
                                   std::span<const uint32_t, 4> descriptor);

}  // namespace sim
