/*
 * Converts the short-term reference picture sets of HEVC from and to bits. ReadReferenceSet either
 * derives a set from a known one, through PredictReferenceSet and Insert, or adds up the distances
 * step by step. Both ways put earlier pictures first, then later ones, each nearest first, and
 * WriteReferenceSet needs this order to form its differences.
 */
#include "simulator/bitstream/hevc_reference_sets.h"

#include <algorithm>
#include <cstdlib>

namespace sim::hevc {
namespace {

ReferenceSet PredictReferenceSet(BitReader& in, const ReferenceSet& from) {
    const bool negative = in.Flag();
    const auto distance = static_cast<int32_t>((in.Unsigned() & 0x7FFF) + 1);
    const int32_t shift = negative ? -distance : distance;
    ReferenceSet set;
    // The last round, with i equal to the size, stands for the picture that `from` belongs to, so
    // its delta is the shift alone. Entries -1 and -3 with shift -1 give -2, -4 and -1, which
    // Insert sorts.
    for (size_t i = 0; i <= from.entries.size(); ++i) {
        const bool used = in.Flag();
        const bool kept = used || in.Flag();
        const int32_t delta = shift + (i < from.entries.size() ? from.entries[i].delta : 0);
        if (kept) set.Insert({delta, used});
    }
    return set;
}

}  // namespace

bool ReferenceSet::Insert(Entry entry) {
    if (entry.delta == 0) return false;
    // Stops at the first entry on the same side that is not nearer, or, for an earlier picture, at
    // the first later one. In {-1, -4, 3}, -2 goes before -4.
    const auto place = std::ranges::find_if(entries, [entry](const Entry& other) {
        if ((other.delta < 0) != (entry.delta < 0)) return entry.delta < 0;
        return std::abs(entry.delta) <= std::abs(other.delta);
    });
    if (place != entries.end() && place->delta == entry.delta) return false;
    entries.insert(place, entry);
    return true;
}

ReferenceSet ReadReferenceSet(BitReader& in, const std::vector<ReferenceSet>& known, bool inSlice,
                              uint32_t* predictedFrom) {
    if (!known.empty() && in.Flag()) {
        const uint32_t back = inSlice ? in.Unsigned() + 1 : 1;
        const ReferenceSet& from = known[back <= known.size() ? known.size() - back : 0];
        if (predictedFrom) *predictedFrom = static_cast<uint32_t>(from.entries.size());
        return PredictReferenceSet(in, from);
    }
    const uint32_t earlier = std::min(in.Unsigned(), 16u);
    const uint32_t later = std::min(in.Unsigned(), 16u);
    ReferenceSet set;
    int32_t delta = 0;
    for (uint32_t i = 0; i < earlier + later; ++i) {
        // Later pictures count from the current one again: 2 earlier and 1 later with steps 1, 2,
        // 1 give -1, -3, 1.
        if (i == earlier) delta = 0;
        const auto step = static_cast<int32_t>((in.Unsigned() & 0x7FFF) + 1);
        delta += i < earlier ? -step : step;
        set.entries.push_back({delta, in.Flag()});
    }
    return set;
}

// Writes no prediction flag, so the reader's list of known sets must be empty. Entries -1, -3, 2
// become the counts 2 and 1, then 0, 1, 1 as steps minus one.
void WriteReferenceSet(BitWriter& out, const ReferenceSet& set) {
    const auto earlier = std::ranges::count_if(set.entries, [](const auto& e) { return e.delta < 0; });
    out.Unsigned(static_cast<uint32_t>(earlier));
    out.Unsigned(static_cast<uint32_t>(set.entries.size()) - static_cast<uint32_t>(earlier));
    int32_t last = 0;
    for (const ReferenceSet::Entry& entry : set.entries) {
        if ((entry.delta < 0) != (last < 0)) last = 0;
        out.Unsigned(static_cast<uint32_t>(std::abs(entry.delta - last)) - 1);
        out.Flag(entry.used);
        last = entry.delta;
    }
}

}  // namespace sim::hevc
