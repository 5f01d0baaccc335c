/*
 * Finds for each block of the new picture where it was in the last one, and builds from that a
 * last picture whose things are where the new one has them. The constructor does all the work in a
 * fixed order: it copies the last picture with a margin, adapts its light, searches ways for every
 * second block of every second row, looks for a movement of the whole camera, and then fetches all
 * blocks. Rows() gives the result, or the relit last picture if nothing moves. Ways are kept in
 * parts of a pixel, while the search itself steps by whole ones.
 */
#include "simulator/gpu/programs/followed_picture.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <map>
#include <numbers>
#include <optional>
#include <span>
#include <utility>

#include "simulator/gpu/programs/camera_move.h"
#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

// There are kParts to a pixel. Shifts by kDigits and the mask kParts - 1 below need it to be two
// to the power of kDigits.
constexpr int kDigits = FollowedPicture::kDigits, kParts = FollowedPicture::kParts;

// To the nearest pixel, halves upwards. The shift rounds down for negative ways, too: with four
// parts, 6 becomes 2 and -6 becomes -1.
Vector ToWhole(const Vector& way) {
    constexpr int kHalf = kParts / 2;
    return {int16_t((way.x + kHalf) >> kDigits), int16_t((way.y + kHalf) >> kDigits)};
}

template <size_t kCount>
uint32_t CompareLine(const uint8_t* one, const std::array<uint8_t, kCount>& other) {
    uint32_t sum = 0;
    for (size_t x = 0; x < kCount; ++x) sum += uint32_t(std::abs(one[x] - other[x]));
    return sum;
}

constexpr int kTaps = 8;
using Weights = std::array<int16_t, kTaps>;

constexpr int kAll = 1024;  // what they come to

/// Of a wave that ends after four pixels on each side, for each place between two pixels.
std::array<Weights, kParts> FindWeights() {
    // Entry i is for a spot i parts to the right of a pixel. That pixel is tap 3 of the eight, the
    // next one tap 4.
    std::array<Weights, kParts> all{};
    for (int i = 0; i < kParts; ++i) {
        std::array<double, kTaps> weights;
        double sum = 0;
        for (int j = 0; j < kTaps; ++j) {
            // The distance from the spot to tap j, in pixels. At zero the formula would divide
            // zero by zero, so its limit 1 is taken.
            const double way = (j - kTaps / 2 + 1 - double(i) / kParts), angle = std::numbers::pi * way;
            weights[size_t(j)] =
                way == 0 ? 1
                         : std::sin(angle) / angle * std::sin(angle / (kTaps / 2)) / (angle / (kTaps / 2));
            sum += weights[size_t(j)];
        }
        // Rounded weights may miss the sum by a little. The rest goes to the tap nearest to the
        // spot, so that they come to exactly kAll and even areas keep their brightness.
        int rest = kAll;
        for (size_t j = 0; j < kTaps; ++j)
            rest -= all[size_t(i)][j] = int16_t(std::lround(kAll * weights[j] / sum));
        all[size_t(i)][i < kParts / 2 ? kTaps / 2 - 1 : kTaps / 2] += int16_t(rest);
    }
    return all;
}

/// What makes of the last picture's light that of the new one.
struct LightChange {
    float growth, offset;
};

/// From how bright their blocks are. In order of that, those of both pictures belong together wherever things
/// have moved. Nothing where the light is the same, or something else has changed, too.
std::optional<LightChange> FindLightChange(std::vector<float> last, std::vector<float> now) {
    // kSeen is a mean change in steps of brightness, and kOther the part of it that may remain
    // unexplained.
    constexpr double kSeen = 0.75, kOther = 0.25,
                     kMostGrowth = 1.25;  // dark pictures know little of bright ones
    // Pairs the darkest with the darkest and so on, whatever the places. Both lists need the same
    // length and at least one entry.
    std::ranges::sort(last);
    std::ranges::sort(now);
    const auto count = double(last.size());
    double sumLast = 0, sumNow = 0, squares = 0, products = 0, change = 0, rest = 0;
    for (size_t i = 0; i < last.size(); ++i) {
        sumLast += last[i];
        sumNow += now[i];
        squares += double(last[i]) * last[i];
        products += double(last[i]) * now[i];
        change += std::abs(now[i] - last[i]);
    }
    if (change < kSeen * count) return {};
    // Where all is as bright, only the offset can tell.
    const double growth = (products - sumLast * sumNow / count + count) /
                          (squares - sumLast * sumLast / count + count),
                 offset = (sumNow - growth * sumLast) / count;
    // What the line fitted by least squares leaves over. For 40, 80, 120 becoming 30, 60, 90,
    // growth is about 0.75 and hardly anything is left. If all blocks go from 50 to 60, growth is
    // 1 and the offset 10. More than a quarter of the change left means that content has changed
    // as well.
    for (size_t i = 0; i < last.size(); ++i) rest += std::abs(now[i] - growth * last[i] - offset);
    if (rest > kOther * change || growth > kMostGrowth) return {};
    return LightChange{float(growth), float(offset)};
}

}  // namespace

