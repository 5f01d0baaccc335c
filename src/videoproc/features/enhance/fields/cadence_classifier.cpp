#include "videoproc/features/enhance/fields/cadence_classifier.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <string_view>

namespace mmd {
namespace {

struct Thresholds {
    float ratio;
    int32_t low;
    int32_t veryLow;
    int32_t repeatA;
    int32_t repeatB;
    int32_t almostRepeatB;
};
constexpr Thresholds kSmallFields{1.5f, 4000, 1500, 200, 20, 2000};
constexpr Thresholds kLargeFields{3.5f, 24000, 9000, 1200, 120, 12000};

int32_t Limited(uint32_t count) {
    return static_cast<int32_t>(std::min<uint32_t>(count, std::numeric_limits<int32_t>::max() / 2));
}

/// A single repeated field among the last ones.
bool HasIsolatedRepeat(const CadenceHistory& history) {
    const std::string_view last(history.data() + history.size() - 15, 15);
    return last.find('o') != last.npos && last.find("oo") == last.npos;
}

}  // namespace

/// What the counts say.
struct CadenceClassifier::Evidence {
    int32_t now, before, low;
    bool isStable, isLow, isVeryLow;
    bool repeats;   ///< the field hardly differs from its neighbours
    bool stands;    ///< one of both counts is much larger
    bool isolated;  ///< fields have repeated one at a time
    bool bChanged;
};

CadenceClassifier::Evidence CadenceClassifier::Weigh(const FieldDifference& difference) const {
    constexpr int32_t kSteady = 100'000, kCleanWaves = 100;
    const Thresholds& t = isLarge_ ? kLargeFields : kSmallFields;
    const int32_t a = Limited(difference.diffA), b = Limited(difference.diffB);
    const int32_t high = std::max(a, lastA_), low = std::min(a, lastA_);
    const auto [least, most] = std::ranges::minmax(lows_);
    const bool isStable = low < least + kSteady && low >= most - kSteady;
    const bool isLow = isStable && low < t.low && most < t.low;
    return {.now = a,
            .before = lastA_,
            .low = low,
            .isStable = isStable,
            .isLow = isLow,
            .isVeryLow = isStable && low < t.veryLow && most < t.veryLow,
            .repeats = isLow && Limited(difference.waveCount) < kCleanWaves &&
                       (b < t.repeatB || (b < t.almostRepeatB && a < t.repeatA)),
            .stands = isStable && static_cast<float>(high) >= static_cast<float>(low) * t.ratio,
            .isolated = HasIsolatedRepeat(history_),
            .bChanged = !(static_cast<float>(b) * kSteady > static_cast<float>(std::abs(b - lastB_)))};
}

char CadenceClassifier::FindSymbol(const Evidence& e) const {
    constexpr float kEqual = 1.02f;
    if (!e.stands && !e.isolated) return 'x';
    const int32_t high = std::max(e.now, e.before);
    if (static_cast<float>(e.low) * kEqual >= static_cast<float>(high)) return expected_;
    const bool isClear = e.isVeryLow || (e.isLow && e.isolated);
    if (e.now >= e.before) return isClear ? 'p' : 'x';
    return isClear && !e.bChanged ? 'n' : 'x';
}

FilmPartner CadenceClassifier::Repeat(const Evidence& evidence, char& symbol) {
    symbol = history_.back() == 'p' ? 'n' : 'o';
    expected_ = 'p';
    if (!AcceptsRepeatSymbol(history_, symbol)) return FilmPartner::None;
    return evidence.now >= evidence.before ? FilmPartner::Previous : FilmPartner::Next;
}

FilmPartner CadenceClassifier::GoOn(char symbol) {
    const bool wasExpected = symbol == expected_;
    if (AcceptsPreviousSymbol(history_, symbol)) {
        expected_ = 'n';
        return wasExpected ? FilmPartner::Previous : FilmPartner::None;
    }
    const bool isNext = AcceptsNextSymbol(history_, symbol);
    expected_ = isNext ? 'p' : 'x';
    return isNext && wasExpected ? FilmPartner::Next : FilmPartner::None;
}

FilmPartner CadenceClassifier::UpdateCadence(const FieldDifference& difference) {
    const Evidence evidence = Weigh(difference);
    char symbol = 'x';
    FilmPartner partner;
    if (evidence.repeats) {
        partner = Repeat(evidence, symbol);
    } else {
        symbol = FindSymbol(evidence);
        partner = GoOn(symbol);
    }
    match_ = MatchCadence(history_);
    lastA_ = evidence.now;
    lastB_ = Limited(difference.diffB);
    std::ranges::rotate(history_, history_.begin() + 1);
    history_.back() = symbol;
    if (symbol != 'o') {
        std::ranges::rotate(lows_, lows_.begin() + 1);
        lows_.back() = evidence.low;
    }
    return partner;
}

}  // namespace mmd
