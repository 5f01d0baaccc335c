#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "simulator/gpu/command/register_file.h"
#include "simulator/gpu/work.h"

namespace sim {

/// What lies outside of an image.
enum class AddressMode : uint8_t { Repeat = 0, MirroredRepeat = 1, ClampToEdge = 2, ClampToBorder = 6 };

enum class Filter : uint8_t {
    Point,
    Linear,
    FourTaps,  // linear while none are loaded
};

struct Sampler {
    AddressMode across{};
    AddressMode down{};
    Filter filter{};
    std::array<float, 4> border{};
    const ScalerTaps* taps = nullptr;
};

/// Reads a sampler descriptor of four dwords, and its colour from the table of border colours. What cannot be
/// used is a fault, and the answer null.
std::optional<Sampler> ReadSampler(const Work& work, const RegisterFile& registers,
                                   std::span<const uint32_t, 4> descriptor);

}  // namespace sim