// With a step of 2, `now` has lines of two fields, and only those from `first` on count: of 1081
// lines, 541 belong to first = 0 and 540 to first = 1. `last` is as high as the field already.
FollowedPicture::FollowedPicture(const ByteRows& now, const ByteRows& last, uint32_t step, uint32_t first,
                                 std::vector<Vector> hints)
    : now_(now),
      step_(step),
      first_(first),
      width_(int32_t(std::min(now.Width(), last.Width()))),
      height_(int32_t(std::min((now.Height() + step - 1 - std::min(first, step - 1)) / std::max(step, 1u),
                               last.Height()))),
      across_((width_ + kBlock - 1) / kBlock),
      down_((height_ + kBlock - 1) / kBlock),
      hints_(std::move(hints)),
      ways_(size_t(across_) * size_t(down_)) {
    if (ways_.empty()) return;
    Widen(last);
    isInPairs_ = LooksPaired();  // before new light is rounded, which smooth luma would show
    // Blocks at the edges are moved inwards to fit, which takes a picture of at least one block. A
    // smaller one keeps the last picture as it is.
    if (width_ < kBlock || height_ < kBlock) return;
    Relight();
    // One block of four looks around, the others ask those.
    ForEachRow(width_ / 4, [this](int32_t row) {
        // Each search starts from the block two to the left, never from another row, so rows don't
        // depend on each other.
        for (int32_t column = 0; row % 2 == 0 && column < across_; column += 2)
            WayOf(column, row) = Search({column, row}, column > 0 ? WayOf(column - 2, row) : Vector{});
    });
    // Blocks don't see clouds move in noise, but the whole picture does.
    const bool isStill = std::ranges::all_of(ways_, [](const Vector& way) { return way == Vector{}; });
    // `found_` stays empty here, which makes Rows() return the last picture itself. The limit is
    // kSame for each block compared, about a quarter of them all.
    if (isStill && CompareAll({}) < kSame * uint64_t(across_ / 2) * uint64_t(down_ / 2)) return;
    const std::optional<CameraMove> camera = FindCamera();
    if (isStill && !camera) return;
    found_.resize(size_t(width_) * size_t(height_));
    // A copy, because Choose reads the neighbours' ways from `ways_` while other rows are being
    // done, and Follow may change the way of any block.
    std::vector<Vector> chosen = ways_;
    ForEachRow(width_, [&](int32_t row) {
        for (int32_t column = 0; column < across_; ++column) {
            const Place place{column, row};
            Vector& way = chosen[size_t(row * across_ + column)];
            // Blocks in even rows and columns have their own way from the search.
            if (row % 2 != 0 || column % 2 != 0) way = Choose(place);
            Pixels pixels;
            // Follow compares these pixels with the camera's, so they have to be fetched first.
            Take(place, way, pixels);
            if (camera) Follow(place, *camera, way, pixels);
            Keep(place, pixels);
        }
    });
    ways_ = std::move(chosen);
}

// The rows point into this object's memory and end with it.
ByteRows FollowedPicture::Rows() {
    if (!found_.empty()) return {Buffer{std::as_writable_bytes(std::span(found_))}, uint32_t(width_)};
    return wide_.empty() ? ByteRows() : LastRows();
}

/// Without the margin.
ByteRows FollowedPicture::LastRows() {
    // Starts at the first pixel inside the margin but keeps the wide pitch, so each line steps
    // over both margins.
    const std::span inner = std::span(wide_).subspan(size_t(Last(0, 0) - wide_.data()));
    return ByteRows(Buffer{std::as_writable_bytes(inner)}, uint32_t(width_ + 2 * kMargin))
        .CutTo(uint32_t(width_), uint32_t(height_));
}

