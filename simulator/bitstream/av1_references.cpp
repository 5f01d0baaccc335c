#include "simulator/bitstream/av1_references.h"

#include <optional>

namespace sim::av1 {

int32_t DistanceOfHints(uint32_t from, uint32_t to, uint32_t bits) {
    const auto half = int32_t{1} << (bits - 1);
    const int32_t difference = static_cast<int32_t>(from) - static_cast<int32_t>(to);
    return (difference & (half - 1)) - (difference & half);
}

std::array<uint32_t, kReferences> FindReferences(uint32_t last, uint32_t golden, uint32_t orderHint,
                                                 uint32_t hintBits, const Slots& slots) {
    enum { kLast, kLast2, kLast3, kGolden, kBackward, kAlternate2, kAlternate };
    std::array<std::optional<uint32_t>, kReferences> found;
    found[kLast] = last;
    found[kGolden] = golden;
    std::array<bool, kSlots> isUsed{};
    isUsed[last] = isUsed[golden] = true;
    std::array<int32_t, kSlots> distances{};
    for (size_t i = 0; i < kSlots; ++i) {
        distances[i] = slots[i] ? DistanceOfHints(slots[i]->orderHint, orderHint, hintBits) : 0;
    }

    enum class Side { Earlier, Later, Any };
    // Gives `reference` the latest or earliest picture on one side of the current one, of those that aren't
    // used yet. Of several with the same order hint it takes the first or the last.
    const auto take = [&](size_t reference, Side side, bool latest, bool lastOfEqual) {
        if (found[reference]) return;
        std::optional<uint32_t> best;
        for (uint32_t i = 0; i < kSlots; ++i) {
            if (isUsed[i] || (side != Side::Any && (distances[i] >= 0) != (side == Side::Later))) continue;
            const int32_t gain = !best    ? 1
                                 : latest ? distances[i] - distances[*best]
                                          : distances[*best] - distances[i];
            if (gain > 0 || (gain == 0 && lastOfEqual)) best = i;
        }
        if (!best) return;
        found[reference] = best;
        isUsed[*best] = true;
    };
    take(kAlternate, Side::Later, true, true);
    take(kBackward, Side::Later, false, false);
    take(kAlternate2, Side::Later, false, false);
    for (const size_t reference : {kLast2, kLast3, kBackward, kAlternate2, kAlternate}) {
        take(reference, Side::Earlier, true, true);
    }
    // References that are still missing get the earliest picture of all, used or not.
    for (size_t i = 0; i < kReferences; ++i) {
        isUsed = {};
        take(i, Side::Any, false, false);
    }
    std::array<uint32_t, kReferences> references{};
    for (size_t i = 0; i < kReferences; ++i) references[i] = found[i].value_or(0);
    return references;
}

}  // namespace sim::av1
