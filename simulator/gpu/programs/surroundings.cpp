/*
 * Measures how soft and how noisy a picture of bytes is, and works out for single pixels what
 * softness took from them. LookAt has the picture cut into squares of eight pixels, where squared
 * filter results are summed; the squares are then joined to overlapping areas, and FindSoftness
 * and FindNoise judge the same list independently. RestoringWeights turns softness into two
 * factors, which Surroundings applies to a run of pixels in one row, next to finding their lowest
 * and highest neighbours. The only state kept between calls is a table of weights that is filled
 * once.
 */
#include "simulator/gpu/programs/surroundings.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

/// Sums of squares: how strong waves of two, four and eight pixels are, and those of three that lie along
/// straight lines.
struct Waves {
    // Sums at first; once the areas are complete, finest, next and coarse become means per pixel
    // less the share of rounding, and may then be below zero. edges and steps stay sums, and
    // straight is a finished strength from the start.
    float finest = 0, next = 0, coarse = 0, straight = 0;
    float edges = 0;  ///< how much changes within six pixels
    float steps = 0;  ///< the part of it that changes from one pixel to the next, squared
    float count = 0;  ///< of pixels
};
constexpr uint32_t kFurthest = 4;  ///< pixels on both sides that tell
constexpr uint32_t kArea = 8;      ///< pixels each way, of which an area has two

/// Across and down.
Waves FindWaves(const ByteRows& picture, uint32_t first, uint32_t last, int64_t y) {
    // Covers the pixels from first up to, but without, last. Nothing is clamped here, so four
    // pixels must exist on every side of them.
    const auto row = [&](int64_t distance) { return picture[y + distance]; };
    const uint8_t* const own = row(0);
    const std::array<const uint8_t*, 3> above{row(-1), row(-2), row(-4)}, below{row(1), row(2), row(4)};
    const uint8_t* const third = row(3);
    // Whole numbers suffice: a filter gives at most 6 * 255 = 1530, and the 16 squares from a run
    // of eight pixels stay below 38 million.
    int32_t finest = 0, next = 0, coarse = 0, edges = 0;
    float steps = 0;
    const auto add = [&](int middle, int near, int far, int furthest) {
        // The factors of each filter add up to zero, so even brightness gives nothing. Waves of
        // two pixels (1, -1) give 12, 0 and 0 at their peaks, waves of four (1, 0, -1, 0) give 2,
        // 4 and 0.
        const int fine = 4 * middle - 3 * near + far, twice = 2 * middle - far, most = 2 * middle - furthest;
        finest += fine * fine;
        next += twice * twice;
        coarse += most * most;
    };
    const auto addEdge = [&](int before, int after, int least, int most) {
        constexpr int kClear = 20;
        // before and after are the middle two of six pixels in a line. With a range of 100 and a
        // step of 50, weight is 80 and steps grows by 80 * 0.5 * 0.5 = 20; an edge that takes its
        // whole range in one step adds all 80.
        const int range = std::max({before, after, most}) - std::min({before, after, least});
        const int weight = std::max(range - kClear, 0);
        const float step = float(after - before) / float(std::max(range, 1));
        edges += weight;
        steps += float(weight) * step * step;
    };
    for (uint32_t x = first; x < last; ++x) {
        add(own[x], own[x - 1] + own[x + 1], own[x - 2] + own[x + 2], own[x - 4] + own[x + 4]);
        add(own[x], above[0][x] + below[0][x], above[1][x] + below[1][x], above[2][x] + below[2][x]);
        addEdge(own[x], own[x + 1], std::min({own[x - 2], own[x - 1], own[x + 2], own[x + 3]}),
                std::max({own[x - 2], own[x - 1], own[x + 2], own[x + 3]}));
        addEdge(own[x], below[0][x], std::min({above[1][x], above[0][x], below[1][x], third[x]}),
                std::max({above[1][x], above[0][x], below[1][x], third[x]}));
    }
    return {.finest = float(finest),
            .next = float(next),
            .coarse = float(coarse),
            .edges = float(edges),
            .steps = steps,
            .count = float(last - first)};
}