/// `work` is that for a line of pixels.
template <typename Run>
void FollowedPicture::ForEachRow(int32_t work, const Run& run) {
    ForEachBand(uint32_t(down_ * kBlock), uint32_t(work), [&](uint32_t begin, uint32_t end) {
        for (int32_t row = (int32_t(begin) + kBlock - 1) / kBlock; row * kBlock < int32_t(end); ++row)
            run(row);
    });
}

/// Beyond the edges the last pixels, or pairs of chroma, go on.
void FollowedPicture::Widen(const ByteRows& last) {
    // With the margin, ways may lead out of the picture without a check for each pixel.
    const int32_t pitch = width_ + 2 * kMargin;
    wide_.resize(size_t(pitch) * size_t(height_ + 2 * kMargin));
    for (int32_t y = -kMargin; y < height_ + kMargin; ++y) {
        const uint8_t* const from = last[std::min(y, height_ - 1)];
        uint8_t* const to = &wide_[size_t(y + kMargin) * size_t(pitch)];
        std::copy_n(from, width_, to + kMargin);
        // `i & 1` keeps the two kinds of chroma apart: right of a line of 100 bytes follow 98, 99,
        // 98, 99. On the left that needs an even kMargin.
        for (int32_t i = 0; i < kMargin; ++i) {
            to[i] = from[i & 1];
            to[kMargin + width_ + i] = from[width_ - 2 + (i & 1)];
        }
    }
}

/// Films fade in and out, and lamps flicker.
void FollowedPicture::Relight() {
    const int32_t pair = IsInPairs() ? 2 : 1, pitch = width_ + 2 * kMargin;
    // Both kinds of chroma change on their own, so each gets its own growth and offset.
    for (int32_t kind = 0; kind < pair; ++kind) {
        const auto meanOf = [&](const auto& lineAt) {
            int sum = 0;
            for (int32_t y = 0; y < kBlock; ++y)
                for (int32_t x = kind; x < kBlock; x += pair) sum += lineAt(y)[x];
            // Only one in `pair` pixels was added up, hence the factor.
            return float(sum * pair) / (kBlock * kBlock);
        };
        std::vector<float> last, now;
        for (int32_t row = 0; row < down_; ++row)
            for (int32_t column = 0; column < across_; ++column) {
                const Place place{column, row};
                last.push_back(meanOf([&](int32_t y) { return Last(LeftOf(place), TopOf(place) + y); }));
                now.push_back(meanOf([&](int32_t y) { return Now(place, y); }));
            }
        const auto light = FindLightChange(std::move(last), std::move(now));
        if (!light) continue;
        // The margin changes as well, or ways that lead there would find the old light.
        for (int32_t y = 0; y < height_ + 2 * kMargin; ++y)
            for (int32_t x = kind; x < pitch; x += pair) {
                // Up here and down there, or smooth parts would get steps.
                const float rounding = float((x * 5 + y * 3) % 8 * 2 + 1) / 16;
                // The rounding runs from 1/16 to 15/16 and the cast cuts off, so 100.25 becomes
                // 101 at two of eight neighbours and 100 at the others: right on average.
                uint8_t& pixel = wide_[size_t(y) * size_t(pitch) + size_t(x)];
                pixel = uint8_t(
                    std::clamp(light->growth * float(pixel) + light->offset + rounding, 0.0f, 255.0f));
            }
    }
}

/// Half of the lines are enough, and as many of each field: a picture made of one has less noise in the
/// other.
constexpr int32_t NextLine(int32_t y) { return y % 4 == 0 ? y + 3 : y + 1; }

// Here `way` is in whole pixels, unlike those in `ways_`. The lines compared are 0, 3, 4, 7, 8, 11
// and so on.
uint32_t FollowedPicture::Compare(const Place& place, const Vector& way) const {
    uint32_t sum = 0;
    for (int32_t y = 0; y < kBlock; y = NextLine(y)) {
        const uint8_t *const now = Now(place, y), *const last =
                                                      Last(LeftOf(place) + way.x, TopOf(place) + y + way.y);
        for (int32_t x = 0; x < kBlock; ++x) sum += uint32_t(std::abs(now[x] - last[x]));
    }
    return sum;
}

/// Where nothing else is much better, things stand still.
FollowedPicture::Match FollowedPicture::Stay(const Place& place) const {
    // A difference of 800 counts as 700, and another way has to be below that.
    return {{}, Compare(place, Vector{}) / 8 * 7};
}

