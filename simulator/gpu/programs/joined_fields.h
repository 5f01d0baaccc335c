#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "simulator/gpu/programs/moving_parts.h"
#include "simulator/gpu/shading/span.h"

namespace sim {

/// Where the fields beside one lie in time. The first one of a film has later ones only, and applications
/// may give the wrong order.
enum class Neighbours : uint8_t { OnBothSides, Later, Earlier };

/// Luma of a missing line by both neighbouring fields. What runs across the picture lies as far to one side
/// in the field before as to the other one in the next, and what runs up or down by two or four lines as far
/// above or below. Where there is no such way, it comes from the lines beside it.
class JoinedFields {
public:
    static constexpr int kMostDown = 2;  ///< lines of a field that things run up or down until the next one
    static constexpr int kAroundDown = kMostDown + 1;
    using Around = std::array<const uint8_t*, 2 * kAroundDown + 1>;  ///< from the highest to the lowest line
    /// Of the neighbouring fields the missing line in the middle, of the present one those beside it.
    struct Lines {
        Around before, after;
        const uint8_t *above, *below;
    };
    template <typename LineAt>
    static Around FindAround(int64_t missing, const LineAt& lineAt) {
        Around lines;
        for (int i = 0; i < int(lines.size()); ++i) lines[size_t(i)] = lineAt(missing + i - kAroundDown);
        return lines;
    }

    /// `spreadAt` tells what a byte is by the present field alone, `motionAt` by how much the scene changed
    /// there of late. There are at most four bytes for each item of a span.
    template <typename SpreadAt, typename MotionAt>
    JoinedFields(const Lines& lines, uint32_t first, uint32_t last, uint32_t width, const SpreadAt& spreadAt,
                 const MotionAt& motionAt, Neighbours neighbours = Neighbours::OnBothSides)
        : count_(last - first) {
        before_ = Shift(Read(lines.before[kAroundDown], first, width));
        after_ = Shift(Read(lines.after[kAroundDown], first, width));
        const Padded above = Read(lines.above, first, width), below = Read(lines.below, first, width);
        for (uint32_t i = 0; i < Cells() * kCell + 2 * kMargin; ++i) {
            least_[i] = std::min(above[i], below[i]);
            most_[i] = std::max(above[i], below[i]);
        }
        const Errors errors = FindWaysAcross();
        const std::array runsAcross = FindWhatRunsAcross(errors);
        if (std::find(runsAcross.begin(), runsAcross.begin() + Cells(), false) !=
            runsAcross.begin() + Cells()) {
            for (size_t i = 0; i < lines.before.size(); ++i) {
                beforeLines_[i] = Read(lines.before[i], first, width);
                afterLines_[i] = Read(lines.after[i], first, width);
            }
            FindWaysDown(errors, runsAcross);
        }
        std::array<Signs, kMost> signs{};
        for (uint32_t i = 0; i < count_; ++i) {
            const Way way = ways_[i / kCell];
            const uint8_t* const nearest = FindNearest(way, neighbours);
            const int before = Before(way)[i], after = After(way)[i], least = least_[kMargin + i],
                      most = most_[kMargin + i],
                      mean = nearest ? nearest[i] : MeanOfFields(before, after, least, most),
                      outside = std::abs(mean - std::clamp(mean, least, most));
            spread_[i] = spreadAt(first + i);
            // What comes into the picture or leaves it is only in one of both fields.
            const auto reach = uint32_t(std::abs(way.across)) / 4;
            if (first + i < reach || first + i + reach >= width) {
                pixels_[i] = spread_[i];
                continue;
            }
            pixels_[i] = uint8_t(mean);
            // Things may also come and go between both fields.
            const int motion = motionAt(first + i), passed = std::min(outside, motion),
                      choice = spread_[i] - mean;
            // Where nothing else moves, as around an arm before a curtain, much motion tells more. Maps of it
            // end at this.
            constexpr int kMuch = 31, kSure = 2;
            const int gone = way == Way{} && motion >= kMuch ? kSure * outside * outside : passed * passed;
            signs[i] = {(before - after) * (before - after) + gone, choice * choice,
                        (most - least) * (most - least)};
        }
        FindShift(signs);
        Choose(signs);
    }
    uint8_t operator[](uint32_t i) const { return pixels_[i]; }

private:
    struct Way {
        int across = 0;  ///< in quarters of a pixel
        int down = 0;    ///< in lines of a field, if it doesn't lead across

