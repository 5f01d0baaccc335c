#pragma once

#include <cstdint>

#include "gpu/gpu_variant.h"

namespace mmd {

/// Generations of image descriptors and colour targets, each named after its first GPU family.
enum class DescriptorSet : uint8_t { From110, From141, From143 };

/// How descriptors describe a kind of buffer.
struct BufferForm {
    uint32_t lastWord = 0;       ///< the descriptor's last dword, without an element size
    bool countsStrides = false;  ///< the buffer's length is a number of strides; else, of bytes
};

/// Generations of JPEG engines, each named after the first GPU that has it.
enum class JpegSet : uint8_t { None, From130, From130c, From141, From142a, From142b };

/// How the descriptors and engines of one GPU variant differ from those of others.
struct PlaneRules {
    DescriptorSet descriptors = DescriptorSet::From110;
    BufferForm writable;                ///< buffers that programs write
    bool tellsElementSize = false;      ///< the last dword of writable buffers also has the element size
    BufferForm constants;               ///< of pixel and compute programs
    BufferForm vertexConstants;         ///< of vertex programs
    uint32_t threadMemoryLastWord = 0;  ///< the last dword for scratch memory of threads
    uint32_t verticesLastWord = 0;      ///< the last dword for buffers of vertices
    uint32_t syncControl = 0;           ///< the GPU's bits for the caches in which programs' output may be
    /// The `Relocation::lowDword` that the host expects before a flush of these caches. Up to family 135,
    /// it's the dword with the address, on later GPUs a higher number.
    uint32_t syncDword = 0;
    JpegSet jpeg = JpegSet::None;
    bool newEngines = false;  ///< `EngineKind::NewDecode` and `NewJpeg` decode, from family 142 on

    static const PlaneRules& Of(GpuVariant gpu);
};

}  // namespace mmd
