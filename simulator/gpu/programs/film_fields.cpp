#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string_view>

#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/programs/program_lists.h"

// Film on television: finds the neighbour that shows the same picture as a field.

namespace sim {
namespace film_fields {
namespace {

/// Lines of a field's neighbours, between which its own line lies.
struct Lines {
    const uint8_t *present, *previousAbove, *previousBelow, *nextAbove, *nextBelow;
};

/// How fields differ, summed over their pixels. What the neighbours differ by is compared with what the
/// present field differs by from the previous one: all of it if that goes with the next one, nothing if not,
/// and half of it where a camera has gone on in between. Two things tell this where noise or coding changes
/// pixels, too: large differences, and those that follow from a move of the whole picture.
class Differences {
public:
    void Add(const Lines& l, uint32_t width) {
        constexpr uint32_t kPart = 1024;  // whose sums fit 32 bits
        for (uint32_t first = 1; first + 1 < width; first += kPart)
            AddPart(l, first, std::min(first + kPart, width - 1));
    }
    void Add(const Differences& other) {
        for (size_t i = 0; i < sums_.size(); ++i) sums_[i] += other.sums_[i];
    }

    /// From -1 for fields that go with the previous one to 1 for those that go with the next one. Other lines
    /// of a fine picture may even lie beyond. Nothing where nothing moves.
    struct Place {
        double value = 0;
        bool isKnown = false;
        bool isClear = false;  ///< whatever a coder has done
    };
    Place Find(uint32_t pixels) const { return Judge(FindMove(), Get(LargeCount) / pixels, LargePlace()); }
    /// Things that move with each field, however the rest does.
    bool IsBetween(uint32_t pixels) const {
        constexpr double kHalf = 0.5, kMost = 0.1;
        return Get(LargeCount) > kMost * pixels && std::abs(LargePlace()) < kHalf &&
               std::abs(FindMove().place) < kHalf;
    }

private:
    enum Sum : uint8_t {
        SlopeXX,
        SlopeXY,
        SlopeYY,
        ChangeX,
        ChangeY,
        Change,
        PartX,
        PartY,
        LargeChange,
        LargePart,
        LargeCount,
        kSums
    };
    double Get(Sum sum) const { return sums_[sum]; }

    /// The one that explains the change best, by least squares.
    struct Move {
        double way = 0;    ///< pixels
        double share = 0;  ///< of the change that it explains
        double place = 0;
    };
    Move FindMove() const {
        const double area = Get(SlopeXX) * Get(SlopeYY) - Get(SlopeXY) * Get(SlopeXY);
        if (area <= 0 || Get(Change) <= 0) return {};
        const double x = (Get(SlopeYY) * Get(ChangeX) - Get(SlopeXY) * Get(ChangeY)) / area,
                     y = (Get(SlopeXX) * Get(ChangeY) - Get(SlopeXY) * Get(ChangeX)) / area;
        const double explained = x * Get(ChangeX) + y * Get(ChangeY);
        if (explained <= 0) return {};
        return {.way = std::hypot(4 * x, 2 * y),
                .share = explained / Get(Change),
                .place = 2 * (x * Get(PartX) + y * Get(PartY)) / explained - 1};
    }
    double LargePlace() const { return Get(LargeChange) > 0 ? 2 * Get(LargePart) / Get(LargeChange) - 1 : 0; }
    /// `large` is the part of the pixels that differ much.
    static Place Judge(const Move& move, double large, double largePlace) {
        constexpr double kClearShare = 0.4, kGoodShare = 0.3, kSomeShare = 0.1, kLeastShare = 0.01;
        constexpr double kFarWay = 0.4, kLeastWay = 0.1, kMany = 0.01, kSome = 0.002;
        const bool isClear = large > kMany || move.share > kClearShare;
        if (move.share > kGoodShare) return {move.place, true, isClear && move.way > kFarWay};
        // Large differences of very fine textures that hardly move tell nothing.
        const bool isFine = move.share > kSomeShare && std::abs(move.place) > std::abs(largePlace);
        if (large > kSome) return {isFine ? move.place : largePlace, true, isClear};
        // What coding changes in a repeated field looks like a very small move.
        const bool moves = move.share > kLeastShare && move.way > kLeastWay;
        return {moves ? move.place : 0, moves, false};
    }