void FollowedPicture::Improve(Match& best, const Place& place, const Vector& way) const {
    // kFar keeps the search within reach of the margin.
    if (std::abs(way.x) >= kFar || std::abs(way.y) >= kFar || way == best.way) return;
    const uint32_t difference = Compare(place, way);
    // Of equal ways the one tried first stays, so the order of the candidates matters.
    if (difference < best.difference) best = {way, difference};
}

Vector FollowedPicture::Search(const Place& place, const Vector& beside) const {
    Match best = Stay(place);
    // So little is taken for noise, and the search is saved.
    if (best.difference < kSame) return {};
    // Guesses come first, as the steps below only look around the best way so far. Hints count
    // only if there is one for each block.
    Improve(best, place, ToWhole(beside));
    if (hints_.size() == ways_.size())
        Improve(best, place, ToWhole(hints_[size_t(place.row * across_ + place.column)]));
    // Steps of 8, 4, 2 and 1 reach up to 15 pixels from the start in each direction. `from` is
    // kept apart because `best` may change during a round.
    for (int step = 8; step > 0; step /= 2) {
        const Vector from = best.way;
        for (int i = 0; i < 9; ++i)
            Improve(best, place,
                    {int16_t(from.x + (i % 3 - 1) * step), int16_t(from.y + (i / 3 - 1) * step)});
    }
    return Refine(place, best);
}

/// The best of the ways that the blocks around have found.
Vector FollowedPicture::Choose(const Place& place) {
    // The nearest even columns and rows: 4 and 6 for column 5, or 4 twice if there are only six
    // columns. An even column is its own left and right.
    const int32_t left = place.column & ~1, top = place.row & ~1,
                  right = std::min(place.column + place.column % 2, (across_ - 1) & ~1),
                  bottom = std::min(place.row + place.row % 2, (down_ - 1) & ~1);
    const std::array ways{WayOf(left, top), WayOf(right, top), WayOf(left, bottom), WayOf(right, bottom)};
    // Saves all comparisons inside of things that move as one.
    if (std::ranges::all_of(ways, [&](const Vector& way) { return way == ways[0]; })) return ways[0];
    Match best = Stay(place);
    for (const Vector& way : ways) Improve(best, place, ToWhole(way));
    return Refine(place, best);
}

/// The blocks that have looked around.
uint64_t FollowedPicture::CompareAll(const Vector& way) const {
    // Also in whole pixels, and without the advantage that Stay gives.
    uint64_t sum = 0;
    for (int32_t row = 0; row < down_; row += 2)
        for (int32_t column = 0; column < across_; column += 2) sum += Compare({column, row}, way);
    return sum;
}

/// The way that explains most of the blocks that have looked around.
Vector FollowedPicture::FindCommonest() const {
    struct Ways {
        int count = 0, x = 0, y = 0;
    };
    std::map<std::pair<int16_t, int16_t>, Ways> near;  // by whole pixels
    for (const Vector& way : ways_) {
        // Blocks that stand still don't vote, but standing still is the first candidate below.
        if (way == Vector{}) continue;
        Ways& ways = near[{ToWhole(way).x, ToWhole(way).y}];
        // Sums are kept so that each group can be tried with its mean, which is finer than whole
        // pixels.
        ways = {ways.count + 1, ways.x + way.x, ways.y + way.y};
    }
    std::vector<Ways> common;
    for (const auto& [whole, ways] : near) common.push_back(ways);
    std::ranges::stable_sort(common, std::ranges::greater{}, &Ways::count);
    constexpr size_t kMost = 8;
    // Each candidate costs a pass over all the blocks searched, so only the eight commonest are
    // tried.
    common.resize(std::min(common.size(), kMost));
    const auto compareAll = [&](const Vector& way) {
        uint64_t sum = 0;
        for (int32_t row = 0; row < down_; row += 2)
            for (int32_t column = 0; column < across_; column += 2) {
                Pixels pixels;
                Take({column, row}, way, pixels);
                sum += Compare({column, row}, pixels);
            }
        return sum;
    };
    Vector best;
    uint64_t least = compareAll(best);
    for (const auto& [count, x, y] : common) {
        // The division cuts off: 5, 6 and 6 parts give 5. `count` is at least 1, as a group exists
        // only once a block has joined it.
        const Vector way{int16_t(x / count), int16_t(y / count)};
        if (const uint64_t difference = compareAll(way); difference < least) {
            least = difference;
            best = way;
        }
    }
    return best;
}

