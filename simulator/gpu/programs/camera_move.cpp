#include "simulator/gpu/programs/camera_move.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <optional>
#include <span>
#include <vector>

#include "simulator/gpu/shading/dispatch.h"

namespace sim {
namespace {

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

template <typename Run>
void ForEachLine(const Luma& picture, const Run& run) {
    ForEachBand(uint32_t(picture.height), uint32_t(picture.width), [&](uint32_t begin, uint32_t end) {
        for (uint32_t y = begin; y < end; ++y) run(int32_t(y));
    });
}

Luma Halve(const Luma& from) {
    Luma to(from.width / 2, from.height / 2);
    ForEachLine(to, [&](int32_t y) {
        const float *const above = from[2 * y], *const below = from[2 * y + 1];
        for (int32_t x = 0; x < to.width; ++x)
            to[y][x] = (above[2 * x] + above[2 * x + 1] + below[2 * x] + below[2 * x + 1]) / 4;
    });
    return to;
}

/// Across, down and away from the middle: a picture is explained by how far things have moved each way. The
/// last one is counted in pixels at the edges on both sides.
constexpr size_t kWays = 3;
using Ways = std::array<double, kWays>;

/// Sums over the slopes of two pictures, each way.
struct Slopes {
    static constexpr int32_t kLanes = 8;
    using Lanes = std::array<float, kLanes>;

    /// The place from the middle is that of the first pixel, and grows by `step`.
    void Add(const float* now, const float* last, int32_t pitch, float right, float step, float below) {
        constexpr float kMost = 40;  // more is something else that moves
        for (int32_t i = 0; i < kLanes; ++i) {
            const auto lane = size_t(i);
            const float change = now[i] - last[i], counts = std::abs(change) < kMost ? 1.0f : 0.0f;
            const float place = right + step * float(i);
            const auto findSlopes = [&](const float* at, float part) {
                const float across = part * (at[i + 1] - at[i - 1]),
                            down = part * (at[i + pitch] - at[i - pitch]);
                return std::array{across, down, place * across + below * down};
            };
            // Each picture has noise of its own, which products of both leave out.
            const std::array<float, kWays> present = findSlopes(now, counts), before = findSlopes(last, 1);
            for (size_t way = 0; way < kWays; ++way) {
                const float product = present[way] * before[way];
                squares[way][lane] += product * product;
                all[way][lane] += present[way] * present[way];
                changes[way][lane] += present[way] * change;
                for (size_t other = 0; other < kWays; ++other)
                    products[way][other][lane] +=
                        (present[way] * before[other] + present[other] * before[way]) / 2;
            }
        }
    }

    std::array<std::array<Lanes, kWays>, kWays> products{};
    std::array<Lanes, kWays> squares{}, all{}, changes{};
};

/// What they tell of the way between the pictures.
class Explanation {
public:
    /// Pictures whose slopes are hardly more than noise hardly count. `size` is that of their pixels.
    void Add(std::span<const Slopes> lines, double size) {
        const auto sum = [&](const auto& find) {
            double all = 0;
            for (const Slopes& line : lines) all += std::reduce(find(line).begin(), find(line).end(), 0.0);
            return all;
        };
        for (size_t way = 0; way < kWays; ++way) {
            const auto productsWith = [&](size_t other) {
                return sum([&](const Slopes& line) -> auto& { return line.products[way][other]; });
            };
            const double all = sum([&](const Slopes&line) -> auto& { return line.all[way]; }),
                         part = all > 0 ? std::clamp(productsWith(way) / all, 0.0, 1.0) : 0;
            for (size_t other = 0; other < kWays; ++other)
                products_[other][way] += part * productsWith(other);
            squares_[way] +=
                part * part * sum([&](const Slopes& line) -> auto& { return line.squares[way]; });
            changes_[way] +=
                2 * part * size * sum([&](const Slopes& line) -> auto& { return line.changes[way]; });
        }
    }
    /// Up to `most` pixels. Nothing where noise hides it.
    std::optional<Ways> Solve(double most, bool mayGrow) const {
        bool isSeen = false;
        auto [across, down, away] = products_;
        const std::array signals{&across[0], &down[1], &away[2]};
        for (size_t way = 0; way < kWays; ++way) {
            const double byChance = std::sqrt(squares_[way]);
            isSeen |= *signals[way] > 6 * byChance;
            // Where nothing tells how far things have moved, as along lines, they hardly have.
            *signals[way] += byChance;
        }
        if (!isSeen) return {};
        Ways changes = changes_;
        if (!mayGrow) {
            across[2] = down[2] = changes[2] = 0;
            away = {0, 0, 1};
        }
        const double volume = FindVolume(across, down, away);
        if (volume <= 0) return Ways{};
        Ways ways{FindVolume(changes, down, away), FindVolume(across, changes, away),
                  FindVolume(across, down, changes)};
        for (double& way : ways) way = std::clamp(way / volume, -most, most);
        return ways;
    }

private:
    static double FindVolume(const Ways& a, const Ways& b, const Ways& c) {
        return a[0] * (b[1] * c[2] - b[2] * c[1]) + a[1] * (b[2] * c[0] - b[0] * c[2]) +
               a[2] * (b[0] * c[1] - b[1] * c[0]);
    }

