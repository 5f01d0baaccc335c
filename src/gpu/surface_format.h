#pragma once

#include <cstdint>
#include <string_view>

namespace mmd {

/// The contents of a whole surface. Codes 9 to 17 are the buffers in which an application hands a decoder its
/// input.
enum class SurfaceFormat : uint32_t {
    Invalid = 0,
    XRGB8888 = 1,
    ARGB8888 = 2,
    RGB565 = 3,
    ARGB1555 = 4,
    RGB2101010 = 5,
    X8 = 6,
    XX88 = 7,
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
    NV12Tiled = 18,    ///< decode target in the decode engine's own tiling
    NV12Stacked = 19,  ///< decode target whose fields lie one after the other
    NV12 = 20,
    YV12 = 21,
    YUY2 = 22,
    UYVY = 23,
    AYUV8888 = 24,
    EAPI = 25,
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

/// One element of a plane as the GPU's engines see it.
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
    TiledLuma = 41,
    TiledChroma = 42,
    R16G16 = 48,
    R32G32 = 49,
    R16F = 50,
    R16G16F = 51,
};

/// Host codes for "not tiled by this scheme".
inline constexpr uint32_t kNoTileMode = 18;
inline constexpr uint32_t kNoSwizzleMode = 32;

std::string_view GetSurfaceFormatName(SurfaceFormat format);
std::string_view GetSwizzleModeName(uint32_t swizzleMode);

/// From a Direct3D 9 format number or a FOURCC, and back; what has no counterpart gives Invalid and 0.
SurfaceFormat SurfaceFormatFromD3dFormat(uint32_t value);
uint32_t SurfaceFormatToD3dFormat(SurfaceFormat format);

/// 0 for an element format without a size.
uint32_t GetFormatBytesPerElement(HwFormat format);
uint32_t GetFormatComponentBits(HwFormat format);
/// The elements of `target` that cover `count` elements of `source`.
uint32_t ConvertCountBetweenFormats(uint32_t count, HwFormat target, HwFormat source);

/// What applications hand decoders: no picture.
constexpr bool IsDecoderInput(SurfaceFormat format) {
    return format >= SurfaceFormat::MacroBlockData && format <= SurfaceFormat::FilmGrainBuffer;
}
bool IsYuv(SurfaceFormat format);
bool IsRgb(SurfaceFormat format);
/// Four bytes, blue first.
bool IsPlainRgb(SurfaceFormat format);
/// Four bytes, red first.
bool IsAbgr(SurfaceFormat format);
/// Either of these.
bool IsRgbOfEightBits(SurfaceFormat format);
/// What a desktop's windows hold: those, or ten bits.
bool IsWindowRgb(SurfaceFormat format);
bool IsNv12Layout(SurfaceFormat format);
bool IsTwoPlane420(SurfaceFormat format);
bool IsDecodeTargetFormat(SurfaceFormat format);
bool IsNv12Yuy2OrP010(SurfaceFormat format);
bool IsNv12OrP010(SurfaceFormat format);
/// Pairs of pixels that share their chroma.
constexpr bool IsPacked(SurfaceFormat format) {
    return format == SurfaceFormat::YUY2 || format == SurfaceFormat::UYVY;
}

constexpr uint32_t Fourcc(const char (&text)[5]) {
    return static_cast<uint32_t>(text[0]) | static_cast<uint32_t>(text[1]) << 8 |
           static_cast<uint32_t>(text[2]) << 16 | static_cast<uint32_t>(text[3]) << 24;
}

}  // namespace mmd
