#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <numeric>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "programs/block_search.h"
#include "programs/code_words.h"
#include "programs/shaders/noise_records.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/fitted_picture.h"
#include "simulator/gpu/programs/followed_picture.h"
#include "simulator/gpu/programs/noise_filter.h"
#include "simulator/gpu/programs/program_lists.h"
#include "simulator/gpu/shading/draw.h"
#include "simulator/gpu/shading/shader_arguments.h"

// Filters that average still pictures over time, and what measures the noise.

namespace sim {
namespace noise {
namespace {

/// The same line of two pictures.
struct LinePair {
    const uint8_t *now, *before;
};

/// A small place in two pictures that lie over each other.
struct Place {
    static constexpr int kWidth = 16, kLines = 4, kPixels = kWidth * kLines;

    float texture = 0;  ///< how pixels differ from each other, as a mean
    float before = 0;   ///< the same in the last picture
    float change = 0;   ///< how they differ from what they were
    bool hasMoved = false;
    float creeping = 0;  ///< the part of the changes that comes from a move too small to be found

    float Rank() const { return hasMoved ? texture : texture / 2; }
};

/// How much of the pixels' changes a move of all of them by a small part of one explains.
class SmallMove {
public:
    /// For some hundred pixels.
    void Add(int change, int slopeX, int slopeY) {
        changes_ += change * change;
        xx_ += slopeX * slopeX;
        xy_ += slopeX * slopeY;
        yy_ += slopeY * slopeY;
        x_ += slopeX * change;
        y_ += slopeY * change;
    }
    float ExplainedPart() const {
        const double xx = xx_, xy = xy_, yy = yy_, x = x_, y = y_, area = xx * yy - xy * xy;
        if (area <= 0 || changes_ <= 0) return 0;
        return float((yy * x * x - 2 * xy * x * y + xx * y * y) / area / changes_);
    }

private:
    int changes_ = 0, xx_ = 0, xy_ = 0, yy_ = 0, x_ = 0, y_ = 0;
};

/// Neither black nor colourless places have any.
bool HasNoise(int least, int most) {
    constexpr int kBlack = 20, kGrey = 128;
    return most > kBlack && (least != kGrey || most != kGrey);
}

/// Nothing where the place has no noise anyway.
template <typename Lines, typename HasMoved>
std::optional<Place> FindPlace(uint32_t left, uint32_t top, const Lines& linesAt,
                               const HasMoved& wasElsewhere) {
    int changes = 0, sum = 0, texture = 0, last = 0, least = 255, most = 0;
    SmallMove move;
    for (uint32_t y = top; y < top + Place::kLines; ++y) {
        const auto [now, before] = linesAt(y);
        const uint8_t *const above = linesAt(y - 1).before, *const below = linesAt(y + 1).before;
        for (uint32_t x = left; x < left + Place::kWidth; ++x) {
            // Bytes of chroma take turns.
            const int pixel = now[x], change = pixel - before[x], beside = before[x - 2];
            changes += std::abs(change);
            sum += change;
            texture += std::abs(pixel - now[x - 2]);
            last += std::abs(before[x] - beside);
            move.Add(change, before[x + 2] - beside, below[x] - above[x]);
            least = std::min(least, pixel);
            most = std::max(most, pixel);
        }
    }
    // Blocks that move are no smaller than the place.
    constexpr uint32_t kRight = Place::kWidth - 1, kBottom = Place::kLines - 1;
    const bool hasMoved = wasElsewhere(left, top) || wasElsewhere(left + kRight, top) ||
                          wasElsewhere(left, top + kBottom) || wasElsewhere(left + kRight, top + kBottom);
    if (!HasNoise(least, most)) return {};
    // Noise goes both ways, and light that changes doesn't.
    return Place{.texture = float(texture) / Place::kPixels,
                 .before = float(last) / Place::kPixels,
                 .change = float(std::max(changes - std::abs(sum), 0)) / Place::kPixels,
                 .hasMoved = hasMoved,
                 .creeping = move.ExplainedPart()};
}

/// How pixels differ from each other in the smoothest quarter of the picture.
template <typename Lines>
float FindSmoothest(uint32_t width, uint32_t height, const Lines& linesAt) {
    std::vector<float> textures;
    for (uint32_t top = 0; top + Place::kLines <= height; top += Place::kLines)
        for (uint32_t left = 2; left + Place::kWidth <= width; left += Place::kWidth) {
            int texture = 0, least = 255, most = 0;
            for (uint32_t y = top; y < top + Place::kLines; ++y) {
                const uint8_t* const now = linesAt(y).now + left;
                for (uint32_t x = 0; x < Place::kWidth; ++x) {
                    const int pixel = now[x];
                    texture += std::abs(pixel - now[int32_t(x) - 2]);
                    least = std::min(least, pixel);
                    most = std::max(most, pixel);
                }
            }
            if (HasNoise(least, most)) textures.push_back(float(texture) / Place::kPixels);
        }
    const size_t count = textures.size() / 4;
    if (count == 0) return 0;
    std::ranges::nth_element(textures, textures.begin() + ptrdiff_t(count));
    return std::accumulate(textures.begin(), textures.begin() + ptrdiff_t(count), 0.0f) / float(count);
}

struct Noise {
    float level = 0;      ///< how far two pictures differ by it alone, as a mean in steps of 255
    float deviation = 0;  ///< of it in one picture, where it isn't rather taken for less
    float before = 0;     ///< how much of it the last picture has, in parts of its square
};
constexpr float kDeviation = 0.886f;  ///< at least, beside the level

/// Noise is everywhere, so the smoothest of many small places tell, in which hardly anything else can differ:
/// `linesAt(y)` has their pixels, and `hasMoved(x, y)` knows which ones were elsewhere. Programs that
/// remember nothing of a film look at `finer` times as many each way.
template <typename Lines, typename HasMoved>
Noise MeasureNoise(uint32_t width, uint32_t height, const Lines& linesAt, const HasMoved& hasMoved,
                   uint32_t finer = 1) {
    const uint32_t across = 48 * finer, down = 28 * finer, count = across * down;
    constexpr uint32_t kMargin = 2;
    if (width < Place::kWidth + 2 * kMargin || height < Place::kLines + 2 * kMargin) return {};
    const uint32_t roomX = width - Place::kWidth - 2 * kMargin, roomY = height - Place::kLines - 2 * kMargin;
    std::vector<Place> places;
    places.reserve(count);
    // Small pictures have fewer places, which count several times.
    size_t ofLast = 0;  // line
    for (uint32_t row = 0, last = 0; row < down; ++row) {
        const uint32_t y = kMargin + roomY * row / (down - 1);
        const size_t first = places.size();
        if (y == last)
            std::copy_n(places.begin() + ptrdiff_t(ofLast), first - ofLast, std::back_inserter(places));
        std::optional<Place> place;
        for (uint32_t column = 0, before = 0; column < across && y != last; ++column) {
            const uint32_t x = kMargin + (roomX * column / (across - 1) & ~1u);
            if (x != before) place = FindPlace(x, y, linesAt, hasMoved);
            if (place) places.push_back(*place);
            before = x;
        }
        last = y;
        ofLast = first;
    }
    const size_t smooth = places.size() / 4;
    if (places.size() < count / 4) return {};
    const float smoothest = FindSmoothest(width, height, linesAt);
    float texture = 0, change = 0, moved = 0, creeping = 0, before = 0, movedBefore = 0;
    std::ranges::nth_element(places, places.begin() + ptrdiff_t(smooth), {}, &Place::Rank);
    for (const Place& place : std::span(places).first(smooth)) {
        texture += place.texture / float(smooth);
        change += place.change / float(smooth);
        before += place.before / float(smooth);
        moved += place.hasMoved ? 1 / float(smooth) : 0;
        movedBefore += place.hasMoved ? place.before / float(smooth) : 0;
        creeping += place.creeping / float(smooth);
    }
    // Texture that moves by parts of a pixel changes, too, but less than its pixels differ from each other.
    // The last picture, which has lost its noise, shows by how much they do.
    constexpr float kOfTexture = 0.2f, kRounding = 0.5f, kByChance = 0.05f;
    const float creeps = std::clamp(5 * (creeping - kByChance), 0.0f, 1.0f);
    const auto square = [](float value) { return value * value; };
    // Noise gives the new picture more texture, not less. What the last one has beyond that are waves beside
    // sharp edges, which came between pixels.
    constexpr float kOfWaves = 0.25f, kAsMuch = 1.25f;
    const float waves = kOfWaves * moved * std::max(square(before) - kAsMuch * square(texture), 0.0f);
    const float noise = std::sqrt(
        std::max(square(change) - square(kOfTexture * std::lerp(movedBefore, before, creeps)) - waves, 0.0f));
    // The last picture has lost more of its noise here and there, but films keep theirs.
    // What has moved comes from between pixels, which has less of it.
    const float level = std::min(0.88f * smoothest, std::lerp(1.5f, 1.6f, moved) * noise);
    constexpr float kOfNew = 0.62f, kHardly = 1.15f;  // what pixels without noise before would change by
    return {
        .level = std::sqrt(std::max(square(level) - square(kRounding), 0.0f)),
        .deviation = kDeviation * std::min(smoothest, std::lerp(1.75f, 1.6f, moved) * noise),
        .before = std::clamp(square(change / std::max(kOfNew * texture, kRounding)) - kHardly, 0.0f, 1.0f)};
}

/// Which part of the noise measured in a field really is some. Its other lines are missing, so textures that
/// move differ from what they were: where there are more of them, by more, and hardly from pixel to pixel.
/// Noise is the same everywhere. The next byte of the same kind lies `pair` bytes further.
template <typename Lines>
float PartOfNoise(float deviation, uint32_t width, uint32_t height, uint32_t pair, const Lines& linesAt) {
    constexpr uint32_t kAcross = 80, kDown = 40, kWidth = 16, kLines = 4, kMostMargin = 4;
    const uint32_t margin = 2 * pair;
    if (deviation <= 0 || width < kWidth + 2 * margin || height < kLines) return 1;
    std::vector<float> squares;
    for (uint32_t i = 0; i < kAcross * kDown; ++i) {
        const uint32_t left = (width - kWidth - 2 * margin) * (i % kAcross) / (kAcross - 1),
                       top = (height - kLines) * (i / kAcross) / (kDown - 1);
        int sum = 0, darkest = 255, brightest = 0;
        for (uint32_t y = top; y < top + kLines; ++y) {
            std::array<int, kWidth + 2 * kMostMargin> changes{};
            const auto [now, before] = linesAt(y);
            for (uint32_t x = 0; x < kWidth + 2 * margin; ++x) {
                const int pixel = now[left + x];
                changes[x] = pixel - before[left + x];
                darkest = std::min(darkest, pixel);
                brightest = std::max(brightest, pixel);
            }
            for (uint32_t x = 0; x < kWidth; ++x) {
                const int* const at = &changes[x];
                const int finest = at[0] - 4 * at[pair] + 6 * at[2 * pair] - 4 * at[3 * pair] + at[4 * pair];
                sum += finest * finest;
            }
        }
        constexpr float kOfNoise = 1 + 16 + 36 + 16 + 1;  // by which its square grows
        if (HasNoise(darkest, brightest)) squares.push_back(float(sum) / (kOfNoise * kWidth * kLines));
    }
    if (squares.empty()) return 1;
    const auto find1Of = [&squares](size_t part) {
        const auto place = squares.begin() + ptrdiff_t(squares.size() / part);
        std::ranges::nth_element(squares, place);
        return *place;
    };
    // Noise alone isn't quite the same in small places, of which the quietest would tell too little.
    constexpr float kByChance = 1.45f, kOfTextures = 0.7f, kInQuietest = 1.6f;
    const float least = find1Of(32), textures = std::max(find1Of(4) - kByChance * least, 0.0f);
    const float noise = std::sqrt(kInQuietest * std::max(least - kOfTextures * textures, 0.0f));
    return std::min(noise / deviation, 1.0f);
}

/// How much more of its noise a film has than its frames show. Where these were made of a field, the other
/// lines are guessed: they have less of it and bend less between their neighbours.
template <typename Find>
float NoiseOfFields(uint32_t width, uint32_t height, const Find& find) {
    constexpr uint32_t kAcross = 24, kDown = 14, kWidth = 16, kLines = 4;
    if (width < kWidth || height < kLines) return 1;
    std::array<int, 2> bends{};
    for (uint32_t i = 0; i < kAcross * kDown; ++i) {
        const uint32_t left = (width - kWidth) * (i % kAcross) / (kAcross - 1),
                       top = (height - kLines) * (i / kAcross) / (kDown - 1);
        for (uint32_t y = top + 1; y < top + kLines - 1; ++y)
            for (uint32_t x = left; x < left + kWidth; ++x)
                bends[y % 2] += std::abs(2 * find(x, y) - find(x, y - 1) - find(x, y + 1));
    }
    constexpr float kFrame = 1.1f, kField = 1.3f, kMore = 1.25f;
    const auto [least, most] = std::ranges::minmax(bends);
    const float ratio = float(most) / float(least + 1);
    return std::lerp(1.0f, kMore, std::clamp((ratio - kFrame) / (kField - kFrame), 0.0f, 1.0f));
}

/// Up here and down there, so that small differences don't stay for ever. Where `noise` comes with the new
/// pixel, it does the same by itself, and more of that would only add to it.
float RoundingAt(uint32_t value, uint32_t x, uint32_t y, float noise) {
    constexpr float kEnough = 1.0f / 3;
    const float part = std::max(1 - noise / kEnough, 0.0f);
    return 0.5f + part * (float(((value + x) * 5 + y * 3) % 8 * 2 + 1) / 16 - 0.5f);
}

/// 0 for clean films, which stay as they are, to 1.
float PartToFilter(float noise) {
    constexpr float kClean = 0.35f, kNoisy = 0.7f;
    return std::clamp((noise - kClean) / (kNoisy - kClean), 0.0f, 1.0f);
}

constexpr float kLeastNoise = 0.3f;  // so much remains of any film
constexpr uint32_t kReach = 2;       // lines, and pixels or pairs of chroma, on each side

/// How much pictures differ around each byte, as a multiple of their noise.
class Surroundings {
public:
    static constexpr uint32_t kMost = 256, kMargin = 2 * kReach;