// In pairs, a pixel is more like the second next than the next: in even chroma of 90, 160, 90, 160
// these differ by 0 and 70. Equal sums, as in a picture without any detail, count as not paired.
bool FollowedPicture::LooksPaired() const {
    uint64_t next = 0, second = 0;
    for (int32_t y = 0; y < height_; y += 8)
        for (int32_t x = 0; x + 2 < width_; ++x) {
            const uint8_t* const at = Last(x, y);
            next += uint64_t(std::abs(at[0] - at[1]));
            second += uint64_t(std::abs(at[0] - at[2]));
        }
    return next > second;
}

/// Nothing where it stands still or many blocks know better.
std::optional<CameraMove> FollowedPicture::FindCamera() {
    if (IsInPairs()) return {};
    // The commonest way is where the camera's search starts, converted to pixels.
    const Vector near = FindCommonest();
    const auto camera =
        FindCameraMove(now_, LastRows(), step_, first_, {float(near.x) / kParts, float(near.y) / kParts});
    if (!camera) return {};
    constexpr float kStill = 0.125f, kFurthest = kFar - 1, kFastest = 1.0f / kBlock;
    // The furthest that anything moves, at the left or right edge: a shift of 2 and a growth of
    // 0.01 make 5.6 pixels in a width of 720. The limit for growth also keeps the lines that Take
    // needs for a block within its array.
    const float most =
        std::max(std::abs(camera->x), std::abs(camera->y)) + std::abs(camera->growth) * float(width_) / 2;
    if (most < kStill || most > kFurthest || std::abs(camera->growth) > kFastest) return {};
    int all = 0, following = 0;
    for (int32_t row = 0; row < down_; row += 2)
        for (int32_t column = 0; column < across_; column += 2) {
            Vector way = WayOf(column, row);
            Pixels pixels;
            Take({column, row}, way, pixels);
            Follow({column, row}, *camera, way, pixels);
            ++all;
            // Follow sets the way to the camera's where that is good enough. Three of four blocks
            // have to agree, or a large thing that moves would pass for the camera.
            following += way == WayOf({column, row}, *camera) ? 1 : 0;
        }
    if (4 * following < 3 * all) return {};
    return camera;
}

Vector FollowedPicture::WayOf(const Place& place, const CameraMove& camera) const {
    const auto find = [&camera](float way, int32_t begin, int32_t size) {
        // From the picture's middle to the block's, since growth moves things away from there. The
        // first block of 16 in a width of 720 is at -352, which a growth of 0.01 shifts by -3.52
        // pixels.
        const float fromMiddle = float(begin) + float(kBlock - size) / 2;
        return int16_t(std::lround(kParts * (way + camera.growth * fromMiddle)));
    };
    return {find(camera.x, LeftOf(place), width_), find(camera.y, TopOf(place), height_)};
}

/// In noise, a block's own way is often better by chance only.
void FollowedPicture::Follow(const Place& place, const CameraMove& camera, Vector& way,
                             Pixels& pixels) const {
    const Vector goal = WayOf(place, camera);
    Pixels there;
    Take(place, goal, there, camera.growth);
    // The camera gets a tenth off: with a difference of 1000 it still wins against 900, but not
    // against 899.
    if (Compare(place, there) / 10 * 9 > Compare(place, pixels)) return;
    // Way and pixels have to change together, as the caller stores both.
    way = goal;
    pixels = there;
}

// Uses the same lines as the comparison by way, so that Refine can set one sum against the other.
uint32_t FollowedPicture::Compare(const Place& place, const Pixels& pixels) const {
    uint32_t sum = 0;
    for (int32_t y = 0; y < kBlock; y = NextLine(y)) sum += CompareLine(Now(place, y), pixels[size_t(y)]);
    return sum;
}

