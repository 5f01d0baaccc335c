#pragma once

#include <cstdint>
#include <initializer_list>

namespace mmd {

/// The parts of an encode engine's configuration. Each is sent when the engine doesn't have it, or not as the
/// properties are now.
enum class ConfigPart : uint8_t {
    FrameSize,
    Layers,
    SliceControl,
    StreamOptions,  ///< the coding tools
    Tuning,
    Deblocking,
    Preset,
    SessionWord,
    TuningTable,
    RateControl,
    PictureFlag,
    Quantizer,
    LayerRate,  ///< and those of layers 1 to 3
    LayerQp = LayerRate + 4,
};

constexpr ConfigPart OfLayer(ConfigPart part, uint32_t layer) {
    return static_cast<ConfigPart>(static_cast<uint32_t>(part) + layer);
}

class ConfigParts {
public:
    constexpr ConfigParts() = default;
    constexpr ConfigParts(std::initializer_list<ConfigPart> parts) {
        for (const ConfigPart part : parts) Add(part);
    }

    constexpr bool Has(ConfigPart part) const { return bits_ >> static_cast<uint32_t>(part) & 1; }
    constexpr void Add(ConfigPart part) { bits_ |= 1u << static_cast<uint32_t>(part); }
    constexpr void Remove(ConfigPart part) { bits_ &= ~(1u << static_cast<uint32_t>(part)); }
    constexpr void Remove(ConfigParts parts) { bits_ &= ~parts.bits_; }
    constexpr bool operator==(const ConfigParts&) const = default;

private:
    uint32_t bits_ = 0;
};

}  // namespace mmd
