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

/// Surface formats: D3DFORMAT numbers and FOURCCs.
inline constexpr uint32_t kArgb8888 = 21;
inline constexpr uint32_t kXrgb8888 = 22;
inline constexpr uint32_t kRgb565 = 23;
inline constexpr uint32_t kXrgb1555 = 24;
inline constexpr uint32_t kArgb1555 = 25;
inline constexpr uint32_t kAbgr8888 = 32;
inline constexpr uint32_t kRgb2101010 = 35;
inline constexpr uint32_t kBiased2101010 =
    Fourcc("XR10");                          ///< extended range: values below black and above white
inline constexpr uint32_t kBytes = 50;       ///< one byte for each element
inline constexpr uint32_t kBytePairs = 51;   ///< two bytes
inline constexpr uint32_t kBitstream = 156;  ///< compressed data for a decoder
inline constexpr uint32_t kNv12 = Fourcc("NV12");
inline constexpr uint32_t kYv12 = Fourcc("YV12");
inline constexpr uint32_t kYuy2 = Fourcc("YUY2");
inline constexpr uint32_t kUyvy = Fourcc("UYVY");
inline constexpr uint32_t kAyuv = Fourcc("AYUV");
inline constexpr uint32_t kP010 = Fourcc("P010");

/// One plane of a surface. An element, such as a chroma sample of NV12, covers one or more pixels.
struct SurfacePlane {
    uint32_t elementBytes = 0;
    uint32_t elementWidth = 1;
    uint32_t elementHeight = 1;
    uint64_t offset = 0;  ///< in bytes
    uint32_t pitch = 0;   ///< bytes from one row to the next
    uint32_t rows = 0;
};

/// The memory layout of a linear surface. Pitches are multiples of 256 bytes, and chroma follows luma.
struct SurfaceLayout {
    static constexpr uint32_t kPitchAlignment = 256;

    SurfaceLayout() = default;
    /// `rowStep`: the luma rows of NV12 and P010 are padded to a multiple of this before chroma begins.
    SurfaceLayout(uint32_t surfaceFormat, uint32_t surfaceWidth, uint32_t surfaceHeight,
                  uint32_t rowStep = 2);

    std::span<const SurfacePlane> Planes() const { return std::span(planes).first(planeCount); }
    uint32_t Pitch() const { return planes[0].pitch; }
    /// Size of all planes in rows of the first plane's pitch.
    uint32_t Rows() const;
    uint64_t Bytes() const { return uint64_t{Pitch()} * Rows(); }

    uint32_t format = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    size_t planeCount = 0;
    std::array<SurfacePlane, 3> planes{};
};

/// A surface's memory, for the CPU.
struct SurfaceView {
    SurfaceLayout layout;
    std::span<std::byte> bytes;

    /// A row of a plane, without padding.
    std::span<std::byte> Row(size_t plane, uint32_t row) const;
};

/// Whether all of `rect` is on the surface. Real hosts don't clip: beyond it they would access other memory.
bool LiesOn(const SurfaceLayout& surface, const mmd::HostRect& rect);

/// Fills the region of `rect` that is on the surface. The colour is a 32-bit RGB value, or Y, U and V from
/// bit 16 down.
void Fill(const SurfaceView& surface, const mmd::HostRect& rect, uint32_t color);

/// Copies and scales by nearest neighbour. Returns false if the formats differ in more than their alpha
/// channel.
bool Copy(const SurfaceView& destination, const mmd::HostRect& destinationRect, const SurfaceView& source,
          const mmd::HostRect& sourceRect);

}  // namespace sim