    /// Adds a line; both begin `kMargin` bytes further left.
    void Add(const uint8_t* now, const uint8_t* before, uint32_t count) {
        for (uint32_t x = 0; x < count + 2 * kMargin; ++x) {
            const auto difference = int16_t(now[x] - before[x]);
            differences_[x] = int16_t(differences_[x] + std::abs(difference));
            sums_[x] = int16_t(sums_[x] + difference);
        }
    }
    /// Things that move change their surroundings to one side, noise to both.
    void Find(float noise, uint32_t count, float* found) const {
        constexpr uint32_t kLines = 2 * kReach + 1;
        const float part = 1 / (kLines * kLines * std::max(noise, kLeastNoise));
        for (uint32_t x = 0; x < count; ++x) {
            int difference = 0, sum = 0;
            for (uint32_t i = 0; i < kLines; ++i) {
                difference += differences_[x + 2 * i];
                sum += sums_[x + 2 * i];
            }
            found[x] = part * float(std::max(difference, 2 * std::abs(sum)));
        }
    }

private:
    std::array<int16_t, kMost + 2 * kMargin> differences_{}, sums_{};
};

/// Averages over time what differs by noise. Programs give it the weight of a new value as a line over
/// differences, on which noise alone lies near the start.
class TemporalFilter {
public:
    /// `step` and `first` tell which lines of the new picture belong to the field.
    TemporalFilter(const ByteRows& now, FollowedPicture& last, const std::array<float, 3>& line,
                   uint32_t step = 1, uint32_t first = 0)
        : now_(now),
          followed_(last),
          last_(now, last, step, first),
          before_(last_.Rows()),
          line_(line),
          step_(step),
          first_(first),
          width_(before_.Width()),
          height_(before_.Height()),
          pair_(last.IsInPairs() ? 2 : 1),
          isField_(IsField(step, width_ / pair_, height_)),
          noise_(Measure(last)) {
        last_.LimitShares(now_, noise_.deviation, last, isField_);
        level_ = isField_ ? noise_.level : last_.FindLevel(noise_.level);
        last_.Clean(now_, last, step_, first_);
    }

