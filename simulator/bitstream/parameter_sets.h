#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <optional>

namespace sim {

/// The parameter sets that an H.264 or HEVC stream has sent so far, by their ids.
template <class Sequence, class Picture>
class KnownSets {
public:
    const Sequence* FindSequence(uint32_t id) const { return Find(sequences_, id); }
    const Picture* FindPicture(uint32_t id) const { return Find(pictures_, id); }

protected:
    /// Stores a set. Returns false if there is none, or if its chroma format or bit depth differ from those
    /// of earlier sets: streams don't change these, so the set is damaged.
    bool Keep(const std::optional<Sequence>& set) {
        const auto isOther = [&set](const auto& known) {
            const Sequence& one = known.second;
            return one.chromaFormat != set->chromaFormat ||
                   one.bitDepthLumaMinus8 != set->bitDepthLumaMinus8 ||
                   one.bitDepthChromaMinus8 != set->bitDepthChromaMinus8;
        };
        return set && std::ranges::none_of(sequences_, isOther) && Keep(sequences_, set);
    }
    bool Keep(const std::optional<Picture>& set) { return Keep(pictures_, set); }

private:
    template <class Set>
    static const Set* Find(const std::map<uint32_t, Set>& sets, uint32_t id) {
        const auto found = sets.find(id);
        return found == sets.end() ? nullptr : &found->second;
    }
    template <class Set>
    static bool Keep(std::map<uint32_t, Set>& sets, const std::optional<Set>& set) {
        if (set) sets[set->id] = *set;
        return set.has_value();
    }

    std::map<uint32_t, Sequence> sequences_;
    std::map<uint32_t, Picture> pictures_;
};

}  // namespace sim
