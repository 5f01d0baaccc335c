#pragma once

#include <array>
#include <cstddef>

#include "programs/shaders/shader.h"

namespace programs {
namespace detail {

/// Draws video and graphics over each other. `mode` tells the layers, as on targets that hold RGB: six kinds
/// of lowest layers, each with none to three planes above.
constexpr DrawnShader Composition(uint32_t index, uint32_t mode, uint32_t targets = 1) {
    struct Lowest {
        uint8_t videos, planes;
    };
    constexpr Lowest kLowest[] = {{1, 0}, {2, 0}, {1, 1}, {1, 0}, {0, 0}, {0, 1}};
    const Lowest lowest = kLowest[(mode - 204) / 4];
    const uint32_t planes = lowest.planes + (mode - 204) % 4;
    const uint32_t images = 2 * lowest.videos + planes;  // luma and chroma of a video
    // An element of NV12's three targets covers four pixels, and a fifth sample gives their chroma. The plain
    // copy takes that as it is.
    const uint32_t perBlock = 5 * (lowest.videos + planes) + lowest.videos - (index == 255 ? 1 : 0);
    DrawnShader shader;
    shader.index = static_cast<uint16_t>(index);
    shader.gpus = kUpTo141;
    shader.images = static_cast<uint8_t>(images);
    shader.samplers = images == 0 ? 0 : 1;
    shader.constants = true;
    shader.targets = static_cast<uint8_t>(targets);
    shader.inputs = static_cast<uint8_t>((images + 1) / 2);
    shader.vertex = VertexProgram::Layers;
    shader.samples = static_cast<uint8_t>(targets == 3 && images != 0 ? perBlock : 0);
    return shader;
}

constexpr auto Compositions() {
    std::array<DrawnShader, 77> shaders{};
    size_t next = 0;
    for (uint32_t mode = 204; mode <= 227; ++mode) {
        shaders[next++] = Composition(mode, mode);
        shaders[next++] = Composition(mode + 27, mode);                  // for targets of other formats
        if (mode < 220) shaders[next++] = Composition(mode + 60, mode);  // without gamma
    }
    // One layer over what the target holds.
    shaders[next++] = Composition(228, 212);
    shaders[next++] = Composition(229, 225);
    // Onto NV12.
    uint32_t index = 255;
    for (const uint32_t mode : {204, 205, 208, 212, 216, 220, 221, 224, 225})
        shaders[next++] = Composition(index++, mode, 3);
    // Second programs of 255 and 231.
    shaders[next++] = Composition(280, 204, 3);
    shaders[next++] = Composition(281, 204);
    return shaders;
}

}  // namespace detail

inline constexpr auto kCompositionShaders = detail::Compositions();

}  // namespace programs
