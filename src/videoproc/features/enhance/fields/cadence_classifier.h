#pragma once

#include <array>
#include <cstdint>

#include "videoproc/features/enhance/fields/cadence_patterns.h"

namespace mmd {

/// How a field differs from its neighbours, the fields before and after it. All members count groups of four
/// pixels. Combs are what weaving two fields of different pictures would show.
struct FieldDifference {
    uint32_t combsWithBoth = 0;         ///< with both neighbours, where these also differ from each other
    uint32_t neighbourDifferences = 0;  ///< where the neighbours differ from each other
    uint32_t combsWithNext = 0;         ///< with the next field, but not with the one before
};

/// The field that was made of the same film picture as the present one, and can be woven with it.
enum class FilmPartner : uint8_t { None, Next, Previous };

/// Recognises film in interlaced video: finds out for each field whether its film picture also made the field
/// before or the one after, and whether that follows the cycle of a known pulldown.
class CadenceClassifier {
public:
    CadenceClassifier() { history_.fill('x'); }

    /// Chooses the thresholds, as larger pictures have larger counts.
    void SetLarge(bool isLarge) { isLarge_ = isLarge; }
    /// Takes the next field, and returns its partner.
    FilmPartner UpdateCadence(const FieldDifference& difference);
    /// The pulldown of all fields before the last one.
    const CadenceMatch& Match() const { return match_; }

private:
    struct Evidence;

    Evidence Weigh(const FieldDifference& difference) const;
    char FindSymbol(const Evidence& evidence) const;
    FilmPartner FollowSymbol(char symbol);
    FilmPartner FollowRepeat(const Evidence& evidence, char& symbol);

    CadenceHistory history_;  ///< which neighbours have a field's picture: 'p'revious, 'n'ext, 'o' both
    CadenceMatch match_{};
    std::array<int32_t, 5> lows_{};  ///< `Evidence::low` of the last fields that weren't repeated
    int32_t lastCombs_ = 0;          ///< `combsWithNext` of the last field: its combs with the present one
    int32_t lastDifferences_ = 0;    ///< `neighbourDifferences` of the last field
    char expected_ = 'x';            ///< the symbol that the next field should have
    bool isLarge_ = false;
};

}  // namespace mmd
