/*
 * Translates surface formats and swizzle modes into names, converts between surface formats and
 * Direct3D 9 numbers, gives the element sizes of hardware formats, and sorts surface formats into
 * groups. It works from constant tables and lists, so there is no state to keep and no order of
 * calls. Input that a table doesn't have gives a fallback instead of an error: the table's first
 * name, `Invalid` or 0. Several group tests call narrower ones, so a format added to a narrow
 * group also joins the wider groups built on it.
 */
#include "gpu/surface_format.h"

#include <algorithm>
#include <array>
#include <initializer_list>

#include "mmd/decoder_names.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// Names of the formats, each at the index that is the format's number.
constexpr std::array<std::string_view, 36> kFormatNames{
    // 0 to 5
    "Invalid", "XRGB8888", "ARGB8888", "RGB565", "ARGB1555", "RGB2101010",
    // 6 to 11
    "X8", "XX88", "X32B32G32R32F", "MacroBlockData", "ResidualDifferenceData", "DeblockingData",
    // 12 to 17
    "PictureParamsData", "InverseQuantizationData", "SliceControlData", "BitStreamData", "MotionVectorBuffer",
    "FilmGrainBuffer",
    // 18 to 23
    "NV12Tiled", "NV12Stacked", "NV12", "YV12", "YUY2", "UYVY",
    // 24 to 29
    "AYUV8888", "EAPI", "Invalid", "AYUV2101010", "P010", "ARGB8888_SRGB",
    // 30 to 35
    "ABGR8888", "ABGR8888_SRGB", "RGB2101010_XR_BIAS", "R16G16B16A16F", "R32G32", "R32"};

/// Names of the swizzle modes, each at the index that is the mode's number.
constexpr std::array<std::string_view, 32> kSwizzleModeNames{
    "SwizzleModeLinear", "SwizzleMode256bS", "SwizzleMode256bD", "SwizzleMode256bR", "SwizzleMode4kZ",
    "SwizzleMode4kS",    "SwizzleMode4kD",   "SwizzleMode4kR",   "SwizzleMode64kZ",  "SwizzleMode64kS",
    "SwizzleMode64kD",   "SwizzleMode64kR",  "SwizzleModeVarZ",  "SwizzleModeVarS",  "SwizzleModeVarD",
    "SwizzleModeVarR",   "SwizzleMode64kZT", "SwizzleMode64kST", "SwizzleMode64kDT", "SwizzleMode64kRT",
    "SwizzleMode4kZX",   "SwizzleMode4kSX",  "SwizzleMode4kDX",  "SwizzleMode4kRX",  "SwizzleMode64kZX",
    "SwizzleMode64kSX",  "SwizzleMode64kDX", "SwizzleMode64kRX", "SwizzleModeVarZX", "SwizzleModeVarSX",
    "SwizzleModeVarDX",  "SwizzleModeVarRX",
};

/// A Direct3D 9 format number or FOURCC, and the surface format for it. Where several numbers have the same
/// surface format, only one of them converts back from it.
struct D3dFormat {
    uint32_t value;
    SurfaceFormat format;
    // False for numbers that are only understood as input. 20 becomes `XRGB8888`, for example,
    // which converts back to 22. 116 has no such partner, so `X32B32G32R32F` converts back to 0.
    bool convertsBack = true;
};

using enum SurfaceFormat;
constexpr uint32_t NumberOf(HostDecodeBuffer buffer) { return static_cast<uint32_t>(buffer); }

