#pragma once

#include <cstdint>
#include <string_view>

namespace mmd {

/// What a surface contains. Formats 9 to 17 are buffers with an application's input for a decoder.
enum class SurfaceFormat : uint32_t {
    Invalid = 0,
    XRGB8888 = 1,
    ARGB8888 = 2,
    RGB565 = 3,
    ARGB1555 = 4,
    RGB2101010 = 5,
    X8 = 6,    ///< elements of one byte, for data of any kind
    XX88 = 7,  ///< elements of two bytes
    X32B32G32R32F = 8,
    MacroBlockData = 9,
    ResidualDifferenceData = 10,
    DeblockingData = 11,
    PictureParamsData = 12,
    InverseQuantizationData = 13,
    SliceControlData = 14,
    BitStreamData = 15,
    MotionVectorBuffer = 16,
    FilmGrainBuffer = 17,
    NV12Tiled = 18,    ///< a decode target in the decode engine's own tiling
    NV12Stacked = 19,  ///< a decode target whose fields follow each other in memory
    NV12 = 20,
    YV12 = 21,
    YUY2 = 22,
    UYVY = 23,
    AYUV8888 = 24,
    EAPI = 25,  ///< only has a number and a FOURCC; no surface is made in this format
    AYUV2101010 = 27,
    P010 = 28,
    ARGB8888_SRGB = 29,
    ABGR8888 = 30,
    ABGR8888_SRGB = 31,
    RGB2101010_XR_BIAS = 32,
    R16G16B16A16F = 33,
    R32G32 = 34,
    R32 = 35,
};

/// The elements of a plane, as GPU programs and engines read them.
enum class HwFormat : uint32_t {
    None = 0,
    R8 = 1,
    R16 = 5,
    R8G8 = 7,
    R5G6B5 = 8,
    A1R5G5B5 = 10,
    R32 = 13,
    R32F = 14,
    R10G10B10A2 = 25,
    R8G8B8A8 = 26,
    R16G16B16A16 = 31,
    R16G16B16A16F = 32,
    R32G32B32A32 = 34,
    R32G32B32A32F = 35,
    TiledLuma = 41,    ///< bytes of luma in the decode engine's own tiling
    TiledChroma = 42,  ///< pairs of chroma bytes in that tiling
    R16G16 = 48,
    R32G32 = 49,
    R16F = 50,
    R16G16F = 51,
};

/// The host's codes for memory that isn't tiled by a tile mode, or by a swizzle mode.
inline constexpr uint32_t kNoTileMode = 18;
inline constexpr uint32_t kNoSwizzleMode = 32;

std::string_view GetSurfaceFormatName(SurfaceFormat format);
std::string_view GetSwizzleModeName(uint32_t swizzleMode);

/// Convert from and to the number of a Direct3D 9 format, which may be a FOURCC. Others give `Invalid` or 0.
SurfaceFormat SurfaceFormatFromD3dFormat(uint32_t value);
uint32_t SurfaceFormatToD3dFormat(SurfaceFormat format);

/// Bytes of an element. 0, and logged, for a format without a size.
uint32_t GetFormatBytesPerElement(HwFormat format);
/// Bits of the element's widest component.
uint32_t GetFormatComponentBits(HwFormat format);
/// Returns how many elements of `target` take at least as many bytes as `count` elements of `source`.
uint32_t ConvertCountBetweenFormats(uint32_t count, HwFormat target, HwFormat source);

/// Whether the surface is a buffer with a decoder's input, not a picture.
constexpr bool IsDecoderInput(SurfaceFormat format) {
    return format >= SurfaceFormat::MacroBlockData && format <= SurfaceFormat::FilmGrainBuffer;
}
bool IsYuv(SurfaceFormat format);
bool IsRgb(SurfaceFormat format);
/// 8-bit RGB with blue in the first byte.
bool IsPlainRgb(SurfaceFormat format);
/// 8-bit RGB with red in the first byte.
bool IsAbgr(SurfaceFormat format);
/// 8-bit RGB in either order.
bool IsRgbOfEightBits(SurfaceFormat format);
/// The formats of desktop windows: 8-bit RGB, or RGB with ten bits for each component.
bool IsWindowRgb(SurfaceFormat format);
bool IsNv12Layout(SurfaceFormat format);
bool IsTwoPlane420(SurfaceFormat format);
bool IsDecodeTargetFormat(SurfaceFormat format);
bool IsNv12Yuy2OrP010(SurfaceFormat format);
bool IsNv12OrP010(SurfaceFormat format);
/// YUV in 4:2:0 or 4:2:2.
bool IsSubsampled(SurfaceFormat format);
/// Packed 4:2:2, in which an element is a pair of pixels.
constexpr bool IsPacked(SurfaceFormat format) {
    return format == SurfaceFormat::YUY2 || format == SurfaceFormat::UYVY;
}

constexpr uint32_t Fourcc(const char (&text)[5]) {
    return static_cast<uint32_t>(text[0]) | static_cast<uint32_t>(text[1]) << 8 |
           static_cast<uint32_t>(text[2]) << 16 | static_cast<uint32_t>(text[3]) << 24;
}

}  // namespace mmd
