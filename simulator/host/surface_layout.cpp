/*
 * Computes where the planes of a linear surface lie in memory, and fills and copies rectangles
 * there with the CPU. The constructor of `SurfaceLayout` takes element sizes from a table of
 * formats and stacks the planes one after another. `Fill` and `Copy` then work plane by plane:
 * `ElementRect` clips a pixel rectangle and converts it to elements, and `SurfaceView::Row` finds
 * the bytes.
 */
#include "simulator/host/surface_layout.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace sim {
namespace {

// The sum must fit in 32 bits. For example, 1920 in units of 256 gives 2175 / 256 * 256 = 2048.
constexpr uint32_t RoundUp(uint32_t value, uint32_t unit) { return (value + unit - 1) / unit * unit; }

/// An element of a plane: its size in bytes, and how many pixels it covers horizontally and vertically.
struct PlaneShape {
    uint32_t bytes = 0;
    uint32_t width = 1;
    uint32_t height = 1;
};

/// The planes of a format. Formats that aren't listed have four bytes for each pixel.
struct FormatShape {
    uint32_t format;
    std::array<PlaneShape, 3> planes;
};
// Planes that a format doesn't have keep an element size of 0, which marks the end of its list.
// The four-byte entry has to stay last, because `PlanesOf` falls back on it.
constexpr FormatShape kShapes[] = {
    {kNv12, {{{1, 1, 1}, {2, 2, 2}}}},
    {kP010, {{{2, 1, 1}, {4, 2, 2}}}},
    {kYv12, {{{1, 1, 1}, {1, 2, 2}, {1, 2, 2}}}},
    {kYuy2, {{{4, 2, 1}}}},
    {kUyvy, {{{4, 2, 1}}}},
    {kBytes, {{{1, 1, 1}}}},
    {kBytePairs, {{{2, 1, 1}}}},
    {kRgb565, {{{2, 1, 1}}}},
    {kXrgb1555, {{{2, 1, 1}}}},
    {kArgb1555, {{{2, 1, 1}}}},
    {113, {{{8, 1, 1}}}},   // D3DFMT_A16B16G16R16F
    {115, {{{8, 1, 1}}}},   // D3DFMT_G32R32F
    {116, {{{16, 1, 1}}}},  // D3DFMT_A32B32G32R32F
    {kXrgb8888, {{{4, 1, 1}}}},
};

std::span<const PlaneShape> PlanesOf(uint32_t format) {
    const FormatShape* shape = std::ranges::find(kShapes, format, &FormatShape::format);
    if (shape == std::end(kShapes)) --shape;
    // Stops at the first plane of 0 bytes: two planes for NV12, and all three for YV12.
    const auto end = std::ranges::find(shape->planes, 0u, &PlaneShape::bytes);
    return {shape->planes.begin(), end};
}

using Element = std::array<uint8_t, 4>;

/// An element of a plane in this colour; longer elements repeat these four bytes.
Element ElementOf(uint32_t format, size_t plane, uint32_t color) {
    // For RGB formats the same three bytes are red, green and blue. The default case below stores
    // them from the lowest byte up, so 0xFF102030 becomes 30 20 10 FF.
    const auto y = static_cast<uint8_t>(color >> 16);
    const auto u = static_cast<uint8_t>(color >> 8);
    const auto v = static_cast<uint8_t>(color);
    switch (format) {
        case kNv12: return plane == 0 ? Element{y} : Element{u, v};
        // Samples of P010 are 16-bit little-endian numbers with their value in the high bits, so
        // each 8-bit value follows a zero byte.
        case kP010: return plane == 0 ? Element{0, y} : Element{0, u, 0, v};
        // YV12 stores V before U.
        case kYv12: return {plane == 0 ? y : plane == 1 ? v : u};
        case kYuy2: return {y, u, y, v};
        case kUyvy: return {u, y, v, y};
        default: return {v, u, y, static_cast<uint8_t>(color >> 24)};
    }
}

/// The region of a rectangle that is on a surface, in elements of a plane.
struct ElementRect {
    // Rounds left and top down but right and bottom up, so an element that is covered in part
    // belongs to the region. With chroma two pixels wide, pixels 3 to 5 (exclusive) become
    // elements 1 to 3 (exclusive).
    ElementRect(const mmd::HostRect& rect, const SurfaceLayout& layout, const SurfacePlane& plane)
        : left(Clamp(rect.left, layout.width) / plane.elementWidth),
          top(Clamp(rect.top, layout.height) / plane.elementHeight),
          right(RoundUp(Clamp(rect.right, layout.width), plane.elementWidth) / plane.elementWidth),
          bottom(RoundUp(Clamp(rect.bottom, layout.height), plane.elementHeight) / plane.elementHeight) {}

    // An inverted rectangle counts as empty; the unsigned difference would wrap around.
    uint32_t Width() const { return right > left ? right - left : 0; }
    uint32_t Height() const { return bottom > top ? bottom - top : 0; }

    uint32_t left, top, right, bottom;

private:
    static uint32_t Clamp(int32_t value, uint32_t size) {
        return static_cast<uint32_t>(std::clamp<int64_t>(value, 0, size));
    }
};

}  // namespace