/// The Direct3D 9 formats that surfaces can have. The comments are the numbers' names there.
constexpr D3dFormat kD3dFormats[] = {
    {20, XRGB8888, /*convertsBack=*/false},        // R8G8B8
    {21, ARGB8888},                                // A8R8G8B8
    {22, XRGB8888},                                // X8R8G8B8
    {23, RGB565},                                  // R5G6B5
    {24, ARGB1555, /*convertsBack=*/false},        // X1R5G5B5
    {25, ARGB1555},                                // A1R5G5B5
    {31, RGB2101010, /*convertsBack=*/false},      // A2B10G10R10
    {32, ABGR8888},                                // A8B8G8R8
    {35, RGB2101010},                              // A2R10G10B10
    {113, R16G16B16A16F},                          // A16B16G16R16F
    {115, R32G32},                                 // G32R32F
    {116, X32B32G32R32F, /*convertsBack=*/false},  // A32B32G32R32F
    {NumberOf(HostDecodeBuffer::Parameters), PictureParamsData},
    {NumberOf(HostDecodeBuffer::Macroblocks), MacroBlockData},
    {NumberOf(HostDecodeBuffer::Residual), ResidualDifferenceData},
    {NumberOf(HostDecodeBuffer::Deblocking), DeblockingData},
    {NumberOf(HostDecodeBuffer::Matrices), InverseQuantizationData},
    {NumberOf(HostDecodeBuffer::SliceControl), SliceControlData},
    {NumberOf(HostDecodeBuffer::Bitstream), BitStreamData},
    {NumberOf(HostDecodeBuffer::MotionVectors), MotionVectorBuffer},
    {NumberOf(HostDecodeBuffer::FilmGrain), FilmGrainBuffer},
    {Fourcc("NV12"), NV12},
    {Fourcc("YV12"), YV12},
    {Fourcc("YUY2"), YUY2},
    {Fourcc("UYVY"), UYVY},
    {Fourcc("AYUV"), AYUV8888},
    {Fourcc("P010"), P010},
};

/// Size of an element, and of its widest component.
struct ElementSize {
    // 0 stands for a format without a size, which callers have to check before they divide by it.
    uint8_t bytes = 0;
    uint8_t componentBits = 0;
};

// The widest component counts, not the first one: `R5G6B5` has 6 bits for green, and `R10G10B10A2`
// has 10 despite its alpha of 2. The switch has no default; `None` and values outside the
// enumeration end at the zeros below.
constexpr ElementSize SizeOf(HwFormat format) {
    switch (format) {
        case HwFormat::None: break;
        case HwFormat::R8:
        case HwFormat::TiledLuma: return {1, 8};
        case HwFormat::R16:
        case HwFormat::R16F: return {2, 16};
        case HwFormat::R8G8:
        case HwFormat::TiledChroma: return {2, 8};
        case HwFormat::R5G6B5: return {2, 6};
        case HwFormat::A1R5G5B5: return {2, 5};
        case HwFormat::R32:
        case HwFormat::R32F: return {4, 32};
        case HwFormat::R10G10B10A2: return {4, 10};
        case HwFormat::R8G8B8A8: return {4, 8};
        case HwFormat::R16G16:
        case HwFormat::R16G16F: return {4, 16};
        case HwFormat::R32G32: return {8, 32};
        case HwFormat::R16G16B16A16:
        case HwFormat::R16G16B16A16F: return {8, 16};
        case HwFormat::R32G32B32A32:
        case HwFormat::R32G32B32A32F: return {16, 32};
    }
    return {};
}

constexpr bool IsOneOf(SurfaceFormat format, std::initializer_list<SurfaceFormat> formats) {
    return std::ranges::find(formats, format) != formats.end();
}

}  // namespace

std::string_view GetSurfaceFormatName(SurfaceFormat format) {
    const auto code = static_cast<uint32_t>(format);
    // A number past the table gets the name at index 0, "Invalid", so the result can be logged
    // without a check.
    return kFormatNames[code < kFormatNames.size() ? code : 0];
}

// A mode of 32 or more gets the name of mode 0, "SwizzleModeLinear", so the name alone doesn't
// show that a mode is unknown.
std::string_view GetSwizzleModeName(uint32_t swizzleMode) {
    return kSwizzleModeNames[swizzleMode < kSwizzleModeNames.size() ? swizzleMode : 0];
}

// Numbers that share a surface format are all accepted here: both 31 and 35 give `RGB2101010`.
SurfaceFormat SurfaceFormatFromD3dFormat(uint32_t value) {
    const auto* known = std::ranges::find(kD3dFormats, value, &D3dFormat::value);
    return known != std::end(kD3dFormats) ? known->format : Invalid;
}

