#pragma once

#include <cstdint>

#include "programs/list.h"
#include "programs/shaders/names.h"

namespace programs {

/// GPUs that have the same programs.
enum ShaderGpus : uint8_t {
    k110 = 1,  // families 110 and 120
    k125 = 2,
    k130 = 4,  // families 130 and 135
    k130c = 8,
    k141 = 16,  // families 141 and 142
    k143a = 32,
    k143b = 64,  // later revisions of family 143, and family 146

    kUpTo125 = k110 | k125,
    kFrom130 = k130 | k130c | k141,
    kUpTo130 = kUpTo125 | k130 | k130c,
    kUpTo141 = kUpTo130 | k141,
};

/// How a program reads the vertices of a draw.
enum class VertexProgram : uint8_t {
    Quad = 1,
    PlacedQuad = 2,  // tells the pixel's place in the target too
    SixCorners = 3,  // positions and two textures in six constants
    Layers = 4,      // from a buffer: a position and a place in each of seven layers
};

/// What a pixel program learns about its pixel besides its inputs.
enum class PixelPlace : uint32_t { None = 2, Row = 514, RowAndColumn = 770 };

/// A program that draws.
struct DrawnShader {
    Shader shader{};
    uint8_t gpus = 0;
    uint8_t images = 0;
    uint8_t samplers = 0;  // images behind the last one use that
    bool constants = false;
    uint8_t targets = 1;
    uint8_t inputs = 1;
    PixelPlace place = PixelPlace::None;
    VertexProgram vertex = VertexProgram::Quad;
    uint8_t samples = 0;  // taken of all images together; 0: one of each
    Shader codeOf{};      // whose code it runs, unless it has its own
    Shader mode{};        // of a composition: tells its layers
};

/// How the resources of a compute program reach its registers.
enum class ComputeLayout : uint8_t { C1, C2, C3, C4, C5, C6, C7 };

struct ComputeShader {
    Shader shader{};
    uint8_t gpus = 0;
    ComputeLayout layout{};
    uint16_t threadsAcross = 1;  // in a group
    uint16_t threadsDown = 1;
    uint32_t localBytes = 0;
    List<uint8_t, 8> slots;  // of the resources that its pass binds, in this order
    uint32_t scratchDwords = 0;
    bool passSetsLocalBytes = false;  // so the program itself asks for none
};

}  // namespace programs
