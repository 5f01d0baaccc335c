/*
 * Works out which kept pictures a slice may refer to, from its header alone. For each list it
 * takes the initial order, moves the pictures that the slice selects to the front and cuts the
 * list to its active length. What remains becomes a mask with one bit for each place. Candidates
 * carry picture numbers because a slice selects by number, not by place. No state outlasts a call.
 */
#include "simulator/gpu/engines/h264_references.h"

#include <algorithm>

namespace sim {
namespace {

constexpr uint32_t kBothFields = 3;

/// A frame or field in a slice's list.
struct Candidate {
    // The bit in the result. Both fields of a frame share it, but differ in `number`, so they
    // don't count as equal.
    uint32_t place;
    bool longTerm;
    int64_t number;  // picNum or LongTermPicNum
    bool operator==(const Candidate&) const = default;
};

// A frame counts with the lower of its two order counts, a single field with its own. The wide
// result keeps differences from overflowing.
int64_t OrderCountOf(const KeptPicture& picture) {
    return picture.fields == kBothFields ? std::ranges::min(picture.orderCounts)
                                         : picture.orderCounts[picture.fields == 2];
}

/// The initial order of a slice's reference lists.
class UsualOrder {
public:
    UsualOrder(const std::vector<KeptPicture>& kept, const h264::SliceHeader& slice, int32_t orderCount,
               uint32_t maxFrameNum)
        : kept_(kept), slice_(slice), orderCount_(orderCount), maxFrameNum_(maxFrameNum) {}

    std::vector<Candidate> List(bool isSecond) const {
        std::vector<KeptPicture> near, far;
        for (const KeptPicture& picture : kept_) {
            // A slice of a frame can only refer to whole frames, while one of a field can use
            // single fields, too.
            if (slice_.field || picture.fields == kBothFields)
                (picture.longTerm ? far : near).push_back(picture);
        }
        if (slice_.IsBipredictive()) {
            const auto rank = [&](const KeptPicture& picture) {
                const int64_t distance = OrderCountOf(picture) - orderCount_;
                // A second field counts its first field, which has the frame's order count, as earlier.
                const bool isBehind = distance > 0;
                // Pairs sort by side first, then by distance. For order count 8 and kept pictures
                // at 4, 6 and 10, the first list is 6, 4, 10 and the second 10, 6, 4.
                return std::pair(isBehind != isSecond, std::abs(distance));
            };
            std::ranges::sort(near, {}, rank);
        } else {
            // Without biprediction, the picture decoded last comes first.
            std::ranges::sort(near, std::greater(), [&](const KeptPicture& each) { return Unwrap(each); });
        }
        // Long-term pictures follow all others, by ascending number in either list.
        std::ranges::sort(far, {}, &KeptPicture::frameNum);
        std::vector<Candidate> list = Split(near);
        const std::vector<Candidate> rest = Split(far);
        list.insert(list.end(), rest.begin(), rest.end());
        return list;
    }

private:
    /// FrameNumWrap: frame_num wraps, so a higher number than the slice's is older.
    int64_t Unwrap(const KeptPicture& picture) const {
        // With 16 numbers and a slice at 2, a picture with 15 becomes -1 and so sorts behind one
        // with 1.
        return int64_t{picture.frameNum} -
               (!picture.longTerm && picture.frameNum > slice_.frameNum ? maxFrameNum_ : 0);
    }