/// To parts of a pixel, by how the differences grow on both sides.
Vector FollowedPicture::Refine(const Place& place, const Match& best) const {
    // Takes the difference to grow evenly on both sides of the true place. With 100 at the best
    // way, 300 before and 200 after, the place is half of half a pixel further, kParts / 4. It is
    // never more than half a pixel away.
    const auto part = [&](int16_t right, int16_t below) {
        const auto at = [&](int side) {
            return float(Compare(
                place, Vector{int16_t(best.way.x + side * right), int16_t(best.way.y + side * below)}));
        };
        const float before = at(-1), after = at(1), growth = std::max(before, after) - float(best.difference);
        // Without growth there is nothing to tell a place from, and the division would fail.
        if (growth <= 0) return 0;
        return int(std::lround(kParts / 2 * std::clamp((before - after) / growth, -1.0f, 1.0f)));
    };
    const Vector whole = best.way * kParts, way{int16_t(whole.x + part(1, 0)), int16_t(whole.y + part(0, 1))};
    Pixels pixels;
    Take(place, way, pixels);
    // The estimate may be wrong, so it counts only if the pixels really fit better.
    return Compare(place, pixels) < best.difference ? way : whole;
}

/// Copies the block from where it was, larger or smaller by `growth`.
void FollowedPicture::Take(const Place& place, const Vector& way, Pixels& to, float growth) const {
    // Worked out at the first call and shared by all later ones.
    static const std::array kWeights = FindWeights();
    const int32_t left = LeftOf(place), top = TopOf(place);
    // At whole pixels a copy gives the same without filtering.
    if (growth == 0 && way.x % kParts == 0 && way.y % kParts == 0) {
        for (int32_t y = 0; y < kBlock; ++y)
            std::copy_n(Last(left + way.x / kParts, top + y + way.y / kParts), kBlock, to[size_t(y)].data());
        return;
    }
    struct Source {
        int32_t first;
        const Weights* weights;
    };
    const auto findSources = [growth](int32_t from) {
        std::array<Source, kBlock> sources;
        for (int32_t i = 0; i < kBlock; ++i) {
            const float fromMiddle = float(i) - float(kBlock - 1) / 2;
            // Growth shifts each pixel by its distance from the block's middle, in parts.
            const int32_t at = from + int32_t(std::lround(kParts * growth * fromMiddle));
            // The shift rounds down and the mask gives what is left, for negative places, too:
            // with four parts, -1 is three parts after the pixel before.
            sources[size_t(i)] = {i + (at >> kDigits) - (kTaps / 2 - 1),
                                  &kWeights[size_t(at & (kParts - 1))]};
        }
        return sources;
    };
    const std::array<Source, kBlock> columns = findSources(way.x), rows = findSources(way.y);
    // Sources don't run backwards at the small growth allowed, so the first and the last row bound
    // all the lines needed.
    const int32_t above = rows.front().first, count = rows.back().first - above + kTaps;
    std::array<std::array<int16_t, kBlock>, kBlock + kTaps + 1> lines;
    constexpr int kFiner = 16;  // than pixels
    // Across first, once for each line, as neighbouring rows share most of their lines. Sixteenths
    // are kept, so that rounding twice costs little: an even 100 is 1600 here and 100 again at the
    // end.
    for (int32_t y = 0; y < count; ++y) {
        const uint8_t* const row = Last(left, top + above + y);
        for (size_t x = 0; x < kBlock; ++x) {
            int sum = 0;
            for (int32_t i = 0; i < kTaps; ++i)
                sum += (*columns[x].weights)[size_t(i)] * row[columns[x].first + i];
            lines[size_t(y)][x] = int16_t((sum + kAll / kFiner / 2) / (kAll / kFiner));
        }
    }
    for (size_t y = 0; y < kBlock; ++y)
        for (size_t x = 0; x < kBlock; ++x) {
            int sum = 0;
            for (size_t i = 0; i < kTaps; ++i)
                sum += (*rows[y].weights)[i] * lines[size_t(rows[y].first - above) + i][x];
            // Some weights are negative, so sharp edges can go below 0 or above 255.
            to[y][x] = uint8_t(std::clamp((sum + kAll * kFiner / 2) / (kAll * kFiner), 0, 255));
        }
}

/// Without what belongs to the blocks before.
void FollowedPicture::Keep(const Place& place, const Pixels& pixels) {
    // The block's place in the grid, while its pixels start at LeftOf and TopOf. If the last block
    // in a width of 100 is moved from 96 to 84, only its last four pixels are stored. So no two
    // blocks write the same pixel, and rows can be done in any order.
    const int32_t left = place.column * kBlock, top = place.row * kBlock;
    for (int32_t y = top; y < std::min(top + kBlock, height_); ++y) {
        const auto& line = pixels[size_t(y - TopOf(place))];
        std::copy(line.begin() + (left - LeftOf(place)), line.end(), &found_[size_t(y * width_ + left)]);
    }
}

}  // namespace sim
