#pragma once

#include <array>

#include "simulator/gpu/engines/message_view.h"

namespace sim {

/// A decoded picture as the codec libraries hand it out, with a plane for each component.
struct PlanarPicture {
    struct Plane {
        const void* samples = nullptr;
        size_t stride = 0;  // bytes
        uint32_t width = 0, height = 0;
    };
    std::array<Plane, 3> planes;  // Y, Cb, Cr
    uint32_t bitDepth = 8;        // above 8, samples are words

    uint32_t Width() const { return planes[0].width; }
    uint32_t Height() const { return planes[0].height; }
    /// Every other line, from the first or from the second on.
    PlanarPicture Field(bool bottom) const;
    /// Without what lies behind these sides.
    PlanarPicture Crop(uint32_t width, uint32_t height) const;
};

/// The surface that the decode engine writes: a plane of luma and one of interleaved chroma samples, or a
/// single one of packed 4:2:2 pixels.
class DecodeTarget {
public:
    /// `buffer` starts at the address that the engine was given. The picture's size tells rows that the
    /// surface lacks from gaps between planes. Samples of more than eight bits are words.
    DecodeTarget(std::span<std::byte> buffer, const PlaneFields& fields, uint32_t width, uint32_t height,
                 uint32_t bitDepth = 8);

    /// Luma samples that have a place.
    uint32_t Width() const { return components_[0].columns; }
    uint32_t Height() const { return components_[0].rows; }

    /// Surfaces may lack the last columns and rows of a picture's blocks, but not more.
    bool HasRoomFor(uint32_t width, uint32_t height) const {
        constexpr uint32_t kLacking = 31;
        return width <= Width() + kLacking && height <= Height() + kLacking;
    }

    /// Draws the picture `width` x `height` large and leaves out what has no place.
    void Store(const PlanarPicture& picture, uint32_t width, uint32_t height) const;
    void Store(const PlanarPicture& picture) const { Store(picture, picture.Width(), picture.Height()); }

    /// Every other line, from the first or from the second on.
    DecodeTarget Field(bool bottom) const;

private:
    /// Where the samples of one component lie.
    struct Component {
        std::span<std::byte> bytes;
        size_t pitch = 0, step = 1;  // from row to row, from sample to sample
        uint32_t columns = 0, rows = 0;
    };
    Component Place(std::span<std::byte> buffer, uint64_t offset, size_t pitch, size_t step, uint32_t columns,
                    uint32_t rows) const;

    std::array<Component, 3> components_;
    size_t sampleBytes_ = 1;
    bool packed_ = false;
};

}  // namespace sim