    void AddPart(const Lines& l, uint32_t first, uint32_t last) {
        constexpr int kLarge = 48;  // twice the difference
        const auto atBoth = [&](uint32_t x) {
            return l.previousAbove[x] + l.previousBelow[x] + l.nextAbove[x] + l.nextBelow[x];
        };
        std::array<int32_t, kSums> sums{};
        for (uint32_t x = first; x < last; ++x) {
            const int before = l.previousAbove[x] + l.previousBelow[x],
                      after = l.nextAbove[x] + l.nextBelow[x];
            const int slopeX = atBoth(x + 1) - atBoth(x - 1),
                      slopeY = l.previousBelow[x] + l.nextBelow[x] - l.previousAbove[x] - l.nextAbove[x];
            const int change = after - before, part = 2 * l.present[x] - before;
            const int isLarge = std::abs(change) > kLarge ? 1 : 0;
            sums[SlopeXX] += slopeX * slopeX;
            sums[SlopeXY] += slopeX * slopeY;
            sums[SlopeYY] += slopeY * slopeY;
            sums[ChangeX] += slopeX * change;
            sums[ChangeY] += slopeY * change;
            sums[Change] += change * change;
            sums[PartX] += slopeX * part;
            sums[PartY] += slopeY * part;
            sums[LargeChange] += isLarge * change * change;
            sums[LargePart] += isLarge * change * part;
            sums[LargeCount] += isLarge;
        }
        for (size_t i = 0; i < sums.size(); ++i) sums_[i] += sums[i];
    }

    std::array<double, kSums> sums_{};  ///< of whole numbers
};

enum class Partner : char { Either = 'o', Previous = 'p', Next = 'n', None = 'x' };

/// What was found in the fields before: strong coding hides the partners of some fields, but film goes on in
/// its cycle. Measurements take turns with two records, so each knows every other field.
class CycleNotes {
public:
    explicit CycleNotes(std::span<const std::byte> memory) {
        if (memory.size() >= sizeof(scores_)) std::memcpy(scores_.data(), memory.data(), sizeof(scores_));
    }
    void Write(std::span<std::byte> memory) const {
        if (memory.size() >= sizeof(scores_)) std::memcpy(memory.data(), scores_.data(), sizeof(scores_));
    }

    Partner GoOn(const Differences::Place& place) {
        constexpr double kSure = 0.95;
        Partner partner = !place.isKnown         ? Partner::Either
                          : place.value > kSure  ? Partner::Next
                          : place.value < -kSure ? Partner::Previous
                                                 : Partner::None;
        // Film that has gone on for long isn't over because strong coding hides one of its partners.
        constexpr double kLeastFit = 0.3, kLeastLater = 0.15;
        constexpr uint8_t kLong = kMost - kUnit / 2;
        uint8_t most = kKnown;
        std::array<uint8_t, kCycle.size()> next{};
        const Partner measured = partner;
        const auto judge = [&](uint8_t& score, Partner expected, double usual) {
            score = Add(score, place, expected, usual);
            if (score <= most) return;
            most = score;
            const bool fits = expected != Partner::Either &&
                              Fit(place, expected) > (score > kLong ? kLeastLater : kLeastFit);
            partner = place.isClear && !fits ? measured : expected;
        };
        for (size_t i = 0; i < kCycle.size(); ++i) {
            judge(scores_[i], kCycle[i], 0.4);
            next[(i + 2) % kCycle.size()] = scores_[i];
        }
        std::ranges::copy(next, scores_.begin());
        // Coding brings the two fields of a camera's picture nearer to each other, too.
        judge(scores_[kCycle.size()], Partner::Next, kSure);
        judge(scores_[kCycle.size() + 1], Partner::Previous, kSure);
        return partner;
    }

private:
    /// Of 24 pictures a second, which last for three fields, then for two.
    static constexpr std::array kCycle{Partner::Next, Partner::Either, Partner::Previous, Partner::Next,
                                       Partner::Previous};
    static constexpr uint8_t kUnit = 40, kKnown = 3 * kUnit, kMost = 5 * kUnit;

