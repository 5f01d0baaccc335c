#pragma once

#include <array>
#include <cstdint>

namespace mmd {

/// The bit depth in which the engine writes a picture into its target, as part of the codec's record. All
/// bytes are 0 where an eight-bit picture goes into an eight-bit target.
struct OutputDepth {
    std::array<uint8_t, 2> asCoded{};    ///< both 1: the depth in which the picture is coded
    std::array<uint8_t, 2> converted{};  ///< both 1: eight bits, converted from more
};
inline constexpr OutputDepth kCodedDepth{.asCoded = {1, 1}}, kConvertedDepth{.converted = {1, 1}};

}  // namespace mmd
