#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <optional>

#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/joined_fields.h"
#include "simulator/gpu/shading/span.h"

namespace sim {

/// Of a film on television, two or three fields show the same moment: one neighbour of a field has the very
/// lines that it lacks. Bands of the picture are judged alone, as a text that runs over a film has moments of
/// its own. Together they decide for those that can't tell.
class FieldPartners {
public:
    enum class Partner : uint8_t { None, Before, After };

    FieldPartners() = default;
    /// The functions give the lines of the present field and of its neighbours. Those of an odd field lie
    /// below the neighbours' lines of the same number.
    template <typename PresentLine, typename LineBefore, typename LineAfter>
    FieldPartners(const PresentLine& present, const LineBefore& before, const LineAfter& after,
                  uint32_t lines, uint32_t width, bool isOdd)
        : lines_(std::max(lines, 1u)) {
        if (lines < 3) return;
        std::array<bool, kBands> areOthers{};
        double votes = 0, all = 0;
        Move move;
        Light light;
        for (uint32_t band = 0; band < kBands; ++band) {
            Signs signs;
            for (uint32_t i = 0; i < kSamples; ++i) {
                const int64_t y = std::clamp<int64_t>(
                                  int64_t{lines} * (kSamples * band + i) / (kSamples * kBands), 1, lines - 2),
                              above = isOdd ? y : y - 1;
                signs.Add(
                    {.farAbove = present(y - 1),
                     .present = present(y),
                     .farBelow = present(y + 1),
                     .before = {before(std::max<int64_t>(above - 1, 0)), before(above), before(above + 1)},
                     .after = {after(std::max<int64_t>(above - 1, 0)), after(above), after(above + 1)}},
                    width);
            }
            areOthers[band] = signs.IsBetween();
            all += signs.Changes();
            votes += signs.Vote();
            move.Add(signs.GetMove());
            if (signs.Vote() != 0) light.Add(signs.GetLight());
        }
        neighbours_ = move.Find();
        if (neighbours_ != Neighbours::OnBothSides) return;
        // After a cut, the next field is a camera's, too, though all others look strange beside it.
        constexpr double kEnough = 0.1, kCut = 0.7;
        if (std::abs(votes) <= kEnough * all || all > kCut * kBands * kSamples * width ||
            light.Differs(votes > 0))
            return;
        for (uint32_t band = 0; band < kBands; ++band)
            if (!areOthers[band]) partners_[band] = votes > 0 ? Partner::After : Partner::Before;
    }

    FieldPartners(const ByteRows& present, const ByteRows& before, const ByteRows& after, bool isOdd)
        : FieldPartners([&](int64_t y) { return present[y]; }, [&](int64_t y) { return before[y]; },
                        [&](int64_t y) { return after[y]; },
                        std::min({present.Height(), before.Height(), after.Height()}),
                        std::min({present.Width(), before.Width(), after.Width()}), isOdd) {}

    Neighbours Place() const { return neighbours_; }
    Partner At(int64_t line) const {
        return partners_[size_t(std::clamp<int64_t>(line * kBands / lines_, 0, kBands - 1))];
    }

private:
    static constexpr uint32_t kBands = 16, kSamples = 4;

    struct Lines {
        const uint8_t *farAbove, *present, *farBelow;
        std::array<const uint8_t*, 3> before, after;  ///< the last two lie around the present one
    };

    /// How the scene moves across, as far as that explains the change from one neighbour to the other.
    struct Move {
        double slopes = 0, change = 0, explained = 0, beside = 0;

        void Add(const Move& other) {
            slopes += other.slopes;
            change += other.change;
            explained += other.explained;
            beside += other.beside;
        }
        Neighbours Find() const {
            constexpr double kOutside = 1.28, kLeast = 0.28,
                             kFurthest = 4;  // slopes tell little of long ways
            if (explained <= kLeast * change) return Neighbours::OnBothSides;
            // From -1 for the moment of the field before to 1 for that of the next one.
            const double place = beside / explained, pixels = 4 * std::sqrt(explained / slopes);
            if (std::abs(place) <= kOutside || pixels > kFurthest) return Neighbours::OnBothSides;
            return place < 0 ? Neighbours::Later : Neighbours::Earlier;
        }
    };

    /// By how much the neighbours are brighter than the present field, as lamps that flicker make them.
    struct Light {
        double before = 0, after = 0, detail = 0, pixels = 0;

