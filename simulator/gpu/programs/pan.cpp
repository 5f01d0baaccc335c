/*
 * Estimates how far a picture has moved against the previous one, from slopes and changes of
 * brightness instead of trying out positions. `FindPan` halves both pictures several times and
 * works from the coarsest pair to the finest. Each round aligns the pair by the estimate so far,
 * sums products of slopes and changes over this level and the coarser ones, and lets `Explain`
 * solve for the remaining way, which is added to the estimate. If no round finds slopes that stand
 * out from noise, there is no result.
 */
#include "simulator/gpu/programs/pan.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <vector>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

// Lines follow each other without gaps, so `width` is also the distance between vertical
// neighbours, as `AddSlopes` assumes.
class Luma {
public:
    Luma(int32_t across, int32_t down)
        : width(across), height(down), pixels_(size_t(across) * size_t(down)) {}
    template <typename FindLine>
    Luma(int32_t across, int32_t down, const FindLine& findLine) : Luma(across, down) {
        for (int32_t y = 0; y < height; ++y) std::copy_n(findLine(y), width, (*this)[y]);
    }

    float* operator[](int32_t y) { return &pixels_[size_t(y) * size_t(width)]; }
    const float* operator[](int32_t y) const { return &pixels_[size_t(y) * size_t(width)]; }

    int32_t width, height;

private:
    std::vector<float> pixels_;
};

// `run` should write only to data of its own line, as the callers here do, so that the order of
// lines doesn't matter.
template <typename Run>
void ForEachLine(const Luma& picture, const Run& run) {
    ForEachBand(uint32_t(picture.height), uint32_t(picture.width), [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < end; ++y) run(int32_t(y));
    });
}

Luma Halve(const Luma& from) {
    // An odd last column or line is dropped: 5 x 5 pixels become 2 x 2.
    Luma to(from.width / 2, from.height / 2);
    ForEachLine(to, [&](int32_t y) {
        const float *const above = from[2 * y], *const below = from[2 * y + 1];
        for (int32_t x = 0; x < to.width; ++x)
            to[y][x] = (above[2 * x] + above[2 * x + 1] + below[2 * x] + below[2 * x + 1]) / 4;
    });
    return to;
}

/// Sums over the slopes of two pictures.
struct Slopes {
    static constexpr int32_t kLanes = 8;
    // The order has to match both `values` in `Add` and the names that `AddSlopes` binds.
    enum Sum { XX, XXSquares, XNow, YY, YYSquares, YNow, XY, XChange, YChange, Sums };

    void Add(const float* now, const float* last, int32_t pitch) {
        constexpr float kMost = 40;  // more is something else that moves
        for (int32_t i = 0; i < kLanes; ++i) {
            // A change of 40 or more clears the slopes of `now`, and with them each of the sums'
            // terms.
            const float change = now[i] - last[i], counts = std::abs(change) < kMost ? 1.0f : 0.0f;
            // Differences over two pixels are twice the slope, which `Explain` makes up for.
            // Neighbours on all four sides have to exist.
            const float across = counts * (now[i + 1] - now[i - 1]),
                        down = counts * (now[i + pitch] - now[i - pitch]);
            // Each picture has noise of its own, which products of both leave out.
            const float lastAcross = last[i + 1] - last[i - 1], lastDown = last[i + pitch] - last[i - pitch];
            const float xx = across * lastAcross, yy = down * lastDown;
            const float xy = (across * lastDown + down * lastAcross) / 2;
            const std::array<float, Sums> values{xx,          xx * xx, across * across, yy,           yy * yy,
                                                 down * down, xy,      across * change, down * change};
            for (size_t sum = 0; sum < Sums; ++sum) lanes[sum][size_t(i)] += values[sum];
        }
    }
    double operator[](Sum sum) const { return std::accumulate(lanes[sum].begin(), lanes[sum].end(), 0.0); }

    std::array<std::array<float, kLanes>, Sums> lanes{};
};

/// What they tell of the way between the pictures, one way across or down.
class Direction {
public:
    /// Pictures whose slopes are hardly more than noise hardly count. `size` is that of their pixels.
    void Add(double signal, double squares, double all, double other, double change, double size) {
        // The share of the slopes that both pictures have in common: products of 60 against
        // squares of 100 count by 0.6, and a negative sum doesn't count.
        const double part = all > 0 ? std::clamp(signal / all, 0.0, 1.0) : 0;
        signal_ += part * signal;
        squares_ += part * part * squares;
        other_ += part * other;
        // A way of one pixel on a coarse level is `size` pixels of the finest, so scaling the
        // changes lets sums of different levels add up to one answer.
        change_ += part * size * change;
    }
    /// More than noise alone would come to.
    bool IsSeen() const { return signal_ > 6 * std::sqrt(squares_); }
    /// Where nothing tells how far things have moved, as along lines, they hardly have.
    double Signal() const { return signal_ + std::sqrt(squares_); }
    double Other() const { return other_; }
    double Change() const { return change_; }

private:
    double signal_ = 0, squares_ = 0, other_ = 0, change_ = 0;
};

