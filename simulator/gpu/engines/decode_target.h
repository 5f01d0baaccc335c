#pragma once

#include <array>

#include "simulator/gpu/engines/message_view.h"

namespace sim {

/// A decoded picture as codec libraries return it: a plane for each component.
struct PlanarPicture {
    struct Plane {
        const void* samples = nullptr;
        size_t stride = 0;  // bytes
        uint32_t width = 0, height = 0;
    };
    std::array<Plane, 3> planes;  // Y, Cb, Cr
    uint32_t bitDepth = 8;        // above 8, samples have two bytes

    uint32_t Width() const { return planes[0].width; }
    uint32_t Height() const { return planes[0].height; }
    /// The lines of one field.
    PlanarPicture Field(bool bottom) const;
    /// The picture without everything to the right and below.
    PlanarPicture Crop(uint32_t width, uint32_t height) const;
};

/// The surface that the decode engine writes: a luma plane and one of interleaved chroma, or a single plane
/// of packed 4:2:2 pixels.
class DecodeTarget {
public:
    /// `buffer` starts at the address in the message. The picture's size is needed to tell missing rows from
    /// a gap between the planes. Samples of more than eight bits have two bytes.
    DecodeTarget(std::span<std::byte> buffer, const PlaneFields& fields, uint32_t width, uint32_t height,
                 uint32_t bitDepth = 8);

    /// Size of the luma plane in the buffer.
    uint32_t Width() const { return components_[0].columns; }
    uint32_t Height() const { return components_[0].rows; }

    /// Surfaces may lack the last columns and rows of a picture's blocks, but not more.
    bool HasRoomFor(uint32_t width, uint32_t height) const {
        constexpr uint32_t kLacking = 31;
        return width <= Width() + kLacking && height <= Height() + kLacking;
    }

    /// Writes the picture, scaled to `width` x `height`, and crops what doesn't fit.
    void Store(const PlanarPicture& picture, uint32_t width, uint32_t height) const;
    void Store(const PlanarPicture& picture) const { Store(picture, picture.Width(), picture.Height()); }

    /// The lines of one field.
    DecodeTarget Field(bool bottom) const;

private:
    /// Where the samples of a component are.
    struct Component {
        std::span<std::byte> bytes;
        size_t pitch = 0, step = 1;  // in bytes, from one row and one sample to the next
        uint32_t columns = 0, rows = 0;
    };
    Component Place(std::span<std::byte> buffer, uint64_t offset, size_t pitch, size_t step, uint32_t columns,
                    uint32_t rows) const;

    std::array<Component, 3> components_;
    size_t sampleBytes_ = 1;
    bool packed_ = false;
};

}  // namespace sim
