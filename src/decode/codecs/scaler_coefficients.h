#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "services/status.h"

namespace mmd {

/// The filters with which newer engines scale pictures down while they write them: eight taps for each of
/// nine positions between two samples, one set for columns and one for rows.
class ScalerCoefficients {
public:
    struct Size {
        uint32_t width = 0;
        uint32_t height = 0;

        bool operator==(const Size&) const = default;
    };

    /// For pictures of the size `from` that come out as `to`. Refuses to enlarge a side, and then keeps the
    /// filters that it has.
    Status Build(Size from, Size to);

    /// As the engine reads them. The place never changes.
    std::span<const std::byte> Bytes() const { return std::as_bytes(std::span(rows_)); }

private:
    static constexpr size_t kTaps = 8;
    static constexpr size_t kPhases = 9;

    /// Signed numbers of 12 bits, ten of them behind the point.
    struct Row {
        std::array<uint16_t, kTaps> vertical{};
        std::array<uint16_t, kTaps> horizontal{};
        std::array<uint16_t, 112> reserved{};
    };
    static_assert(sizeof(Row) == 256);

    void BuildFilters(float ratio, std::array<uint16_t, kTaps> Row::*direction);

    std::array<Size, 2> sizes_{};          // that the filters are for
    std::array<Row, 2 * kPhases> rows_{};  // each phase twice
};

}  // namespace mmd