    /// Filters bytes of a line into `out`.
    void Run(uint32_t y, uint32_t begin, uint32_t end, uint8_t* out) const {
        end = std::min(end, width_);
        for (; begin < end; begin += Surroundings::kMost)
            RunPart(y, begin, std::min(end - begin, Surroundings::kMost), out + begin);
    }

private:
    using Line = std::array<uint8_t, Surroundings::kMost + 2 * Surroundings::kMargin>;

    /// Programs that draw aren't told, but no frame is as wide as its fields.
    static bool IsField(uint32_t step, uint32_t width, uint32_t height) {
        constexpr float kWidestFrame = 2.43f;
        return step > 1 || float(width) > kWidestFrame * float(height);
    }
    Noise Measure(const FollowedPicture& last) const {
        const auto linesAt = [this](uint32_t y) { return LinePair{NowAt(y), before_[y]}; };
        Noise noise = MeasureNoise(
            width_, height_, linesAt, [&](uint32_t x, uint32_t y) { return last.HasMoved(x, y); }, 2);
        if (!isField_) return noise;
        const float part = PartOfNoise(noise.deviation, width_, height_, pair_, linesAt);
        noise.level *= part;
        noise.deviation *= part;
        return noise;
    }
    const uint8_t* NowAt(int64_t y) const {
        return now_[std::clamp<int64_t>(y, 0, int64_t{height_} - 1) * step_ + first_];
    }
    const uint8_t* BeforeAt(int64_t y) const {
        return before_[std::clamp<int64_t>(y, 0, int64_t{height_} - 1)];
    }
    /// Beyond the edges the last pixels, or pairs, go on.
    const uint8_t* Widen(const uint8_t* row, uint32_t begin, uint32_t count, Line& line) const {
        constexpr uint32_t kMargin = Surroundings::kMargin;
        if (begin >= kMargin && begin + count + kMargin <= width_) return row + begin - kMargin;
        const int64_t last = int64_t{width_} - 1;
        for (uint32_t i = 0; i < count + 2 * kMargin; ++i) {
            int64_t x = int64_t{begin} + i - kMargin;
            if (x < 0) x &= 1;
            if (x > last) x = last - ((x - last) & 1);
            line[i] = row[std::max<int64_t>(x, 0)];
        }
        return line.data();
    }
    void RunPart(uint32_t y, uint32_t begin, uint32_t count, uint8_t* out) const {
        Surroundings around;
        Line now, before;
        for (int64_t i = -int64_t{kReach}; i <= int64_t{kReach}; ++i)
            around.Add(Widen(NowAt(y + i), begin, count, now), Widen(BeforeAt(y + i), begin, count, before),
                       count);
        std::array<float, Surroundings::kMost> found;
        around.Find(level_, count, found.data());
        constexpr float kNoise = 1.9f / 255, kTwice = 10.0f / 255;  // where the line has them
        constexpr float kByChance = 1.2f;                           // what noise alone may come to
        // The first picture counts no more than the second, or its noise would stay.
        const float least = std::max(1 - PartToFilter(noise_.level), noise_.before / (1 + noise_.before));
        const uint8_t *const current = NowAt(y) + begin, *const clean = last_.CleanLine(y) + begin,
                             *const old = BeforeAt(y) + begin;
        for (uint32_t x = 0; x < count; ++x) {
            const float difference =
                kNoise + std::max(found[x] - kByChance, 0.0f) / (2 - kByChance) * (kTwice - kNoise);
            const float rest = 1 - last_.MostShare(begin + x, y);
            const float weight =
                std::min(std::max({line_[0] * difference + line_[1], line_[2], least, rest}), 1.0f);
            // Where the last picture counts little, things are new and stay as they are.
            const float present =
                std::lerp(float(current[x]), float(clean[x]), std::min(4 * (1 - weight), 1.0f));
            // Smooth skies that move would show the edges of their steps.
            const float noise = followed_.HasMoved(begin + x, y) ? 0 : weight * noise_.level;
            out[x] = uint8_t(float(old[x]) + weight * (present - float(old[x])) +
                             RoundingAt(current[x], begin + x, y, noise));
        }
    }

