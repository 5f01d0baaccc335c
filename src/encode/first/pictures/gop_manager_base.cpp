#include "encode/first/pictures/gop_manager_base.h"

#include <algorithm>
#include <span>

#include "services/bytes.h"

namespace mmd::first {
namespace {

/// Adds a memory_management_control_operation. False if the record has no space left for it.
bool AddMarking(PictureRecord& record, size_t& count, const Marking& marking) {
    if (count == record.markings.size()) return false;
    record.markings[count++] = marking;
    return true;
}

}  // namespace

TypeCountIndex CountIndexOf(PictureType type, bool isInRefresh) {
    if (type == PictureType::Idr || type == PictureType::I) return kCountOfI;
    if (type == PictureType::B) return kCountOfB;
    return isInRefresh ? kCountOfRefresh : kCountOfP;
}

void ExtendCounts(TypeCounts& counts, uint32_t played, uint32_t coming) {
    if (played == 0) return;
    for (uint32_t& count : counts) {
        count += static_cast<uint32_t>(uint64_t{count} * (coming - played) / played);
    }
}

/// The reference buffer has a slot for each reference, and one for the picture that is being coded.
GopManagerBase::GopManagerBase(const Session& session, uint32_t longTermCount, uint32_t motionBytes,
                               uint16_t firstIdrId, PictureSink& sink)
    : session_(session),
      longTermCount_(longTermCount),
      fieldFactor_(session.field ? 2 : 1),
      slotCount_(
          std::min((session.references + 1) * fieldFactor_, static_cast<uint32_t>(dpb_.entries.size()))),
      sink_(&sink) {
    dpb_.nextIdrId = firstIdrId;
    // A row of macroblocks takes 24 rows of bytes: 16 of luma, and 8 of chroma.
    const uint64_t mbRows = DivideUp(session.height, 16 * fieldFactor_);
    uint64_t luma = motionBytes;
    for (DpbEntry& entry : dpb_.entries) {
        entry.lumaOffset = static_cast<uint32_t>(luma);
        entry.chromaOffset = static_cast<uint32_t>(luma + session.pitch * mbRows * 16);
        luma += AlignUp(session.pitch * mbRows * 24, 256);
    }
}

/// Completes the record of a picture whose type and numbers are known, and passes it to the sink: chooses its
/// references and its slot, and adds the markings that decoders need. A failure may change the DPB.
bool GopManagerBase::Process(PictureRecord& record) {
    if (record.type == PictureType::Idr) {
        for (DpbEntry& entry : dpb_.entries) entry.inUse = false;
        dpb_.longTermUsed = 0;
    }
    References references;
    if (!SelectReferences(record, references)) return false;
    AddReferences(record, references);
    if (!TakeSlot(record)) return false;

    // Release references here and in decoders.
    size_t markings = 0;
    if (references.released != kNone) dpb_.entries[references.released].inUse = false;
    if (references.forgotten != kNone) {
        const uint32_t distance = (record.frameNumber - references.forgotten) * fieldFactor_;
        const Marking forget{
            .operation = Marking::kForget, .pictureDifference = distance - 1, .longTermValue = kNone};
        if (!AddMarking(record, markings, forget)) return false;
    }
    if (record.isReference && !MarkLongTerm(record, markings)) return false;
    if (!sink_->Submit(record)) return false;
    AfterPicture(record);
    return true;
}

/// Copies the chosen references into `record`. For P pictures, decoders begin list 0 with the latest
/// short-term reference, so `record` modifies the list if another reference was chosen.
void GopManagerBase::AddReferences(PictureRecord& record, const References& references) const {
    const auto add = [&](PictureRecord::ReferenceIndex index, uint32_t slot) {
        if (slot == kNone) return;
        record.references[index] = dpb_.entries[slot];
        record.referenceSlots[index] = slot;
    };
    add(PictureRecord::kFromList0, references.list0);
    add(PictureRecord::kFromList1, references.list1);
    if (references.list0 == kNone) return;
    const DpbEntry& first = dpb_.entries[references.list0];
    const uint32_t distance = (record.frameNumber - first.frameNumber) * fieldFactor_;
    if (first.longTermIndex != kNone) {
        record.list0[0] = {ListChange::kLongTerm, first.longTermIndex};
    } else if (!references.isLatest) {
        record.list0[0] = {ListChange::kShortTerm, distance - 1};
    }
}

/// Puts the picture into a free slot of the reference buffer. The slot is only in use once the picture was
/// coded (`AfterPicture`). False if none is free.
bool GopManagerBase::TakeSlot(PictureRecord& record) {
    const std::span slots = std::span(dpb_.entries).first(slotCount_);
    const auto free = std::ranges::find(slots, false, &DpbEntry::inUse);
    if (free == slots.end()) return false;
    record.slot = static_cast<uint32_t>(free - slots.begin());
    record.lumaOffset = free->lumaOffset;
    record.chromaOffset = free->chromaOffset;
    free->longTermIndex = kNone;
    free->frameId = record.request.frameId;
    free->bottomField = record.request.bottomField;
    free->type = record.type;
    free->frameNumber = record.frameNumber;
    free->orderCount = record.orderCount;
    return true;
}

/// Applies the application's wishes for long-term references: which ones pictures may still refer to, and
/// under which index the picture becomes one itself. False if a picture of `type` can't fulfil them.
bool GopManagerBase::SetLongTermRequest(const PictureRequest& request, PictureType type) {
    if (request.longTermMask) {
        // All short-term references are dropped, so the picture needs a long-term one.
        if (*request.longTermMask == 0 || longTermCount_ == 0) return false;
        dpb_.longTermAllowed = *request.longTermMask;
        dpb_.needsLongTerm = true;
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

/// Makes the picture a long-term reference, if `LongTermIndexOf` has an index for it, and adds the markings
/// for decoders. `markings`: how many `record` has. False if there is no space for more.
bool GopManagerBase::MarkLongTerm(PictureRecord& record, size_t& markings) {
    const uint32_t index = LongTermIndexOf(record);
    dpb_.requestedLongTerm = kNone;
    if (index == kNone) return true;
    // Decoders accept index 0 since the IDR picture has it. Higher ones must be made valid first.
    const Marking allowAll{
        .operation = Marking::kLimitLongTerm, .pictureDifference = kNone, .longTermValue = longTermCount_};
    const Marking keep{.operation = Marking::kKeepThis, .pictureDifference = kNone, .longTermValue = index};
    if (index != 0 && record.type != PictureType::Idr && !AddMarking(record, markings, allowAll))
        return false;
    if (!AddMarking(record, markings, keep)) return false;
    for (DpbEntry& entry : dpb_.entries) {
        if (entry.inUse && entry.longTermIndex == index) entry.inUse = false;
    }
    dpb_.entries[record.slot].longTermIndex = index;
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
