#pragma once

#include <cstdint>
#include <cstdlib>
#include <string_view>

#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/shading/dispatch.h"

namespace sim {

/// A motion vector. Its unit depends on the field that contains it.
struct Vector {
    int16_t x = 0;
    int16_t y = 0;

    bool operator==(const Vector&) const = default;
    /// Keeps the lowest 16 bits, whatever factor an application passes.
    Vector operator*(uint32_t factor) const { return {int16_t(x * factor), int16_t(y * factor)}; }
    Vector operator/(int divisor) const { return {int16_t(x / divisor), int16_t(y / divisor)}; }
};

inline int DistanceOf(const Vector& a, const Vector& b) { return std::abs(a.x - b.x) + std::abs(a.y - b.y); }

/// A vector or a number for each block of a picture. Beyond the edges, the nearest block counts.
template <typename T>
class BlockField {
    static_assert(sizeof(T) == 4);

public:
    BlockField() = default;
    /// `pitch` is in elements.
    BlockField(const Buffer& buffer, int32_t width, int32_t height, int32_t pitch)
        : rows_(buffer, uint32_t(pitch) * 4),
          width_(width),
          height_(std::min(height, int32_t(rows_.Height()))) {}
    explicit BlockField(const ByteRows& rows)
        : rows_(rows), width_(int32_t(rows_.Width() / 4)), height_(int32_t(rows_.Height())) {}

    int32_t Width() const { return width_; }
    int32_t Height() const { return height_; }
    T& operator()(int32_t x, int32_t y) const {
        return reinterpret_cast<T*>(rows_[std::clamp(y, 0, height_ - 1)])[std::clamp(x, 0, width_ - 1)];
    }

private:
    ByteRows rows_;
    int32_t width_ = 0, height_ = 0;
};

/// A kernel's argument as rows: an image, or memory with `pitch` bytes from one row to the next.
inline ByteRows PictureAt(const Arguments& a, std::string_view name) {
    const Texture picture = a[name];
    return ByteRows(picture);
}
inline ByteRows MemoryAt(const Arguments& a, std::string_view name, uint32_t pitch) {
    const Buffer memory = a[name];
    return {memory, pitch};
}

/// Sum of absolute differences of `count` pixels. Sanitizers are off here, since most of the tests' time is
/// spent in this loop.
[[gnu::no_sanitize("address", "undefined")]] inline uint32_t DifferenceOfLines(const uint8_t* first,
                                                                               const uint8_t* second,
                                                                               int32_t count) {
    uint32_t sum = 0;
    for (int32_t i = 0; i < count; ++i) sum += uint32_t(std::abs(first[i] - second[i]));
    return sum;
}

/// Sum of absolute differences between an area of `first` and the area of `second` that is shifted by `by`
/// pixels. Stops once it exceeds `limit`.
inline uint32_t DifferenceOf(const ByteRows& first, const ByteRows& second, int32_t left, int32_t top,
                             int32_t size, const Vector& by, uint32_t limit = UINT32_MAX) {
    const auto width = int32_t(first.Width()), height = int32_t(first.Height());
    const bool isInside = left >= 0 && top >= 0 && left + size <= width && top + size <= height &&
                          left + by.x >= 0 && left + by.x + size <= int32_t(second.Width());
    uint32_t sum = 0;
    for (int32_t y = 0; y < size && sum <= limit; ++y) {
        if (isInside) {
            sum += DifferenceOfLines(first[top + y] + left, second[top + y + by.y] + left + by.x, size);
        } else {
            for (int32_t x = 0; x < size; ++x)
                sum += uint32_t(
                    std::abs(first.At(left + x, top + y) - second.At(left + x + by.x, top + y + by.y)));
        }
    }
    return sum;
}

}  // namespace sim
