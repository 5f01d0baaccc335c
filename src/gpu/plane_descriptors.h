#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/plane_rules.h"
#include "gpu/surface_format.h"

namespace mmd {

/// Where a program finds a component of a texel: in a component of the element, of which X is the first in
/// memory, or nowhere, so that it reads the constant 0 or 1.
enum class ComponentSelect : uint32_t { X, Y, Z, W, Zero, One };
using ComponentSelects = std::array<ComponentSelect, 4>;
inline constexpr ComponentSelects kAllComponents{ComponentSelect::X, ComponentSelect::Y, ComponentSelect::Z,
                                                 ComponentSelect::W};

/// What the components of an element mean: numbers from 0 or -1 to 1 (normalised), integers, or integers that
/// programs get as floats (scaled). Besides unsigned and signed numbers, the GPU has a third form of each,
/// the `Other` ones; what they are isn't known.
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

/// How a program gets a texture's components, and whether they have a sign. Formats of floats ignore both.
enum class NumberClass : uint32_t { Normalized = 0, Integer = 1, Scaled = 2 };
enum class NumberSign : uint32_t { Unsigned = 0, Signed = 1, Other = 2 };

/// The order of a colour target's components in memory. `Single` has only one, and is for compute programs.
enum class ChannelOrder : uint32_t { Rgba = 0, Bgra = 1, Single = 2 };

/// What the GPU needs to access an image or a buffer: its address, size and format. Where a descriptor of a
/// buffer stands in place of one of an image, it fills the first half.
using ImageDescriptor = std::array<uint32_t, 8>;
using BufferDescriptor = std::array<uint32_t, 4>;

/// What a descriptor of an image is made of.
struct ImageShape {
    uint64_t address = 0;
    uint32_t width = 0;  ///< in texels, as `height`
    uint32_t height = 0;
    uint32_t pitch = 0;   ///< texels from one row to the next; from family 143 on, the GPU works it out
    uint32_t tiling = 0;  ///< the tile mode or, from family 141 on, the swizzle mode
    HwFormat format = HwFormat::None;
    NumberKind number = NumberKind::UnsignedNormalized;
    ComponentSelects selects = kAllComponents;
};
/// Returns the image's descriptor, or nothing if the image is too large for one.
std::optional<ImageDescriptor> DescribeImage(DescriptorSet set, const ImageShape& shape);

/// Describes a buffer of `records` elements, or bytes on some GPUs, which are `stride` bytes apart. A stride
/// of 0 makes a buffer of which each thread has a share. `lastWord` is the descriptor's last dword
/// (`PlaneRules`).
BufferDescriptor DescribeBuffer(uint64_t address, uint32_t stride, uint32_t records, uint32_t lastWord);

/// Returns the kind of number by which the GPU reads such a texture, or `Unset` if it can't.
NumberKind TextureNumber(HwFormat format, NumberClass numberClass, NumberSign sign);

bool IsFloatFormat(HwFormat format);

/// Returns the register value that tells a colour target's format.
uint32_t DescribeTarget(HwFormat format, NumberKind number, ChannelOrder order);

/// Returns the GPU's code for the form in which a pixel program has to output colours for such a target, or
/// nothing if there is none.
std::optional<uint32_t> ExportFormat(HwFormat format, NumberKind number, ChannelOrder order);

}  // namespace mmd
