#pragma once

#include "gpu/gpu_variant.h"

namespace mmd {

/// What the HEVC encoder of the decode engine needs to know of the GPU.
class SmallConfig66 {
public:
    explicit constexpr SmallConfig66(GpuVariant gpu)
        : firstFlag_(gpu == GpuVariant::Gpu130c || gpu >= GpuVariant::Gpu141a),
          tellsSwizzleMode_(gpu >= GpuVariant::Gpu141a) {}

    constexpr bool GetFirstFlag() const { return firstFlag_; }
    /// Whether the engine is told the swizzle mode of each picture.
    constexpr bool GetFlag9() const { return tellsSwizzleMode_; }

private:
    bool firstFlag_;
    bool tellsSwizzleMode_;
};

}  // namespace mmd