    const ByteRows now_;
    const FollowedPicture& followed_;
    FittedPicture last_;
    const ByteRows before_;
    const std::array<float, 3> line_;
    const uint32_t step_, first_, width_, height_, pair_;
    const bool isField_;
    const Noise noise_;
    float level_ = 0;  ///< of it, as far as it makes this picture and the last one differ
};

template <bool kKeepsHistory>
class DenoiseByKernel {
public:
    explicit DenoiseByKernel(const Arguments& a)
        : current_(a["inputCurr"]),
          history_(a[kKeepsHistory ? "dstRef" : "dstref"]),
          parity_(kKeepsHistory ? 0 : uint32_t(int32_t(a["isOddField"]))),
          step_(kKeepsHistory ? 1 : uint32_t(int32_t(a["nextLine"]))),
          last_(current_, ByteRows(a["inputPrev"]), step_, parity_),
          filter_(current_, last_, {a["c0"], a["c1"], a["c2"]}, step_, parity_) {
        const std::array<int32_t, 4> rect = a["rect"];
        lines_ = uint32_t(std::max(rect[3], 0));
        if constexpr (kKeepsHistory) target_ = ByteRows(a["dstOut"]);
    }

    void operator()(const Span& span) const {
        constexpr uint32_t kBytes = 4;
        if (span.y >= lines_ || !current_.Has(int64_t{span.y} * step_ + parity_) || !history_.Has(span.y))
            return;
        const uint32_t first = kBytes * span.x;
        const uint32_t last = std::min({first + kBytes * span.count, current_.Width(), history_.Width()});
        if (first >= last) return;
        filter_.Run(span.y, first, last, history_[span.y]);
        if constexpr (kKeepsHistory)
            std::copy(history_[span.y] + first, history_[span.y] + last, target_[span.y] + first);
    }

private:
    const ByteRows current_, history_;
    const uint32_t parity_, step_;
    FollowedPicture last_;
    const TemporalFilter filter_;
    ByteRows target_;
    uint32_t lines_ = 0;
};

template <bool kKeepsHistory>
class DenoiseByDrawing {
public:
    explicit DenoiseByDrawing(const DrawArguments& a)
        : named_(a.Sampled(0)),
          current_(named_),
          target_(a.Target(0)),
          history_(kKeepsHistory ? ByteRows(a.Target(1)) : target_),
          last_(current_, ByteRows(a.Sampled(1))),
          filter_(current_, last_, {a.Constant(0)[0], a.Constant(1)[0], a.Constant(2)[0]}),
          place_(a.PlaceOf(0)) {}