    std::array<Ways, kWays> products_{};  ///< a column for each way
    Ways squares_{}, changes_{};
};

struct Pair {
    Luma now, last;
};

Pair Halve(const Pair& pictures) { return {Halve(pictures.now), Halve(pictures.last)}; }

/// The part around the middle that both show once the last one has come after. `move` counts their own
/// pixels.
Pair Align(const Pair& pictures, const CameraMove& move) {
    const int32_t width = pictures.now.width, height = pictures.now.height;
    const auto findMargin = [&](float way, int32_t size) {
        const float most = std::abs(way) + std::abs(move.growth) * float(size) / 2;
        return int32_t(std::ceil(most)) + 1;
    };
    const int32_t left = findMargin(move.x, width), top = findMargin(move.y, height);
    struct Between {
        int32_t first;
        float part;  ///< of the next one
    };
    const auto find = [&](float way, int32_t place, int32_t size) {
        const float from = float(place) + way + move.growth * (float(place) - float(size - 1) / 2);
        return Between{int32_t(std::floor(from)), from - std::floor(from)};
    };
    const Luma shared(std::max(width - 2 * left, 0), std::max(height - 2 * top, 0));
    Pair aligned{shared, shared};
    std::vector<Between> columns;
    for (int32_t x = left; x < width - left; ++x) columns.push_back(find(move.x, x, width));
    ForEachLine(aligned.now, [&](int32_t line) {
        std::copy_n(pictures.now[top + line] + left, aligned.now.width, aligned.now[line]);
        const Between row = find(move.y, top + line, height);
        const float *const above = pictures.last[row.first], *const below = pictures.last[row.first + 1];
        float* to = aligned.last[line];
        for (const auto& [x, part] : columns) {
            const float here = above[x] + row.part * (below[x] - above[x]),
                        next = above[x + 1] + row.part * (below[x + 1] - above[x + 1]);
            *to++ = here + part * (next - here);
        }
    });
    return aligned;
}

/// `size` is that of their pixels, `half` the whole picture's way from the middle to an edge.
void AddSlopes(Explanation& all, const Pair& pictures, float size, float half) {
    const auto& [now, last] = pictures;
    std::vector<Slopes> lines(size_t(now.height));
    const auto placeOf = [&](int32_t at, int32_t count) {
        return size / half * (float(at) - float(count - 1) / 2);
    };
    ForEachLine(now, [&](int32_t y) {
        if (y == 0 || y + 1 == now.height) return;
        for (int32_t x = 1; x + Slopes::kLanes < now.width; x += Slopes::kLanes)
            lines[size_t(y)].Add(now[y] + x, last[y] + x, now.width, placeOf(x, now.width), size / half,
                                 placeOf(y, now.height));
    });
    all.Add(lines, size);
}

/// From the coarsest pictures on.
std::optional<CameraMove> Improve(std::span<const Pair> levels, CameraMove move, bool mayGrow) {
    constexpr int kRounds = 4;
    constexpr double kExact = 0.01;
    const float half = float(levels.front().now.width) / 2;
    bool isSeen = false;
    for (size_t finest = levels.size(); finest-- > 0;)
        for (int round = 0; round < kRounds; ++round) {
            const auto size = float(1 << finest);
            Pair pictures = Align(levels[finest], {move.x / size, move.y / size, move.growth});
            Explanation all;
            for (size_t level = finest; level < levels.size(); ++level) {
                if (level > finest) pictures = Halve(pictures);
                AddSlopes(all, pictures, float(1 << level), half);
            }
            const std::optional<Ways> rest = all.Solve(size, mayGrow);
            if (!rest) break;
            isSeen = true;
            const auto [across, down, away] = *rest;
            move = {move.x + float(across), move.y + float(down), move.growth + float(away) / half};
            if (std::hypot(across, down, away) < kExact * size) break;
        }
    if (!isSeen) return {};
    return move;
}

}  // namespace

std::optional<CameraMove> FindCameraMove(const ByteRows& now, const ByteRows& last, uint32_t step,
                                         uint32_t first, const CameraMove& near) {
    constexpr size_t kLevels = 4;
    constexpr int32_t kSmallest = 16;
    const auto width = int32_t(last.Width()), height = int32_t(last.Height());
    std::vector<Pair> levels;  // each with pixels twice as large: clouds show no slopes in small ones
    levels.push_back({Luma(width, height, [&](int32_t y) { return now[int64_t{y} * step + first]; }),
                      Luma(width, height, [&](int32_t y) { return last[y]; })});
    while (levels.size() < kLevels &&
           std::min(levels.back().now.width, levels.back().now.height) >= 2 * kSmallest)
        levels.push_back(Halve(levels.back()));
    const auto pan = Improve(levels, near, false);
    const auto zoom = Improve(levels, pan.value_or(near), true);
    constexpr float kSteady = 0.25f;  // pixels at the edges, which noise may come to
    return zoom && std::abs(zoom->growth) * float(width) / 2 > kSteady ? zoom : pan;
}

}  // namespace sim
