#include "simulator/gpu/shading/texture.h"

#include <algorithm>
#include <cmath>

#include "simulator/gpu/shading/element.h"

namespace sim {
namespace {

constexpr int32_t kOutside = -1;

/// The row or column that an address mode gives for one that may lie outside.
int32_t Wrap(AddressMode mode, int32_t at, int32_t size) {
    switch (mode) {
        case AddressMode::Repeat:
            return (at % size + size) % size;
        case AddressMode::MirroredRepeat: {
            const int32_t place = (at % (2 * size) + 2 * size) % (2 * size);
            return place < size ? place : 2 * size - 1 - place;
        }
        case AddressMode::ClampToEdge:
            return std::clamp(at, 0, size - 1);
        case AddressMode::ClampToBorder:
            return at < 0 || at >= size ? kOutside : at;
    }
    return 0;
}

/// Finer steps between texels are lost, so that unscaled passes hit the edges between them exactly.
float RoundStep(float at) { return std::floor(at * 256 + 0.5f) / 256; }

/// Coordinates far outside, or without a value, still have to be integers.
int32_t ToPlace(float at) { return at > -1e6f ? int32_t(std::floor(std::min(at, 1e6f))) : -1000000; }

/// For each place the first of the four texels around it, and their weights.
struct TapsAround {
    std::array<int32_t, kSpan> first;
    std::array<Lane, 4> weights;