    void operator()(const Span& span) const {
        const auto [first, last, y] = FindBytes(place_, named_, span, current_.Width());
        if (first >= last) return;
        filter_.Run(y, first, last, target_[span.y]);
        if (kKeepsHistory)
            std::copy(target_[span.y] + first, target_[span.y] + last, history_[span.y] + first);
    }

private:
    const Texture named_;
    const ByteRows current_, target_, history_;
    FollowedPicture last_;
    const TemporalFilter filter_;
    const PicturePlace place_;
};

namespace records = programs::records;

/// A byte for each pixel: how far two pictures differ.
void CompareFrames(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const ByteRows current(a.Loaded(0)), last(a.Loaded(1));
    const programs::PictureSize size = a.Record<records::CompareFrames>().pictures[0];
    const ByteRows result(a.Memory(12), size.width);
    if (!a.AreValid()) return;
    const uint32_t width = std::min({size.width, current.Width(), last.Width()});
    ForEachBand(std::min(size.height, result.Height()), width, [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < end; ++y) {
            const uint8_t *const one = current[y], *const other = last[y];
            uint8_t* const out = result[y];
            for (uint32_t x = 0; x < width; ++x) out[x] = uint8_t(std::abs(one[x] - other[x]));
        }
    });
}

struct RowSum {
    uint32_t count;
    uint32_t sum;
};

/// Things that move differ, too, but smooth and still parts of a row show the noise alone: its quietest
/// quarter counts. Large differences are never noise.
RowSum SumQuietParts(const uint8_t* differences, uint32_t width) {
    constexpr uint8_t kMoving = 16;
    constexpr uint32_t kPart = 32;
    std::vector<RowSum> parts;
    for (uint32_t first = 0; first < width; first += kPart) {
        RowSum part{};
        for (uint32_t x = first; x < std::min(first + kPart, width); ++x) {
            part.count += differences[x] < kMoving ? 1 : 0;
            part.sum += differences[x] < kMoving ? differences[x] : 0;
        }
        if (part.count > kPart / 2) parts.push_back(part);
    }
    std::ranges::sort(parts, [](const RowSum& a, const RowSum& b) {
        return uint64_t{a.sum} * b.count < uint64_t{b.sum} * a.count;
    });
    parts.resize((parts.size() + 3) / 4);
    RowSum row{};
    for (const RowSum& part : parts) {
        row.count += part.count;
        row.sum += part.sum;
    }
    return row;
}

void SumRows(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const programs::PictureSize size = a.Record<records::CompareFrames>().pictures[0];
    const ByteRows differences(a.Memory(12), size.width);
    const Buffer sums = a.Memory(13);
    if (!a.AreValid()) return;
    const auto rows =
        uint32_t(std::min<size_t>({size.height, differences.Height(), sums.memory.size() / sizeof(RowSum)}));
    for (uint32_t y = 0; y < rows; ++y) {
        const RowSum row = SumQuietParts(differences[y], size.width);
        std::memcpy(&sums.memory[y * sizeof(row)], &row, sizeof(row));
    }
}

/// Still areas show the noise alone, so the quietest quarter of the rows tells.
void FindNoise(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer sums = a.Memory(12), result = a.Memory(13);
    const uint32_t lines = a.Record<records::FindNoiseLevel>().lines;
    if (!a.AreValid() || result.memory.size() < sizeof(float)) return;
    const size_t rows = std::min<size_t>(lines, sums.memory.size() / sizeof(RowSum));
    std::vector<float> means;
    for (size_t i = 0; i < rows; ++i) {
        RowSum row;
        std::memcpy(&row, &sums.memory[i * sizeof(row)], sizeof(row));
        if (row.count != 0) means.push_back(float(row.sum) / float(row.count));
    }
    std::ranges::sort(means);
    means.resize((means.size() + 3) / 4);
    constexpr float kAboveQuietest = 1.2f;  // as noise is everywhere
    float level = 0;
    for (const float mean : means) level += kAboveQuietest * mean / float(means.size());
    std::memcpy(result.memory.data(), &level, sizeof(level));
}

constexpr size_t kBlockBytes = 16;

/// How many pictures a film had before this one, which the program notes for itself.
struct PicturesBefore {
    uint32_t count = 0;
    float noise = 0;       ///< as far as it was known with the last one
    uint64_t last = 0;     ///< where that lay
    float deviation = 0;   ///< that of the noise, as a multiple of it
    bool isAgain = false;  ///< the last one is shown once more

