#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

namespace mmd {

/// How the chroma of a video changes for any luma. Strengths and saturation (distance from grey) are 0 to 1.
struct ChromaChange {
    bool isVivid = false;  ///< raises saturation, by `vividness`
    struct Vividness {
        float red = 0, green = 0, blue = 0, yellow = 0;  ///< strengths by hue
        float inner = 0.1f;                              ///< saturation up to which the gain grows
        float outer = 0;  ///< 0 to 1: up to which saturation colours change, from 0.55 to 0.65
        bool operator==(const Vividness&) const = default;
    } vividness{};

    bool pullsHues = false;  ///< moves hues that are near skin towards it, by `pull`
    struct Pull {
        std::array<float, 2> centre{20, 20};  ///< U and V of skin, from {92, 134} on, as settings count them
        float width = 0.67f;  ///< how far from that of skin hues are pulled; 1 is 2 / pi radians each way
        float strength = 0;
        float distance = 0.2f;                  ///< saturation at which the pull is strongest
        float sharpness = 8.8f;                 ///< how fast it fades from there
        float snap = 0;                         ///< above 0, hues that are pulled become one of `hues`
        std::array<float, 2> hues{4.0f, 6.0f};  ///< in radians: for those above and below skin
        bool operator==(const Pull&) const = default;
    } pull{};

    bool operator==(const ChromaChange&) const = default;
};

/// The table has the new U and V, a byte each, for all pairs of 8-bit U and V: a row for each U.
inline constexpr uint32_t kChromaTableSide = 256;
inline constexpr size_t kChromaTableBytes = size_t{kChromaTableSide} * kChromaTableSide * 2;
/// Fills the table. Returns false, with the table incomplete, once another thread has set `isStopped`.
bool FillChromaTable(const ChromaChange& change, std::span<std::byte, kChromaTableBytes> table,
                     const std::atomic<bool>& isStopped);

}  // namespace mmd
