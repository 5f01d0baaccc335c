#include "videoproc/features/enhance/fields/cadence_classifier.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <string_view>

namespace mmd {
namespace {

/// Limits for the counts of `FieldDifference`. A field's partner is the neighbour from the same film picture.
struct Thresholds {
    float ratio;  ///< between the combs with one neighbour and with the other, if one of them is the partner
    int32_t low;  ///< combs that a partner may have
    int32_t veryLow;  ///< combs that prove a partner without other evidence
    // Fields with fewer combs and differences than these repeat the picture of both neighbours.
    int32_t repeatCombs;
    int32_t repeatDifferences;
    int32_t almostRepeatDifferences;  ///< enough if the combs are below `repeatCombs`
};
constexpr Thresholds kSmallFields{1.5f, 4000, 1500, 200, 20, 2000};
constexpr Thresholds kLargeFields{3.5f, 24000, 9000, 1200, 120, 12000};  // counts times 6

/// Converts a count, limited so that sums don't overflow.
int32_t Limited(uint32_t count) {
    return static_cast<int32_t>(std::min<uint32_t>(count, std::numeric_limits<int32_t>::max() / 2));
}

/// Whether fields were repeated ('o') among the last 15, but never two in a row.
bool HasIsolatedRepeat(const CadenceHistory& history) {
    const std::string_view last(history.data() + history.size() - 15, 15);
    return last.find('o') != last.npos && last.find("oo") == last.npos;
}

}  // namespace

/// What the counts of a field mean.
struct CadenceClassifier::Evidence {
    int32_t withNext, withPrevious, low;  ///< combs with each neighbour, and the smaller number
    bool isStable, isLow, isVeryLow;  ///< `low` hardly changes between fields, and is below the thresholds
    bool repeats;                     ///< the field hardly differs from its neighbours
    bool isOneSided;         ///< the field has many more combs with one neighbour than with the other
    bool hasIsolatedRepeat;  ///< some of the last fields were repeated, but never two in a row
    bool neighboursAgree;    ///< they don't differ, or far less than those of the last field
};

/// Compares the counts of a field with the thresholds and with those of the last fields.
CadenceClassifier::Evidence CadenceClassifier::Weigh(const FieldDifference& difference) const {
    constexpr int32_t kSteadyCombs = 100'000, kFewCombs = 100;  // for pictures of any size
    constexpr float kManyTimes = 100'000;
    const Thresholds& t = isLarge_ ? kLargeFields : kSmallFields;
    const int32_t withNext = Limited(difference.combsWithNext),
                  differences = Limited(difference.neighbourDifferences);
    const int32_t high = std::max(withNext, lastCombs_), low = std::min(withNext, lastCombs_);
    const auto [least, most] = std::ranges::minmax(lows_);
    const bool isStable = low < least + kSteadyCombs && low >= most - kSteadyCombs;
    const bool isLow = isStable && low < t.low && most < t.low;
    return {.withNext = withNext,
            .withPrevious = lastCombs_,
            .low = low,
            .isStable = isStable,
            .isLow = isLow,
            .isVeryLow = isStable && low < t.veryLow && most < t.veryLow,
            .repeats = isLow && Limited(difference.combsWithBoth) < kFewCombs &&
                       (differences < t.repeatDifferences ||
                        (differences < t.almostRepeatDifferences && withNext < t.repeatCombs)),
            .isOneSided = isStable && static_cast<float>(high) >= static_cast<float>(low) * t.ratio,
            .hasIsolatedRepeat = HasIsolatedRepeat(history_),
            // True without differences, or if there were many times as many at the last field.
            .neighboursAgree = !(static_cast<float>(differences) * kManyTimes >
                                 static_cast<float>(std::abs(differences - lastDifferences_)))};
}

/// Returns the symbol of a field that isn't repeated: 'p' or 'n' if its partner is the field before or the
/// next one, else 'x'. The partner has fewer combs; if both have as many, the cycle decides. An isolated
/// repeated field shows that the video may be film, so weaker evidence is enough then.
char CadenceClassifier::FindSymbol(const Evidence& e) const {
    constexpr float kEqual = 1.02f;  // up to this ratio, both neighbours have as many combs
    if (!e.isOneSided && !e.hasIsolatedRepeat) return 'x';
    const int32_t high = std::max(e.withNext, e.withPrevious);
    if (static_cast<float>(e.low) * kEqual >= static_cast<float>(high)) return expected_;
    const bool isClear = e.isVeryLow || (e.isLow && e.hasIsolatedRepeat);
    if (e.withNext >= e.withPrevious) return isClear ? 'p' : 'x';
    return isClear && !e.neighboursAgree ? 'n' : 'x';
}

/// Finds the symbol and the partner of a field that hardly differs from its neighbours: 'o', as both have its
/// picture. But a 'p' ends a film picture, so the field after it begins the next one, and is an 'n'.
FilmPartner CadenceClassifier::FollowRepeat(const Evidence& evidence, char& symbol) {
    symbol = history_.back() == 'p' ? 'n' : 'o';
    expected_ = 'p';  // another 'o' may follow, too, but needn't be expected
    if (!AcceptsRepeatSymbol(history_, symbol)) return FilmPartner::None;
    return evidence.withNext >= evidence.withPrevious ? FilmPartner::Previous : FilmPartner::Next;
}

/// Returns the partner for a symbol, if that continues a known cycle and was expected.
FilmPartner CadenceClassifier::FollowSymbol(char symbol) {
    const bool wasExpected = symbol == expected_;
    if (AcceptsPreviousSymbol(history_, symbol)) {
        expected_ = 'n';  // it follows each 'p' in all cycles
        return wasExpected ? FilmPartner::Previous : FilmPartner::None;
    }
    const bool isNext = AcceptsNextSymbol(history_, symbol);
    expected_ = isNext ? 'p' : 'x';
    return isNext && wasExpected ? FilmPartner::Next : FilmPartner::None;
}

/// Returns the neighbour to weave the measured field with, if any, and adds its symbol to the history.
FilmPartner CadenceClassifier::UpdateCadence(const FieldDifference& difference) {
    const Evidence evidence = Weigh(difference);
    char symbol = 'x';
    FilmPartner partner;
    if (evidence.repeats) {
        partner = FollowRepeat(evidence, symbol);
    } else {
        symbol = FindSymbol(evidence);
        partner = FollowSymbol(symbol);
    }
    match_ = MatchCadence(history_);  // without this field: `FilmCadenceOf` takes that into account
    lastCombs_ = evidence.withNext;
    lastDifferences_ = Limited(difference.neighbourDifferences);
    std::ranges::rotate(history_, history_.begin() + 1);
    history_.back() = symbol;
    if (symbol != 'o') {
        std::ranges::rotate(lows_, lows_.begin() + 1);
        lows_.back() = evidence.low;
    }
    return partner;
}

}  // namespace mmd