    static PicturesBefore Read(const Buffer& notes, const Texture& picture, const Texture& lastPicture) {
        PicturesBefore before;
        if (notes.memory.size() >= kBytes)
            std::memcpy(static_cast<void*>(&before), notes.memory.data(), kBytes);
        const uint64_t last = lastPicture.GetImage().address;
        if (last == picture.GetImage().address) return {.last = last};  // it has none
        // One that is shown again is compared with the same.
        const bool isAgain = before.last == last;
        return {before.count + (isAgain ? 0 : 1), before.noise, last, before.deviation, isAgain};
    }
    void Write(const Buffer& notes) const {
        if (notes.memory.size() >= kBytes) std::memcpy(notes.memory.data(), this, kBytes);
    }
    /// Films have much the same noise all the time, but it can't be told as well in each picture. Where it
    /// suddenly goes, something else begins.
    void Learn(float measured, float measuredDeviation) {
        constexpr float kNew = 0.125f, kLeast = 0.4f, kMuch = 1;
        if (isAgain) return;
        if (measured < std::min(kLeast * noise, noise - kMuch)) count = 0;
        noise = count < 2 ? measured : std::lerp(noise, measured, kNew);
        deviation = count < 2 ? measuredDeviation : std::lerp(deviation, measuredDeviation, kNew);
    }

    static constexpr size_t kBytes = 20;
};

/// Against the last picture's filtered form. Texture needs blocks to be followed more finely than by the half
/// pixels that are known. A group of threads does a block of 64 by 8 pixels, and tells how much that
/// changed.
class DenoiseBlocks {
public:
    /// Learns what `film` doesn't know of it yet.
    DenoiseBlocks(const ShaderArguments& a, const records::DenoiseBlocks& told, PicturesBefore& film)
        : source_(SharedPart(ByteRows(a.Loaded(0)), ByteRows(a.Loaded(1)))),
          followed_(source_, ByteRows(a.Loaded(1)), 1, 0, ReadVectors(a.Memory(12), told.vectorsAcross / 2)),
          last_(source_, followed_),
          before_(last_.Rows()),
          target_(a.Memory(13), told.pitch),
          blocks_(a.Memory(14)),
          weights_(told.weights),
          noise_(Learn(film)),
          // What few pictures became counts no more than these, or else the first one's noise would stay. The
          // third weight is low where the user wants little, but not nothing.
          mostOfLast_(std::min((weights_[1] - 1) * std::max(weights_[2] - 1, 1.0f), float(film.count))),
          part_(PartToFilter(noise_)) {
        last_.LimitShares(source_, deviation_, followed_);
        level_ = last_.FindLevel(noise_);
    }

