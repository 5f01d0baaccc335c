#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace sim {

/// What the bits of a component mean. The order is that of the codes in colour-target registers.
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

/// One element of an image in memory.
struct Format {
    uint8_t bytes = 0;
    std::array<uint8_t, 4> bits{};  // of each component, from the lowest bit of the element up; 0: absent
    Number number{};

    bool operator==(const Format&) const = default;
};

/// The two codes of image descriptors up to family 142. Null when they name no format.
std::optional<Format> FormatFromCodes(uint32_t dataFormat, uint32_t numberFormat);

/// The one code of image descriptors from family 143 on.
std::optional<Format> FormatFromUnifiedCode(uint32_t code);

/// The two codes of colour-target registers, all families.
std::optional<Format> TargetFormatFromCodes(uint32_t dataFormat, uint32_t number);

}  // namespace sim