        bool operator==(const Way&) const = default;
        int Length() const { return std::abs(across) + 8 * std::abs(down); }
    };
    static constexpr uint32_t kMost = 4 * kSpan, kMargin = 48;
    static constexpr uint32_t kCell = 16;   ///< pixels that go the same way
    static constexpr uint32_t kAround = 2;  ///< cells on either side that count, too
    static constexpr int kFurthest = 10;    ///< pixels from one field to the next
    static_assert(kAround * kCell + kFurthest + 3 <= kMargin);
    using Padded = std::array<uint8_t, kMost + 2 * kMargin>;
    using Shifted = std::array<Padded, 4>;  ///< by quarters of a pixel

    uint32_t Cells() const { return (count_ + kCell - 1) / kCell; }
    static uint8_t Mean(uint8_t a, uint8_t b) { return uint8_t((a + b + 1) >> 1); }

    /// With what lies beside the part that is wanted.
    Padded Read(const uint8_t* line, uint32_t first, uint32_t width) const {
        Padded part;
        const uint32_t count = Cells() * kCell + 2 * kMargin;
        for (uint32_t i = 0; i < count; ++i)
            part[i] = line[std::min(std::max(first + i, kMargin) - kMargin, width - 1)];
        return part;
    }
    template <int kA, int kB, int kC, int kD>
    Padded Weigh(const Padded& line) const {
        Padded part = line;
        const uint32_t count = Cells() * kCell + 2 * kMargin;
        for (uint32_t i = 1; i + 2 < count; ++i) {
            const int sum = kA * line[i - 1] + kB * line[i] + kC * line[i + 1] + kD * line[i + 2];
            part[i] = uint8_t(std::min(std::max((sum + 32) >> 6, 0), 255));
        }
        return part;
    }
    Shifted Shift(const Padded& line) const {
        return {line, Weigh<-4, 55, 15, -2>(line), Weigh<-4, 36, 36, -4>(line), Weigh<-2, 15, 55, -4>(line)};
    }
    /// From the first pixel of the part, or from others by their distance.
    static const uint8_t* At(const Shifted& line, int across, int from) {
        return &line[size_t(across & 3)][size_t(int(kMargin) + (across >> 2) + from)];
    }
    const uint8_t* Before(Way way, int from = 0) const {
        return way.down == 0 ? At(before_, way.across, from)
                             : &beforeLines_[size_t(kAroundDown + way.down)][size_t(int(kMargin) + from)];
    }
    const uint8_t* After(Way way, int from = 0) const {
        return way.down == 0 ? At(after_, -way.across, from)
                             : &afterLines_[size_t(kAroundDown - way.down)][size_t(int(kMargin) + from)];
    }
    /// What moves has gone on by as much again since the present field, or had to until then.
    const uint8_t* FindNearest(Way way, Neighbours neighbours) const {
        if (way == Way{} || neighbours == Neighbours::OnBothSides) return nullptr;
        const Way back{-way.across, -way.down};
        return neighbours == Neighbours::Later ? Before(back) : After(back);
    }
    using Sums = std::array<uint16_t, kMost + (2 * kAround + 1) * kCell>;

    /// By how much the fields differ on this way, for each cell from the one at `from` on. What they agree in
    /// has to fit between the lines beside it, too: stems of letters look alike.
    void Compare(Way way, int from, uint32_t count, Sums& sums) const {
        const uint8_t *const before = Before(way, from), *const after = After(way, from),
                             *const least = &least_[size_t(int(kMargin) + from)],
                             *const most = &most_[size_t(int(kMargin) + from)];
        for (uint32_t i = 0; i < count; ++i) {
            const uint8_t mean = Mean(before[i], after[i]),
                          inside = std::min(std::max(mean, least[i]), most[i]);
            sums[i] = uint16_t(std::abs(before[i] - after[i]) + std::abs(mean - inside));
        }
        AddUp(sums, count);
    }
    /// Each becomes the sum of the pixels of a cell that begins there.
    static void AddUp(Sums& sums, uint32_t count) {
        Double<1>(sums, count);
        Double<2>(sums, count);
        Double<4>(sums, count);
        Double<8>(sums, count);
    }
    template <uint32_t kHalf>
    static void Double(Sums& sums, uint32_t count) {
        for (uint32_t i = 0; i + kHalf < count; ++i) sums[i] = uint16_t(sums[i] + sums[i + kHalf]);
    }

