#include "videoproc/features/enhance/fields/cadence_patterns.h"

#include <algorithm>

namespace mmd {
namespace {

/// All known cycles: type, symbols, and how many fields must match. The first match is taken. A field has the
/// picture of the one before ('p'), the next ('n') or both ('o'). At the right: fields of each film picture.
constexpr CadenceCycle kCycles[] = {
    {5, "pnpnopnpnpno", 24},     // 3:2:3:2:2
    {7, "pnoooopnoo", 20},       // 6:4
    {kCadence32, "pnopn", 15},   // 3:2
    {kCadence22, "pn", 16},      // 2:2
    {8, "pnoooooopnooooo", 15},  // 8:7
    {3, "pnpnpnpnoo", 20},       // 2:2:2:4
    {4, "pnpnopnopn", 20},       // 2:3:3:2
    {6, "pnooo", 20},            // 5:5
};

/// Whether the last `count` fields follow the cycle, with its symbol `start` first.
bool EndsWith(const CadenceHistory& history, std::string_view cycle, size_t start, size_t count) {
    const char* const first = history.data() + history.size() - count;
    for (size_t i = 0; i < count; ++i)
        if (first[i] != cycle[(start + i) % cycle.size()]) return false;
    return true;
}

/// Whether the last `count` fields follow the cycle, and `field` is its next symbol.
bool Continues(const CadenceHistory& history, std::string_view cycle, size_t count, char field) {
    for (size_t start = 0; start < cycle.size(); ++start)
        if (cycle[(start + count) % cycle.size()] == field && EndsWith(history, cycle, start, count))
            return true;
    return false;
}

constexpr size_t kShort = 10, kLong = 15;  // how many of the last fields are compared

bool ContinuesAny(const CadenceHistory& history, char field) {
    return std::ranges::any_of(
        kCycles, [&](const CadenceCycle& cycle) { return Continues(history, cycle.fields, kShort, field); });
}

}  // namespace

CadenceMatch MatchCadence(const CadenceHistory& history) {
    for (const auto& [type, fields, matched] : kCycles)
        for (size_t start = 0; start < fields.size(); ++start) {
            if (!EndsWith(history, fields, start, matched)) continue;
            uint32_t run = matched;
            // Counts earlier fields that follow the cycle, too. Adding whole cycles keeps `before` positive.
            while (run < kLongestRun) {
                const size_t before =
                    (start + fields.size() * kLongestRun - (run + 1 - matched)) % fields.size();
                if (history[history.size() - run - 1] != fields[before]) break;
                ++run;
            }
            // `matched` is a multiple of the length, so the next field has the first one's position again.
            return {type, static_cast<uint32_t>(start + 1), run};
        }
    return {};
}

/// Callers pass any symbol, to find out which of these functions accepts it.
bool AcceptsPreviousSymbol(const CadenceHistory& history, char field) {
    return field == 'p' && ContinuesAny(history, field);
}

bool AcceptsNextSymbol(const CadenceHistory& history, char field) {
    return field == 'n' && ContinuesAny(history, field);
}

/// Whether a known cycle continues with `field`: 'o' or 'n', as the field hardly differs from its neighbours.
bool AcceptsRepeatSymbol(const CadenceHistory& history, char field) {
    if (field != 'o') return AcceptsNextSymbol(history, field);
    // 2:2 pulldown may change to a cycle with repeated fields.
    for (const size_t start : {0u, 1u})
        if (EndsWith(history, "pn", start, kShort)) return true;
    // In type 8, ten fields may not tell whether another 'o' follows.
    return std::ranges::any_of(kCycles, [&](const CadenceCycle& cycle) {
        return Continues(history, cycle.fields, cycle.type >= 7 ? kLong : kShort, field);
    });
}

}  // namespace mmd
