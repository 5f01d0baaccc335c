#include "encode/first/pictures/gop_manager_base.h"

#include <algorithm>
#include <span>

namespace mmd::first {
namespace {

/// Adds a memory_management_control_operation. False if the record has no space left for it.
bool AddMarking(PictureRecord& record, size_t& count, const Marking& marking) {
    if (count == record.markings.size()) return false;
    record.markings[count++] = marking;
    return true;
}

}  // namespace

/// Index in `PictureRecord::remaining`: I pictures, P, B, and P pictures that are part of an intra refresh.
size_t RemainingIndexOf(PictureType type, bool refreshes) {
    if (type == PictureType::Idr || type == PictureType::I) return 0;
    if (type == PictureType::B) return 2;
    return refreshes ? 3 : 1;
}

/// Scales counts of `played` pictures up to `coming` ones.
void ExtendCounts(std::array<uint32_t, 4>& counts, uint32_t played, uint32_t coming) {
    if (played == 0) return;
    for (uint32_t& count : counts) {
        count += static_cast<uint32_t>(uint64_t{count} * (coming - played) / played);
    }
}

GopManagerBase::GopManagerBase(const BufferLayout& layout, uint32_t longTermCount, uint32_t fieldFactor,
                               uint16_t firstIdrId, PictureSink& sink)
    : longTermCount_(longTermCount),
      fieldFactor_(fieldFactor),
      pictureCount_(std::min(layout.count, static_cast<uint32_t>(dpb_.entries.size()))),
      sink_(&sink) {
    dpb_.nextIdrId = firstIdrId;
    for (size_t i = 0; i < dpb_.entries.size(); ++i) {
        const uint64_t luma = layout.first + i * layout.pictureBytes;
        dpb_.entries[i].lumaOffset = static_cast<uint32_t>(luma);
        dpb_.entries[i].chromaOffset = static_cast<uint32_t>(luma + layout.chroma);
    }
}

/// Adds references, slot and markings to `record`, and passes it to the sink. A failure may change the DPB.
bool GopManagerBase::Process(PictureRecord& record) {
    if (record.type == PictureType::Idr) {
        for (DpbEntry& entry : dpb_.entries) entry.inUse = false;
        dpb_.longTermUsed = 0;
    }

    References references;
    if (!SelectReferences(record, references)) return false;
    const auto refer = [&](size_t index, uint32_t slot) {
        if (slot == kNone) return;
        record.references[index] = dpb_.entries[slot];
        record.referenceSlots[index] = slot;
    };
    refer(0, references.list0);
    refer(2, references.list1);  // the engine expects it there; [1] stays empty
    // Modify list 0 if decoders wouldn't have the chosen reference at its start.
    if (references.list0 != kNone) {
        const DpbEntry& first = dpb_.entries[references.list0];
        const uint32_t distance = (record.frameNumber - first.frameNumber) * fieldFactor_;
        if (first.longTermIndex != kNone) {
            record.list0[0] = {ListChange::kLongTerm, first.longTermIndex};
        } else if (!references.isLatest) {
            record.list0[0] = {ListChange::kShortTerm, distance - 1};
        }
    }

    // Take a free slot for the picture. It is only in use once the picture was coded.
    const std::span dpb = std::span(dpb_.entries).first(pictureCount_);
    const auto free = std::ranges::find(dpb, false, &DpbEntry::inUse);
    if (free == dpb.end()) return false;
    const auto slot = static_cast<uint32_t>(free - dpb.begin());
    record.slot = slot;
    record.lumaOffset = free->lumaOffset;
    record.chromaOffset = free->chromaOffset;
    free->longTermIndex = kNone;
    free->frameId = record.request.frameId;
    free->bottomField = record.request.bottomField;
    free->type = record.type;
    free->frameNumber = record.frameNumber;
    free->orderCount = record.orderCount;

    // Release references here and in decoders.
    size_t markings = 0;
    if (references.released != kNone) dpb_.entries[references.released].inUse = false;
    if (references.forgotten != kNone) {
        const uint32_t distance = (record.frameNumber - references.forgotten) * fieldFactor_;
        if (!AddMarking(record, markings, {Marking::kForget, distance - 1, kNone})) return false;
    }
    if (record.isReference && !MarkLongTerm(record, slot, markings)) return false;
    if (!sink_->Submit(record)) return false;
    AfterPicture(record);
    return true;
}

/// Applies the request's wishes for long-term references. False if a picture of `type` can't fulfil them.
bool GopManagerBase::SetLongTermRequest(const PictureRequest& request, PictureType type) {
    if (request.longTermMask) {
        // All short-term references are dropped, so there must be long-term ones.
        if (*request.longTermMask == 0 || longTermCount_ == 0) return false;
        dpb_.longTermAllowed = *request.longTermMask;
        dpb_.longTermSet = true;
        for (DpbEntry& entry : dpb_.entries) entry.inUse = entry.inUse && entry.longTermIndex != kNone;
        DropShortTermReferences();
    }
    if (request.longTermIndex) {
        const uint32_t index = *request.longTermIndex;
        const bool isAllowed = index < longTermCount_ && type != PictureType::Disposable &&
                               (type != PictureType::Idr || index == 0);
        if (!isAllowed) return false;
        dpb_.requestedLongTerm = index;
    }
    return true;
}

/// The index under which the picture becomes a long-term reference; `kNone`: it becomes a short-term one.
uint32_t GopManagerBase::LongTermIndexOf(const PictureRecord& record) const {
    const uint32_t wanted = dpb_.requestedLongTerm;
    const uint32_t index = wanted != kNone ? wanted : UsualLongTermIndex(record);
    return index < longTermCount_ ? index : kNone;
}

/// Makes the picture in `slot` a long-term reference, if it is to be one, and adds the markings for decoders.
/// `markings`: how many `record` has. False if there is no space for more.
bool GopManagerBase::MarkLongTerm(PictureRecord& record, uint32_t slot, size_t& markings) {
    const uint32_t index = LongTermIndexOf(record);
    dpb_.requestedLongTerm = kNone;
    if (index == kNone) return true;
    // Index 0 is valid since the IDR picture has it. Higher ones must be made valid first.
    if (index != 0 && record.type != PictureType::Idr &&
        !AddMarking(record, markings, {Marking::kLimitLongTerm, kNone, longTermCount_})) {
        return false;
    }
    if (!AddMarking(record, markings, {Marking::kKeepThis, kNone, index})) return false;
    for (DpbEntry& entry : dpb_.entries) {
        if (entry.inUse && entry.longTermIndex == index) entry.inUse = false;
    }
    dpb_.entries[slot].longTermIndex = index;
    dpb_.longTermUsed |= static_cast<uint16_t>(1u << index);
    dpb_.longTermAllowed |= static_cast<uint16_t>(1u << index);
    return true;
}

/// Returns the slot of the newest long-term reference that is allowed; `kNone` if there is none.
uint32_t GopManagerBase::FindLongTerm(bool bottomField) const {
    uint32_t best = kNone;
    for (uint32_t slot = 0; slot < dpb_.entries.size(); ++slot) {
        const DpbEntry& entry = dpb_.entries[slot];
        const bool isAllowed = entry.inUse && entry.longTermIndex != kNone &&
                               dpb_.longTermAllowed >> entry.longTermIndex & 1 &&
                               entry.bottomField == bottomField;
        if (isAllowed && (best == kNone || entry.orderCount > dpb_.entries[best].orderCount)) best = slot;
    }
    return best;
}

}  // namespace mmd::first
