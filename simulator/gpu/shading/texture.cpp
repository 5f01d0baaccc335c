// Texture sampling as the GPU does it, with its precision. Most spans read neighbouring texels of a single
// row, so there are fast ways for these (`Columns`); all others are read texel by texel (`Places`).

#include "simulator/gpu/shading/texture.h"

#include <algorithm>
#include <cmath>

#include "simulator/gpu/shading/element.h"

namespace sim {
namespace {

constexpr int32_t kOutside = -1;

/// The row or column that the address mode selects for `at`, which may be outside; `kOutside` for the border
/// colour.
int32_t Wrap(AddressMode mode, int32_t at, int32_t size) {
    switch (mode) {
        case AddressMode::Repeat: return (at % size + size) % size;
        case AddressMode::MirroredRepeat: {
            const int32_t place = (at % (2 * size) + 2 * size) % (2 * size);
            return place < size ? place : 2 * size - 1 - place;
        }
        case AddressMode::ClampToEdge: return std::clamp(at, 0, size - 1);
        case AddressMode::ClampToBorder: return at < 0 || at >= size ? kOutside : at;
    }
    return 0;
}

/// Limits coordinates, so that infinity and NaN can be converted to integers, too.
float Limit(float at) {
    constexpr float kFar = 1e6f;
    const float above = at > -kFar ? at : -kFar;
    return above < kFar ? above : kFar;
}
int32_t RoundDown(float at) {
    const auto whole = int32_t(at);
    return whole - int32_t(float(whole) > at);
}
int32_t ToPlace(float at) { return RoundDown(Limit(at)); }

/// The texel at a coordinate. GPUs round to 1/256 of a texel first, so that unscaled draws hit the edges
/// between texels exactly.
int32_t ToRoundedPlace(float at) { return RoundDown(Limit(at) * 256 + 0.5f) >> 8; }

/// The position between texel centres for a filter. Within 1/512 of a centre it is the centre, so that
/// nothing is mixed there.
float ToFilteredPlace(float at) {
    constexpr float kLeast = 1.0f / 512;
    const float place = Limit(at - 0.5f), whole = float(RoundDown(place + 0.5f));
    return std::abs(place - whole) < kLeast ? whole : place;
}

/// Whether all coordinates are in the same row.
bool IsLevel(const Lane& y, uint32_t count) {
    int32_t others = 0;
    for (uint32_t i = 0; i < count; ++i) others |= int32_t(y[i] != y[0]);
    return others == 0;
}

}  // namespace

/// For each coordinate, the first of the four texels around it, and their weights.
struct Texture::Taps {
    static constexpr uint32_t taps = 4;
    std::array<int32_t, kSpan> first;
    std::array<Lane, 4> weights;

    Taps(const std::array<std::array<float, 4>, 9>& table, const Lane& at, uint32_t count) {
        constexpr int32_t kSteps = 16;
        for (uint32_t i = 0; i < count; ++i) {
            const int32_t step = ToPlace((at[i] - 0.5f) * kSteps + 0.5f), part = step & (kSteps - 1);
            first[i] = (step >> 4) - 1;
            // The table ends halfway to the next texel; the weights beyond are mirrored.
            const bool isMirrored = part > kSteps / 2;
            const std::array<float, 4>& found = table[size_t(isMirrored ? kSteps - part : part)];
            for (uint32_t tap = 0; tap < 4; ++tap) weights[tap][i] = found[isMirrored ? 3 - tap : tap];
        }
    }
};

struct Texture::Places {
    std::array<int32_t, kSpan> x;
    std::array<int32_t, kSpan> y;
};

/// A range of neighbouring columns that contains all texels which a span needs.
struct Texture::Columns {
    static constexpr uint32_t kMost = 4 * kSpan;
    using Row = std::array<float, kMost>;

    int32_t left = 0;
    uint32_t count = 0;
    bool isDense = false;  // each pixel reads the column after that of the pixel before

