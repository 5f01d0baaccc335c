#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>

namespace mmd {

/// How colours of video change, whatever their brightness. Strengths go from 0 to 1.
struct ChromaChange {
    bool isVivid = false;  ///< colours get stronger
    struct Vividness {
        float red = 0, green = 0, blue = 0, yellow = 0;
        float inner = 0.1f;  ///< up to this distance from grey the gain grows
        float outer = 0;     ///< how far it reaches
        bool operator==(const Vividness&) const = default;
    } vividness{};

    bool pullsHues = false;  ///< those near skin get nearer to it
    struct Pull {
        std::array<float, 2> centre{20, 20};  ///< moves the hue of skin; 20 leaves it where it is
        float width = 0.67f;
        float strength = 0;
        float distance = 0.2f;  ///< from grey, where it pulls most
        float sharpness = 8.8f;
        float snap = 0;                         ///< above 0 hues that are pulled become one of two
        std::array<float, 2> hues{4.0f, 6.0f};  ///< above and below the centre
        bool operator==(const Pull&) const = default;
    } pull{};

    bool operator==(const ChromaChange&) const = default;
};

/// New values for all pairs of U and V, two bytes each. V goes along a row.
inline constexpr uint32_t kChromaTableSide = 256;
inline constexpr size_t kChromaTableBytes = size_t{kChromaTableSide} * kChromaTableSide * 2;
/// False when it was stopped before the end.
bool FillChromaTable(const ChromaChange& change, std::span<std::byte, kChromaTableBytes> table,
                     const std::atomic<bool>& isStopped);

}  // namespace mmd
