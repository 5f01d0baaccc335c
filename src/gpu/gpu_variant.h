#pragma once

#include <cstdint>
#include <optional>

namespace mmd {

/// The GPUs that the library tells apart: a family, and within it a range of revisions.
enum class GpuVariant : uint8_t {
    Gpu110a,
    Gpu110b,
    Gpu110c,
    Gpu120a,
    Gpu120b,
    Gpu125a,
    Gpu125b,
    Gpu130a,
    Gpu130b,
    Gpu130c,
    Gpu135a,
    Gpu135b,
    Gpu135c,
    Gpu141a,
    Gpu141b,
    Gpu142a,
    Gpu142b,
    Gpu143a,
    Gpu143b,
    Gpu143c,
    Gpu146,
};

/// Empty for a GPU that the library doesn't drive. An unknown revision of a known family is traced.
std::optional<GpuVariant> FindGpuVariant(uint32_t family, uint32_t revision);

}  // namespace mmd
