/*
 * Converts pictures between surfaces, a decoder's planar output and Frame, which holds 16-bit
 * samples without padding. Both ReadFrame functions put ten-bit samples into the low bits, so that
 * their frames can be compared directly. DrawFrame does the reverse and shifts and interleaves the
 * samples for a surface.
 */
#include "simulator/player/frame.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>
#include <stdexcept>

namespace sim {
namespace {

/// Appends `count` samples of a row, which start at `first` and are `step` apart.
void Append(std::vector<uint16_t>& plane, std::span<const std::byte> row, size_t count, size_t first,
            size_t step) {
    for (size_t i = 0; i < count; ++i) plane.push_back(std::to_integer<uint16_t>(row[first + i * step]));
}

/// Ten-bit samples are the upper bits of two bytes. If the lower bits aren't 0, the sample becomes one that
/// no picture has, so that comparisons fail.
void AppendWords(std::vector<uint16_t>& plane, std::span<const std::byte> row, size_t count, size_t first,
                 size_t step) {
    for (size_t i = 0; i < count; ++i) {
        // `first` and `step` count samples of two bytes, with the lower byte first.
        const size_t at = 2 * (first + i * step);
        const auto word = static_cast<uint16_t>(std::to_integer<uint32_t>(row[at]) |
                                                std::to_integer<uint32_t>(row[at + 1]) << 8);
        // The rotation moves the low six bits to the top: 0xFFC0 becomes 1023, but 0xFFC1 becomes
        // 2047, which is beyond ten bits.
        plane.push_back(std::rotr(word, 6));
    }
}

template <class Sample>
std::vector<uint16_t> CopyPlane(const PlanarPicture::Plane& from) {
    std::vector<uint16_t> plane;
    plane.reserve(size_t{from.width} * from.height);
    for (uint32_t y = 0; y < from.height; ++y) {
        // The stride is in bytes, so it is applied before the cast to the sample type.
        const auto* row =
            reinterpret_cast<const Sample*>(static_cast<const std::byte*>(from.samples) + y * from.stride);
        plane.insert(plane.end(), row, row + from.width);
    }
    return plane;
}

/// Interleaves the samples of the planes: one byte each, or the upper bits of two.
void DrawRow(std::span<std::byte> row, std::span<const uint16_t* const> planes, uint32_t width,
             bool hasTenBits) {
    std::vector<std::byte> bytes(width * planes.size() * (hasTenBits ? 2 : 1));
    for (size_t plane = 0; plane < planes.size(); ++plane) {
        // With two planes, sample x of the second lands at 2 * x + 1.
        for (size_t x = 0, at = plane; x < width; ++x, at += planes.size()) {
            const uint16_t sample = planes[plane][x];
            if (hasTenBits) {
                // The inverse of AppendWords: 1023 becomes 0xFFC0.
                const auto word = static_cast<uint16_t>(sample << 6);
                std::memcpy(&bytes[2 * at], &word, sizeof word);
            } else {
                bytes[at] = static_cast<std::byte>(sample);
            }
        }
    }
    // Bytes of the row behind the picture's width keep their values.
    std::ranges::copy(bytes, row.begin());
}

}  // namespace

Frame ReadFrame(const PlanarPicture& picture) {
    Frame frame{picture.Width(), picture.Height(), {}};
    const auto copy = picture.bitDepth > 8 ? CopyPlane<uint16_t> : CopyPlane<uint8_t>;
    std::ranges::transform(picture.planes, frame.planes.begin(), copy);
    return frame;
}

Frame ReadFrame(const SurfaceView& surface, uint32_t width, uint32_t height, uint32_t left, uint32_t top) {
    const uint32_t format = surface.layout.format;
    if (format != kNv12 && format != kP010 && format != kYuy2) {
        throw std::runtime_error("no decoder writes this format");
    }
    Frame frame{width, height, {}};
    // Rounds up, so a width of 5 has 3 chroma samples per row.
    const uint32_t pairs = (width + 1) / 2;
    frame.planes[0].reserve(size_t{width} * height);
    for (auto& plane : std::span(frame.planes).last(2)) {
        plane.reserve(size_t{pairs} * (format == kYuy2 ? height : (height + 1) / 2));
    }
    if (format == kYuy2) {
        for (uint32_t y = top; y < top + height; ++y) {
            const std::span row = surface.Row(0, y);
            // Two pixels take four bytes: luma, first chroma, luma, second chroma. If `left` is 2,
            // luma starts at byte 4 and chroma at bytes 5 and 7.
            Append(frame.planes[0], row, width, 2 * left, 2);
            Append(frame.planes[1], row, pairs, 2 * left + 1, 4);
            Append(frame.planes[2], row, pairs, 2 * left + 3, 4);
        }
        return frame;
    }
    const auto append = format == kP010 ? AppendWords : Append;
    for (uint32_t y = top; y < top + height; ++y) append(frame.planes[0], surface.Row(0, y), width, left, 1);
    // Chroma has half the rows: a height of 5 from row 2 on reads rows 1 to 3.
    for (uint32_t y = top / 2; y < top / 2 + (height + 1) / 2; ++y) {
        // Column `left` belongs to pair left / 2, whose first sample is again at `left`. This
        // holds only for even columns.
        append(frame.planes[1], surface.Row(1, y), pairs, left, 2);
        append(frame.planes[2], surface.Row(1, y), pairs, left + 1, 2);
    }
    return frame;
}

void DrawFrame(const SurfaceView& surface, const Frame& frame) {
    const bool hasTenBits = surface.layout.format == kP010;
    // Width and height have to be even, because `pairs` is also the row length by which the chroma
    // planes are indexed.
    const uint32_t pairs = frame.width / 2;
    for (uint32_t y = 0; y < frame.height; ++y) {
        const uint16_t* const luma[]{&frame.planes[0][size_t{y} * frame.width]};
        DrawRow(surface.Row(0, y), luma, frame.width, hasTenBits);
    }
    for (uint32_t y = 0; y < frame.height / 2; ++y) {
        const uint16_t* const chroma[]{&frame.planes[1][size_t{y} * pairs],
                                       &frame.planes[2][size_t{y} * pairs]};
        DrawRow(surface.Row(1, y), chroma, pairs, hasTenBits);
    }
}

}  // namespace sim
