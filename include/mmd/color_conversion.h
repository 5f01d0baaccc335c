#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// How the host turns YUV into RGB when it copies a surface. All values count from 0 to 255.
struct HostColorConversion {
    std::array<float, 3> offsets{};                 ///< added to Y, U and V first
    std::array<std::array<float, 3>, 3> factors{};  ///< of these for red, green and blue
    uint32_t id = 0;
};
static_assert(sizeof(HostColorConversion) == 52);

}  // namespace mmd