// Entries that don't convert back are passed over. For `RGB2101010`, 31 comes first in the table
// but is skipped, and 35 is returned. Formats without an entry, such as `NV12Tiled`, give 0.
uint32_t SurfaceFormatToD3dFormat(SurfaceFormat format) {
    for (const D3dFormat& known : kD3dFormats)
        if (known.format == format && known.convertsBack) return known.value;
    return 0;
}

// Logs a failure and returns 0 for a format without a size, whereas `GetFormatComponentBits`
// returns its 0 silently.
uint32_t GetFormatBytesPerElement(HwFormat format) {
    const uint32_t bytes = SizeOf(format).bytes;
    if (bytes == 0) TraceFailure(TraceCategory::Surfaces);
    return bytes;
}

uint32_t GetFormatComponentBits(HwFormat format) { return SizeOf(format).componentBits; }

/// Returns how many elements of `target` take the bytes of `count` elements of `source`, rounded up.
uint32_t ConvertCountBetweenFormats(uint32_t count, HwFormat target, HwFormat source) {
    const uint32_t sourceBytes = GetFormatBytesPerElement(source);
    const uint32_t targetBytes = GetFormatBytesPerElement(target);
    // Keeps the division below from dividing by 0. Both sizes are fetched first, so each unknown
    // format has been logged by now.
    if (sourceBytes == 0 || targetBytes == 0) return 0;
    // 1920 elements of `R8G8B8A8` are 7680 bytes, and so 7680 elements of `R8`. In the other
    // direction, 5 bytes need 2 elements. The product has 32 bits: with elements of 16 bytes,
    // `count` must stay below 268435456.
    return DivideUp(count * sourceBytes, targetBytes);
}

// `NV12Tiled` and `NV12Stacked` aren't in this list, although `IsTwoPlane420` accepts them. Code
// that has to include decode targets in these layouts can't rely on this test alone.
bool IsYuv(SurfaceFormat format) { return IsOneOf(format, {NV12, YV12, YUY2, UYVY, AYUV8888, P010}); }

// The widest of four nested groups: `IsPlainRgb` lies within `IsRgbOfEightBits`, that within
// `IsWindowRgb`, and that within this one. `X32B32G32R32F` belongs to none of them.
bool IsRgb(SurfaceFormat format) {
    return IsWindowRgb(format) || IsOneOf(format, {RGB565, ARGB1555, R16G16B16A16F});
}

bool IsPlainRgb(SurfaceFormat format) { return IsOneOf(format, {XRGB8888, ARGB8888}); }

bool IsAbgr(SurfaceFormat format) { return IsOneOf(format, {ABGR8888, ABGR8888_SRGB}); }

bool IsRgbOfEightBits(SurfaceFormat format) {
    return IsPlainRgb(format) || format == ARGB8888_SRGB || IsAbgr(format);
}

bool IsWindowRgb(SurfaceFormat format) { return IsRgbOfEightBits(format) || format == RGB2101010; }

bool IsNv12Layout(SurfaceFormat format) { return IsOneOf(format, {NV12Tiled, NV12Stacked, NV12}); }

bool IsTwoPlane420(SurfaceFormat format) { return IsNv12Layout(format) || format == P010; }

// `UYVY` is left out, though it is YUV like `YUY2`.
bool IsDecodeTargetFormat(SurfaceFormat format) {
    return IsTwoPlane420(format) || IsOneOf(format, {YV12, YUY2});
}

bool IsNv12Yuy2OrP010(SurfaceFormat format) { return IsOneOf(format, {NV12, YUY2, P010}); }

// Accepts `NV12Tiled` but not `NV12Stacked`, which is the only difference from `IsTwoPlane420`.
// `IsNv12Yuy2OrP010` accepts neither of the two.
bool IsNv12OrP010(SurfaceFormat format) { return IsOneOf(format, {NV12Tiled, NV12, P010}); }

// True for formats whose chroma has fewer samples than their luma, whether they have two planes,
// three or one.
bool IsSubsampled(SurfaceFormat format) {
    return IsTwoPlane420(format) || format == YV12 || IsPacked(format);
}

}  // namespace mmd