    using Errors = std::array<uint32_t, kMost / kCell>;  ///< of each cell's way

    /// Long ways have to be better by more.
    static uint32_t CountLength(Way way) { return 2 * uint32_t(way.Length()); }
    static uint32_t SumAround(const Sums& sums, uint32_t cell) {
        uint32_t sum = 0;
        for (uint32_t i = 0; i <= 2 * kAround; ++i) sum += sums[(cell + i) * kCell];
        return sum;
    }

    Errors FindWaysAcross() {
        const uint32_t cells = Cells();
        Errors errors;
        errors.fill(UINT32_MAX);
        const auto look = [&](int across, uint32_t first, uint32_t end) {
            const Way way{across, 0};
            Sums sums;
            Compare(way, (int(first) - int(kAround)) * int(kCell), (end - first + 2 * kAround) * kCell, sums);
            for (uint32_t cell = first; cell < end; ++cell) {
                const uint32_t sum = CountLength(way) + SumAround(sums, cell - first);
                if (sum >= errors[cell]) continue;
                errors[cell] = sum;
                ways_[cell] = way;
            }
        };
        look(0, 0, cells);
        for (int pixels = 1; pixels <= kFurthest; ++pixels)
            for (const int each : {-pixels, pixels}) look(4 * each, 0, cells);
        // Then by quarters of a pixel, for neighbours at once that go the same way.
        const std::array whole = ways_;
        for (uint32_t first = 0, end = 0; first < cells; first = end) {
            while (end < cells && whole[end] == whole[first]) ++end;
            for (const int part : {-3, -2, -1, 1, 2, 3}) look(whole[first].across + part, first, end);
        }
        return errors;
    }

    static constexpr uint32_t kAlike = 2 * (2 * kAround + 1) * kCell;  ///< two steps for each pixel

    /// Most films stand still or run across. At the picture's edges ways don't fit, but they do further
    /// inside.
    std::array<bool, kMost / kCell> FindWhatRunsAcross(const Errors& errors) const {
        constexpr uint32_t kInside = 2 * kAround;
        std::array<bool, kMost / kCell> runsAcross{};
        for (uint32_t cell = 0; cell < Cells(); ++cell)
            for (uint32_t i = cell - std::min(cell, kInside); i < std::min(cell + kInside + 1, Cells()); ++i)
                runsAcross[cell] |= errors[i] <= kAlike;
        return runsAcross;
    }

    /// For cells that don't run across. Single lines often look like others above or below them, so the lines
    /// beside each have to fit, too.
    void FindWaysDown(Errors errors, const std::array<bool, kMost / kCell>& runsAcross) {
        const uint32_t cells = Cells(), count = (cells + 2 * kAround) * kCell;
        const int from = -int(kAround * kCell);
        // By lines from the missing one.
        const auto compareLines = [&](int lineBefore, int lineAfter, Sums& sums) {
            const uint8_t* const before = Before({0, lineBefore}, from);
            const uint8_t* const after = After({0, -lineAfter}, from);
            for (uint32_t i = 0; i < count; ++i) sums[i] = uint16_t(std::abs(before[i] - after[i]));
            AddUp(sums, count);
        };
        constexpr uint32_t kSurely = 2;
        for (int down = -kMostDown; down <= kMostDown; ++down) {
            if (down == 0) continue;
            const Way way{0, down};
            std::array<Sums, 3> sums;
            Compare(way, from, count, sums[0]);
            compareLines(down - 1, -down - 1, sums[1]);
            compareLines(down + 1, -down + 1, sums[2]);
            for (uint32_t cell = 0; cell < cells; ++cell) {
                uint32_t most = 0;
                for (const Sums& each : sums) most = std::max(most, SumAround(each, cell));
                const uint32_t error = CountLength(way) + most;
                if (runsAcross[cell] || error >= errors[cell]) continue;
                mayFall_[cell] = true;
                if (kSurely * error >= errors[cell]) continue;
                errors[cell] = kSurely * error;
                ways_[cell] = way;
            }
        }
        // By one line of a frame or three, things show the missing line in no other field. What stands still
        // may look alike there, too. The black around letters seems to run across, so all cells are asked.
        Sums still;
        compareLines(0, 0, still);
        for (const int halves : {-3, -1, 1, 3}) {
            const int less = (halves - 1) / 2, more = less + 1;
            std::array<Sums, 2> sums;
            compareLines(less, -more, sums[0]);
            compareLines(more, -less, sums[1]);
            for (uint32_t cell = 0; cell < cells; ++cell) {
                constexpr uint32_t kVerySurely = 5;  // stems of letters that run across fit, too
                const uint32_t error = CountLength({0, halves}) / 2 +
                                       std::max(SumAround(sums[0], cell), SumAround(sums[1], cell));
                if (kVerySurely * error >= std::min(errors[cell], SumAround(still, cell))) continue;
                errors[cell] = kSurely * error;
                ways_[cell] = {};
                isLost_[cell] = true;
            }
        }
    }