SurfaceLayout::SurfaceLayout(uint32_t surfaceFormat, uint32_t surfaceWidth, uint32_t surfaceHeight,
                             uint32_t rowStep)
    : format(surfaceFormat), width(surfaceWidth), height(surfaceHeight) {
    uint64_t offset = 0;
    for (const PlaneShape& shape : PlanesOf(format)) {
        // `planeCount` already includes this plane below, so 1 means the first one. Its pitch has
        // to be set before later planes derive theirs from `Pitch()`.
        SurfacePlane& plane = planes[planeCount++];
        plane = {.elementBytes = shape.bytes, .elementWidth = shape.width, .elementHeight = shape.height};
        // Rounds up to whole elements: 5 pixels of NV12 need 3 chroma elements, 6 bytes.
        const uint32_t rowBytes = (width + shape.width - 1) / shape.width * shape.bytes;
        // Chroma has luma's pitch, or half of it if U and V are in planes of their own.
        plane.pitch = planeCount == 1   ? RoundUp(rowBytes, kPitchAlignment)
                      : format == kYv12 ? Pitch() / 2
                                        : Pitch();
        const bool isPadded = format == kNv12 || format == kP010;
        // With a height of 1080 and a `rowStep` of 16, NV12 gets 1088 rows of luma and 544 of
        // chroma.
        plane.rows = ((isPadded ? RoundUp(height, rowStep) : height) + shape.height - 1) / shape.height;
        plane.offset = offset;
        offset += uint64_t{plane.pitch} * plane.rows;
    }
}

uint32_t SurfaceLayout::Rows() const {
    // A layout without planes or with a width of 0 has no pitch to divide by.
    if (planeCount == 0 || Pitch() == 0) return 0;
    const SurfacePlane& last = planes[planeCount - 1];
    const uint64_t end = last.offset + uint64_t{last.pitch} * last.rows;
    return static_cast<uint32_t>((end + Pitch() - 1) / Pitch());
}

std::span<std::byte> SurfaceView::Row(size_t plane, uint32_t row) const {
    const SurfacePlane& shape = layout.planes[plane];
    const uint32_t elements = (layout.width + shape.elementWidth - 1) / shape.elementWidth;
    // The length comes from the width and not from the pitch, which leaves out the padding.
    // `plane` and `row` have to be in range.
    return bytes.subspan(shape.offset + uint64_t{row} * shape.pitch, elements * shape.elementBytes);
}

bool LiesOn(const SurfaceLayout& surface, const mmd::HostRect& rect) {
    return rect.left >= 0 && rect.top >= 0 && int64_t{rect.right} <= int64_t{surface.width} &&
           int64_t{rect.bottom} <= int64_t{surface.height};
}

void Fill(const SurfaceView& surface, const mmd::HostRect& rect, uint32_t color) {
    for (size_t i = 0; i < surface.layout.planeCount; ++i) {
        const SurfacePlane& plane = surface.layout.planes[i];
        const ElementRect area(rect, surface.layout, plane);
        const Element element = ElementOf(surface.layout.format, i, color);
        std::vector<std::byte> line(size_t{area.Width()} * plane.elementBytes);
        for (size_t at = 0; at < line.size(); ++at) {
            // The first remainder restarts the pattern at each element, the second repeats the
            // four bytes within longer ones: byte 21 of a line of 16-byte elements is byte 5 of
            // its element and takes `element[1]`.
            line[at] = std::byte{element[at % plane.elementBytes % element.size()]};
        }
        for (uint32_t row = area.top; row < area.bottom; ++row) {
            const auto bytes = surface.Row(i, row).subspan(size_t{area.left} * plane.elementBytes);
            std::ranges::copy(line, bytes.begin());
        }
    }
}

bool Copy(const SurfaceView& destination, const mmd::HostRect& destinationRect, const SurfaceView& source,
          const mmd::HostRect& sourceRect) {
    // Whether there is an alpha channel makes no difference.
    const auto formOf = [](uint32_t format) {
        return format == kArgb8888 ? kXrgb8888 : format == kArgb1555 ? kXrgb1555 : format;
    };
    // From here on both surfaces have the same plane shapes, so the source's element size holds
    // for the destination too.
    if (formOf(destination.layout.format) != formOf(source.layout.format)) return false;

    for (size_t i = 0; i < source.layout.planeCount; ++i) {
        const uint32_t size = source.layout.planes[i].elementBytes;
        // Each rectangle is clipped on its own, and the scale follows from the clipped sizes.
        const ElementRect from(sourceRect, source.layout, source.layout.planes[i]);
        const ElementRect to(destinationRect, destination.layout, destination.layout.planes[i]);
        if (from.Width() == 0 || from.Height() == 0) continue;
        for (uint32_t y = 0; y < to.Height(); ++y) {
            // Rounds down to the nearest source row: from 2 rows to 4, the rows read are 0, 0, 1,
            // 1. An empty destination never gets to this division.
            const uint64_t sourceRow = from.top + uint64_t{y} * from.Height() / to.Height();
            const auto sourceBytes = source.Row(i, static_cast<uint32_t>(sourceRow));
            const auto bytes = destination.Row(i, to.top + y);
            // Without horizontal scaling a row is moved in one piece. `memmove` permits the two
            // ranges to overlap.
            if (from.Width() == to.Width()) {
                std::memmove(&bytes[size_t{to.left} * size], &sourceBytes[size_t{from.left} * size],
                             size_t{to.Width()} * size);
                continue;
            }
            for (uint32_t x = 0; x < to.Width(); ++x) {
                const uint64_t sourceColumn = from.left + uint64_t{x} * from.Width() / to.Width();
                std::memmove(&bytes[size_t{to.left + x} * size], &sourceBytes[sourceColumn * size], size);
            }
        }
    }
    return true;
}

}  // namespace sim