/// Of an area, whose middle counts most.
float FindStraightWaves(const ByteRows& picture, uint32_t left, uint32_t top) {
    constexpr uint32_t kSize = 2 * kArea;
    struct Weights {
        std::array<float, kSize> bell, sine, cosine;
    };
    static const Weights kWeights = [] {
        // Five waves in 16 pixels are 3.2 pixels each. The bell fades towards the borders, so that
        // the cut there does not look like waves itself.
        constexpr float kWaves = 5;
        Weights weights{};
        for (uint32_t i = 0; i < kSize; ++i) {
            const float place = 2 * std::numbers::pi_v<float> * (float(i) + 0.5f) / kSize;
            weights.bell[i] = (1 - std::cos(place)) / 2;
            weights.sine[i] = weights.bell[i] * std::sin(kWaves * place);
            weights.cosine[i] = weights.bell[i] * std::cos(kWaves * place);
        }
        return weights;
    }();
    const auto& [bell, sine, cosine] = kWeights;
    std::array<float, 4> sums{};
    for (uint32_t y = 0; y < kSize; ++y) {
        const uint8_t* const row = picture[int64_t{top} + y] + left;
        float all = 0, odd = 0, even = 0;
        for (uint32_t x = 0; x < kSize; ++x) {
            all += bell[x] * float(row[x]);
            odd += sine[x] * float(row[x]);
            even += cosine[x] * float(row[x]);
        }
        // The first two sums follow waves across and average down, so upright lines make them
        // strong; the other two do the same for level lines. Sine and cosine together make the
        // strength independent of where a wave starts.
        sums[0] += bell[y] * odd;
        sums[1] += bell[y] * even;
        sums[2] += sine[y] * all;
        sums[3] += cosine[y] * all;
    }
    // The squares of the bell add up to 3/8 * 16 = 6, those of sine and cosine to 3 each. Rounding
    // has a variance of 1/12, so the four sums get 4 * 6 * 3 / 12 = 6 from it, which divided by 6
    // * 6 is 1/6.
    constexpr float kSquares = 3.0f / 8 * kSize, kRounding = 1.0f / 6;
    float strength = 0;
    for (const float sum : sums) strength += sum * sum;
    return strength / (kSquares * kSquares) - kRounding;
}

/// Of each area of the picture, without what whole numbers alone make.
std::vector<Waves> FindWaves(const ByteRows& picture) {
    constexpr float kFew = 32;
    const uint32_t across = (picture.Width() + kArea - 1) / kArea,
                   down = (picture.Height() + kArea - 1) / kArea;
    std::vector<Waves> areas(size_t{across} * down);
    ForEachBand(down, picture.Width(), [&](uint32_t begin, uint32_t end) {
        // Keeps the filters within the picture. A width of 20 gives columns from 4 to 8, 8 to 16
        // and 16 to 16, so the last square may be empty. Bands consist of whole rows of squares,
        // so no two of them add to the same one.
        const auto place = [](uint32_t pixel, uint32_t size) {
            return std::clamp(pixel, kFurthest, size - kFurthest);
        };
        for (uint32_t y = place(begin * kArea, picture.Height()); y < place(end * kArea, picture.Height());
             ++y)
            for (uint32_t column = 0; column < across; ++column) {
                const Waves waves = FindWaves(picture, place(column * kArea, picture.Width()),
                                              place((column + 1) * kArea, picture.Width()), y);
                Waves& area = areas[size_t{y / kArea} * across + column];
                area.finest += waves.finest;
                area.next += waves.next;
                area.coarse += waves.coarse;
                area.edges += waves.edges;
                area.steps += waves.steps;
                area.count += waves.count;
            }
    });
    // Each area is four of these squares, and shares them with others: wherever things lie in a pan, they
    // count the same.
    const auto add = [&](size_t to, size_t from) {
        Waves &sum = areas[to], &other = areas[from];
        sum.finest += other.finest;
        sum.next += other.next;
        sum.coarse += other.coarse;
        sum.edges += other.edges;
        sum.steps += other.steps;
        sum.count += other.count;
    };
    // Both loops must go upwards, so that an entry is added to its neighbour before it changes
    // itself. After the first, each holds itself and the one to its right, except at the end of a
    // row; the second adds the same pair from the row below.
    for (size_t i = 0; i + 1 < areas.size(); ++i)
        if ((i + 1) % across != 0) add(i, i + 1);
    for (size_t i = 0; i + across < areas.size(); ++i) add(i, i + across);
    ForEachBand(down, picture.Width(), [&](uint32_t begin, uint32_t end) {
        const auto place = [](uint32_t area, uint32_t size) {
            // Areas at the right and lower edges move inwards to get their full 16 pixels. The
            // subtraction needs a picture of at least that size, which LookAt ensures.
            return std::min(area * kArea, size - 2 * kArea);
        };
        for (uint32_t row = begin; row < end; ++row)
            for (uint32_t column = 0; column < across; ++column)
                areas[size_t{row} * across + column].straight =
                    FindStraightWaves(picture, place(column, picture.Width()), place(row, picture.Height()));
    });
    // This also keeps the divisions below from a count of zero. The first area always stays: even
    // 16 by 16 pixels leave it 8 * 8 = 64.
    std::erase_if(areas, [](const Waves& area) { return area.count < kFew; });
    // Rounding has a variance of 1/12 and counts twice per pixel, across and down. The squared
    // factors add up to 36 for finest and to 6 for the others: 2 * 36 / 12 = 6 and 2 * 6 / 12 = 1.
    constexpr Waves kRounding{.finest = 6, .next = 1, .coarse = 1};
    for (Waves& area : areas) {
        area.finest = area.finest / area.count - kRounding.finest;
        area.next = area.next / area.count - kRounding.next;
        area.coarse = area.coarse / area.count - kRounding.coarse;
    }
    return areas;
}

