#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>

#include "simulator/gpu/shading/span.h"
#include "simulator/gpu/views/image.h"
#include "simulator/gpu/views/sampler.h"

namespace sim {

/// An image with a sampler, as programs read and write it.
class Texture {
public:
    explicit Texture(const Image& image, const Sampler& sampler = kPoint)
        : image_(image), sampler_(sampler) {}

    const Image& GetImage() const { return image_; }
    /// The same texture with other memory.
    Texture MovedTo(std::span<std::byte> memory) const {
        Texture moved = *this;
        moved.image_.memory = memory;
        return moved;
    }
    /// The same texture with its channels in another order.
    Texture Selecting(const std::array<uint32_t, 4>& channels) const {
        Texture selecting = *this;
        for (size_t i = 0; i < channels.size(); ++i)
            selecting.image_.channels[i] = image_.channels[channels[i]];
        return selecting;
    }
    /// The same texture, with unsigned integers scaled to the range from 0 to 1.
    Texture AsFractions() const {
        Texture fractions = *this;
        Number& number = fractions.image_.format.number;
        if (number == Number::UnsignedInteger) number = Number::UnsignedNormalized;
        return fractions;
    }
    /// The same texture, cropped to this size.
    Texture CutTo(uint32_t width, uint32_t height) const {
        Texture part = *this;
        part.image_.width = std::min(image_.width, width);
        part.image_.height = std::min(image_.height, height);
        return part;
    }
    uint32_t Width() const { return image_.width; }
    uint32_t Height() const { return image_.height; }
    bool IsFiltered() const { return sampler_.filter != Filter::Point; }

    /// Samples at normalised coordinates, from 0 to 1.
    void Sample(const Coordinates& at, uint32_t count, Texels& texels) const;
    /// Samples at coordinates in texels; the centre of the first one is at 0.5.
    void SampleTexels(const Coordinates& at, uint32_t count, Texels& texels) const;
    /// Reads elements without filtering. Outside the image, the sampler's address mode holds.
    void Load(const Span& span, Texels& texels) const;
    /// Reads a channel of a whole row.
    void LoadRow(uint32_t y, uint32_t channel, std::span<float> row) const;
    /// Writes elements, except those outside the image.
    void Store(const Span& span, const Texels& texels) const;

private:
    static constexpr Sampler kPoint{
        AddressMode::ClampToEdge, AddressMode::ClampToEdge, Filter::Point, {}, nullptr};

    struct Places;
    struct Columns;
    struct Taps;

    void SamplePoint(const Coordinates& at, uint32_t count, Texels& texels) const;
    void SampleLinear(const Coordinates& at, uint32_t count, Texels& texels) const;
    void Mix(Texels& texels, const Texels& others, const Lane& part, uint32_t count) const;
    void SampleTaps(const Taps& across, const Taps& down, uint32_t count, Texels& texels) const;
    void Read(const Places& places, uint32_t count, Texels& texels) const;
    static Columns FindColumns(const std::array<int32_t, kSpan>& places, uint32_t count, uint32_t taps);
    bool CanRead(const Columns& columns, int32_t row, int32_t rows) const;
    void ReadColumns(const Columns& columns, uint32_t component, int32_t row, float* out) const;
    template <typename ReadOne>
    void ReadChannel(uint32_t channel, std::span<float> out, ReadOne read) const;
    template <typename ReadOne>
    void ReadChannels(uint32_t count, Texels& texels, ReadOne read) const;

    Image image_;
    Sampler sampler_;
};

}  // namespace sim
