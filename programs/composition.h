#pragma once

#include <cstdint>

namespace programs {

/// What a composition draws over each other, from the lowest on. A colour or a plane may lie below the
/// videos.
struct ComposedLayers {
    bool hasColor = false;
    uint8_t planesBelow = 0;
    uint8_t videos = 0;
    uint8_t planesAbove = 0;

    constexpr bool operator==(const ComposedLayers&) const = default;

    constexpr uint32_t Planes() const { return uint32_t{planesBelow} + planesAbove; }
    /// The highest video may let the layers below through where its luma lies between two limits.
    constexpr bool HasKeyedVideo() const { return videos == 2 || (videos == 1 && (hasColor || planesBelow)); }
};

/// The modes from 204 to 227 tell the layers by themselves: six kinds of lowest layers, each with none to
/// three planes above.
constexpr ComposedLayers LayersOf(uint32_t mode) {
    constexpr ComposedLayers kLowest[] = {{false, 0, 1}, {false, 0, 2}, {false, 1, 1},
                                          {true, 0, 1},  {true, 0, 0},  {false, 1, 0}};
    ComposedLayers layers = kLowest[(mode - 204) / 4];
    layers.planesAbove = static_cast<uint8_t>((mode - 204) % 4);
    return layers;
}

/// How the values of a picture stand for light.
enum class LightCurve : uint8_t {
    Usual,   ///< as pictures for plain displays
    Pq,      ///< 1 is 10,000 nits
    Linear,  ///< 1 is the white of plain displays
    Hlg,
};

/// What a composition draws on. RGB has modes for all layers, with and without a curve.
enum class ComposedTarget : uint8_t { Rgb, Nv12, Other };

/// 0 when no program draws these layers at once.
constexpr uint32_t NumberOfMode(const ComposedLayers& layers, ComposedTarget target) {
    constexpr uint32_t kFirst = 204, kLast = 227, kOther = 27, kFirstNv12 = 255;
    constexpr uint32_t kOnNv12[] = {204, 205, 208, 212, 216, 220, 221, 224, 225};
    for (uint32_t mode = kFirst; mode <= kLast; ++mode) {
        if (LayersOf(mode) != layers) continue;
        if (target == ComposedTarget::Rgb) return mode;
        if (target == ComposedTarget::Other) return mode + kOther;
        for (uint32_t i = 0; i < 9; ++i) {
            if (kOnNv12[i] == mode) return kFirstNv12 + i;
        }
    }
    return 0;
}

}  // namespace programs
