#include "simulator/gpu/shading/texture.h"

#include <algorithm>
#include <cmath>

#include "simulator/gpu/shading/element.h"

namespace sim {
namespace {

constexpr int32_t kOutside = -1;
constexpr std::array kLanes{&Texels::x, &Texels::y, &Texels::z, &Texels::w};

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

/// Coordinates far outside, or without a value, still have to be integers.
float Limit(float at) {
    constexpr float kFar = 1e6f;
    const float above = at > -kFar ? at : -kFar;
    return above < kFar ? above : kFar;
}
int32_t RoundDown(float at) {
    const auto whole = int32_t(at);
    return float(whole) > at ? whole - 1 : whole;
}
int32_t ToPlace(float at) { return RoundDown(Limit(at)); }

/// Finer steps between texels are lost, so that unscaled passes hit the edges between them exactly.
int32_t ToRoundedPlace(float at) { return RoundDown(Limit(at) * 256 + 0.5f) >> 8; }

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
        places.x[i] = ToRoundedPlace(at.x[i]);
        places.y[i] = ToRoundedPlace(at.y[i]);
    }
    Read(places, count, texels);
}

void Texture::SampleLinear(const Coordinates& at, uint32_t count, Texels& texels) const {
    Places places;
    Lane right, down;
    float anyRight = 0, anyDown = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const float x = Limit(at.x[i] - 0.5f), y = Limit(at.y[i] - 0.5f);
        places.x[i] = RoundDown(x);
        places.y[i] = RoundDown(y);
        right[i] = x - float(places.x[i]);
        down[i] = y - float(places.y[i]);
    }
    for (uint32_t i = 0; i < count; ++i) {
        anyRight = std::max(anyRight, right[i]);
        anyDown = std::max(anyDown, down[i]);
    }
    // Where all places hit a row or column of texels, its neighbours have no part in them.
    const auto readPair = [&](Texels& out) {
        Read(places, count, out);
        if (anyRight == 0) return;
        Places next = places;
        for (uint32_t i = 0; i < count; ++i) ++next.x[i];
        Texels other;
        Read(next, count, other);
        Mix(out, other, right, count);
    };
    readPair(texels);
    if (anyDown == 0) return;
    for (uint32_t i = 0; i < count; ++i) ++places.y[i];
    Texels bottom;
    readPair(bottom);
    Mix(texels, bottom, down, count);
}

/// Channels that are the same everywhere need no mixing.
void Texture::Mix(Texels& texels, const Texels& others, const Lane& part, uint32_t count) const {
    const bool hasBorder =
        sampler_.across == AddressMode::ClampToBorder || sampler_.down == AddressMode::ClampToBorder;
    for (uint32_t channel = 0; channel < 4; ++channel) {
        if (image_.channels[channel] < Channel::X && !hasBorder) continue;
        Lane& out = texels.*kLanes[channel];
        const Lane& other = others.*kLanes[channel];
        for (uint32_t i = 0; i < count; ++i) out[i] += (other[i] - out[i]) * part[i];
    }
}

void Texture::SampleFourTaps(const Coordinates& at, uint32_t count, Texels& texels) const {
    const TapsAround across(sampler_.taps->weights[0], at.x, count),
        down(sampler_.taps->weights[1], at.y, count);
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
    if (ReadRow(places, count, texels)) return;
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
    ReadChannels(count, texels, [&](uint32_t component, Lane& out) {
        ReadComponent(image_.format, component, {elements.data(), count}, out);
    });
    if (!anyOutside) return;
    for (uint32_t channel = 0; channel < 4; ++channel)
        for (uint32_t i = 0; i < count; ++i)
            if (isOutside[i]) (texels.*kLanes[channel])[i] = sampler_.border[channel];
}

/// Most places are close together in one row of the picture: those texels are read one after the other. False
/// where they aren't.
bool Texture::ReadRow(const Places& places, uint32_t count, Texels& texels) const {
    const int32_t y = places.y[0];
    int32_t left = places.x[0], right = left, otherRows = 0, gaps = 0;
    for (uint32_t i = 0; i < count; ++i) {
        left = std::min(left, places.x[i]);
        right = std::max(right, places.x[i]);
        otherRows |= places.y[i] ^ y;
        gaps |= places.x[i] ^ (places.x[0] + int32_t(i));
    }
    const int32_t span = right - left + 1;
    if (otherRows || y < 0 || y >= int32_t(image_.height) || left < 0 || right >= int32_t(image_.width) ||
        span > int32_t(kSpan))
        return false;
    const std::byte* const first =
        &image_.memory[size_t{image_.pitch} * uint32_t(y) + size_t{uint32_t(left)} * image_.format.bytes];
    ReadChannels(count, texels, [&](uint32_t component, Lane& out) {
        if (!gaps) return ReadComponent(image_.format, component, first, count, out);
        Lane row;
        ReadComponent(image_.format, component, first, uint32_t(span), row);
        for (uint32_t i = 0; i < count; ++i) out[i] = row[size_t(places.x[i] - left)];
    });
    return true;
}

/// `read` reads a component of the elements.
template <typename ReadOne>
void Texture::ReadChannels(uint32_t count, Texels& texels, ReadOne read) const {
    for (uint32_t channel = 0; channel < 4; ++channel) {
        Lane& out = texels.*kLanes[channel];
        const Channel source = image_.channels[channel];
        const uint32_t component = uint32_t(source) - uint32_t(Channel::X);
        if (source >= Channel::X && image_.format.bits[component] != 0)
            read(component, out);
        else
            std::fill_n(out.begin(), count, source == Channel::One || source == Channel::W ? 1.0f : 0.0f);
    }
}

void Texture::Store(const Span& span, const Texels& texels) const {
    if (span.y >= image_.height || span.x >= image_.width) return;
    const uint32_t count = std::min(span.count, image_.width - span.x);
    std::byte* const elements =
        &image_.memory[size_t{image_.pitch} * span.y + size_t{span.x} * image_.format.bytes];
    for (uint32_t channel = 0; channel < 4; ++channel) {
        const Channel target = image_.channels[channel];
        const uint32_t component = uint32_t(target) - uint32_t(Channel::X);
        if (target >= Channel::X && image_.format.bits[component] != 0)
            WriteComponent(image_.format, component, texels.*kLanes[channel], count, elements);
    }
}

}  // namespace sim
