#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/views/format.h"

namespace sim {

/// Reads component `index` of elements of this format, whose first bytes the pointers name.
void ReadComponent(const Format& format, uint32_t index, std::span<const std::byte* const> elements,
                   float* out);
/// The same for elements that lie one after the other.
void ReadComponent(const Format& format, uint32_t index, const std::byte* elements, uint32_t count,
                   float* out);

/// Writes it into elements that lie one after the other, rounded and held within the format's limits. Other
/// components stay.
void WriteComponent(const Format& format, uint32_t index, const Lane& values, uint32_t count,
                    std::byte* elements);

float FromHalf(uint16_t half);
uint16_t ToHalf(float value);

}  // namespace sim