    TapsAround(const std::array<std::array<float, 4>, 9>& taps, const Lane& at, uint32_t count) {
        constexpr int32_t kSteps = 16;
        for (uint32_t i = 0; i < count; ++i) {
            const int32_t step = ToPlace((at[i] - 0.5f) * kSteps + 0.5f), part = step & (kSteps - 1);
            first[i] = (step >> 4) - 1;
            // The second half of the way mirrors the first one.
            const bool isMirrored = part > kSteps / 2;
            const std::array<float, 4>& found = taps[size_t(isMirrored ? kSteps - part : part)];
            for (uint32_t tap = 0; tap < 4; ++tap) weights[tap][i] = found[isMirrored ? 3 - tap : tap];
        }
    }
};

}  // namespace

struct Texture::Places {
    std::array<int32_t, kSpan> x;
    std::array<int32_t, kSpan> y;
};

void Texture::Sample(const Coordinates& at, uint32_t count, Texels& texels) const {
    Coordinates scaled;
    const float width = float(Width()), height = float(Height());
    for (uint32_t i = 0; i < count; ++i) {
        scaled.x[i] = at.x[i] * width;
        scaled.y[i] = at.y[i] * height;
    }
    SampleTexels(scaled, count, texels);
}

void Texture::SampleTexels(const Coordinates& at, uint32_t count, Texels& texels) const {
    if (sampler_.filter == Filter::Point)
        SamplePoint(at, count, texels);
    else if (sampler_.taps)
        SampleFourTaps(at, count, texels);
    else
        SampleLinear(at, count, texels);
}

void Texture::SamplePoint(const Coordinates& at, uint32_t count, Texels& texels) const {
    Places places;
    for (uint32_t i = 0; i < count; ++i) {
        places.x[i] = ToPlace(RoundStep(at.x[i]));
        places.y[i] = ToPlace(RoundStep(at.y[i]));
    }
    Read(places, count, texels);
}

void Texture::SampleLinear(const Coordinates& at, uint32_t count, Texels& texels) const {
    Places places;
    Lane right, down;
    for (uint32_t i = 0; i < count; ++i) {
        const float x = at.x[i] - 0.5f, y = at.y[i] - 0.5f;
        places.x[i] = ToPlace(x);
        places.y[i] = ToPlace(y);
        right[i] = x - std::floor(x);
        down[i] = y - std::floor(y);
    }
    Texels corners[4];
    for (uint32_t corner = 0; corner < 4; ++corner) {
        Places moved = places;
        for (uint32_t i = 0; i < count; ++i) {
            moved.x[i] += int32_t(corner & 1);
            moved.y[i] += int32_t(corner >> 1);
        }
        Read(moved, count, corners[corner]);
    }
    for (const auto lane : {&Texels::x, &Texels::y, &Texels::z, &Texels::w}) {
        const Lane &a = corners[0].*lane, &b = corners[1].*lane, &c = corners[2].*lane, &d = corners[3].*lane;
        Lane& out = texels.*lane;
        for (uint32_t i = 0; i < count; ++i) {
            const float top = a[i] + (b[i] - a[i]) * right[i], bottom = c[i] + (d[i] - c[i]) * right[i];
            out[i] = top + (bottom - top) * down[i];
        }
    }
}

void Texture::SampleFourTaps(const Coordinates& at, uint32_t count, Texels& texels) const {
    const TapsAround across(sampler_.taps->weights[0], at.x, count),
        down(sampler_.taps->weights[1], at.y, count);
    constexpr std::array kLanes{&Texels::x, &Texels::y, &Texels::z, &Texels::w};
    for (const auto lane : kLanes) std::fill_n((texels.*lane).begin(), count, 0.0f);
    Places places;
    Texels texel;
    for (uint32_t tap = 0; tap < 16; ++tap) {
        const Lane &right = across.weights[tap % 4], &below = down.weights[tap / 4];
        for (uint32_t i = 0; i < count; ++i) {
            places.x[i] = across.first[i] + int32_t(tap % 4);
            places.y[i] = down.first[i] + int32_t(tap / 4);
        }
        Read(places, count, texel);
        for (const auto lane : kLanes)
            for (uint32_t i = 0; i < count; ++i) (texels.*lane)[i] += (texel.*lane)[i] * right[i] * below[i];
    }
}

void Texture::Load(const Span& span, Texels& texels) const {
    Places places;
    for (uint32_t i = 0; i < span.count; ++i) {
        places.x[i] = int32_t(span.x + i);
        places.y[i] = int32_t(span.y);
    }
    Read(places, span.count, texels);
}

void Texture::Read(const Places& places, uint32_t count, Texels& texels) const {
    std::array<const std::byte*, kSpan> elements;
    std::array<bool, kSpan> isOutside;
    bool anyOutside = false;
    for (uint32_t i = 0; i < count; ++i) {
        const int32_t x = Wrap(sampler_.across, places.x[i], int32_t(image_.width));
        const int32_t y = Wrap(sampler_.down, places.y[i], int32_t(image_.height));
        isOutside[i] = x == kOutside || y == kOutside;
        anyOutside |= isOutside[i];
        elements[i] = &image_.memory[isOutside[i] ? 0
                                                  : size_t{image_.pitch} * uint32_t(y) +
                                                        size_t{uint32_t(x)} * image_.format.bytes];
    }
    constexpr Lane Texels::*kLanes[] = {&Texels::x, &Texels::y, &Texels::z, &Texels::w};
    for (uint32_t channel = 0; channel < 4; ++channel) {
        Lane& out = texels.*kLanes[channel];
        const Channel source = image_.channels[channel];
        const uint32_t component = uint32_t(source) - uint32_t(Channel::X);
        if (source >= Channel::X && image_.format.bits[component] != 0)
            ReadComponent(image_.format, component, {elements.data(), count}, out);
        else
            std::fill_n(out.begin(), count, source == Channel::One || source == Channel::W ? 1.0f : 0.0f);
        if (!anyOutside) continue;
        for (uint32_t i = 0; i < count; ++i)
            if (isOutside[i]) out[i] = sampler_.border[channel];
    }
}

void Texture::Store(const Span& span, const Texels& texels) const {
    if (span.y >= image_.height || span.x >= image_.width) return;
    const uint32_t count = std::min(span.count, image_.width - span.x);
    std::byte* const elements =
        &image_.memory[size_t{image_.pitch} * span.y + size_t{span.x} * image_.format.bytes];
    constexpr const Lane Texels::*kLanes[] = {&Texels::x, &Texels::y, &Texels::z, &Texels::w};
    for (uint32_t channel = 0; channel < 4; ++channel) {
        const Channel target = image_.channels[channel];
        const uint32_t component = uint32_t(target) - uint32_t(Channel::X);
        if (target >= Channel::X && image_.format.bits[component] != 0)
            WriteComponent(image_.format, component, texels.*kLanes[channel], count, elements);
    }
}

}  // namespace sim
