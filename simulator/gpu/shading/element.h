#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/views/format.h"

namespace sim {

/// Converts component `index` of elements anywhere in memory to numbers.
void ReadComponent(const Format& format, uint32_t index, std::span<const std::byte* const> elements,
                   float* out);
/// The same for consecutive elements.
void ReadComponent(const Format& format, uint32_t index, const std::byte* elements, uint32_t count,
                   float* out);

/// Writes a component of consecutive elements, rounded and clamped to the format's range. Other components
/// keep their values.
void WriteComponent(const Format& format, uint32_t index, const Lane& values, uint32_t count,
                    std::byte* elements);

/// Converts half-precision floats.
float FromHalf(uint16_t half);
uint16_t ToHalf(float value);

}  // namespace sim
