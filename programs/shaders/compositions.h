#pragma once

#include <array>
#include <cstddef>

#include "programs/composition.h"
#include "programs/shaders/shader.h"

namespace programs {
namespace detail {

/// The shader `program` that draws the layers of a mode.
constexpr DrawnShader Composition(Shader program, Shader mode, uint32_t targets = 1) {
    const ComposedLayers layers = LayersOf(NumberOf(mode));
    const uint32_t images = 2 * layers.videos + layers.CountGraphics();  // luma and chroma of a video
    // For NV12, a shader writes 2 x 2 pixels at once: two rows of luma, and their chroma. It reads each layer
    // five times, the fifth time for chroma, and the chroma of each video once more, unless that is only
    // copied.
    const uint32_t perBlock = 5 * (layers.videos + layers.CountGraphics()) + layers.videos -
                              (program == Shader::ComposeVideoToNv12 ? 1 : 0);
    DrawnShader shader;
    shader.shader = program;
    shader.gpus = kUpTo141;
    shader.images = static_cast<uint8_t>(images);
    shader.samplers = images == 0 ? 0 : 1;
    shader.constants = true;
    shader.targets = static_cast<uint8_t>(targets);
    shader.inputs = static_cast<uint8_t>((images + 1) / 2);
    shader.vertex = VertexProgram::Layers;
    shader.samples = static_cast<uint8_t>(targets == 3 && images != 0 ? perBlock : 0);
    shader.codeOf = program == CompositionToOther(mode) ? mode : Shader::None;
    shader.mode = mode;
    return shader;
}

/// All compositions: each mode for RGB with and without gamma and for other targets, and some for NV12.
constexpr auto Compositions() {
    using enum Shader;
    std::array<DrawnShader, 77> shaders{};
    size_t next = 0;
    for (uint32_t number = NumberOf(kFirstMode); number <= NumberOf(kLastMode); ++number) {
        const Shader mode{static_cast<uint16_t>(number)};
        shaders[next++] = Composition(mode, mode);
        shaders[next++] = Composition(CompositionToOther(mode), mode);
        if (mode <= kLastBentMode) shaders[next++] = Composition(UnbentComposition(mode), mode);
    }
    shaders[next++] = Composition(ComposeVideoOverTarget, ComposeVideoOverPlane);
    shaders[next++] = Composition(ComposePlaneOverTarget, ComposePlaneUnder1);
    uint32_t number = NumberOf(ComposeVideoToNv12);
    for (const Shader mode : kCompositionsToNv12)
        shaders[next++] = Composition(Shader{static_cast<uint16_t>(number++)}, mode, 3);
    shaders[next++] = Composition(ConvertVideoToNv12, ComposeVideo, 3);
    shaders[next++] = Composition(ConvertVideoToOther, ComposeVideo);
    return shaders;
}

}  // namespace detail

inline constexpr auto kCompositionShaders = detail::Compositions();

}  // namespace programs
