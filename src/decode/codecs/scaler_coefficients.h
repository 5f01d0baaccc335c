#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "services/status.h"

namespace mmd {

/// Polyphase filters with eight taps, with which some engines downscale pictures while they write them. From
/// an input sample to the next there are 16 phases. The table has phases 0 to 8; the others mirror these.
class ScalerCoefficients {
public:
    /// In pixels.
    struct Size {
        uint32_t width = 0;
        uint32_t height = 0;

        bool operator==(const Size&) const = default;
    };

    /// Makes the filters. Returns `NotSupported` if a side would grow, and then keeps those that it has.
    Status Build(Size from, Size to);

    /// Returns the filters as the engine reads them. Their address never changes.
    std::span<const std::byte> Bytes() const { return std::as_bytes(std::span(rows_)); }

private:
    static constexpr size_t kTaps = 8;
    static constexpr size_t kPhases = 9;

    /// The taps of a phase, in signed fixed-point numbers of 12 bits, ten of them fractional.
    struct Row {
        std::array<uint16_t, kTaps> vertical{};
        std::array<uint16_t, kTaps> horizontal{};
        std::array<uint16_t, 112> reserved{};
    };
    static_assert(sizeof(Row) == 256);

    void BuildFilters(float ratio, std::array<uint16_t, kTaps> Row::*direction);

    std::array<Size, 2> sizes_{};          ///< `from` and `to` of the present filters
    std::array<Row, 2 * kPhases> rows_{};  ///< each phase twice, as the engine expects
};

}  // namespace mmd