    static double Fit(const Differences::Place& place, Partner expected) {
        constexpr double kFurthest = 1.2;
        return std::clamp(expected == Partner::Next ? place.value : -place.value, -kFurthest, kFurthest);
    }
    static uint8_t Add(uint8_t score, const Differences::Place& place, Partner expected, double usual) {
        if (!place.isKnown) return score;
        double gain = Fit(place, expected) - usual;
        if (expected == Partner::Either) gain = place.isClear ? -1 : 0;
        return uint8_t(std::clamp<long>(std::lround(score + kUnit * gain), 0, kMost));
    }

    std::array<uint8_t, kCycle.size() + 2> scores_{};
};

/// Combs with either neighbour, places where those differ, and places where the next one fits less. Hosts
/// tell film by how the last one rises and falls from field to field. Of fields without a partner they expect
/// counts that go down slowly while neighbours don't differ, which no film has.
std::array<uint32_t, 3> CountsOf(Partner partner, bool areOdd) {
    const uint32_t more = areOdd ? 1 : 0;  // never the same twice
    switch (partner) {
        case Partner::Either:
            return {0, 0, 1000};
        case Partner::Next:
            return {100, 5000, 1000 + 100 * more};
        case Partner::Previous:
            return {100, 5000, 30'000 + 3000 * more};
        case Partner::None:
            break;
    }
    return {100, 0, 800 + 100 * more};
}

void CompareFields(const Dispatch& dispatch) {
    const Arguments a(dispatch);
    const ByteRows previous(a["prev_"]), current(a["curr_"]), next(a["next_"]);
    const uint32_t width = std::min({uint32_t(std::max(int32_t(a["width"]), 0)), previous.Width(),
                                     current.Width(), next.Width()}),
                   lines = uint32_t(std::max(int32_t(a["height"]), 0));
    const bool areOdd = uint32_t(a["isOddField"]) != 0;
    const Buffer output = a["output"];
    std::array<uint32_t, 3> counts;
    if (!a.AreValid() || output.memory.size() < sizeof(counts)) return;

    constexpr uint32_t kBand = 4;  // lines
    std::mutex lock;
    Differences all;
    uint32_t between = 0;
    ForEachBand(lines / kBand, kBand * width, [&](uint32_t begin, uint32_t end) {
        Differences sum;
        uint32_t count = 0;
        for (uint32_t band = begin; band < end; ++band) {
            Differences own;
            for (int64_t y = kBand * int64_t{band}; y < kBand * (int64_t{band} + 1); ++y) {
                // Its lines lie between those of its neighbours, which have the parity that the host names.
                const int64_t line = areOdd ? 2 * y : 2 * y + 1;
                if (previous.Has(line - 1) && previous.Has(line + 1))
                    own.Add({current[line], previous[line - 1], previous[line + 1], next[line - 1],
                             next[line + 1]},
                            width);
            }
            count += own.IsBetween(kBand * width) ? 1 : 0;
            sum.Add(own);
        }
        const std::scoped_lock guard(lock);
        all.Add(sum);
        between += count;
    });
    // A text that runs over a film has fields of its own, and would be torn.
    constexpr uint32_t kBandsOfText = 2;
    const Differences::Place place = between < kBandsOfText
                                         ? all.Find(std::max(width * lines, 1u))
                                         : Differences::Place{.isKnown = true, .isClear = true};
    const std::span<std::byte> notes = output.memory.subspan(sizeof(counts));
    CycleNotes cycle(notes);
    const Partner partner = cycle.GoOn(place);
    cycle.Write(notes);

    std::memcpy(counts.data(), output.memory.data(), sizeof(counts));
    const std::array<uint32_t, 3> found = CountsOf(partner, areOdd);
    for (size_t i = 0; i < counts.size(); ++i) counts[i] += found[i];
    std::memcpy(output.memory.data(), counts.data(), sizeof(counts));
}

constexpr ComputeProgram kPrograms[] = {{KernelName::CompareFields, CompareFields}};

}  // namespace
}  // namespace film_fields

const std::span<const ComputeProgram> kFilmKernels = film_fields::kPrograms;

}  // namespace sim
