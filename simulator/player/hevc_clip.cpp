#include "simulator/player/hevc_clip.h"

#include <algorithm>
#include <stdexcept>

#include "simulator/bitstream/nal_units.h"

namespace sim {

HevcClip::HevcClip(ByteView stream) {
    hevc::ParameterSets sets;
    for (ByteView unit : SplitUnits(stream)) {
        if (!hevc::UnitHeader(unit).IsSlice()) {
            sets.Take(unit);
            continue;
        }
        const ByteList payload = Unescape(unit);
        const bool first = payload.size() > 2 && std::to_integer<uint32_t>(payload[2]) & 0x80;
        if (first) Begin(payload, sets);
        if (pictures_.empty()) throw std::runtime_error("the clip starts inside a picture");
        Picture& picture = pictures_.back();
        const auto slice = hevc::ReadSliceHeader(payload, picture.sequence, picture.set);
        if (!slice) throw std::runtime_error("damaged slice");
        picture.intra &= slice->dependent || slice->type == hevc::SliceHeader::kI;
        picture.slices.push_back(unit);
    }
    const std::vector<PlannedPicture> places = PlanSurfaces(times_);
    for (size_t i = 0; i < pictures_.size(); ++i) static_cast<PlannedPicture&>(pictures_[i]) = places[i];
}

void HevcClip::Begin(ByteView payload, const hevc::ParameterSets& sets) {
    const hevc::UnitHeader unit(payload);
    const hevc::PictureSet* set = sets.FindPicture(hevc::ReadPictureSetId(payload));
    const hevc::SequenceSet* sequence = set ? sets.FindSequence(set->sequence) : nullptr;
    if (!sequence) throw std::runtime_error("slice without parameter sets");
    Picture picture;
    picture.sequence = *sequence;
    picture.set = *set;
    picture.firstSlice = hevc::ReadSliceHeader(payload, *sequence, *set).value_or(hevc::SliceHeader{});
    picture.idr = unit.IsIdr();
    picture.randomAccess = unit.IsRandomAccess();
    if (picture.idr) {
        anchor_ = 0;
        ++period_;
    } else {
        const int32_t range = 16 << sequence->log2MaxOrderCountLsbMinus4;
        const auto low = static_cast<int32_t>(picture.firstSlice.orderCountLsb);
        const int32_t lastLow = anchor_ & (range - 1);
        picture.orderCount = anchor_ - lastLow + low;
        if (low < lastLow && lastLow - low >= range / 2) picture.orderCount += range;
        if (low > lastLow && low - lastLow > range / 2) picture.orderCount -= range;
    }
    if (unit.temporalId == 0 && !unit.IsSublayerNonReference() && !unit.IsLeading()) {
        anchor_ = picture.orderCount;
    }
    FindReferences(picture);
    for (const Reference& reference : picture.references)
        times_[reference.picture].lastUse = pictures_.size();
    memory_ = picture.references;
    memory_.push_back({pictures_.size(), picture.orderCount, false, false});
    times_.push_back({period_, picture.orderCount, pictures_.size()});
    pictures_.push_back(std::move(picture));
}

void HevcClip::FindReferences(Picture& picture) {
    if (picture.idr) return;
    const auto find = [&](int32_t orderCount, int32_t mask, bool longTerm, bool used) {
        for (Reference reference : memory_) {
            if ((reference.orderCount & mask) != (orderCount & mask)) continue;
            reference.longTerm = longTerm;
            reference.used = used;
            picture.references.push_back(reference);
            return;
        }
        if (used) throw std::runtime_error("a picture refers to one that the clip lacks");
    };
    for (const auto& entry : picture.firstSlice.references.entries) {
        find(picture.orderCount + entry.delta, -1, false, entry.used);
    }
    const int32_t range = 16 << picture.sequence.log2MaxOrderCountLsbMinus4;
    for (const auto& entry : picture.firstSlice.longTerm) {
        const auto low = static_cast<int32_t>(entry.orderCountLsb);
        if (entry.cycles) {
            const int32_t high = picture.orderCount - (picture.orderCount & (range - 1));
            find(high + low - static_cast<int32_t>(*entry.cycles) * range, -1, true, entry.used);
        } else {
            find(low, range - 1, true, entry.used);
        }
    }
}

}  // namespace sim
