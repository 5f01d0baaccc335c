#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace sim {

/// How the bits of a component become a number. The order is that of the codes in colour-target registers.
enum class Number : uint8_t {
    UnsignedNormalized,
    SignedNormalized,
    UnsignedScaled,
    SignedScaled,
    UnsignedInteger,
    SignedInteger,
    Srgb,
    Float,
};

/// The format of an image's elements in memory.
struct Format {
    uint8_t bytes = 0;
    std::array<uint8_t, 4> bits{};  // of each component, from the lowest bit of the element up; 0: absent
    Number number{};

    bool operator==(const Format&) const = default;
};

/// Formats of image descriptors up to family 142, which have separate codes for layout and numbers. Empty if
/// there is no such format.
std::optional<Format> FormatFromCodes(uint32_t dataFormat, uint32_t numberFormat);

/// Formats of image descriptors from family 143 on, which have a single code.
std::optional<Format> FormatFromUnifiedCode(uint32_t code);

/// Formats in the registers of colour targets, in all families.
std::optional<Format> TargetFormatFromCodes(uint32_t dataFormat, uint32_t number);

}  // namespace sim
