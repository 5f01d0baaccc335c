/*
 * Adds film grain to a decoded picture, plane by plane. MakeNoise assembles a plane of noise from
 * pseudo-randomly placed pieces of the driver's pattern; AddTo then multiplies each noise value by
 * a factor that ScalingAt looks up by brightness, rounds, adds it to the sample and clamps. Planes
 * without grain still point to the input's samples in the result, so the input has to outlive it.
 */
#include "simulator/gpu/engines/av1_grain.h"

#include <algorithm>
#include <cstring>

namespace sim {
namespace {

/// Offsets in the part of the picture record about film grain.
constexpr size_t kGrainLumaPoints = 29, kGrainCbPoints = 50, kGrainCrPoints = 71, kGrainScalingShift = 72,
                 kGrainOverlap = 158, kGrainRestricted = 159, kGrainFromLuma = 161, kGrainSeed = 164;
// Offsets in the grain record of the two factors and the offset that mix a chroma sample with its
// luma; the first entry is for plane 1, the second for plane 2.
struct ChromaMix {
    size_t mult, lumaMult, offset;
};
constexpr ChromaMix kGrainMixes[] = {{149, 150, 152}, {154, 155, 156}};

/// Where a plane's grain pattern is in the driver's buffer: offset in bytes, samples in a row, and rows in a
/// group (`kGrainGroupBytes`).
struct PatternPlace {
    size_t offset, columns, groupRows;
};
constexpr PatternPlace kGrainPatterns[] = {{256, 80, 4}, {12544, 40, 8}, {15616, 40, 8}};
constexpr size_t kGrainGroupBytes = 768, kGrainScalings = 18688, kGrainScalingBytes = 512;

// Divides by a power of two and rounds halves up, also below zero: with one bit, 3 gives 2 and -3
// gives -1. Zero bits need their own case, since the shift by `bits - 1` would be invalid.
int32_t RoundGrain(int32_t value, uint32_t bits) {
    return bits == 0 ? value : (value + (1 << (bits - 1))) >> bits;
}

}  // namespace

int32_t Av1Grain::PatternAt(size_t plane, size_t row, size_t column) const {
    const PatternPlace& place = kGrainPatterns[plane];
    const size_t group = row / place.groupRows, line = row % place.groupRows;
    const size_t offset = place.offset + group * kGrainGroupBytes + 2 * (line * place.columns + column);
    return static_cast<int16_t>(ReadU16(tables_, offset));
}

int32_t Av1Grain::ScalingAt(size_t plane, int32_t sample) const {
    const uint32_t shift = bitDepth_ - 8;
    const auto value = static_cast<size_t>(sample >> shift);
    const auto at = [&](size_t index) {
        return static_cast<int32_t>(
            ReadU16(tables_, kGrainScalings + plane * kGrainScalingBytes + 2 * index));
    };
    const int32_t rest = sample - static_cast<int32_t>(value << shift);
    // The table has 256 entries, so the last one has no successor to interpolate with. At 10 bits,
    // sample 514 has value 128 and rest 2, halfway between entries 128 and 129.
    if (rest == 0 || value == 255) return at(value);
    return at(value) + RoundGrain((at(value + 1) - at(value)) * rest, shift);
}

Av1Grain::Plane Av1Grain::MakeNoise(size_t plane, uint32_t width, uint32_t height) const {
    // Blocks of 32 luma samples, with two more that overlap the next.
    const uint32_t size = plane == 0 ? 32 : 16, more = plane == 0 ? 2 : 1;
    const int32_t least = -(128 << (bitDepth_ - 8)), most = (128 << (bitDepth_ - 8)) - 1;
    const bool overlaps = ReadU8(grain_, kGrainOverlap) != 0;
    const uint32_t seed = ReadU16(grain_, kGrainSeed);
    const auto blend = [&](int32_t before, int32_t now, uint32_t place) {
        // The squares of each pair of weights add up to about 32 squared, which keeps the strength
        // of two independent patterns; the weights themselves add up to more than 32, hence the
        // clamp.
        constexpr int32_t kLuma[][2] = {{27, 17}, {17, 27}};
        const int32_t sum =
            plane > 0 ? before * 23 + now * 22 : before * kLuma[place][0] + now * kLuma[place][1];
        return std::clamp(RoundGrain(sum, 5), least, most);
    };
    Plane noise(size_t{width} * height), stripe, last;
    for (uint32_t number = 0, top = 0; top < height; ++number, top += size) {
        // Each stripe restarts the generator from the seed and its own number, so its blocks don't
        // depend on the stripes above.
        uint32_t random = seed ^ ((number * 37 + 178) & 255) << 8 ^ ((number * 173 + 105) & 255);
        stripe.assign(size_t{width} * (size + more), 0);
        for (uint32_t left = 0; left < width; left += size) {
            // One step of a 16-bit shift register: the new top bit is the XOR of bits 0, 1, 3 and
            // 12.
            random = random >> 1 | ((random ^ random >> 1 ^ random >> 3 ^ random >> 12) & 1) << 15;
            // The start is at most 15 per axis, doubled for luma, so a luma block reads up to row
            // and column 30 + 33 = 63, and a chroma block up to 15 + 16 = 31.
            const uint32_t x = random >> 12 & 15, y = random >> 8 & 15, scale = plane == 0 ? 2 : 1;
            for (uint32_t i = 0; i < size + more; ++i) {
                for (uint32_t j = 0; j < size + more && left + j < width; ++j) {
                    int32_t& sample = stripe[size_t{i} * width + left + j];
                    const int32_t grain = PatternAt(plane, scale * y + i, scale * x + j);
                    // In the first columns, `sample` still holds what the block to the left wrote
                    // beyond its own edge.
                    sample = overlaps && left > 0 && j < more ? blend(sample, grain, j) : grain;
                }
            }
        }
        for (uint32_t i = 0; i < size && top + i < height; ++i) {
            for (uint32_t x = 0; x < width; ++x) {
                const int32_t grain = stripe[size_t{i} * width + x];
                const bool blends = overlaps && number > 0 && i < more;
                noise[size_t{top + i} * width + x] =
                    blends ? blend(last[size_t{size + i} * width + x], grain, i) : grain;
            }
        }
        // Keeps this stripe's extra rows, which the next stripe blends into its first ones.
        last.swap(stripe);
    }
    return noise;
}

PlanarPicture Av1Grain::AddTo(const PlanarPicture& picture) {
    const size_t sampleBytes = bitDepth_ > 8 ? 2 : 1;
    const auto read = [&](size_t plane, uint32_t x, uint32_t y) {
        const auto& [samples, stride, width, height] = picture.planes[plane];
        const auto* const row = static_cast<const uint8_t*>(samples) + y * stride;
        return sampleBytes == 1 ? int32_t{row[x]} : int32_t{reinterpret_cast<const uint16_t*>(row)[x]};
    };
    const uint32_t deeper = bitDepth_ - 8, shift = ReadU8(grain_, kGrainScalingShift);
    const bool fromLuma = ReadU8(grain_, kGrainFromLuma) != 0,
               restricted = ReadU8(grain_, kGrainRestricted) != 0;
    constexpr size_t kPoints[] = {kGrainLumaPoints, kGrainCbPoints, kGrainCrPoints};
    const int32_t white = (256 << deeper) - 1;

    PlanarPicture result = picture;
    for (size_t plane = 0; plane < 3; ++plane) {
        const uint32_t width = picture.planes[plane].width, height = picture.planes[plane].height;
        const bool hasGrain = ReadU8(grain_, kPoints[plane]) != 0 || (plane > 0 && fromLuma);
        if (!hasGrain || !picture.planes[plane].samples) continue;
        const int32_t least = restricted ? 16 << deeper : 0;
        const int32_t most = restricted ? (plane == 0 ? 235 : 240) << deeper : white;
        const auto valueFor = [&](uint32_t x, uint32_t y, int32_t sample) {
            if (plane == 0) return sample;
            // With an odd luma width the last chroma column has one luma neighbour: at width 5, x
            // = 2 averages column 4 with itself.
            const uint32_t next = std::min(2 * x + 1, picture.Width() - 1);
            const int32_t luma = RoundGrain(read(0, 2 * x, 2 * y) + read(0, next, 2 * y), 1);
            if (fromLuma) return luma;
            const ChromaMix& mix = kGrainMixes[plane - 1];
            const auto factor = [&](size_t place) {
                return static_cast<int32_t>(ReadU8(grain_, place)) - 128;
            };
            const int32_t offset = static_cast<int32_t>(ReadU16(grain_, mix.offset)) - 256;
            // Factors are stored plus 128 and count in 64ths: a byte of 192 means 1, and 128 means
            // 0.
            const int32_t mixed = luma * factor(mix.lumaMult) + sample * factor(mix.mult);
            return std::clamp((mixed >> 6) + offset * (1 << deeper), 0, white);
        };
        const Plane noise = MakeNoise(plane, width, height);
        std::vector<std::byte>& out = samples_[plane];
        out.resize(size_t{width} * height * sampleBytes);
        for (uint32_t y = 0; y < height; ++y) {
            for (uint32_t x = 0; x < width; ++x) {
                const int32_t sample = read(plane, x, y);
                const size_t place = size_t{y} * width + x;
                const int32_t grain =
                    RoundGrain(ScalingAt(plane, valueFor(x, y, sample)) * noise[place], shift);
                const auto sum = static_cast<uint16_t>(std::clamp(sample + grain, least, most));
                std::memcpy(&out[place * sampleBytes], &sum, sampleBytes);
            }
        }
        result.planes[plane] = {out.data(), width * sampleBytes, width, height};
    }
    return result;
}

}  // namespace sim
