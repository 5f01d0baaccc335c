#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "gpu/plane_descriptors.h"
#include "gpu/surface_format.h"

namespace mmd::compute {

/// Which channels an image has and in which order they lie in memory. Applications know these numbers.
enum class ChannelOrder : uint32_t {
    R = 0x10B0,
    A = 0x10B1,
    RG = 0x10B2,
    RA = 0x10B3,
    RGB = 0x10B4,
    RGBA = 0x10B5,
    BGRA = 0x10B6,
    ARGB = 0x10B7,
    Intensity = 0x10B8,
    Luminance = 0x10B9,
    Rx = 0x10BA,
    RGx = 0x10BB,
    RGBx = 0x10BC,
    Nv12 = 0x20001,  ///< whole video surfaces, from here on
    Yuy2 = 0x20002,
    P010 = 0x20003,
};

enum class ChannelType : uint32_t {
    SnormInt8 = 0x10D0,
    SnormInt16 = 0x10D1,
    UnormInt8 = 0x10D2,
    UnormInt16 = 0x10D3,
    UnormShort565 = 0x10D4,
    UnormShort555 = 0x10D5,
    UnormInt101010 = 0x10D6,
    SignedInt8 = 0x10D7,
    SignedInt16 = 0x10D8,
    SignedInt32 = 0x10D9,
    UnsignedInt8 = 0x10DA,
    UnsignedInt16 = 0x10DB,
    UnsignedInt32 = 0x10DC,
    HalfFloat = 0x10DD,
    Float = 0x10DE,
};

/// One element of an image. Applications hand it over in this form.
struct ImageFormat {
    ChannelOrder order{};
    ChannelType type{};

    bool operator==(const ImageFormat&) const = default;
};
static_assert(sizeof(ImageFormat) == 8);

/// Bytes; 0 for what is no format. Of the video surfaces: one element of luma, or of packed pixels.
uint32_t ChannelTypeSize(ChannelType type);
uint32_t ImageElementSize(const ImageFormat& format);

/// A format in which an application may create images, and the surface behind them.
struct SupportedFormat {
    ImageFormat format;
    SurfaceFormat surface{};
};
std::span<const SupportedFormat> SupportedFormats();

/// How the GPU's programs read such elements. Empty for formats that they can't read.
struct ElementView {
    HwFormat format = HwFormat::None;
    NumberKind number{};
    ComponentSelects selects{};
};
std::optional<ElementView> FindElementView(const ImageFormat& format);

/// Whether a plane's elements can have their channels in this order, and which one is usual.
bool IsOrderOf(HwFormat format, ChannelOrder order);
std::optional<ChannelOrder> FindUsualOrder(HwFormat format);

}  // namespace mmd::compute