    void Run(uint32_t column, uint32_t row, uint32_t index) const {
        const uint32_t left = kWidth * column, top = kHeight * row;
        if (left >= source_.Width() || top >= source_.Height()) return;
        const uint32_t count = std::min(kWidth, source_.Width() - left);
        std::array<Line, kHeight + 2 * kReach> now, before;
        for (uint32_t i = 0; i < now.size(); ++i)
            Take(int64_t{left} - kMargin, int64_t{top} + i - kReach, count + 2 * kMargin, now[i], before[i]);
        Soften(left, top, count, before);
        float changes = 0;
        for (uint32_t y = 0; y < kHeight && source_.Has(top + y) && target_.Has(top + y); ++y) {
            Surroundings around;
            for (uint32_t i = y; i <= y + 2 * kReach; ++i) around.Add(now[i].data(), before[i].data(), count);
            std::array<float, kWidth> found;
            around.Find(level_, count, found.data());
            changes += Blend(&now[y + kReach][kMargin], &before[y + kReach][kMargin], found.data(), count,
                             left, top + y);
        }
        changes /= kWidth * kHeight;
        const size_t place = kBlockBytes * index;
        if (place + sizeof(changes) <= blocks_.memory.size())
            std::memcpy(&blocks_.memory[place], &changes, sizeof(changes));
    }

private:
    static constexpr uint32_t kWidth = 64, kHeight = 8, kMargin = Surroundings::kMargin;
    static constexpr float kOfLevel = 0.85f;  // texture needs more care where blocks are followed so finely
    using Line = std::array<uint8_t, kWidth + 2 * kMargin>;

    /// Tools may hand over a smaller last picture.
    static ByteRows SharedPart(const ByteRows& now, const ByteRows& last) {
        return now.CutTo(last.Width(), last.Height());
    }
    float Learn(PicturesBefore& film) {
        const Noise noise = MeasureNoise(
            source_.Width(), source_.Height(),
            [this](uint32_t y) {
                return LinePair{source_[y], before_[y]};
            },
            [this](uint32_t x, uint32_t y) { return followed_.HasMoved(x, y); });
        const float more = NoiseOfFields(source_.Width(), source_.Height(),
                                         [this](uint32_t x, uint32_t y) { return int{source_[y][x]}; });
        constexpr float kMost = 1.5f * kDeviation;
        film.Learn(noise.level * more * kOfLevel,
                   std::clamp(noise.deviation / std::max(noise.level, 0.01f), kDeviation, kMost) / kOfLevel);
        deviation_ = film.noise * film.deviation;
        return film.noise;
    }
    std::vector<Vector> ReadVectors(const Buffer& found, uint32_t across) const {
        constexpr uint32_t kVectorBlock = 16;
        std::vector<Vector> ways(size_t{across} * ((source_.Height() + kVectorBlock - 1) / kVectorBlock));
        if (found.memory.size() < ways.size() * sizeof(programs::BlockVector)) return {};
        for (size_t i = 0; i < ways.size(); ++i) {
            programs::BlockVector block;
            std::memcpy(&block, &found.memory[i * sizeof(block)], sizeof(block));
            constexpr int kHalf = FollowedPicture::kParts / 2;
            ways[i] = Vector{int16_t(block.vector[0]), int16_t(block.vector[1])} * kHalf;
        }
        return ways;
    }
    /// A line of the picture, and what its pixels were in the last result.
    void Take(int64_t left, int64_t line, uint32_t count, Line& now, Line& before) const {
        const auto y = uint32_t(std::clamp<int64_t>(line, 0, int64_t{source_.Height()} - 1));
        for (uint32_t i = 0; i < count; ++i) {
            const auto x = uint32_t(std::clamp<int64_t>(left + i, 0, int64_t{source_.Width()} - 1));
            now[i] = source_[y][x];
            before[i] = before_[y][x];
        }
    }

    /// Where the last result has no texture, the noise that it has left goes. What stands still loses that
    /// with time.
    void Soften(uint32_t left, uint32_t top, uint32_t count,
                std::array<Line, kHeight + 2 * kReach>& lines) const {
        if (noise_ <= 0) return;
        std::array<std::array<float, kWidth + 2 * kMargin>, kHeight + 2 * kReach> details{};
        for (uint32_t i = 1; i + 1 < lines.size(); ++i)
            for (uint32_t x = 1; x + 1 < count + 2 * kMargin; ++x) {
                const auto across = [x](const Line& line) { return line[x - 1] + 2 * line[x] + line[x + 1]; };
                const int sum = across(lines[i - 1]) + 2 * across(lines[i]) + across(lines[i + 1]);
                details[i][x] = float(lines[i][x]) - float(sum) / 16;
            }
        constexpr float kOfMoved = 0.12f, kOfStill = 0.07f;
        for (uint32_t i = kReach; i + kReach < lines.size(); ++i)
            for (uint32_t x = kMargin; x < count + kMargin; ++x) {
                const bool hasMoved =
                    followed_.HasMoved(left + x - kMargin, std::min(top + i - kReach, source_.Height() - 1));
                const float flat = (hasMoved ? kOfMoved : kOfStill) * noise_, textured = 2 * flat;
                float sum = 0;
                for (uint32_t row = i - 1; row <= i + 1; ++row)
                    for (uint32_t column = x - kReach; column <= x + kReach; ++column)
                        sum += std::fabs(details[row][column]);
                const float part = std::clamp((textured - sum / 15) / (textured - flat), 0.0f, 1.0f);
                lines[i][x] = uint8_t(float(lines[i][x]) - part * details[i][x] + 0.5f);
            }
    }

