#pragma once

#include <cstdint>
#include <optional>

namespace mmd {

/// The GPU generations that the library distinguishes: a family, and a letter for a range of revisions.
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
    Newest = Gpu146,  ///< with which the tables of variants end
};

/// Returns the variant of a GPU, or nothing if the library doesn't support it. An unknown revision of a known
/// family is logged.
std::optional<GpuVariant> FindGpuVariant(uint32_t family, uint32_t revision);

}  // namespace mmd
