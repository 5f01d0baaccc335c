#pragma once

#include <array>
#include <compare>
#include <cstdint>

namespace mmd {

/// A 16-byte identifier in the byte order in which the host's records carry it.
struct Guid {
    uint32_t data1 = 0;
    uint16_t data2 = 0;
    uint16_t data3 = 0;
    std::array<uint8_t, 8> data4{};

    auto operator<=>(const Guid&) const = default;
};
static_assert(sizeof(Guid) == 16);

}  // namespace mmd