        void Add(const Light& other) {
            before += other.before;
            after += other.after;
            detail += other.detail;
            pixels += other.pixels;
        }
        /// By more than lines do by their detail.
        bool Differs(bool isAfter) const {
            constexpr double kVisible = 8;  // twice the difference
            const double differ = std::abs(isAfter ? after : before) / pixels;
            return differ > kVisible && differ * differ > detail / pixels;
        }
    };

    /// Squares, where the neighbours differ.
    class Signs {
    public:
        void Add(const Lines& l, uint32_t width) {
            constexpr uint32_t kPart = 64;  // which moves as a whole
            for (uint32_t first = 0; first < width; first += kPart)
                AddPart(l, first, std::min(first + kPart, width));
        }
        double Changes() const { return count_; }
        const Move& GetMove() const { return move_; }
        const Light& GetLight() const { return light_; }
        /// For the one after the present field. What a partner's lines differ by is the detail of the scene,
        /// by which those of a field, twice as far from each other, differ more.
        double Vote() const {
            // Noise may look like anything.
            constexpr double kNearest = 0.6, kFurthest = 1.5, kMostDetail = 0.7, kFewest = 32;
            const double far = std::abs(Place());
            const bool isPartner = count_ >= kFewest && far > kNearest && far < kFurthest && !Rolls() &&
                                   std::min(before_, after_) < kMostDetail * detail_;
            if (!isPartner) return 0;
            return Place() > 0 ? count_ : -count_;
        }
        /// Of a camera's fields each shows another moment.
        bool IsBetween() const {
            constexpr double kNear = 0.3, kLeastDetail = 0.8;
            return Rolls() ||
                   (std::min(before_, after_) > kLeastDetail * detail_ && std::abs(Place()) < kNear);
        }

    private:
        /// Credits go up by whole lines of a field, and strokes as high as that look like film.
        bool Rolls() const {
            constexpr double kNothing = 0.02;
            return std::min(up_, down_) < kNothing * change_;
        }
        /// From -1, as the field before, to 1.
        double Place() const { return change_ > 0 ? (before_ - after_) / change_ : 0; }

        void AddPart(const Lines& l, uint32_t first, uint32_t last) {
            constexpr int kLarge = 24;  // twice the difference
            FindMove(l, first, last);
            int32_t count = 0, up = 0, down = 0, change = 0, before = 0, after = 0, detail = 0,
                    lightBefore = 0, lightAfter = 0, allDetail = 0;
            for (uint32_t x = first; x < last; ++x) {
                const int twice = 2 * l.present[x], toBefore = l.before[1][x] + l.before[2][x] - twice,
                          toAfter = l.after[1][x] + l.after[2][x] - twice,
                          toFar = l.farAbove[x] + l.farBelow[x] - twice, differ = toAfter - toBefore,
                          isLarge = std::abs(differ) > kLarge ? 1 : 0,
                          upwards = l.before[2][x] - l.after[0][x],
                          downwards = l.before[0][x] - l.after[2][x];
                lightBefore += toBefore;
                lightAfter += toAfter;
                allDetail += toFar * toFar;
                count += isLarge;
                up += isLarge * upwards * upwards;
                down += isLarge * downwards * downwards;
                change += isLarge * differ * differ;
                before += isLarge * toBefore * toBefore;
                after += isLarge * toAfter * toAfter;
                detail += isLarge * toFar * toFar;
            }
            count_ += count;
            up_ += up;
            down_ += down;
            change_ += change;
            before_ += before;
            after_ += after;
            detail_ += detail;
            light_.Add({double(lightBefore), double(lightAfter), double(allDetail), double(last - first)});
        }

        /// By least squares.
        void FindMove(const Lines& l, uint32_t first, uint32_t last) {
            const auto atBoth = [&](uint32_t x) {
                return l.before[1][x] + l.before[2][x] + l.after[1][x] + l.after[2][x];
            };
            int32_t slopes = 1, changes = 0, change = 0, beside = 0;
            for (uint32_t x = first + 1; x + 1 < last; ++x) {
                const int slope = atBoth(x + 1) - atBoth(x - 1),
                          differ = l.after[1][x] + l.after[2][x] - l.before[1][x] - l.before[2][x];
                slopes += slope * slope;
                changes += differ * differ;
                change += slope * differ;
                beside += slope * (4 * l.present[x] - atBoth(x));
            }
            const double way = double(change) / slopes;
            move_.Add({double(slopes), double(changes), way * change, way * beside});
        }

