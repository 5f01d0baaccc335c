#include "frontend/d3d11/dxx_formats.h"

#include <algorithm>
#include <iterator>

namespace mmd {
namespace {

/// A DXGI format number, and the surface format that it becomes.
struct DxgiFormat {
    uint32_t value;
    SurfaceFormat format;
    bool isMain = true;  ///< `SurfaceFormatToDxgi` turns `format` into this number
};

using enum SurfaceFormat;
constexpr DxgiFormat kDxgiFormats[] = {
    {2, X32B32G32R32F},                  // R32G32B32A32_FLOAT
    {10, R16G16B16A16F},                 // R16G16B16A16_FLOAT
    {15, SurfaceFormat::R32G32, false},  // R32G32_TYPELESS
    {16, SurfaceFormat::R32G32, false},  // R32G32_FLOAT
    {17, SurfaceFormat::R32G32},         // R32G32_UINT
    {18, SurfaceFormat::R32G32, false},  // R32G32_SINT
    {24, RGB2101010},                    // R10G10B10A2_UNORM
    {28, ABGR8888},                      // R8G8B8A8_UNORM
    {29, ABGR8888_SRGB},                 // R8G8B8A8_UNORM_SRGB
    {42, SurfaceFormat::R32, false},     // R32_UINT
    {49, XX88},                          // R8G8_UNORM
    {61, X8},                            // R8_UNORM
    {87, ARGB8888},                      // B8G8R8A8_UNORM
    {88, XRGB8888},                      // B8G8R8X8_UNORM
    {89, RGB2101010_XR_BIAS},            // R10G10B10_XR_BIAS_A2_UNORM
    {91, ARGB8888_SRGB},                 // B8G8R8A8_UNORM_SRGB
    {100, AYUV8888},
    {103, NV12},
    {104, P010},
    {106, NV12, false},  // 420_OPAQUE
    {107, YUY2},
};

/// By `DxxBufferInfo::type`, which counts from 1: 1 is `PictureParamsData`.
constexpr SurfaceFormat kDecoderBuffers[] = {
    Invalid,
    PictureParamsData,
    MacroBlockData,
    ResidualDifferenceData,
    DeblockingData,
    InverseQuantizationData,
    SliceControlData,
    BitStreamData,
    MotionVectorBuffer,
    FilmGrainBuffer,
};

}  // namespace

SurfaceFormat SurfaceFormatFromDxgi(uint32_t value) {
    const auto row = std::ranges::find(kDxgiFormats, value, &DxgiFormat::value);
    return row == std::end(kDxgiFormats) ? Invalid : row->format;
}

uint32_t SurfaceFormatToDxgi(SurfaceFormat format) {
    const auto row = std::ranges::find_if(
        kDxgiFormats, [format](const DxgiFormat& each) { return each.isMain && each.format == format; });
    return row == std::end(kDxgiFormats) ? 0 : row->value;
}

SurfaceFormat SurfaceFormatFromDecoderBuffer(uint32_t type) {
    return type < std::size(kDecoderBuffers) ? kDecoderBuffers[type] : Invalid;
}

uint32_t DecoderBufferFromSurfaceFormat(SurfaceFormat format) {
    const auto kind = std::ranges::find(kDecoderBuffers, format);
    return kind == std::end(kDecoderBuffers) ? 0 : static_cast<uint32_t>(kind - kDecoderBuffers);
}

}  // namespace mmd
