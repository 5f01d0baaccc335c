#pragma once

#include <cstdint>

#include "gpu/gpu_variant.h"

namespace mmd {

/// Generations of image descriptors and colour targets, each named after its first GPU family.
enum class DescriptorSet : uint8_t { From110, From141, From143 };

/// How a kind of buffer is described: the last dword of its descriptor, without the element size, and in what
/// the length counts.
struct BufferForm {
    uint32_t lastWord = 0;
    bool countsStrides = false;  ///< else it counts bytes
};

/// Generations of JPEG engines, each named after the first GPU that has it.
enum class JpegSet : uint8_t { None, From130, From130c, From141, From142a, From142b };

/// How the descriptors and engines of one GPU variant differ from those of others.
struct PlaneRules {
    DescriptorSet descriptors = DescriptorSet::From110;
    BufferForm writable;                ///< buffers that programs write
    bool tellsElementSize = false;      ///< their descriptors have the element size
    BufferForm constants;               ///< of pixel and compute programs
    BufferForm vertexConstants;         ///< of vertex programs
    uint32_t threadMemoryLastWord = 0;  ///< for memory that threads share out
    uint32_t verticesLastWord = 0;
    uint32_t syncControl = 0;  ///< the caches in which programs' output may be
    uint32_t syncDword = 0;    ///< where the cache flush has the address, counted in dwords
    JpegSet jpeg = JpegSet::None;
    bool newEngines = false;  ///< from family 142 on, other engines decode

    static const PlaneRules& Of(GpuVariant gpu);
};

}  // namespace mmd