    /// Calls `run` for each pixel with its index, and with the index of its column.
    template <typename Run>
    void ForEach(const std::array<int32_t, kSpan>& places, uint32_t number, Run run) const {
        if (isDense)
            for (uint32_t i = 0; i < number; ++i) run(i, i);
        else
            for (uint32_t i = 0; i < number; ++i) run(i, uint32_t(places[i] - left));
    }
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
    if (count == 0) return;
    if (sampler_.filter == Filter::Point) return SamplePoint(at, count, texels);
    if (sampler_.taps) {
        const auto& [across, down] = sampler_.taps->weights;
        return SampleTaps({across, at.x, count}, {down, at.y, count}, count, texels);
    }
    SampleLinear(at, count, texels);
}

void Texture::SamplePoint(const Coordinates& at, uint32_t count, Texels& texels) const {
    Places places;
    for (uint32_t i = 0; i < count; ++i) places.x[i] = ToRoundedPlace(at.x[i]);
    if (IsLevel(at.y, count)) {
        const int32_t y = ToRoundedPlace(at.y[0]);
        const Columns columns = FindColumns(places.x, count, 1);
        if (CanRead(columns, y, 1)) {
            ReadChannels(count, texels, [&](uint32_t component, Lane& out) {
                if (columns.isDense) return ReadColumns(columns, component, y, out.data());
                Columns::Row row;
                ReadColumns(columns, component, y, row.data());
                for (uint32_t i = 0; i < count; ++i) out[i] = row[size_t(places.x[i] - columns.left)];
            });
            return;
        }
    }
    for (uint32_t i = 0; i < count; ++i) places.y[i] = ToRoundedPlace(at.y[i]);
    Read(places, count, texels);
}

void Texture::SampleLinear(const Coordinates& at, uint32_t count, Texels& texels) const {
    Places places;
    Lane right, down;
    int32_t anyRight = 0, anyDown = 0;
    for (uint32_t i = 0; i < count; ++i) {
        const float x = ToFilteredPlace(at.x[i]);
        places.x[i] = RoundDown(x);
        right[i] = x - float(places.x[i]);
        anyRight |= int32_t(right[i] != 0);
    }
    if (IsLevel(at.y, count)) {
        const float y = ToFilteredPlace(at.y[0]);
        const int32_t row = RoundDown(y);
        const Columns columns = FindColumns(places.x, count, 2);
        if (CanRead(columns, row, 2)) {
            const float below = y - float(row);
            ReadChannels(count, texels, [&](uint32_t component, Lane& out) {
                const auto readRow = [&](int32_t from, Lane& to) {
                    Columns::Row texel;
                    ReadColumns(columns, component, from, texel.data());
                    columns.ForEach(places.x, count,
                                    [&](uint32_t i, uint32_t column) { to[i] = texel[column]; });
                    if (!anyRight) return;
                    columns.ForEach(places.x, count, [&](uint32_t i, uint32_t column) {
                        to[i] += (texel[column + 1] - to[i]) * right[i];
                    });
                };
                readRow(row, out);
                if (below == 0) return;
                Lane bottom;
                readRow(row + 1, bottom);
                for (uint32_t i = 0; i < count; ++i) out[i] += (bottom[i] - out[i]) * below;
            });
            return;
        }
    }
    for (uint32_t i = 0; i < count; ++i) {
        const float y = ToFilteredPlace(at.y[i]);
        places.y[i] = RoundDown(y);
        down[i] = y - float(places.y[i]);
        anyDown |= int32_t(down[i] != 0);
    }
    // If all coordinates are at texel centres, the neighbouring column or row isn't needed.
    const auto readPair = [&](Texels& out) {
        Read(places, count, out);
        if (!anyRight) return;
        Places next = places;
        for (uint32_t i = 0; i < count; ++i) ++next.x[i];
        Texels other;
        Read(next, count, other);
        Mix(out, other, right, count);
    };
    readPair(texels);
    if (!anyDown) return;
    for (uint32_t i = 0; i < count; ++i) ++places.y[i];
    Texels bottom;
    readPair(bottom);
    Mix(texels, bottom, down, count);
}

/// Interpolates between two texels. Constant channels are skipped, unless there is a border with other
/// values.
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

void Texture::SampleTaps(const Taps& across, const Taps& down, uint32_t count, Texels& texels) const {
    for (const auto lane : kLanes) std::fill_n((texels.*lane).begin(), count, 0.0f);
    Places places;
    Texels texel;
    for (uint32_t tap = 0; tap < across.taps * down.taps; ++tap) {
        const uint32_t column = tap % across.taps, row = tap / across.taps;
        const Lane &right = across.weights[column], &below = down.weights[row];
        for (uint32_t i = 0; i < count; ++i) {
            places.x[i] = across.first[i] + int32_t(column);
            places.y[i] = down.first[i] + int32_t(row);
        }
        Read(places, count, texel);
        for (const auto lane : kLanes)
            for (uint32_t i = 0; i < count; ++i) (texels.*lane)[i] += (texel.*lane)[i] * right[i] * below[i];
    }
}

void Texture::Load(const Span& span, Texels& texels) const {
    const Columns columns{int32_t(span.x), span.count, true};
    if (CanRead(columns, int32_t(span.y), 1)) {
        ReadChannels(span.count, texels, [&](uint32_t component, Lane& out) {
            ReadColumns(columns, component, int32_t(span.y), out.data());
        });
        return;
    }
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
    ReadChannels(count, texels, [&](uint32_t component, Lane& out) {
        ReadComponent(image_.format, component, {elements.data(), count}, out.data());
    });
    if (!anyOutside) return;
    for (uint32_t channel = 0; channel < 4; ++channel)
        for (uint32_t i = 0; i < count; ++i)
            if (isOutside[i]) (texels.*kLanes[channel])[i] = sampler_.border[channel];
}

/// The range of columns that contains, for each place, `taps` columns from there on.
Texture::Columns Texture::FindColumns(const std::array<int32_t, kSpan>& places, uint32_t count,
                                      uint32_t taps) {
    int32_t gaps = 0, turns = 0;
    for (uint32_t i = 1; i < count; ++i) {
        const int32_t step = places[i] - places[i - 1];
        gaps |= step ^ 1;
        turns |= step;
    }
    int32_t left = places[0], right = places[count - 1];
    if (turns < 0) {
        const auto ends = std::minmax_element(places.begin(), places.begin() + count);
        left = *ends.first;
        right = *ends.second;
    }
    return {left, uint32_t(right - left) + taps, gaps == 0};
}

/// Whether the fast way works: the range isn't too wide, and at most a few texels are outside the image.
bool Texture::CanRead(const Columns& columns, int32_t row, int32_t rows) const {
    constexpr int32_t kOver = 4;
    const auto width = int32_t(image_.width), height = int32_t(image_.height);
    const auto reaches = [](AddressMode mode) { return mode == AddressMode::ClampToBorder ? 0 : kOver; };
    const int32_t across = reaches(sampler_.across), down = reaches(sampler_.down);
    return columns.count <= Columns::kMost && columns.left >= -across &&
           columns.left + int32_t(columns.count) <= width + across && row >= -down &&
           row + rows <= height + down;
}

/// Reads a component of the columns in one row.
void Texture::ReadColumns(const Columns& columns, uint32_t component, int32_t row, float* out) const {
    const std::byte* const first =
        &image_.memory[size_t{image_.pitch} * uint32_t(Wrap(sampler_.down, row, int32_t(image_.height)))];
    const auto read = [&](int32_t column, int32_t count, float* to) {
        ReadComponent(image_.format, component, first + size_t(column) * image_.format.bytes, uint32_t(count),
                      to);
    };
    const auto width = int32_t(image_.width);
    const int32_t left = columns.left, right = left + int32_t(columns.count);
    const int32_t begin = std::clamp(left, 0, width), end = std::clamp(right, begin, width);
    read(begin, end - begin, out + (begin - left));
    if (left == begin && right == end) return;
    for (int32_t column = left; column < right; ++column)
        if (column < begin || column >= end)
            read(Wrap(sampler_.across, column, width), 1, out + (column - left));
}

/// `read` reads a component of the elements, unless a number is the same everywhere.
template <typename ReadOne>
void Texture::ReadChannel(uint32_t channel, std::span<float> out, ReadOne read) const {
    const Channel source = image_.channels[channel];
    const uint32_t component = uint32_t(source) - uint32_t(Channel::X);
    if (source >= Channel::X && image_.format.bits[component] != 0) return read(component);
    std::ranges::fill(out, source == Channel::One || source == Channel::W ? 1.0f : 0.0f);
}

template <typename ReadOne>
void Texture::ReadChannels(uint32_t count, Texels& texels, ReadOne read) const {
    for (uint32_t channel = 0; channel < 4; ++channel) {
        Lane& out = texels.*kLanes[channel];
        ReadChannel(channel, {out.data(), count}, [&](uint32_t component) { read(component, out); });
    }
}

void Texture::LoadRow(uint32_t y, uint32_t channel, std::span<float> row) const {
    ReadChannel(channel, row, [&](uint32_t component) {
        ReadComponent(image_.format, component, &image_.memory[size_t{image_.pitch} * y],
                      uint32_t(row.size()), row.data());
    });
}

void Texture::Store(const Span& span, const Texels& texels) const {
    if (span.y >= image_.height || span.x >= image_.width) return;
    const uint32_t count = std::min(span.count, image_.width - span.x);
    std::byte* const elements =
        &image_.memory[size_t{image_.pitch} * span.y + size_t{span.x} * image_.format.bytes];
    for (uint32_t channel = 0; channel < 4; ++channel) {
        const Channel target = image_.channels[channel];
        const uint32_t component = uint32_t(target) - uint32_t(Channel::X);
        // Where channels share a component, the first one counts.
        const auto end = image_.channels.begin() + channel;
        const bool isTaken = std::find(image_.channels.begin(), end, target) != end;
        if (target >= Channel::X && image_.format.bits[component] != 0 && !isTaken)
            WriteComponent(image_.format, component, texels.*kLanes[channel], count, elements);
    }
}

}  // namespace sim
