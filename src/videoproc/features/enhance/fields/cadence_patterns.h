#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace mmd {

/// What the last fields were, the newest one last: 'p' belongs to the field before, 'n' to the next one, 'o'
/// hardly differs from either, 'x' tells nothing.
using CadenceHistory = std::array<char, 127>;

/// An order in which fields of film follow each other again and again.
struct CadenceCycle {
    uint32_t type;
    std::string_view fields;
    uint32_t matched;  ///< so many of the last fields have to follow it
};
inline constexpr uint32_t kCadence22 = 1,
                          kCadence32 = 2;  ///< the types of film at 30 and 24 pictures a second

/// The cycle that the last fields follow.
struct CadenceMatch {
    uint32_t type = 0;       ///< 0: none
    uint32_t phase = 0;      ///< where in the cycle the oldest of them stands, from 1 on
    uint32_t runLength = 0;  ///< fields for which it has held, up to 100

    bool operator==(const CadenceMatch&) const = default;
};
inline constexpr uint32_t kLongestRun = 100;
CadenceMatch MatchCadence(const CadenceHistory& history);

// Whether the field would go on with a known cycle.

bool AcceptsPreviousSymbol(const CadenceHistory& history, char field);
bool AcceptsNextSymbol(const CadenceHistory& history, char field);
/// The same for a field that hardly differs from its neighbours.
bool AcceptsRepeatSymbol(const CadenceHistory& history, char field);

}  // namespace mmd
