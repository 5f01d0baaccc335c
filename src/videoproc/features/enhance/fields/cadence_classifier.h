#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/enhance/fields/cadence_patterns.h"

namespace mmd {

/// How a field differs from its neighbours: counts of places where both together would show combs.
struct FieldDifference {
    uint32_t waveCount = 0;  ///< with either neighbour
    uint32_t diffB = 0;      ///< places where the neighbours differ from each other
    uint32_t diffA = 0;      ///< with the next field
};

/// The field that makes a whole picture with the present one.
enum class FilmPartner : uint8_t { None, Next, Previous };

/// Recognises film by what is counted in its fields, one after the other.
class CadenceClassifier {
public:
    CadenceClassifier() { history_.fill('x'); }

    /// Larger pictures have larger counts.
    void SetLarge(bool isLarge) { isLarge_ = isLarge; }
    FilmPartner UpdateCadence(const FieldDifference& difference);
    /// The cycle that the fields before the last one follow.
    const CadenceMatch& Match() const { return match_; }

private:
    struct Evidence;

    Evidence Weigh(const FieldDifference& difference) const;
    char FindSymbol(const Evidence& evidence) const;
    FilmPartner GoOn(char symbol);
    FilmPartner Repeat(const Evidence& evidence, char& symbol);

    CadenceHistory history_;
    CadenceMatch match_{};
    std::array<int32_t, 5> lows_{};  ///< the smaller one of two counts in a row, where fields didn't repeat
    int32_t lastA_ = 0;
    int32_t lastB_ = 0;
    char expected_ = 'x';
    bool isLarge_ = false;
};

}  // namespace mmd
