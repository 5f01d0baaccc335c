#pragma once

#include <cstdint>

#include "gpu/gpu_variant.h"

namespace mmd {

/// The generations of image descriptors and colour targets, each named after its first family.
enum class DescriptorSet : uint8_t { From110, From141, From143 };

/// What the last word of a buffer descriptor says besides the components, and how the buffer's length counts.
struct BufferForm {
    uint32_t lastWord = 0;
    bool countsStrides = false;  ///< else bytes
};

/// How a JPEG engine is programmed.
enum class JpegSet : uint8_t { None, From130, From130c, From141, From142a, From142b };

/// What tells the planes of one GPU from those of another.
struct PlaneRules {
    DescriptorSet descriptors = DescriptorSet::From110;
    BufferForm writable;
    bool tellsElementSize = false;
    BufferForm constants;
    BufferForm vertexConstants;
    uint32_t threadMemoryLastWord = 0;
    uint32_t verticesLastWord = 0;
    uint32_t syncControl = 0;  ///< which caches hold what programs write
    uint32_t syncDword = 0;
    JpegSet jpeg = JpegSet::None;
    bool newEngines = false;  ///< from family 142 on other kinds of engines decode

    static const PlaneRules& Of(GpuVariant gpu);
};

}  // namespace mmd
