#pragma once

#include <array>
#include <cstddef>

#include "programs/composition.h"
#include "programs/shaders/shader.h"

namespace programs {
namespace detail {

/// Draws the layers of `mode` over each other.
constexpr DrawnShader Composition(uint32_t index, uint32_t mode, uint32_t targets = 1) {
    const ComposedLayers layers = LayersOf(mode);
    const uint32_t images = 2 * layers.videos + layers.Planes();  // luma and chroma of a video
    // An element of NV12's three targets covers four pixels, and a fifth sample gives their chroma. The plain
    // copy takes that as it is.
    const uint32_t perBlock = 5 * (layers.videos + layers.Planes()) + layers.videos - (index == 255 ? 1 : 0);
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
    shader.codeOf = static_cast<uint16_t>(index == mode + 27 ? mode : 0);
    shader.mode = static_cast<uint16_t>(mode);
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
