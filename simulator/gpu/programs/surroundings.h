#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// Where a picture lacks the fine structures that sharp ones have.
class Softness {
public:
    explicit Softness(const ByteRows& picture);

    /// How much of its difference to its neighbours each pixel of a row needs more; false if none does.
    bool Read(uint32_t x, uint32_t y, std::span<float> parts) const;

private:
    static constexpr uint32_t kArea = 16;  ///< pixels each way

    uint32_t across_, down_;    ///< areas
    std::vector<float> parts_;  ///< in the middle of each area
};

/// What lies next to some pixels of a row.
struct Surroundings {
    static constexpr uint32_t kMost = 4 * kSpan;  ///< pixels

    Surroundings(const ByteRows& picture, uint32_t x, uint32_t y, uint32_t count);

    std::array<uint8_t, kMost> least, most;
    std::array<float, kMost> differences;  ///< of each pixel to the mean
};

}  // namespace sim
