#pragma once

#include <cstdint>

namespace mmd {

/// Vertex element formats, with Direct3D 9's numbers. N (normalized): integers as fractions of the largest.
enum class VertexType : uint32_t {
    Float1 = 0,
    Float2 = 1,
    Float3 = 2,
    Float4 = 3,
    Color = 4,  ///< four bytes, blue first
    UByte4 = 5,
    Short2 = 6,
    Short4 = 7,
    UByte4N = 8,
    Short2N = 9,
    Short4N = 10,
    UShort2N = 11,
    UShort4N = 12,
    UDec3 = 13,
    Dec3N = 14,
    Half2 = 15,
    Half4 = 16,
};

/// Where one input of a vertex program lies: element i of a layout is for input i.
struct VertexElement {
    uint32_t buffer = 0;  ///< index among the bound vertex buffers
    VertexType type = VertexType::Float1;
    uint32_t offset = 0;  ///< bytes from the start of a vertex
};

}  // namespace mmd
