#include "videoproc/features/enhance/fields/cadence_patterns.h"

#include <algorithm>

namespace mmd {
namespace {

/// The first one that matches counts.
constexpr CadenceCycle kCycles[] = {
    {5, "pnpnopnpnpno", 24},    {7, "pnoooopnoo", 20}, {kCadence32, "pnopn", 15}, {kCadence22, "pn", 16},
    {8, "pnoooooopnooooo", 15}, {3, "pnpnpnpnoo", 20}, {4, "pnpnopnopn", 20},     {6, "pnooo", 20},
};

/// Whether the last fields are those of the cycle from `start` on.
bool EndsWith(const CadenceHistory& history, std::string_view cycle, size_t start, size_t count) {
    const char* const first = history.data() + history.size() - count;
    for (size_t i = 0; i < count; ++i)
        if (first[i] != cycle[(start + i) % cycle.size()]) return false;
    return true;
}

/// Whether the field comes next in the cycle.
bool Continues(const CadenceHistory& history, std::string_view cycle, size_t count, char field) {
    for (size_t start = 0; start < cycle.size(); ++start)
        if (cycle[(start + count) % cycle.size()] == field && EndsWith(history, cycle, start, count))
            return true;
    return false;
}

constexpr size_t kShort = 10, kLong = 15;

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
            // The cycle also goes on backwards.
            while (run < kLongestRun) {
                const size_t before =
                    (start + fields.size() * kLongestRun - (run + 1 - matched)) % fields.size();
                if (history[history.size() - run - 1] != fields[before]) break;
                ++run;
            }
            return {type, static_cast<uint32_t>(start + 1), run};
        }
    return {};
}

bool AcceptsPreviousSymbol(const CadenceHistory& history, char field) {
    return field == 'p' && ContinuesAny(history, field);
}

bool AcceptsNextSymbol(const CadenceHistory& history, char field) {
    return field == 'n' && ContinuesAny(history, field);
}

bool AcceptsRepeatSymbol(const CadenceHistory& history, char field) {
    if (field != 'o') return AcceptsNextSymbol(history, field);
    // Film may begin to repeat fields.
    for (const size_t start : {0u, 1u})
        if (EndsWith(history, "pn", start, kShort)) return true;
    return std::ranges::any_of(kCycles, [&](const CadenceCycle& cycle) {
        return Continues(history, cycle.fields, cycle.type >= 7 ? kLong : kShort, field);
    });
}

}  // namespace mmd
