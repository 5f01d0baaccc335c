#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// How the host turns the YUV pixels of a surface into RGB when it copies them. All values range from 0 to
/// 255. For each of red, green and blue: factors[i] . (YUV + offsets).
struct HostColorConversion {
    std::array<float, 3> offsets{};  ///< added to Y, U and V first
    /// For red, green and blue: what Y, U and V are multiplied by.
    std::array<std::array<float, 3>, 3> factors{};
    uint32_t id = 0;
};
static_assert(sizeof(HostColorConversion) == 52);

}  // namespace mmd