/// Up to `most` pixels. Nothing where noise hides it.
std::optional<Pan> Explain(const Direction& across, const Direction& down, double most) {
    if (!across.IsSeen() && !down.IsSeen()) return {};
    const double area = across.Signal() * down.Signal() - across.Other() * down.Other();
    // Slopes in a single direction can't settle both parts of the way. This still counts as an
    // answer, unlike the empty result above.
    if (area <= 0) return Pan{};
    // Solves the two linear equations for the way. On a ramp of 3 per pixel that changed by 1.5,
    // the products are 6 * 6 = 36 and 6 * 1.5 = 9, and 2 * 9 / 36 = 0.5 pixels.
    const auto limit = [&](double way) { return float(std::clamp(2 * way / area, -most, most)); };
    return Pan{limit(down.Signal() * across.Change() - across.Other() * down.Change()),
               limit(across.Signal() * down.Change() - down.Other() * across.Change())};
}

struct Pair {
    Luma now, last;
};

Pair Halve(const Pair& pictures) { return {Halve(pictures.now), Halve(pictures.last)}; }

/// The part that both show once the last one has come after. `pan` counts their own pixels.
Pair Align(const Pair& pictures, const Pan& pan) {
    // Rounding down keeps the fractions from 0 to below 1 for negative ways too: -0.25 becomes -1
    // and 0.75.
    const auto right = int32_t(std::floor(pan.x)), down = int32_t(std::floor(pan.y));
    const float x = pan.x - float(right), y = pan.y - float(down);
    const int32_t left = std::max(0, -right), top = std::max(0, -down);
    // Pixels between others need one more.
    const auto count = [](int32_t size, int32_t way) {
        // Of 100 pixels, a way of 3 leaves 96, the last of which reads columns 98 and 99; a way of
        // -3 leaves 97. Without any overlap the count is 0.
        return std::max(std::min(size, size - way - 1) - std::max(0, -way), 0);
    };
    const int32_t width = count(pictures.now.width, right), height = count(pictures.now.height, down);
    Pair aligned{Luma(width, height), Luma(width, height)};
    ForEachLine(aligned.now, [&](int32_t line) {
        std::copy_n(pictures.now[top + line] + left, width, aligned.now[line]);
        const float* const above = pictures.last[top + line + down] + left + right;
        const float* const below = above + pictures.last.width;
        float* const to = aligned.last[line];
        for (int32_t i = 0; i < width; ++i) {
            const float here = above[i] + y * (below[i] - above[i]),
                        next = above[i + 1] + y * (below[i + 1] - above[i + 1]);
            to[i] = here + x * (next - here);
        }
    });
    return aligned;
}

void AddSlopes(Direction& across, Direction& down, const Pair& pictures, double size) {
    const auto& [now, last] = pictures;
    std::vector<Slopes> lines(size_t(now.height));
    ForEachLine(now, [&](int32_t y) {
        if (y == 0 || y + 1 == now.height) return;
        // The last lane also reads its right neighbour, at `x + kLanes`. Columns that don't fill
        // another eight lanes are left out.
        for (int32_t x = 1; x + Slopes::kLanes < now.width; x += Slopes::kLanes)
            lines[size_t(y)].Add(now[y] + x, last[y] + x, now.width);
    });
    std::array<double, Slopes::Sums> all{};
    for (const Slopes& line : lines)
        for (size_t sum = 0; sum < all.size(); ++sum) all[sum] += line[Slopes::Sum(sum)];
    const auto& [xx, xxSquares, xNow, yy, yySquares, yNow, xy, xChange, yChange] = all;
    across.Add(xx, xxSquares, xNow, xy, xChange, size);
    down.Add(yy, yySquares, yNow, xy, yChange, size);
}

}  // namespace

// `now` needs at least the width of `last` and a line of the field for each of its lines. `near`
// is where the search starts; with four levels, it gets at most 4 * (8 + 4 + 2 + 1) = 60 pixels
// away from there on each axis.
std::optional<Pan> FindPan(const ByteRows& now, const ByteRows& last, uint32_t step, uint32_t first,
                           const Pan& near) {
    constexpr size_t kLevels = 4;
    constexpr int32_t kSmallest = 16, kRounds = 4;
    constexpr float kExact = 0.01f;
    const auto width = int32_t(last.Width()), height = int32_t(last.Height());
    std::vector<Pair> levels;  // each with pixels twice as large: clouds show no slopes in small ones
    levels.push_back({Luma(width, height, [&](int32_t y) { return now[int64_t{y} * step + first]; }),
                      Luma(width, height, [&](int32_t y) { return last[y]; })});
    // Halves only while the shorter side has at least 32 pixels, so no halved level falls below
    // 16.
    while (levels.size() < kLevels &&
           std::min(levels.back().now.width, levels.back().now.height) >= 2 * kSmallest)
        levels.push_back(Halve(levels.back()));
    Pan pan = near;
    bool isSeen = false;
    for (size_t finest = levels.size(); finest-- > 0;)
        for (int round = 0; round < kRounds; ++round) {
            const auto size = float(1 << finest);
            Pair pictures = Align(levels[finest], {pan.x / size, pan.y / size});
            Direction across, down;
            for (size_t level = finest; level < levels.size(); ++level) {
                // Halves the aligned pair instead of taking the stored level, so that the coarser
                // slopes describe the same remaining way.
                if (level > finest) pictures = Halve(pictures);
                AddSlopes(across, down, pictures, 1 << level);
            }
            // A round may go no further than one pixel of its level, since slopes say little about
            // longer ways.
            const std::optional<Pan> rest = Explain(across, down, size);
            // Noise on this level ends only its rounds; the finer levels go on from the same
            // estimate.
            if (!rest) break;
            isSeen = true;
            pan = {pan.x + rest->x, pan.y + rest->y};
            if (std::hypot(rest->x, rest->y) < kExact * size) break;
        }
    if (!isSeen) return {};
    return pan;
}

}  // namespace sim
