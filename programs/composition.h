#pragma once

#include <cstdint>

namespace programs {

/// What a composition draws over each other, from the lowest on. A colour or a plane may lie below the
/// videos.
struct ComposedLayers {
    bool hasColour = false;
    uint8_t planesBelow = 0;
    uint8_t videos = 0;
    uint8_t planesAbove = 0;

    constexpr uint32_t Planes() const { return uint32_t{planesBelow} + planesAbove; }
    /// The highest video may let the layers below through where its luma lies between two limits.
    constexpr bool HasKeyedVideo() const {
        return videos == 2 || (videos == 1 && (hasColour || planesBelow));
    }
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

}  // namespace programs
