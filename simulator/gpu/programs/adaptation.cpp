/*
 * Does on the CPU what these compute and pixel programs do on the GPU. The lists at the end pair
 * each shader with its code. A compute function gets its planes, buffers and record from the
 * dispatch, and returns before writing if they aren't valid. Nothing is kept here between calls:
 * programs pass maps on in buffers, so their order matters. Blocking goes from measuring to
 * comparing to smoothing, banding from flat areas to smoothed maps to drawing, noise from edges to
 * averaging, and detail from samples to spectra to mean power.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <complex>
#include <functional>
#include <numbers>
#include <utility>

#include "programs/histogram_spikes.h"
#include "programs/shaders/adaptation_records.h"
#include "simulator/gpu/programs/contours.h"
#include "simulator/gpu/programs/plane_shader.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"

// Programs that detect and reduce compression artefacts: blocking, mosquito noise and banding. They also
// measure how much detail a picture has.

namespace sim {
namespace {

constexpr uint32_t kBlock = 8;

// Blocking.

/// The step between a pixel and the one before it, without the part that the gradients on both sides explain.
float JumpAt(const ByteRows& plane, int64_t x, int64_t y, bool isDown) {
    const auto at = [&](int64_t i) { return isDown ? plane.At(x, y + i) : plane.At(x + i, y); };
    // An even gradient gives 0: for 10, 12, 14, 16 it is (3 * 2 - 6) / 2. A bare step keeps its
    // height: 10, 10, 20, 20 gives (3 * 10 - 10) / 2 = 10.
    return float(3 * (at(0) - at(-1)) - (at(1) - at(-2))) / 2;
}

/// Compares the steps at block edges with those inside blocks, and counts by how much they are larger, in
/// quarters. Picture content has as many of both.
void CountBlockEdges(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const ByteRows luma = a.Plane(0);
    const std::span count = a.Values<uint32_t>(0, 1);
    const programs::PictureSize size = a.Record<records::CountBlockEdges>().picture;
    if (!a.AreValid()) return;
    // The width comes in units of 4 pixels and is cut to whole blocks: 31 units are 124 pixels,
    // which gives 120, so the last edge compared is at 112.
    const uint32_t right = std::min(4 * size.width / kBlock * kBlock, luma.Width());
    // An excess of 4 levels counts as 1. Each step is capped at 40, so that a few sharp contours
    // of the picture don't outweigh many weak block edges.
    constexpr float kLevels = 4, kMost = 40;
    const auto jumpAt = [&](uint32_t x, uint32_t y) {
        return std::min(std::fabs(JumpAt(luma, x, y, false)), kMost);
    };
    float sum = 0;
    for (uint32_t y = 0; y < std::min(size.height, luma.Height()); ++y)
        for (uint32_t x = kBlock; x < right; x += kBlock)
            sum += jumpAt(x, y) - (jumpAt(x + 3, y) + jumpAt(x - 3, y)) / 2;
    // Adds to the count, so the buffer must be cleared before a new measurement. A negative sum
    // becomes 0, since converting it to an unsigned number is undefined.
    count[0] += uint32_t(std::max(sum / kLevels, 0.0f));
}

/// For the left and upper edge of each block: by how much its step is larger than those inside the block, and
/// how strongly to smooth it.
void MeasureBlockEdges(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::MeasureBlockEdges>();
    const ByteRows luma = a.Plane(0, told.pitch);
    const uint32_t across = told.width / kBlock, down = told.height / kBlock;
    std::array<std::span<float>, 4> maps;  // strengths, then jumps
    for (uint32_t i = 0; i < 4; ++i) maps[i] = a.Values<float>(1 + i, size_t{across} * down);
    if (!a.AreValid()) return;
    constexpr std::array<uint32_t, 2> kInside{2, 5};
    // Each block writes only its own entries, so the bands don't depend on each other.
    ForEachBand(down, told.width * kBlock, [&](uint32_t firstRow, uint32_t lastRow) {
        for (uint32_t block = firstRow * across; block < lastRow * across; ++block)
            for (uint32_t isDown = 0; isDown < 2; ++isDown) {
                const uint32_t x = told.left + block % across * kBlock,
                               y = told.top + block / across * kBlock;
                float larger = 0;
                for (uint32_t i = 0; i < kBlock; ++i) {
                    const auto jumpAt = [&](uint32_t place) {
                        return std::fabs(
                            JumpAt(luma, x + (isDown ? i : place), y + (isDown ? place : i), isDown != 0));
                    };
                    larger += jumpAt(0);
                    // With a step of 10 at the edge and steps of 2 and 4 inside, this line of
                    // pixels adds 10 - 2 / 2 - 4 / 2 = 7. The result is negative where the inside
                    // has larger steps than the edge.
                    for (const uint32_t place : kInside) larger -= jumpAt(place) / kInside.size();
                }
                // In the first column or row of the area the step would reach across its border,
                // so it counts as 0.
                const bool isPictureEdge = isDown ? block < across : block % across == 0;
                maps[2 + isDown][block] = isPictureEdge ? 0 : larger / kBlock;
                // Percent to a factor, the same for all blocks: 100 becomes 1.
                maps[isDown][block] = float(told.strength) / 100;
            }
    });
}

/// Steps that are several times as large as those around are picture content, and aren't smoothed.
void CompareBlockEdges(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::CompareBlockEdges>();
    const auto across = int(told.across), down = int(told.down);
    const size_t blocks = size_t(across) * size_t(down);
    const std::array jumps{a.Values<float>(0, blocks), a.Values<float>(1, blocks)};
    const std::array largest{a.Values<float>(2, blocks), a.Values<float>(3, blocks)};
    if (!a.AreValid()) return;
    constexpr int kReach = 2, kSide = 2 * kReach + 1;
    // An entry counts at most 20 in either direction, so a single strong contour can't lift the
    // limit of its neighbours much. An average below 0.5 counts as no blocking.
    constexpr float kMost = 20, kLeast = 0.5f, kFactor = 3;
    for (int block = 0; block < int(blocks); ++block) {
        float sum = 0;
        // Walks through the 5 x 5 blocks around this one. At the borders the nearest block stands
        // in for those outside, so each map always gives 25 entries and the divisor stays 50.
        for (int i = 0; i < kSide * kSide; ++i) {
            const int column = std::clamp(block % across + i % kSide - kReach, 0, across - 1),
                      row = std::clamp(block / across + i / kSide - kReach, 0, down - 1);
            for (const std::span<float> jump : jumps)
                sum += std::clamp(jump[size_t(row * across + column)], -kMost, kMost);
        }
        const float usual = sum / (2 * kSide * kSide);
        // Both directions get the same limit: an average of 1.5 gives 4.5. A limit of 0 makes
        // `SmoothBlockEdges` skip the block.
        for (const std::span<float> most : largest)
            most[size_t(block)] = usual < kLeast ? 0 : kFactor * usual;
    }
}

void CopyBothPlanes(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::CopyBothPlanes>();
    const PlanePart part{told.left, told.top, told.left + told.width, told.top + told.height};
    const auto copy = [](const uint8_t* from, uint8_t* to, uint32_t count) { std::copy_n(from, count, to); };
    const ByteRows from = a.Plane(0, told.sourcePitch), to = a.Plane(1, told.targetPitch);
    const ByteRows fromPairs = a.Plane(2, told.sourcePitch), toPairs = a.Plane(3, told.targetPitch);
    if (!a.AreValid()) return;
    ForEachPartRow(part, from, to, copy);
    // Chroma has half the rows but as many bytes in each, since its two components lie side by
    // side. An odd end is rounded up: luma rows from 2 to before 7 are chroma rows from 1 to
    // before 4.
    ForEachPartRow({part.left, part.top / 2, part.right, (part.bottom + 1) / 2}, fromPairs, toPairs, copy);
}

/// Moves three pixels on each side of an edge towards each other; the larger the step, the less.
void SmoothEdge(const ByteRows& plane, int64_t x, int64_t y, int64_t right, int64_t down, float limit,
                float strength) {
    // The three pixels before the edge must exist. `right` and `down` are the distance to the next
    // pixel, in bytes and rows; one of them is 0, which makes its check pass.
    if (x < 3 * right || y < 3 * down) return;
    const auto at = [&](int64_t i) -> uint8_t& { return plane[y + i * down][x + i * right]; };
    // Taken before the loop, which overwrites these pixels.
    const float jump = float(3 * (at(0) - at(-1)) - (at(1) - at(-2))) / 2;
    // Full strength up to `limit`, then falling to nothing at twice the limit: with a limit of 6,
    // a step of 9 is smoothed by half and one of 12 stays. `limit` must be above 0.
    const float part = strength * std::min(2 - std::fabs(jump) / limit, 1.0f);
    if (part <= 0) return;
    // At full strength, a step from 10 to 20 becomes 11, 12, 14, 16, 18, 19 before dithering. Only
    // three pixels on each side change, so parallel edges, which are 8 pixels apart, never change
    // the same pixel.
    constexpr std::array kParts{0.1f, 0.2f, 0.4f, -0.4f, -0.2f, -0.1f};
    for (int64_t i = -3; i < 3; ++i)
        at(i) = ToByte(float(at(i)) + part * jump * kParts[size_t(i + 3)] +
                       DitherAt(x + i * right, y + i * down));
}

// `kIsDown` selects the upper edges, otherwise the left ones. Both programs change the planes in
// place, so whichever runs second sees the result of the first.
template <bool kIsDown>
void SmoothBlockEdges(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::SmoothBlockEdges>();
    const ByteRows luma = a.Plane(0, told.pitch), chroma = a.Plane(1, told.pitch);
    const uint32_t across = told.width / kBlock, down = told.height / kBlock;
    const std::span strengths = a.Values<float>(2, size_t{across} * down);
    const std::span largest = a.Values<float>(3, size_t{across} * down);
    if (!a.AreValid()) return;
    for (uint32_t block = 0; block < across * down; ++block) {
        const float limit = largest[block], strength = strengths[block];
        // Besides marking blocks to leave alone, a limit of 0 would be a divisor in `SmoothEdge`.
        if (limit <= 0) continue;
        const uint32_t column = block % across, row = block / across;
        const int64_t x = told.left + column * kBlock, y = told.top + row * kBlock;
        for (int64_t i = 0; i < int64_t{kBlock}; ++i)
            SmoothEdge(luma, kIsDown ? x + i : x, kIsDown ? y : y + i, !kIsDown, kIsDown, limit, strength);
        if ((kIsDown ? y : x) / kBlock % 2 != 0) continue;  // a chroma block covers 2 x 2 luma blocks
        // Eight bytes are the four chroma pairs along this block. The left edge at luma x = 16 is
        // at byte 16 of chroma too, which is pair 8; a distance of 2 bytes stays within one
        // component.
        for (int64_t i = 0; i < int64_t{kBlock}; ++i)
            if (kIsDown)
                SmoothEdge(chroma, x + i, y / 2, 0, 1, limit, strength);
            else
                SmoothEdge(chroma, x + i % 2, y / 2 + i / 2, 2, 0, limit, strength);
    }
}

// Banding.

/// An entry of a map, for 4 x 4 elements.
struct Area {
    float range = 0;  ///< highest minus lowest value; in smoothed maps the height of contours
    float mean = 0;
};

/// A map of areas, one float for each. Elements have one component (luma) or two (chroma).
template <uint32_t kParts>
struct AreaMap {
    /// For a plane of `width` bytes and `height` rows. `mapPitch` is in bytes.
    AreaMap(const PlaneArguments& a, uint32_t buffer, uint32_t width, uint32_t height, uint32_t mapPitch)
        : across(int((width / kParts + 3) / 4)),
          down(int((height + 3) / 4)),
          pitch(mapPitch / sizeof(float)),
          numbers(a.Values<float>(buffer, pitch * size_t(std::max(down - 1, 0)) + size_t(across) * kParts)) {}

    /// The entry of an area; beyond the edges, the nearest one.
    Area Get(int64_t x, int64_t y, uint32_t part = 0) const {
        // Both values share one float, as range * 256 + mean: 868.5 is a range of 3 and a mean of
        // 100.5.
        const float number = numbers[PlaceOf(x, y, part)], range = std::floor(number / kMeans);
        return {range, number - range * kMeans};
    }
    // The range loses its fraction, which would otherwise end up in the mean: 2.5 would read back
    // as 2, with 128 added to the mean. The mean must be at least 0 and below 256.
    void Set(int64_t x, int64_t y, const Area& area, uint32_t part = 0) const {
        numbers[PlaceOf(x, y, part)] = std::floor(area.range) * kMeans + area.mean;
    }

    // Counted in areas and rounded up: 10 elements need 3.
    const int across, down;

private:
    // A float has 24 significant bits: 16 hold the largest range and mean, and 8 remain for the
    // fraction of the mean, which `FindFlatBlocks` gives in sixteenths.
    static constexpr float kMeans = 256;

    // Clamps the area but not `part`, which must be less than `kParts`. The components of an area
    // are next to each other.
    size_t PlaceOf(int64_t x, int64_t y, uint32_t part) const {
        return pitch * size_t(std::clamp<int64_t>(y, 0, down - 1)) +
               size_t(std::clamp<int64_t>(x, 0, across - 1)) * kParts + part;
    }

    // `numbers` must stay after `across`, `down` and `pitch`: members are initialised in the order
    // of their declaration, and its length is computed from these.
    const size_t pitch;
    const std::span<float> numbers;
};

template <uint32_t kParts>
void FindFlatBlocks(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::FindFlatBlocks>();
    const ByteRows plane = a.Plane(0).CutTo(told.width, told.height);
    const AreaMap<kParts> map(a, 0, told.width, told.height, told.mapPitch);
    if (!a.AreValid()) return;
    ForEachBand(uint32_t(map.down), told.width * 4, [&](uint32_t first, uint32_t last) {
        for (uint32_t block = first * uint32_t(map.across); block < last * uint32_t(map.across); ++block)
            for (uint32_t part = 0; part < kParts; ++part) {
                const int x = int(block) % map.across, y = int(block) / map.across;
                int lowest = 255, highest = 0, sum = 0;
                // Steps may be between blocks, so each block includes the next pixels.
                for (int i = 0; i < 25; ++i) {
                    // `i` counts through 5 rows of 5 elements. For chroma area 2, element 1 and
                    // the second component, the byte is (8 + 1) * 2 + 1 = 19.
                    const int value = plane.At((4 * x + i % 5) * int(kParts) + part, 4 * y + i / 5);
                    lowest = std::min(lowest, value);
                    highest = std::max(highest, value);
                    // The fifth row and column belong to the neighbours, so they stay out of the
                    // mean, which is of exactly 16 values.
                    if (i % 5 < 4 && i / 5 < 4) sum += value;
                }
                map.Set(x, y, {float(highest - lowest), float(sum) / 16}, part);
            }
    });
}

void SmoothFlatBlocks(const Dispatch& dispatch) {
    constexpr float kSmallestStep = 2;
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::SmoothFlatBlocks>();
    // The constructor takes pixels, so the numbers of areas are multiplied by 4. The result needs
    // its own buffer, as neighbours still read the old entry of an area after its new one is
    // written.
    const AreaMap<1> map(a, 0, 4 * told.across, 4 * told.down, told.mapPitch),
        smooth(a, 1, 4 * told.across, 4 * told.down, told.mapPitch);
    if (!a.AreValid()) return;
    const auto rangeOf = [&](int64_t x, int64_t y) { return map.Get(x, y).range; };
    const auto meanOf = [&](int64_t x, int64_t y) { return map.Get(x, y).mean; };
    ForEachBand(uint32_t(map.down), uint32_t(map.across) * 16, [&](uint32_t first, uint32_t last) {
        for (int64_t y = first; y < int64_t{last}; ++y)
            for (int64_t x = 0; x < map.across; ++x) {
                const Area own = map.Get(x, y);
                const float step = FindContours(rangeOf, map.across, map.down, x, y, kSmallestStep);
                // Keeps areas beyond a real edge out of the mean: with a step of 2 and an own mean
                // of 100, an area with a mean of 101.5 counts if its range is at most 2, but one
                // with a mean of 103 doesn't.
                const auto fits = [&](int64_t column, int64_t row) {
                    const Area area = map.Get(column, row);
                    return area.range <= step && std::fabs(area.mean - own.mean) <= step;
                };
                const float mean =
                    step > 0 ? MeanAround(meanOf, fits, map.across, map.down, x, y, 2) : own.mean;
                // From here on the range field holds the step, which `Set` rounds down, so a step
                // below 1 is stored as no contour.
                smooth.Set(x, y, {step, mean});
            }
    });
}

/// Height of the contours at a pixel. For chroma they weren't detected separately: small steps of an area
/// count as contours, also for the next area.
template <uint32_t kParts>
float StepAt(const AreaMap<kParts>& map, uint32_t x, uint32_t y) {
    // `x` is in bytes: in chroma, byte 19 is in pair 9, which is in area 2.
    const int64_t column = x / kParts / 4, row = y / 4;
    // For luma, `SmoothFlatBlocks` has already put the height here.
    if (kParts == 1) return map.Get(column, row).range;
    constexpr float kLargest = 6;
    float step = 0;
    // Looks at the own area, then left, above, and above left, whose ranges include the first
    // pixels of this one. A large range of its own ends the search with 0; in a neighbour it is
    // only ignored. Own 3, left 8, above 5 and above left 1 give 5.
    for (int i = 0; i < 4; ++i) {
        const float range = map.Get(column - i % 2, row - i / 2, x % kParts).range;
        if (range > kLargest && i == 0) return 0;
        if (range <= kLargest) step = std::max(step, range);
    }
    return step;
}

template <uint32_t kParts>
void DrawSmoothAreas(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    // The target comes after the buffers, of which luma has one more, for its strength. Columns
    // are units of 4 bytes in luma and of one pair in chroma.
    constexpr uint32_t kTarget = kParts == 1 ? 3 : 2, kColumn = kParts == 1 ? 4 : 2;
    const auto told = a.Record<records::DrawSmoothAreas>();
    const ByteRows plane = a.Plane(0).CutTo(told.width, told.height), target = a.Plane(kTarget, told.pitch);
    const AreaMap<kParts> map(a, 0, told.width, told.height, told.mapPitch);
    const std::span noise = a.Values<float>(1, 256);
    const std::span luma = kParts == 1 ? a.Values<uint32_t>(2, 1) : std::span<uint32_t>();
    if (!a.AreValid()) return;
    // In percent, at most 100. The luma strength is a number in a buffer, like the one that
    // `WeakenForDrawings` writes, and may only be read after the check above.
    const float strength = float(std::min(kParts == 1 ? luma[0] : uint32_t(told.strength), 100u)) / 100;
    const PlanePart part =
        PlanePart{kColumn * told.left, told.top, kColumn * told.right, told.bottom}.CutTo(plane).CutTo(
            target);
    // With nothing left to draw, the unsigned differences below could wrap.
    if (part.left >= part.right || part.top >= part.bottom) return;
    ForEachBand(part.bottom - part.top, part.right - part.left, [&](uint32_t first, uint32_t last) {
        for (uint32_t y = part.top + first; y < part.top + last; ++y)
            for (uint32_t x = part.left; x < part.right; ++x) {
                const auto source = float(plane.At(x, y));
                const float step = StepAt(map, x, y);
                float added = 0;
                if (step > 0 && strength > 0) {
                    const auto meanOf = [&](int64_t column, int64_t row) {
                        return map.Get(column, row, x % kParts).mean;
                    };
                    added = FillContour(MeanAt(meanOf, x / kParts, y, 2 * step) - source, step, strength);
                }
                // Pixels that don't change get no noise. The table is a pattern of 16 x 16 that
                // moves by 37 entries after 16 rows, so that it doesn't repeat straight below: x =
                // 0, y = 16 uses entry 37, not 0.
                if (added != 0) added += noise[(x + 16 * y + y / 16 * 37) % 256];
                target[y][x + told.offset] = ToByte(source + added);
            }
    });
}

/// Copies a picture to consecutive rows, for the CPU.
void CopyRows(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::CopyRows>();
    const ByteRows from = a.Plane(0), to = a.Plane(0, 16 * told.pitch);
    if (!a.AreValid()) return;
    ForEachPartRow(
        {0, 0, told.picture.width, told.picture.height}, from, to,
        [](const uint8_t* row, uint8_t* target, uint32_t count) { std::copy_n(row, count, target); });
}

void WeakenForDrawings(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const std::span lumas = a.Values<uint32_t>(0, 256);
    const std::span strength = a.Values<uint32_t>(1, 1);
    const std::span history = a.Values<uint32_t>(2, 1);
    const auto wanted = float(a.Record<records::WeakenForDrawings>().strength);
    if (!a.AreValid()) return;
    // The fraction is dropped: a wanted strength of 50 and a factor of 0.75 give 37.
    strength[0] = uint32_t(wanted * programs::FollowSpikes(lumas, history[0]));
}

// Mosquito noise. Maps have a byte for each pixel, or for 2 x 2 pixels.

void FindEdges(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::FindEdges>();
    // Columns are groups of 4 pixels, and `missing` is how many pixels to take off at the right:
    // 480 and 2 give 1918.
    const uint32_t width = 4 * told.columns - told.missing, height = told.rows;
    // Memory outside the picture contains no edges.
    const ByteRows luma = a.Plane(0, 4 * told.pitch).CutTo(width, height);
    const ByteRows edges = a.Plane(1, 4 * told.mapPitch), half = a.Plane(2, 4 * told.halfPitch);
    if (!a.AreValid()) return;
    // Goes by squares of 2 x 2, since the second map has one byte for each. With an odd height the
    // last squares reach below the picture, so rows are checked before they are written.
    for (uint32_t y = 0; y < height; y += 2)
        for (uint32_t x = 0; x < width; x += 2) {
            int most = 0;
            for (uint32_t i = 0; i < 4; ++i) {
                const uint32_t atX = x + i % 2, atY = y + i / 2;
                // Compares the neighbours on both sides, not the pixel itself: 10 on the left and
                // 30 on the right give 20. Positions become signed before the subtraction, since 0
                // - 1 would wrap.
                const int edge = std::max(std::abs(luma.At(atX + 1, atY) - luma.At(int64_t{atX} - 1, atY)),
                                          std::abs(luma.At(atX, atY + 1) - luma.At(atX, int64_t{atY} - 1)));
                if (edges.Has(atY)) edges[atY][atX] = uint8_t(edge);
                most = std::max(most, edge);
            }
            // It is 255 rather than 1 because the value ends up in the strengths, which
            // `AverageNoise` divides by 255.
            if (half.Has(y / 2)) half[y / 2][x / 2] = most > int(told.secondThreshold) ? 255 : 0;
        }
}

/// Ringing extends up to four pixels from strong edges.
void SpreadEdges(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::SpreadEdges>();
    const ByteRows half = a.Plane(0, 4 * told.pitch).CutTo(4 * told.columns, told.rows),
                   spread = a.Plane(1, 4 * told.targetPitch);
    if (!a.AreValid()) return;
    for (int64_t y = 0; y < int64_t{half.Height()}; ++y)
        for (int64_t x = 0; x < int64_t{half.Width()} && spread.Has(y); ++x) {
            int most = 0;
            // The largest of 5 x 5 entries. The result goes to another map, since entries that
            // were already spread would otherwise spread again.
            for (int64_t i = 0; i < 25; ++i) most = std::max(most, half.At(x + i % 5 - 2, y + i / 5 - 2));
            spread[y][x] = uint8_t(most);
        }
}

/// Small steps are texture, or noise if strong edges are near. The first value of the statistics is the share
/// of noise.
void FindTexture(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::FindTexture>();
    const ByteRows edges = a.Plane(0, 4 * told.mapPitch).CutTo(4 * told.edgeColumns, told.rows),
                   texture = a.Plane(1, 4 * told.mapPitch);
    const std::span statistics = a.Values<float>(2, 10);
    const float smallest = told.smallestStep, largest = told.largestStep;
    const auto reach = int64_t(float(told.reach));
    if (!a.AreValid()) return;
    uint64_t noisy = 0;
    for (int64_t y = 0; y < int64_t{edges.Height()}; ++y)
        for (int64_t x = 0; x < int64_t{edges.Width()} && texture.Has(y); ++x) {
            const int own = edges.At(x, y);
            int strongest = 0;
            // Samples eight places in a cross instead of all pixels around: a reach of 4 looks 2
            // and 4 pixels away in each direction.
            for (const int64_t i : {-reach, -reach / 2, reach / 2, reach})
                strongest = std::max({strongest, edges.At(x + i, y), edges.At(x, y + i)});
            // With 4 and 20 as limits, a step of 10 is texture if the strongest one nearby is 12,
            // and noise if that is 30.
            const bool isSmall = float(own) >= smallest && float(own) < largest;
            texture[y][x] = uint8_t(isSmall && float(strongest) < largest ? 255 : 0);
            noisy += isSmall && float(strongest) >= largest;
        }
    // The divisor is at least 1, for an empty picture.
    const float share = float(noisy) / float(std::max(edges.Width() * edges.Height(), 1u));
    // Moves an eighth of the way to the new share, so that it changes slowly over several runs:
    // from 0.2 towards 0.6 it goes to 0.25. The buffer must therefore keep its contents between
    // runs.
    statistics[0] += (std::min<float>(share * told.noiseFactor, told.mostNoise) - statistics[0]) / 8;
}

void FindNoisyPixels(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::FindNoisyPixels>();
    const ByteRows edges = a.Plane(0, 4 * told.edgePitch), spread = a.Plane(1, 4 * told.halfPitch);
    const ByteRows strengths = a.Plane(2, 4 * told.pitch), texture = a.Plane(3, 4 * told.texturePitch);
    a.Values<float>(4, 10);
    const auto threshold = float(told.threshold);
    if (!a.AreValid()) return;
    for (int64_t y = 0; y < int64_t{told.rows}; ++y)
        for (int64_t x = 0; x < 4 * int64_t{told.columns} && strengths.Has(y); ++x) {
            // Texture gets no smoothing. Elsewhere the spread map, which has half the size, tells
            // whether strong edges are near.
            const int noise = texture.At(x, y) == 0 ? spread.At(x / 2, y / 2) : 0;
            // Full strength up to the threshold and none from twice the threshold on, so that the
            // edges themselves stay sharp: an edge of 15 with a threshold of 10 gives 0.5.
            const float isNoEdge =
                std::clamp(2 - float(edges.At(x, y)) / std::max(threshold, 1.0f), 0.0f, 1.0f);
            strengths[y][x] = ToByte(float(noise) * isNoEdge);
        }
}

/// Averages neighbours, weighted by their similarity, so that edges stay sharp.
void AverageNoise(const Dispatch& dispatch) {
    constexpr float kNoGain = 0.65f;  // a second pass wouldn't improve much
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::AverageNoise>();
    const uint32_t left = 4 * told.left, top = told.top;
    const ByteRows source = a.Plane(0, 4 * told.sourcePitch).CutTo(left + 4 * told.columns, top + told.rows);
    const ByteRows strengths = a.Plane(1, 4 * told.mapPitch), target = a.Plane(3, 4 * told.targetPitch);
    const std::span weights = a.Values<float>(2, 64);
    // A gain up to 0.65 gives 0, which leaves the source as it is. Strengths are bytes, so the
    // division by 255 makes the largest one count as 1.
    const float share = std::clamp(told.gain - kNoGain, 0.0f, 1.0f) / 255;
    if (!a.AreValid()) return;
    ForEachBand(told.rows, 4 * told.columns, [&](uint32_t first, uint32_t last) {
        for (int64_t y = top + first; y < int64_t{top + last}; ++y)
            for (int64_t x = left; x < int64_t{source.Width()} && target.Has(y); ++x) {
                const int own = source.At(x, y);
                // The pixel itself starts the sum with a weight of 1, so the loop leaves out the
                // centre, which is 12.
                float sum = float(own), all = 1;
                for (int64_t i = 0; i < 25; ++i) {
                    const int near = source.At(x + i % 5 - 2, y + i / 5 - 2), distance = std::abs(near - own);
                    // Differences of 32 and more have no weight, so pixels beyond an edge don't
                    // blur it, and only the first half of the table is used.
                    const float weight = i != 12 && distance < 32 ? weights[size_t(distance)] : 0;
                    sum += weight * float(near);
                    all += weight;
                }
                const float part = share * float(strengths.At(x, y));
                // At a part of 0.5, a pixel of 100 whose surroundings average 104 becomes 102.
                target[y][x] = ToByte(float(own) + (sum / all - float(own)) * part);
            }
    });
}

// Amount of fine detail, from the spectrum of some lines.

constexpr uint32_t kLines = 128, kSamples = 256;
using Sample = std::complex<float>;

void TakeSamples(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const auto told = a.Record<records::TakeSamples>();
    const ByteRows luma = a.Plane(0, 4 * told.pitch);
    const std::span samples = a.Values<Sample>(1, kLines * kSamples);
    // A narrower picture has no room for a line, and the subtraction below would wrap. The samples
    // then keep their old values.
    if (!a.AreValid() || told.width < kSamples) return;
    for (uint32_t line = 0; line < kLines; ++line) {
        // Cycles through four positions from left to right: with a width of 1920 they are 0, 554,
        // 1109 and 1664.
        const uint32_t left = (told.width - kSamples) * (line % 4) / 3;
        const uint8_t* const row = luma[told.height * line / kLines] + left;
        std::array<float, kSamples> window;
        float sum = 0;
        for (uint32_t i = 0; i < kSamples; ++i) {
            // Fades both ends towards zero. The transform treats a line as endlessly repeated, so
            // a jump from its end to its start would look like detail.
            window[i] = 0.5f - 0.5f * std::cos(2 * std::numbers::pi_v<float> * (float(i) + 0.5f) / kSamples);
            sum += window[i] * float(row[i]);
        }
        // Subtract the mean, which would otherwise count as the lowest frequency.
        const float mean = sum / (kSamples / 2);
        for (uint32_t i = 0; i < kSamples; ++i)
            samples[line * kSamples + i] = window[i] * (float(row[i]) - mean);
    }
}

/// A radix-4 FFT: each pass combines four spectra. `factors` contains the twiddle factors of all passes.
void Transform(std::span<const Sample> samples, std::span<const Sample> factors, std::span<Sample> values) {
    // Reverses the four base-4 digits of the index, so that the passes can work in place: 27 is
    // 0123 in base 4 and goes to 3210, which is 228. `samples` and `values` mustn't overlap.
    for (size_t i = 0; i < kSamples; ++i)
        values[(i & 3) << 6 | (i >> 2 & 3) << 4 | (i >> 4 & 3) << 2 | i >> 6] = samples[i];
    constexpr Sample kTurn{0, -1};
    // Four passes, which combine spectra of 1, 4, 16 and 64 values.
    for (size_t quarter = 1; quarter < kSamples; quarter *= 4) {
        for (size_t k = 0; k < quarter; ++k)
            for (size_t i = k; i < kSamples; i += 4 * quarter) {
                const Sample first = values[i], second = factors[3 * k] * values[i + quarter],
                             third = factors[3 * k + 1] * values[i + 2 * quarter],
                             fourth = factors[3 * k + 2] * values[i + 3 * quarter];
                const Sample even = first + third, odd = second + fourth;
                const Sample evenTurned = first - third, oddTurned = kTurn * (second - fourth);
                values[i] = even + odd;
                values[i + quarter] = evenTurned + oddTurned;
                values[i + 2 * quarter] = even - odd;
                values[i + 3 * quarter] = evenTurned - oddTurned;
            }
        // A pass uses three factors for each `k`: 3 + 12 + 48 + 192 = 255, the `kSamples - 1` that
        // `FindSpectra` asks for.
        factors = factors.subspan(3 * quarter);
    }
}

void FindSpectra(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const std::span samples = a.Values<Sample>(0, kLines * kSamples);
    const std::span spectra = a.Values<Sample>(1, kLines * kSamples);
    const std::span factors = a.Values<Sample>(2, kSamples - 1);
    if (!a.AreValid()) return;
    for (uint32_t line = 0; line < kLines; ++line)
        Transform(samples.subspan(line * kSamples, kSamples), factors,
                  spectra.subspan(line * kSamples, kSamples));
}

/// The mean power spectrum of the lines with the most detail, since smooth lines look the same in all
/// pictures.
void FindMeanPower(const Dispatch& dispatch) {
    const PlaneArguments a(dispatch);
    const std::span spectra = a.Values<Sample>(0, kLines * kSamples);
    const std::span power = a.Values<float>(1, kSamples);
    if (!a.AreValid()) return;
    constexpr uint32_t kDetailed = 32, kCoarse = 8;
    std::array<std::pair<float, uint32_t>, kLines> lines;
    for (uint32_t line = 0; line < kLines; ++line) {
        lines[line] = {0, line};
        // The samples are real numbers, so the second half of a spectrum mirrors the first and can
        // be left out. The lowest 8 frequencies are too, so that gradients don't make a line count
        // as detailed.
        for (uint32_t i = kCoarse; i < kSamples / 2; ++i)
            lines[line].first += std::norm(spectra[line * kSamples + i]);
    }
    // Moves the 32 lines with the highest sums to the front; each pair keeps the number of its
    // line, by which the spectrum is found below.
    std::ranges::partial_sort(lines, lines.begin() + kDetailed, std::greater());
    std::ranges::fill(power, 0.0f);
    float mean = 0;
    for (uint32_t i = 0; i < kSamples; ++i) {
        // Reduce low frequencies: gradients are no detail, and would dominate.
        const float part = float(std::min({i, kSamples - i, kCoarse})) / kCoarse;
        // Frequencies count from both ends: 4 and 252 both have a part of 0.5, which scales their
        // power by 0.25. 65025 is 255 squared, so the power is that of pixels from 0 to 1.
        for (uint32_t line = 0; line < kDetailed; ++line)
            power[i] +=
                part * part * std::norm(spectra[lines[line].second * kSamples + i]) / (kDetailed * 65025);
        mean += power[i] / kSamples;
    }
    // Power at the level of rounding errors has no meaning, so level it out.
    constexpr float kRounding = 0.001f;
    for (float& value : power) value += kRounding * mean;
}

/// The difference between a small picture and its filtered version, stored around 128.
class FindFiltered {
public:
    explicit FindFiltered(const DrawArguments& a)
        : plain_(a.Sampled(0)), filtered_(a.Sampled(1)), target_(a.Target(0)) {}

    void operator()(const Span& span) const {
        const ByteRows plain(plain_), filtered(filtered_), target(target_);
        const uint32_t bytes = target.ElementBytes();
        // Covers all bytes of each element, however many it has. Where the filtered picture has
        // 100 and the plain one 110, 118 is stored.
        for (uint32_t x = bytes * span.x; x < bytes * (span.x + span.count); ++x)
            target[span.y][x] = ToByte(float(filtered.At(x, span.y) - plain.At(x, span.y)) + 128);
    }

private:
    const Texture plain_, filtered_, target_;
};

/// Adds that difference, scaled up, to the full-size picture. Dark pixels change less, as the eye is more
/// sensitive there.
class AddFiltered {
public:
    explicit AddFiltered(const DrawArguments& a)
        : source_(a.Sampled(0)),
          change_(a.Sampled(1)),
          target_(a.Target(0)),
          gamma_(a.Constant(0)[1]),
          place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        const ByteRows source(source_), change(change_), target(target_);
        // Looks up only the first element of the span. The others are read from the bytes after
        // it, which assumes that source and target advance together.
        const Span first = FindElement(place_, source_, {span.x, span.y, 1});
        for (uint32_t i = 0; i < 4 * span.count; ++i) {
            const int own = source.At(4 * first.x + i, first.y);
            // A gamma below 1 counts as 1. At a gamma of 2, a pixel of 64 has a part of about 0.5,
            // so a change stored as 138 adds 5.
            const float part = std::pow(float(own) / 255, 1 / std::max(gamma_, 1.0f));
            target[span.y][4 * span.x + i] =
                ToByte(float(own) + part * float(change.At(4 * first.x + i, first.y) - 128));
        }
    }

private:
    const Texture source_, change_, target_;
    const float gamma_;
    const PicturePlace place_;
};

// Some functions serve two shaders: the template argument is the number of components, 1 for luma
// and 2 for chroma, or the direction in `SmoothBlockEdges`.
constexpr ComputeProgram kAdaptationList[] = {
    {Shader::CopyRows, CopyRows},
    {Shader::FindFlatBlocks, FindFlatBlocks<1>},
    {Shader::DrawSmoothAreas, DrawSmoothAreas<1>},
    {Shader::WeakenForDrawings, WeakenForDrawings},
    {Shader::SmoothFlatBlocks, SmoothFlatBlocks},
    {Shader::FindFlatChroma, FindFlatBlocks<2>},
    {Shader::DrawSmoothChroma, DrawSmoothAreas<2>},
    {Shader::MeasureBlockEdges, MeasureBlockEdges},
    {Shader::CompareBlockEdges, CompareBlockEdges},
    {Shader::CopyBothPlanes, CopyBothPlanes},
    {Shader::SmoothLeftEdges, SmoothBlockEdges<false>},
    {Shader::SmoothUpperEdges, SmoothBlockEdges<true>},
    {Shader::TakeSamples, TakeSamples},
    {Shader::FindSpectra, FindSpectra},
    {Shader::FindMeanPower, FindMeanPower},
    {Shader::FindEdges, FindEdges},
    {Shader::SpreadEdges, SpreadEdges},
    {Shader::FindTexture, FindTexture},
    {Shader::FindNoisyPixels, FindNoisyPixels},
    {Shader::AverageNoise, AverageNoise},
    {Shader::CountBlockEdges, CountBlockEdges},
};

constexpr DrawnProgram kAdaptationDrawList[] = {
    {Shader::FindFiltered, RunPixels<FindFiltered>},
    {Shader::AddFiltered, RunPixels<AddFiltered>},
};

}  // namespace

// The arrays last as long as the process, so these spans stay valid.
const std::span<const ComputeProgram> kAdaptationShaders = kAdaptationList;
const std::span<const DrawnProgram> kAdaptationDraws = kAdaptationDrawList;

}  // namespace sim
