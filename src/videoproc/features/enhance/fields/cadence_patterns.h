#pragma once

#include <array>
#include <cstdint>
#include <string_view>

// Pulldown makes interlaced video of film: each film picture becomes two or more fields. A symbol tells for
// each field which neighbour shows the same film picture, and each kind of pulldown repeats a cycle of them.

namespace mmd {

/// What the last fields match, newest last: 'p' the previous field, 'n' the next, 'o' both, 'x' unknown.
using CadenceHistory = std::array<char, 127>;

/// The cycle of one kind of pulldown.
struct CadenceCycle {
    uint32_t type;
    std::string_view fields;
    uint32_t matched;  ///< how many of the last fields must follow the cycle before it counts
};
/// The types of 2:2 and 3:2 pulldown, for film of 30 and 24 pictures a second.
inline constexpr uint32_t kCadence22 = 1, kCadence32 = 2;

/// The cycle that the last fields follow.
struct CadenceMatch {
    uint32_t type = 0;       ///< as in `CadenceCycle`; 0: none
    uint32_t phase = 0;      ///< position in the cycle, from 1 on, of the field after the match
    uint32_t runLength = 0;  ///< how many fields have followed it, up to `kLongestRun`

    bool operator==(const CadenceMatch&) const = default;
};
inline constexpr uint32_t kLongestRun = 100;
/// Finds the cycle that the newest fields follow.
CadenceMatch MatchCadence(const CadenceHistory& history);

// Whether a known cycle would continue with the symbol `field`. Each function takes only its own symbol.

bool AcceptsPreviousSymbol(const CadenceHistory& history, char field);
bool AcceptsNextSymbol(const CadenceHistory& history, char field);
/// For a field that hardly differs from its neighbours: 'o' or 'n'.
bool AcceptsRepeatSymbol(const CadenceHistory& history, char field);

}  // namespace mmd
