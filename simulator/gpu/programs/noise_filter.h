#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// Writes bytes of a line into `out`, where the line begins.
using LineFilter = std::function<void(uint32_t y, uint32_t begin, uint32_t end, uint8_t* out)>;

/// Takes the noise out of a new picture, as far as the last one tells, which has lost its own and is followed
/// where it moves. Both have to stay. `line` is the weight of a new value by how much it differs: slope for
/// 255 steps, start and least.
LineFilter FilterNoise(const ByteRows& now, const ByteRows& last, const std::array<float, 3>& line);

}  // namespace sim