    /// What tells whether to trust the fields, as squares.
    struct Signs {
        int change = 0;  ///< from one field to the other
        int choice = 0;  ///< between their pixel and that by the present field
        int slope = 0;   ///< from the line above to the one below

        void Add(const Signs& other, int sign) {
            change += sign * other.change;
            choice += sign * other.choice;
            slope += sign * other.slope;
        }
        float Doubt() const {
            constexpr float kLeast = 13;  // noise that nobody sees
            const float changed = float(change) + kLeast;
            return changed * changed / ((float(choice) + kLeast) * (float(slope) + kLeast));
        }
    };

    /// Where pictures were left out, the present field isn't in the middle of the others: all that moves lies
    /// beside where it shows it.
    void FindShift(std::array<Signs, kMost>& signs) const {
        std::array<float, kMost> slopes{};
        float product = 0, square = 1;
        for (uint32_t i = 1; i + 1 < count_; ++i) {
            if (ways_[i / kCell].across == 0) continue;
            slopes[i] = float(pixels_[i + 1] - pixels_[i - 1]);
            product += slopes[i] * float(spread_[i] - pixels_[i]);
            square += slopes[i] * slopes[i];
        }
        constexpr float kWeight = 2, kMostShift = 2;
        const float shift = std::clamp(product / square, -kMostShift, kMostShift),
                    part = kWeight * shift * shift;
        for (uint32_t i = 0; i < count_; ++i) signs[i].change += int(part * slopes[i] * slopes[i]);
    }

    /// By the pixels around each one.
    void Choose(const std::array<Signs, kMost>& signs) {
        constexpr uint32_t kReach = 12;
        // The further things would have moved, the surer it has to be: some way always fits a little.
        std::array<float, kMost / kCell> doubts;
        for (size_t i = 0; i < doubts.size(); ++i) {
            doubts[i] = std::exp(float(ways_[i].Length()) * 0.25f) / 10;
            constexpr float kIfItMayFall = 4, kIfItIsLost = 1e5f;
            if (mayFall_[i] && ways_[i].down == 0) doubts[i] *= kIfItMayFall;
            if (isLost_[i]) doubts[i] *= kIfItIsLost;
        }
        Signs sum;
        for (uint32_t i = 0; i < std::min(kReach, count_); ++i) sum.Add(signs[i], 1);
        for (uint32_t i = 0; i < count_; ++i) {
            if (i + kReach < count_) sum.Add(signs[i + kReach], 1);
            const float doubt = sum.Doubt() * doubts[i / kCell], square = doubt * doubt;
            pixels_[i] = uint8_t((float(pixels_[i]) + float(spread_[i]) * square) / (1 + square) + 0.5f);
            if (i >= kReach) sum.Add(signs[i - kReach], -1);
        }
    }

    const uint32_t count_;
    std::array<Padded, 2 * kAroundDown + 1> beforeLines_, afterLines_;
    Shifted before_, after_;
    Padded least_, most_;
    std::array<Way, kMost / kCell> ways_{};
    std::array<bool, kMost / kCell> mayFall_{};  ///< or rise, by as much as no line of a field shows
    std::array<bool, kMost / kCell> isLost_{};   ///< the missing line, in all fields
    std::array<uint8_t, kMost> pixels_, spread_;
};

}  // namespace sim