/// How soft pictures usually are that are so fine.
float SoftnessOf(float fineness) {
    struct Point {
        float fineness, softness;
    };
    constexpr std::array<Point, 4> kPoints{{{6, 0.05f}, {5.2f, 0.3f}, {3.7f, 0.6f}, {2.8f, 0.95f}}};
    // The points must go down in fineness. Each stretch adds its part: at 4.45 the first gives all
    // of its 0.25 and the second half of its 0.3, so the result is 0.05 + 0.25 + 0.15 = 0.45.
    // Beyond the ends it stays at 0.05 or 0.95.
    float softness = kPoints[0].softness;
    for (size_t i = 1; i < kPoints.size(); ++i) {
        const auto& [from, start] = kPoints[i - 1];
        const auto& [to, end] = kPoints[i];
        softness += (end - start) * std::clamp((from - fineness) / (from - to), 0.0f, 1.0f);
    }
    return softness;
}

/// Softness takes the finest waves first. Each area counts by how much is to be seen there, without any limit
/// that it could cross from one picture of a pan to the next: else sharpening pulsates.
float FindSoftness(const std::vector<Waves>& areas) {
    constexpr float kLeast = 1, kMuch = 600, kRounding = 2;
    constexpr float kSome = 3, kClear = 15;
    constexpr float kFewEdges = 4'000, kUsualStep = 0.25f;
    float all = 0, finest = 0, coarse = 0, straight = 0, clear = 0;
    // These act like edges already seen: without others, the square root below is 0.5, and edges
    // is never zero.
    float edges = kFewEdges, steps = kFewEdges * kUsualStep;
    for (const Waves& area : areas) {
        const float seen = std::max(area.next - kLeast, 0.0f), weight = seen / (seen + kMuch);
        all += weight;
        const auto share = [&](float waves) { return std::max(waves, 0.0f) / (area.next + kRounding); };
        finest += weight * share(area.finest);
        coarse += weight * share(area.coarse);
        straight += weight * share(area.straight);
        edges += area.edges;
        steps += area.steps;
        clear += std::clamp((area.next - kSome) / (kClear - kSome), 0.0f, 1.0f);
    }
    // One clear area in 128 gives 0, one in 16 gives log2(8) / 3 = 1. Without any, the logarithm
    // is minus infinity and the next line returns.
    const float enough = std::log2(128 * clear / float(areas.size())) / 3;  // flat pictures tell nothing
    if (!(enough > 0)) return 0;
    // all is above zero here, since enough needs an area whose next exceeds 3, and such an area
    // has weight. The floor keeps the logarithm finite when a sum is zero.
    const auto log = [all](float sum) { return std::log(std::max(sum / all, 0.001f)); };
    // Some pictures have less fine detail than others by nature. They also have less of the next, and more of
    // it lies along lines. Writing has little but its edges are steep.
    const float fineness =
        1.4f * log(finest) + 1.7f * log(coarse) - 0.5f * log(straight) + 11.5f * std::sqrt(steps / edges);
    return SoftnessOf(fineness) * std::min(enough, 1.0f);
}