        Move move_;
        Light light_;
        double count_ = 0, up_ = 0, down_ = 0, change_ = 0, before_ = 0, after_ = 0, detail_ = 0;
    };

    int64_t lines_ = 1;
    Neighbours neighbours_ = Neighbours::OnBothSides;
    std::array<Partner, kBands> partners_{};
};

/// A missing line that a partner has, but for things that move on between both fields.
class PartnersLine {
public:
    /// Lines of a neighbour around the missing one, and of the present field above and below it.
    using Near = std::array<const uint8_t*, 5>;
    using Present = std::array<const uint8_t*, 4>;

    /// Nothing where the field has no partner.
    static std::optional<PartnersLine> Find(FieldPartners::Partner partner, const Near& before,
                                            const Near& after, const Present& present, uint32_t first,
                                            uint32_t last, uint32_t width) {
        switch (partner) {
            case FieldPartners::Partner::None:
                break;
            case FieldPartners::Partner::Before:
                return PartnersLine(before, after, present, first, last, width);
            case FieldPartners::Partner::After:
                return PartnersLine(after, before, present, first, last, width);
        }
        return std::nullopt;
    }

    /// There are at most four bytes for each item of a span.
    PartnersLine(const Near& partner, const Near& other, const Present& present, uint32_t first,
                 uint32_t last, uint32_t width)
        : line_(partner[2] + first) {
        std::array<int, kMost + 2 * kReach> nearer{}, changes{};
        std::array<int, kMost + 2 * kReach> strange{};  // what isn't the scene's detail
        for (uint32_t x = std::max(first, kReach) - kReach; x < std::min(last + kReach, width); ++x)
            for (size_t i = 0; i < present.size(); ++i) {
                const int twice = 2 * present[i][x], toPartner = partner[i][x] + partner[i + 1][x] - twice,
                          toOther = other[i][x] + other[i + 1][x] - twice;
                nearer[x + kReach - first] += toOther * toOther - toPartner * toPartner;
                changes[x + kReach - first] += (toOther - toPartner) * (toOther - toPartner);
                strange[x + kReach - first] += toPartner * toPartner;
                if (i == 0 || i == present.size() - 1) continue;
                const int toFar = present[i - 1][x] + present[i + 1][x] - twice;
                strange[x + kReach - first] -= 2 * toFar * toFar;  // two of four lines have both neighbours
            }
        int near = 0, change = 0, strangeness = 0;
        for (uint32_t i = 0; i < 2 * kReach; ++i)
            near += nearer[i], change += changes[i], strangeness += strange[i];
        for (uint32_t i = 0; i < last - first; ++i) {
            near += nearer[i + 2 * kReach], change += changes[i + 2 * kReach],
                strangeness += strange[i + 2 * kReach];
            // All of it for the partner's moment, nothing for one in the middle, nor for what flies by so
            // fast that both neighbours lack it.
            constexpr float kNoise = 64 * 4 * (2 * kReach + 1), kAll = 0.4f, kNothing = 0.1f;
            const float place = (float(near) + kNoise) / (float(std::max(change, strangeness)) + kNoise);
            parts_[i] =
                uint8_t(kWhole * std::clamp((place - kNothing) / (kAll - kNothing), 0.0f, 1.0f) + 0.5f);
            near -= nearer[i], change -= changes[i], strangeness -= strange[i];
        }
        isWhole_ = std::all_of(parts_.begin(), parts_.begin() + last - first,
                               [](uint8_t part) { return part == kWhole; });
    }

    /// Whether nothing else is needed.
    bool IsWhole() const { return isWhole_; }
    uint8_t Join(uint32_t i, uint8_t otherwise) const {
        return uint8_t((line_[i] * parts_[i] + otherwise * (kWhole - parts_[i]) + kWhole / 2) / kWhole);
    }

private:
    static constexpr uint32_t kMost = 4 * kSpan, kReach = 28;
    static constexpr int kWhole = 128;

    const uint8_t* line_;
    std::array<uint8_t, kMost> parts_;
    bool isWhole_ = false;
};

}  // namespace sim
