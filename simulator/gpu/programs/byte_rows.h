#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "simulator/gpu/shading/draw.h"
#include "simulator/gpu/shading/texture.h"
#include "simulator/gpu/views/buffer.h"

namespace sim {

/// A plane as rows of bytes, whatever the format of the elements it is bound with.
class ByteRows {
public:
    ByteRows() = default;
    explicit ByteRows(const Image& image)
        : first_(reinterpret_cast<uint8_t*>(image.memory.data())),
          pitch_(image.pitch),
          elementBytes_(std::max<uint32_t>(image.format.bytes, 1)),
          width_(image.width * elementBytes_),
          height_(image.memory.empty() ? 0 : image.height) {}
    explicit ByteRows(const Texture& texture) : ByteRows(texture.GetImage()) {}
    /// Memory that consists of rows of `pitch` bytes.
    ByteRows(const Buffer& buffer, uint32_t pitch)
        : first_(reinterpret_cast<uint8_t*>(buffer.memory.data())),
          pitch_(pitch),
          width_(pitch),
          height_(pitch == 0 ? 0 : uint32_t(buffer.memory.size() / pitch)) {}

    /// Crops the rows. Needed if elements or memory extend beyond the picture's right or lower edge.
    ByteRows CutTo(uint32_t width, uint32_t height = UINT32_MAX) const {
        ByteRows rows = *this;
        rows.width_ = std::min(width_, width);
        rows.height_ = std::min(height_, height);
        return rows;
    }

    uint32_t Width() const { return width_; }
    uint32_t Height() const { return height_; }
    uint32_t ElementBytes() const { return elementBytes_; }
    bool Has(int64_t row) const { return row >= 0 && row < int64_t{height_}; }
    /// The row with this number; beyond the edges, the first or last one.
    uint8_t* operator[](int64_t row) const {
        return first_ + size_t{pitch_} * size_t(std::clamp<int64_t>(row, 0, int64_t{height_} - 1));
    }
    /// The byte in this column and row; beyond the edges, the nearest one.
    int At(int64_t column, int64_t row) const {
        return (*this)[row][std::clamp<int64_t>(column, 0, int64_t{width_} - 1)];
    }

private:
    uint8_t* first_ = nullptr;
    uint32_t pitch_ = 0;
    uint32_t elementBytes_ = 1;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
};

/// The elements of `image` that an unscaled draw reads for a span of pixels.
inline Span FindElement(const PicturePlace& place, const Texture& image, const Span& span) {
    Coordinates at;
    place.Find({span.x, span.y, 1}, image, at);
    constexpr float kRounding = 1.0f / 512;
    const auto element = [](float part, uint32_t size) {
        return uint32_t(std::max(part * float(size) + kRounding, 0.0f));
    };
    return {element(at.x[0], image.Width()), element(at.y[0], image.Height()), span.count};
}

/// Bytes of a row, from `first` to before `last`.
struct ByteSpan {
    uint32_t first = 0;
    uint32_t last = 0;
    uint32_t y = 0;
};
/// The same in bytes, for elements of four bytes. `width`: bytes in a row.
inline ByteSpan FindBytes(const PicturePlace& place, const Texture& image, const Span& span, uint32_t width) {
    constexpr uint32_t kBytes = 4;
    const Span from = FindElement(place, image, span);
    const uint32_t first = kBytes * from.x;
    return {first, std::min(first + kBytes * span.count, width), from.y};
}

}  // namespace sim