/// What fills the quietest quarter of the picture, and has all waves alike.
float FindNoise(std::vector<Waves> areas) {
    // Borders have none.
    std::erase_if(areas, [](const Waves& area) { return area.next <= 0 && area.finest <= 0; });
    if (areas.empty()) return 0;
    // Rounds up, so five areas give two, and quiet - 1 is a valid element. The areas with the
    // lowest finest then stand before quiet; this reorders the list, which is why it is passed as
    // a copy.
    const auto quiet = areas.begin() + ptrdiff_t((areas.size() + 3) / 4);
    std::ranges::nth_element(areas, quiet - 1, {}, &Waves::finest);
    float finest = 0, next = 0;
    for (auto area = areas.begin(); area != quiet; ++area) {
        finest += std::max(area->finest, 0.0f);
        next += std::max(area->next, 0.01f);
    }
    // Independent noise of deviation s gives 72 * s * s in finest and 12 * s * s in next. That
    // ratio of 6 counts in full, and the root gives back s; at 2.7 or less the result is 0.
    constexpr float kTexture = 2.7f, kNoise = 4, kPerSquare = 72;
    return std::sqrt(finest / float(quiet - areas.begin()) / kPerSquare) *
           std::clamp((finest / next - kTexture) / (kNoise - kTexture), 0.0f, 1.0f);
}

}  // namespace

Look LookAt(const ByteRows& picture) {
    // Smaller pictures have no room for an area, and the unsigned subtractions in FindWaves could
    // wrap around. They count as sharp and free of noise.
    if (picture.Width() < 2 * kArea || picture.Height() < 2 * kArea) return {};
    const std::vector<Waves> areas = FindWaves(picture);
    return {FindSoftness(areas), FindNoise(areas)};
}

LostWeights RestoringWeights(float softness) {
    constexpr float kFine = 12.3f;  // twice as soft, the finest waves lack four times as much
    // A softness of 0.5 gives 0.5 and 12.3 * 0.25 = 3.075. With 0 both are 0, and so is all that
    // Surroundings finds lost.
    return {softness, kFine * softness * softness};
}

Surroundings::Surroundings(const ByteRows& picture, uint32_t x, uint32_t y, uint32_t count,
                           const LostWeights& weights) {
    constexpr uint32_t kReach = 2;
    struct Column {
        std::array<uint8_t, kMost + 2 * kReach> least, most;
        std::array<uint16_t, kMost + 2 * kReach> near, far;  // sums over three pixels and over five
    };
    // Only the first count entries of the results are filled.
    count = std::min(count, kMost);
    // Entry i stands for the pixel column x + i - 2. Each column is summed down once and then
    // serves up to five neighbouring pixels.
    Column columns;
    std::array<const uint8_t*, 2 * kReach + 1> rows;
    for (uint32_t i = 0; i < rows.size(); ++i) rows[i] = picture[int64_t{y} + i - kReach];
    const auto add = [&](uint32_t i, uint32_t column) {
        const uint8_t above = rows[1][column], own = rows[2][column], below = rows[3][column];
        columns.least[i] = std::min(std::min(above, own), below);
        columns.most[i] = std::max(std::max(above, own), below);
        columns.near[i] = uint16_t(above + 2 * own + below);
        columns.far[i] = uint16_t(rows[0][column] + 4 * (above + below) + 6 * own + rows[4][column]);
    };
    const uint32_t last = picture.Width() - 1;
    // Columns beyond the picture repeat the outermost one: at x = 0 both entries on the left take
    // column 0. The run itself is not clamped, so x + count must not exceed the width.
    for (uint32_t i = 0; i < kReach; ++i) {
        add(i, std::max(x + i, kReach) - kReach);
        add(kReach + count + i, std::min(x + count + i, last));
    }
    for (uint32_t i = 0; i < count; ++i) add(kReach + i, x + i);

    const auto& [nearest, further] = weights;
    // If B is the blur by 1 2 1 both ways, the far sum is B applied twice. lost is then nearest *
    // (1 - B) + further * (1 - B) * (1 - B), multiplied out, and is 0 on even brightness.
    const float own = nearest + further, near = -(nearest + 2 * further) / 16, far = further / 256;
    const auto& [lows, highs, nears, fars] = columns;
    for (uint32_t i = 0; i < count; ++i) {
        least[i] = std::min(std::min(lows[i + 1], lows[i + 2]), lows[i + 3]);
        most[i] = std::max(std::max(highs[i + 1], highs[i + 2]), highs[i + 3]);
    }
    for (uint32_t i = 0; i < count; ++i) {
        // The largest sum, 256 * 255 = 65280, just fits into 16 bits.
        const auto nearSum = uint16_t(nears[i + 1] + 2 * nears[i + 2] + nears[i + 3]);
        const auto farSum =
            uint16_t(fars[i] + 4 * (fars[i + 1] + fars[i + 3]) + 6 * fars[i + 2] + fars[i + 4]);
        lost[i] = own * float(rows[2][x + i]) + near * float(nearSum) + far * float(farSum);
    }
}

}  // namespace sim
