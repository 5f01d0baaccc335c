#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "mmd/host_records.h"

namespace sim {

constexpr uint32_t Fourcc(const char (&text)[5]) {
    return static_cast<uint32_t>(text[0]) | static_cast<uint32_t>(text[1]) << 8 |
           static_cast<uint32_t>(text[2]) << 16 | static_cast<uint32_t>(text[3]) << 24;
}

/// Formats of application surfaces: Direct3D 9 numbers and FOURCCs.
inline constexpr uint32_t kArgb8888 = 21;
inline constexpr uint32_t kXrgb8888 = 22;
inline constexpr uint32_t kRgb565 = 23;
inline constexpr uint32_t kXrgb1555 = 24;
inline constexpr uint32_t kArgb1555 = 25;
inline constexpr uint32_t kAbgr8888 = 32;
inline constexpr uint32_t kRgb2101010 = 35;
inline constexpr uint32_t kBiased2101010 = Fourcc("XR10");  ///< with room beyond black and white
inline constexpr uint32_t kBytes = 50;
inline constexpr uint32_t kBytePairs = 51;
inline constexpr uint32_t kBitstream = 156;
inline constexpr uint32_t kNv12 = Fourcc("NV12");
inline constexpr uint32_t kYv12 = Fourcc("YV12");
inline constexpr uint32_t kYuy2 = Fourcc("YUY2");
inline constexpr uint32_t kUyvy = Fourcc("UYVY");
inline constexpr uint32_t kAyuv = Fourcc("AYUV");
inline constexpr uint32_t kP010 = Fourcc("P010");

/// One plane of a surface. An element covers one or more pixels.
struct SurfacePlane {
    uint32_t elementBytes = 0;
    uint32_t elementWidth = 1;
    uint32_t elementHeight = 1;
    uint64_t offset = 0;
    uint32_t pitch = 0;
    uint32_t rows = 0;
};

/// Where the pixels of a linear surface lie. Rows begin at multiples of 256 bytes, and chroma follows luma.
struct SurfaceLayout {
    static constexpr uint32_t kPitchAlignment = 256;

    SurfaceLayout() = default;
    /// `rowStep`: the chroma of two planes lies behind a multiple of so many rows.
    SurfaceLayout(uint32_t surfaceFormat, uint32_t surfaceWidth, uint32_t surfaceHeight,
                  uint32_t rowStep = 2);

    std::span<const SurfacePlane> Planes() const { return std::span(planes).first(planeCount); }
    uint32_t Pitch() const { return planes[0].pitch; }
    /// Rows of the first plane's pitch that the whole surface takes.
    uint32_t Rows() const;
    uint64_t Bytes() const { return uint64_t{Pitch()} * Rows(); }

    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    size_t planeCount = 0;
    std::array<SurfacePlane, 3> planes{};
};

/// A surface as the CPU sees it.
struct SurfaceView {
    SurfaceLayout layout;
    std::span<std::byte> bytes;

    /// The bytes of a row of a plane, without what pads it.
    std::span<std::byte> Row(size_t plane, uint32_t row) const;
};

/// Hosts don't clip: what lies beyond a surface is other memory.
bool LiesOn(const SurfaceLayout& surface, const mmd::HostRect& rect);

/// Fills what of `rect` lies on the surface. The colour is a word of 32-bit RGB, or Y, U and V from bit 16
/// down.
void Fill(const SurfaceView& surface, const mmd::HostRect& rect, uint32_t color);

/// Copies the nearest samples; false when the formats differ in more than the alpha channel.
bool Copy(const SurfaceView& destination, const mmd::HostRect& destinationRect, const SurfaceView& source,
          const mmd::HostRect& sourceRect);

}  // namespace sim
