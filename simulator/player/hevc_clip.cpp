/*
 * Turns an HEVC byte stream into a list of pictures with their slices, order counts, references
 * and surfaces. The constructor walks the units once: parameter sets are collected, and slices go
 * to Take, which lets Begin open a picture at its first slice. Begin depends on state carried from
 * picture to picture: the anchor of the order counts, the current period, the simulated DPB in
 * memory_ and the flags for cuts. A period is a stretch in which order counts can be compared.
 * pictures_ and times_ grow together and share indices, and surfaces are planned from times_ once
 * the last unit is read.
 */
#include "simulator/player/hevc_clip.h"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>
#include <utility>

#include "simulator/bitstream/nal_units.h"
#include "simulator/player/slice_buffers.h"

namespace sim {

HevcClip::HevcClip(ByteView stream) {
    hevc::ParameterSets sets;
    for (ByteView unit : SplitUnits(stream)) {
        const hevc::UnitHeader header(unit);
        if (header.layer != 0) continue;  // only decode the base layer
        // After the end of a sequence the next picture has to be an entry point, just as at the
        // stream's start.
        if (header.type == hevc::UnitHeader::kSequenceEnd) isCut_ = true;
        // Skips the two bytes of the unit header. The flag accumulates over several message units
        // until Begin consumes it.
        if (header.type == hevc::UnitHeader::kMessages) isEntry_ |= HasRecoveryPoint(unit.subspan(2));
        if (header.IsSlice()) {
            Take(unit, sets);
        } else {
            isBehindSets_ |= sets.Take(unit);
        }
    }
    if (pictures_.empty()) throw std::runtime_error("no HEVC picture that could be read");
    // This has to wait for the end of the stream, because any later picture can still move the
    // last use of an earlier one.
    const std::vector<PlannedPicture> places = PlanSurfaces(times_);
    // The cast to the base class restricts the assignment to the planned part, so the slices and
    // headers read before survive.
    for (size_t i = 0; i < pictures_.size(); ++i) static_cast<PlannedPicture&>(pictures_[i]) = places[i];
}

void HevcClip::Take(ByteView unit, const hevc::ParameterSets& sets) {
    // The comparison is limited to pictures of the current period. A unit dropped here leaves
    // isBehindSets_ as it was.
    if (CameBefore<Picture>(unit, std::span(pictures_).subspan(periodStart_), isBehindSets_)) return;
    isBehindSets_ = false;
    // Headers are parsed from the unescaped copy, but the picture stores the original unit, which
    // is what a decoder expects.
    const ByteList payload = Unescape(unit);
    // The top bit of the first byte after the unit header marks the first slice of a picture. The
    // size check comes first, as a damaged unit may be too short.
    const bool first = payload.size() > 2 && std::to_integer<uint32_t>(payload[2]) & 0x80;
    // Other slices keep the previous answer, so if Begin rejects a picture, its remaining slices
    // are dropped too.
    if (first) inPicture_ = Begin(payload, sets);
    if (!inPicture_) return;
    Picture& picture = pictures_.back();
    // Uses the sets stored with the picture, since a newer set with the same number may have
    // arrived meanwhile. A first slice is parsed again here and so is appended like the others.
    const auto slice = hevc::ReadSliceHeader(payload, picture.sequence, picture.set);
    if (!slice) return;
    // The slice belongs to another picture, whose first slice is missing.
    if (!slice->dependent && slice->orderCountLsb != picture.firstSlice.orderCountLsb) inPicture_ = false;
    if (!inPicture_) return;
    // A dependent slice takes its type from the slice before, so it can't change the result.
    picture.intra &= slice->dependent || slice->type == hevc::SliceHeader::kI;
    picture.slices.push_back(unit);
}

/// Starts a picture with its first slice. Returns false if it is left out.
bool HevcClip::Begin(ByteView payload, const hevc::ParameterSets& sets) {
    const hevc::UnitHeader unit(payload);
    // Consumed even if the picture is rejected below; a recovery point counts for the next picture
    // alone.
    const bool isRecovery = std::exchange(isEntry_, false);
    const hevc::PictureSet* set = sets.FindPicture(hevc::ReadPictureSetId(payload));
    const hevc::SequenceSet* sequence = set ? sets.FindSequence(set->sequence) : nullptr;
    // Each lookup needs the one before it. A missing set leads to an empty slice and so to a
    // rejected picture.
    const auto slice = sequence ? hevc::ReadSliceHeader(payload, *sequence, *set) : std::nullopt;
    if (!slice || (skipsLeading_ && unit.IsSkippedLeading())) return false;
    const bool isEntry = isRecovery || unit.IsRandomAccess() || slice->type == hevc::SliceHeader::kI;
    if (isCut_ && !isEntry) return false;
    Picture picture;
    picture.sequence = *sequence;
    picture.set = *set;
    picture.firstSlice = *slice;
    picture.idr = unit.IsIdr();
    picture.randomAccess = unit.IsRandomAccess();
    if (picture.randomAccess || isCut_) {
        // ComesAgain must stay last: it resets skipsLeading_ and may move anchor_, which is fine
        // only if the other conditions are false.
        skipsLeading_ = isCut_ || picture.idr || unit.IsBrokenLink() || ComesAgain(picture, unit);
        // A new period starts: older pictures can no longer be referenced, and their order counts
        // aren't compared with the new ones. periodStart_ is the index this picture is about to
        // get.
        if (skipsLeading_) {
            anchor_ = 0;
            memory_.clear();
            ++period_;
            periodStart_ = pictures_.size();
        }
        // After a cut at a picture that isn't a random access point, those with lower order counts
        // may need lost references. If it has order count 8, a later one with 6 is left out.
        // Counting the same picture again is harmless, because an anchor moved to its count yields
        // that count again.
        start_ = picture.randomAccess ? INT32_MIN : CountOrder(picture, unit);
        isCut_ = false;
    }
    picture.orderCount = CountOrder(picture, unit);
    if (picture.orderCount < start_) return false;
    // Leave out a picture that is repeated: its order count is known.
    const auto isSame = [&](const PictureTimes& times) {
        return times.period == period_ && times.orderCount == picture.orderCount;
    };
    if (std::ranges::any_of(times_, isSame)) return false;
    // Must run before the picture is added, because it takes pictures_.size() as the picture's own
    // index.
    FindReferences(picture);
    const size_t index = pictures_.size();
    // Added before the loop, since a missing reference carries this picture's own index and times_
    // must already have that entry.
    times_.push_back({period_, picture.orderCount, index, slice->output});
    for (const Reference& reference : picture.references) times_[reference.picture].lastUse = index;
    memory_ = picture.references;
    std::erase_if(memory_, [index](const Reference& reference) { return reference.picture == index; });
    memory_.push_back({index, picture.orderCount, false, false});
    pictures_.push_back(std::move(picture));
    return true;
}

/// Whether a random access point comes after a jump back: then it isn't shown after all pictures before.
bool HevcClip::ComesAgain(const Picture& picture, const hevc::UnitHeader& unit) {
    // Makes CountOrder continue from the anchor instead of starting over. If the period has
    // reached 40 and this picture gets 16, the stream has jumped back.
    skipsLeading_ = false;
    const int32_t orderCount = CountOrder(picture, unit);
    return std::ranges::any_of(times_, [&](const PictureTimes& times) {
        return times.period == period_ && times.orderCount >= orderCount;
    });
}

int32_t HevcClip::CountOrder(const Picture& picture, const hevc::UnitHeader& unit) {
    if (picture.idr) return 0;
    const int32_t range = 16 << picture.sequence.log2MaxOrderCountLsbMinus4;
    const auto low = static_cast<int32_t>(picture.firstSlice.orderCountLsb);
    // The first picture of a new period has no predecessor to take upper bits from, so they are
    // zero.
    if (picture.randomAccess && skipsLeading_) return anchor_ = low;
    // Picks the upper bits that bring the count closest to the anchor. With range 256, anchor 250
    // and low 4, the distance 246 is at least 128, so the count is 260. With anchor 260 and low
    // 250 it goes back to 250.
    const int32_t lastLow = anchor_ & (range - 1);
    int32_t count = anchor_ - lastLow + low;
    if (low < lastLow && lastLow - low >= range / 2) count += range;
    if (low > lastLow && low - lastLow > range / 2) count -= range;
    // The anchor moves only with pictures that a decoder can't drop; otherwise the counts would
    // depend on which were decoded.
    if (unit.temporalId == 0 && !unit.IsSublayerNonReference() && !unit.IsLeading()) anchor_ = count;
    return count;
}

/// Finds the references of a picture. Late pictures may already have removed some from the DPB, but these are
/// still in their surfaces while they wait for output. References that a damaged stream lacks are left out,
/// since reference lists repeat the others. If none is left, the nearest picture replaces them.
void HevcClip::FindReferences(Picture& picture) {
    constexpr size_t kMostReferences = 15;
    if (picture.idr) return;
    std::vector<Reference> waiting;
    // Collects up to 15 of the latest pictures, newest first, and passes over those of another
    // period.
    for (size_t i = pictures_.size(); i > 0 && pictures_.size() - i < kMostReferences; --i) {
        const PictureTimes& times = times_[i - 1];
        if (times.period == period_) waiting.push_back({i - 1, times.orderCount, false, false});
    }
    std::optional<Reference> missing;
    // The mask selects the bits to compare: -1 takes the whole order count, range - 1 just the low
    // bits.
    const auto find = [&](int32_t orderCount, int32_t mask, bool longTerm, bool used) {
        const auto isNamed = [=](const Reference& r) { return (r.orderCount & mask) == (orderCount & mask); };
        auto named = std::ranges::find_if(memory_, isNamed);
        if (named == memory_.end() && used) {
            const auto forgotten = std::ranges::find_if(waiting, isNamed);
            // insert returns a valid iterator even if the vector had to grow, which would have
            // invalidated the old one.
            if (forgotten != waiting.end()) named = memory_.insert(memory_.end(), *forgotten);
        }
        if (picture.references.size() == kMostReferences) return;
        if (named == memory_.end()) {
            if (!used) return;
            // The picture's own index means that there is none.
            missing = {pictures_.size(), orderCount, longTerm, true};
            // The number of references determines the length of list changes in slice headers, so keep it.
            if (picture.set.listChangesPresent) picture.references.push_back(*missing);
            return;
        }
        picture.references.push_back({named->picture, named->orderCount, longTerm, used});
    };
    for (const auto& entry : picture.firstSlice.references.entries) {
        find(picture.orderCount + entry.delta, -1, false, entry.used);
    }
    const int32_t range = 16 << picture.sequence.log2MaxOrderCountLsbMinus4;
    for (const auto& entry : picture.firstSlice.longTerm) {
        const auto low = static_cast<int32_t>(entry.orderCountLsb);
        if (entry.cycles) {
            // With range 256, order count 520, low 10 and one cycle, this gives 512 + 10 - 256 =
            // 266. The product is formed in 64 bits so that a large cycle count can't overflow.
            const int64_t high = picture.orderCount - (picture.orderCount & (range - 1));
            find(static_cast<int32_t>(high + low - int64_t{*entry.cycles} * range), -1, true, entry.used);
        } else {
            find(low, range - 1, true, entry.used);
        }
    }
    if (!missing || std::ranges::any_of(picture.references, &Reference::used)) return;
    const auto nearest = std::ranges::min_element(memory_, {}, [&missing](const Reference& reference) {
        return std::abs(int64_t{reference.orderCount} - missing->orderCount);
    });
    // If the DPB is empty, the entry keeps the picture's own index.
    if (nearest != memory_.end()) missing = {nearest->picture, nearest->orderCount, nearest->longTerm, true};
    // The replacement may already be listed as kept but unused. Removing that entry first avoids
    // listing it twice.
    std::erase_if(picture.references,
                  [&missing](const Reference& one) { return one.picture == missing->picture; });
    picture.references.push_back(*missing);
}

}  // namespace sim