    /// Returns how far both differ. The first weight tells how much more than noise a difference may be until
    /// the last result doesn't count, the others how much it counts.
    float Blend(const uint8_t* now, const uint8_t* before, const float* found, uint32_t count, uint32_t left,
                uint32_t y) const {
        uint8_t* const out = target_[y] + left;
        // What moves loses a little in each picture, so more than a few of them only soften it.
        constexpr float kMostOfMoved = 5;
        const float range = 0.6f * std::sqrt(weights_[0]), mostOfStill = part_ * mostOfLast_,
                    mostOfMoved = part_ * std::min(mostOfLast_, kMostOfMoved);
        int changes = 0;
        for (uint32_t x = 0; x < count; ++x) {
            const bool hasMoved = followed_.HasMoved(left + x, y);
            const float most = hasMoved ? mostOfMoved : mostOfStill;
            const float trust = std::min(std::max((1 + range - found[x]) / range, 0.0f), 1.0f) + weights_[3];
            const float share = std::min(most * trust / (1 + most * trust), last_.MostShare(left + x, y));
            const int change = before[x] - now[x];
            changes += std::abs(change);
            const float noise = hasMoved ? 0 : (1 - share) * noise_;
            out[x] = uint8_t(float(now[x]) + share * float(change) + RoundingAt(now[x], x, y, noise));
        }
        return float(changes);
    }

    const ByteRows source_;
    FollowedPicture followed_;
    FittedPicture last_;
    const ByteRows before_, target_;
    const Buffer blocks_;
    const std::array<float, 4> weights_;
    float deviation_ = 0;  ///< of the noise in one picture
    float level_ = 0;      ///< of what makes this picture and the last one differ
    const float noise_, mostOfLast_, part_;
};

void RunDenoiseBlocks(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer notes = a.Memory(16);
    auto film = PicturesBefore::Read(notes, a.Loaded(0), a.Loaded(2));
    const DenoiseBlocks program(a, a.Record<records::DenoiseBlocks>(), film);
    if (!a.AreValid()) return;
    film.Write(notes);
    const auto& [across, down, deep] = dispatch.block.groups;
    ForEachBand(down, 512 * across, [&](uint32_t begin, uint32_t end) {
        for (uint32_t row = begin; row < end; ++row)
            for (uint32_t column = 0; column < across; ++column)
                program.Run(column, row, row * across + column);
    });
}

/// The mean of what the blocks changed.
void AverageBlocks(const Dispatch& dispatch) {
    const ShaderArguments a(dispatch.bindings);
    const Buffer blocks = a.Memory(12), result = a.Memory(14);
    const size_t count =
        std::min<size_t>(a.Record<records::AverageBlocks>().blocks, blocks.memory.size() / kBlockBytes);
    if (!a.AreValid() || count == 0 || result.memory.size() < sizeof(float)) return;
    float sum = 0;
    for (size_t i = 0; i < count; ++i) {
        float changes;
        std::memcpy(&changes, &blocks.memory[kBlockBytes * i], sizeof(changes));
        sum += changes;
    }
    sum /= float(count);
    std::memcpy(result.memory.data(), &sum, sizeof(sum));
}

constexpr ComputeProgram kFilters[] = {
    {KernelName::DenoiseField, RunKernel<DenoiseByKernel<false>>},
    {KernelName::DenoiseFrame, RunKernel<DenoiseByKernel<true>>},
    {Shader::CompareFrames, CompareFrames},
    {Shader::SumNoise, SumRows},
    {Shader::FindNoiseLevel, FindNoise},
    {Shader::DenoiseBlocks, RunDenoiseBlocks},
    {Shader::AverageBlocks, AverageBlocks},
};

constexpr DrawnProgram kDrawnFilters[] = {
    {Shader::DenoiseWithHistory, RunPixels<DenoiseByDrawing<true>>},
    {Shader::Denoise, RunPixels<DenoiseByDrawing<false>>},
};

}  // namespace
}  // namespace noise

LineFilter FilterNoise(const ByteRows& now, const ByteRows& last, const std::array<float, 3>& line) {
    const auto followed = std::make_shared<FollowedPicture>(now, last);
    const auto filter = std::make_shared<const noise::TemporalFilter>(now, *followed, line);
    return [followed, filter](uint32_t y, uint32_t begin, uint32_t end, uint8_t* out) {
        filter->Run(y, begin, end, out);
    };
}

const std::span<const ComputeProgram> kNoisePrograms = noise::kFilters;
const std::span<const DrawnProgram> kDrawnNoisePrograms = noise::kDrawnFilters;

}  // namespace sim
