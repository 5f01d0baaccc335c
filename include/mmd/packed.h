#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <type_traits>

namespace mmd {

/// A number in a record whose fields aren't aligned. It is read and written as a whole, like a plain
/// `Number`.
template <typename Number>
requires std::is_arithmetic_v<Number>
class Packed {
public:
    constexpr Packed(Number value = 0) : bytes_(std::bit_cast<Bytes>(value)) {}
    constexpr operator Number() const { return std::bit_cast<Number>(bytes_); }

private:
    using Bytes = std::array<std::byte, sizeof(Number)>;

    Bytes bytes_;
};

}  // namespace mmd
