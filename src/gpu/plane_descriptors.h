#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/plane_rules.h"
#include "gpu/surface_format.h"

namespace mmd {

/// Where a component of a texel comes from.
enum class ComponentSelect : uint32_t { X, Y, Z, W, Zero, One };
using ComponentSelects = std::array<ComponentSelect, 4>;
inline constexpr ComponentSelects kAllComponents{ComponentSelect::X, ComponentSelect::Y, ComponentSelect::Z,
                                                 ComponentSelect::W};

/// How the components of an element count. Codes 8 to 10 are a third way beside unsigned and signed, for
/// normalised, integer and scaled numbers.
enum class NumberKind : uint32_t {
    UnsignedNormalized = 0,
    SignedNormalized = 1,
    UnsignedScaled = 2,
    SignedScaled = 3,
    UnsignedInteger = 4,
    SignedInteger = 5,
    Srgb = 6,
    Float = 7,
    OtherNormalized = 8,
    OtherInteger = 9,
    OtherScaled = 10,
    Unset = 0xFFFFFFFF,
};

/// What a texture's numbers are to a shader, and whether they have a sign. Formats of floats ignore both.
enum class NumberClass : uint32_t { Normalized = 0, Integer = 1, Scaled = 2 };
enum class NumberSign : uint32_t { Unsigned = 0, Signed = 1, Other = 2 };

/// The order of a colour target's channels in memory. `Single` is for compute programs alone.
enum class ChannelOrder : uint32_t { Rgba = 0, Bgra = 1, Single = 2 };

/// What programs get in place of a surface: where it lies and how it is read. A buffer in a table of images
/// uses the first half of its entry.
using ImageDescriptor = std::array<uint32_t, 8>;
using BufferDescriptor = std::array<uint32_t, 4>;

struct ImageShape {
    uint64_t address = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t pitch = 0;   ///< elements; newer GPUs work it out
    uint32_t tiling = 0;  ///< tile or swizzle mode
    HwFormat format = HwFormat::None;
    NumberKind number = NumberKind::UnsignedNormalized;
    ComponentSelects selects = kAllComponents;
};
/// Empty for an image that is larger than such a descriptor can say.
std::optional<ImageDescriptor> DescribeImage(DescriptorSet set, const ImageShape& shape);

/// A stride of 0 makes one that the threads of a program share out among each other.
BufferDescriptor DescribeBuffer(uint64_t address, uint32_t stride, uint32_t records, uint32_t lastWord);

/// `Unset` when the format's numbers can't be read that way.
NumberKind TextureNumber(HwFormat format, NumberClass numberClass, NumberSign sign);

bool IsFloatFormat(HwFormat format);

/// Of a colour target: what its elements are.
uint32_t DescribeTarget(HwFormat format, NumberKind number, ChannelOrder order);

/// The form in which a pixel program hands over its colours for such a target; empty when there is none.
std::optional<uint32_t> ExportFormat(HwFormat format, NumberKind number, ChannelOrder order);

}  // namespace mmd