    /// Splits frames into fields: alternately, starting with the slice's parity. When one parity has no more,
    /// the others follow.
    std::vector<Candidate> Split(const std::vector<KeptPicture>& pictures) const {
        std::vector<Candidate> list;
        if (!slice_.field) {
            for (const KeptPicture& each : pictures)
                list.push_back({each.place, each.longTerm, Unwrap(each)});
            return list;
        }
        const uint32_t own = slice_.bottomField ? 2 : 1;
        std::array<std::vector<Candidate>, 2> kinds;
        for (const KeptPicture& each : pictures) {
            // Fields of the slice's own parity get odd numbers, the others even ones: a frame with
            // number 3 gives 7 and 6.
            if (each.fields & own) kinds[0].push_back({each.place, each.longTerm, 2 * Unwrap(each) + 1});
            if (each.fields & ~own) kinds[1].push_back({each.place, each.longTerm, 2 * Unwrap(each)});
        }
        const size_t both = std::min(kinds[0].size(), kinds[1].size());
        // With three fields of the own parity and one of the other, the order is own, other, own,
        // own.
        for (size_t i = 0; i < both; ++i) list.insert(list.end(), {kinds[0][i], kinds[1][i]});
        for (const auto& kind : kinds) list.insert(list.end(), kind.begin() + ptrdiff_t(both), kind.end());
        return list;
    }

    // These are references, so the object must not outlive the arguments of its constructor.
    const std::vector<KeptPicture>& kept_;
    const h264::SliceHeader& slice_;
    const int64_t orderCount_;
    const int64_t maxFrameNum_;
};

/// ref_pic_list_modification: moves the pictures that the slice selects to the front.
void Reorder(std::vector<Candidate>& list, const std::vector<Candidate>& all, const h264::SliceHeader& slice,
             const std::vector<h264::ListChange>& changes, int64_t maxFrameNum) {
    const int64_t range = maxFrameNum * (slice.field ? 2 : 1);
    const int64_t current = slice.field ? 2 * int64_t{slice.frameNum} + 1 : slice.frameNum;
    // Carries over from one change to the next, as each distance counts from the picture number
    // before it. Long-term changes leave it alone.
    int64_t number = current;
    size_t at = 0;
    for (const h264::ListChange& change : changes) {
        const bool longTerm = change.operation == h264::ListChange::kLongTerm;
        if (!longTerm) {
            const int64_t distance = int64_t{change.value} + 1;
            number += change.operation == h264::ListChange::kSubtract ? -distance : distance;
            number = (number % range + range) % range;
        }
        // Numbers above the current one mean older pictures. With a range of 16 and the slice at
        // 2, going back by 4 gives -2, wrapped to 14, and then -2 again, the number that `Unwrap`
        // gives a picture with 14.
        const int64_t wanted = longTerm ? change.value : number > current ? number - range : number;
        const auto found = std::ranges::find_if(
            all, [&](const Candidate& each) { return each.longTerm == longTerm && each.number == wanted; });
        // A picture that isn't kept is skipped, but its number still counts for the next change.
        if (found == all.end() || at > list.size()) continue;
        list.insert(list.begin() + ptrdiff_t(at), *found);
        ++at;
        // Removes the old entry behind the new one, so the others move back by one place and keep
        // their order.
        list.erase(std::remove(list.begin() + ptrdiff_t(at), list.end(), *found), list.end());
    }
}

}  // namespace

uint32_t FindNamed(const std::vector<KeptPicture>& kept, const h264::SliceHeader& slice, int32_t orderCount,
                   uint32_t maxFrameNum) {
    uint32_t named = 0;
    if (slice.IsIntra()) return named;
    const UsualOrder order(kept, slice, orderCount, maxFrameNum);
    const std::vector<Candidate> first = order.List(false);
    for (size_t i = 0; i < (slice.IsBipredictive() ? 2u : 1u); ++i) {
        // Has to be a copy, as `Reorder` changes the list while it searches `first`.
        std::vector<Candidate> list = i == 0 ? first : order.List(true);
        // If all pictures lie on one side, both lists are equal, and H.264 swaps the first two
        // entries of the second. With one active entry each, the lists then name two pictures
        // instead of one.
        if (i == 1 && list.size() > 1 && list == first) std::swap(list[0], list[1]);
        Reorder(list, first, slice, slice.listChanges[i], maxFrameNum);
        // Must follow `Reorder`, which can bring pictures from beyond the active length to the
        // front.
        list.resize(std::min<size_t>(list.size(), slice.activeReferences[i]));
        for (const Candidate& each : list) named |= 1u << each.place;
    }
    return named;
}

}  // namespace sim
