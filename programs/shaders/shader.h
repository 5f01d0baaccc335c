#pragma once

#include <cstdint>

#include "programs/list.h"
#include "programs/shaders/names.h"

namespace programs {

/// Groups of GPU families that run the same shaders. In the names, `a` to `c` are revisions of a family.
enum ShaderGpus : uint8_t {
    k110 = 1,  // and family 120
    k125 = 2,
    k130 = 4,    // and family 135
    k130c = 8,   // late revisions of family 130
    k141 = 16,   // and family 142
    k143a = 32,  // the first revisions of family 143
    k143b = 64,  // its later ones, and family 146

    kUpTo125 = k110 | k125,
    kFrom130 = k130 | k130c | k141,
    kUpTo130 = kUpTo125 | k130 | k130c,
    kUpTo141 = kUpTo130 | k141,
};

/// The vertex programs with which shaders are drawn.
enum class VertexProgram : uint8_t {
    Quad = 1,        // a rectangle
    PlacedQuad = 2,  // the same, and tells the shader the pixel's position in the target
    SixCorners = 3,  // reads positions and coordinates in two images from six constants
    Layers = 4,      // reads vertices from a buffer: a position, and coordinates in each of seven layers
};

/// Which of its position's coordinates a pixel shader reads, besides its inputs: values of a register.
enum class PixelPlace : uint32_t { None = 2, Row = 514, RowAndColumn = 770 };

/// A pixel shader, with all that tools/progpack needs to pack it for the GPUs.
struct DrawnShader {
    Shader shader{};
    uint8_t gpus = 0;        // `ShaderGpus` that run it
    uint8_t images = 0;      // that it reads
    uint8_t samplers = 0;    // if there are fewer than images, the last one is for the rest
    bool constants = false;  // whether it reads any
    uint8_t targets = 1;     // render targets
    uint8_t inputs = 1;      // interpolated coordinates from the vertex program
    PixelPlace place = PixelPlace::None;
    VertexProgram vertex = VertexProgram::Quad;
    uint8_t samples = 0;  // texels that it reads of all images together; 0: one of each
    Shader codeOf{};      // the shader whose code it runs; `None`: its own
    Shader mode{};        // of a composition: its layers (`LayersOf`)
};

/// In which user registers a compute shader finds its resources. tools/progpack has each layout.
enum class ComputeLayout : uint8_t { C1, C2, C3, C4, C5, C6, C7 };

/// A compute shader for some GPUs. GPUs can have different variants of the same shader.
struct ComputeShader {
    Shader shader{};
    uint8_t gpus = 0;
    ComputeLayout layout{};
    uint16_t threadsAcross = 1;  // of a group, horizontally and vertically
    uint16_t threadsDown = 1;
    uint32_t localBytes = 0;     // memory that a group shares
    List<uint8_t, 8> slots;      // numbers of the buffers that it reads and writes, in the order of its pass
    uint32_t scratchDwords = 0;  // memory of each thread
    bool passSetsLocalBytes = false;  // so the program itself asks for none
};

}  // namespace programs
