#include "encode/first/pictures/gop_manager.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

#include "services/bytes.h"

// The way of an input picture: `Take` chooses its type, and queues B pictures. `Emit` numbers it. `Process`
// of the base class adds references (`SelectReferences`), passes it to the sink, and calls `AfterPicture`.
//
// There are two kinds of intra refresh. Periodic ones replace IDR and I pictures: all their pictures are P,
// and the engine chooses the columns (`refreshRemaining`). For those on request, `Emit` does
// (`refreshCountdown`).

namespace mmd::first {
namespace {

/// Whether pictures of that type never wait in the queue. IDR pictures don't either, but are handled before.
bool IsCodedAtOnce(PictureType type) {
    return type == PictureType::I || type == PictureType::P || type == PictureType::Disposable;
}

/// Whether a period begins with that picture, counted from 0. A period of 0 never does.
bool IsDue(uint32_t picture, uint32_t period) { return period != 0 && picture % period == 0; }

/// For periods of fields, which have to consist of whole frames.
uint32_t RoundUpToEven(uint32_t period) { return period == UINT32_MAX ? period - 1 : period + period % 2; }

/// For `LookAhead`: counts the coming pictures by type, for rate control, instead of coding them.
class PictureCounter final : public PictureSink {
public:
    bool Submit(const PictureRecord& picture) override {
        ++counts[CountIndexOf(picture.type, /*isInRefresh=*/picture.refreshRemaining > 0)];
        return true;
    }

    TypeCounts counts{};
};

}  // namespace

/// Size of the motion data of frames, or of fields of one parity: a byte for each pair of macroblocks.
uint32_t GopManager::ColocatedBytes(const Session& session) {
    const uint64_t mbRows = DivideUp(session.height, session.field ? 32 : 16);
    const uint64_t rowBytes = AlignUp(DivideUp(DivideUp(session.width, 16), 2), 8);
    return static_cast<uint32_t>(AlignUp(rowBytes * mbRows, 256));
}

GopManager::GopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink)
    : GopManagerBase(session, session.longTermCount, (session.field ? 2 : 1) * ColocatedBytes(session),
                     firstIdrId, sink),
      bottomColocated_(session.field ? ColocatedBytes(session) : 0) {
    session_.mostQueued -= session_.mostQueued % fieldFactor_;  // only whole frames
}

/// Codes queued pictures, then applies new settings. False if that fails, or if these contradict each other.
bool GopManager::Configure(const GopConfig& config) {
    if (config.bFrames > 0 && (!session_.allowsB || config.codesInOrder || config.refreshPeriod > 0)) {
        return false;
    }
    if (config.bFrames > kMaxQueue || !Flush()) return false;
    // With at most one B frame, decoders drop the oldest reference once the DPB is full. With more, pictures
    // say which anchor to drop. Without an IDR picture, decoders would then keep other references for ever.
    const bool decodersKeepOthers = session_.references > 2 && config_.bFrames <= fieldFactor_;
    state_.restartsWithIdr |= state_.pictures != 0 && decodersKeepOthers && config.bFrames > fieldFactor_;
    state_.hasNewHeaders = state_.pictures != 0 && config.hasNewHeaders;
    // An intra refresh that has begun continues, but at most for as long as a new one takes.
    if (config.refreshPeriod != config_.refreshPeriod) {
        state_.refreshRemaining = std::min(state_.refreshRemaining, config.refreshPeriod);
        state_.refreshCountdown = std::min(state_.refreshCountdown, config.refreshPeriod);
    }
    config_ = config;
    if (session_.field) {
        for (uint32_t* const period : {&config_.bFrames, &config_.idrPeriod, &config_.iPeriod,
                                       &config_.countingPeriods[0], &config_.headerPeriod}) {
            *period = RoundUpToEven(*period);
        }
    }
    state_.recounts = true;
    return true;
}

/// Codes a picture that refers to surfaces of the application instead of pictures of the stream. It has the
/// numbers of the picture after an IDR picture, isn't counted for rate control, and doesn't change the state.
bool GopManager::CodeDirect(const PictureRequest& given) {
    PictureRecord record;
    record.request.frameId = given.frameId;
    record.request.direct = true;
    record.request.engineUse = {.onePipe = true,
                                .withoutOffloading = true,
                                .protectedReferences = given.engineUse.protectedReferences};
    record.type = record.request.type = PictureType::P;
    record.frameNumber = 1;
    record.orderCount = 2;
    record.remaining.fill(UINT32_MAX);
    return sink_->Submit(record);
}

/// Codes or queues an input picture. If that fails, the state is as before, except that a missing field may
/// have been given up, and queued pictures coded: these aren't undone, as the engine has them already.
bool GopManager::AddPicture(const PictureRequest& request) {
    if (request.direct) return CodeDirect(request);
    const bool isExpectedField =
        !session_.field || state_.pictures == 0 || request.bottomField == state_.expectsBottom;
    if (!isExpectedField && !GiveUpField(request)) return false;
    if (!CodeDue() || !CodeQueuedBefore(request)) return false;
    const std::optional<Snapshot> before = Save();
    if (!Take(request)) {
        Restore(before);
        return false;
    }
    CodeDue();  // if it fails, the next call tries again
    return true;
}

/// Skips the second field of the last frame as if it had been coded, if `next` is the first field of another
/// frame. The second one may never come if it was refused, as it always is if the application wants a
/// disposable field reconstructed. Returns false if it may still come.
bool GopManager::GiveUpField(const PictureRequest& next) {
    if (!IsSecondField() || (!next.followsRefused && !FollowsDisposable())) return false;
    uint32_t& remaining = state_.remaining[CountIndexOf(PictureType::Disposable, /*isInRefresh=*/false)];
    if (remaining != 0) --remaining;
    state_.expectsBottom = !state_.expectsBottom;
    state_.fieldIndex = 0;
    ++state_.pictures;
    ++state_.orderCount;
    if (FollowsDisposable()) return true;
    // Later pictures can't refer to the missing field: queued ones become P pictures, the next one is IDR.
    state_.referenceCount += state_.referenceCount % 2;  // each frame has its own frame_num
    state_.restartsWithIdr = true;
    for (QueuedPicture& picture : std::span(state_.queue.data(), state_.queued))
        picture.type = PictureType::P;
    MakeDue({});
    return true;
}

/// Codes queued pictures that must come before `request` in the stream.
bool GopManager::CodeQueuedBefore(const PictureRequest& request) {
    if (state_.queued == 0) return true;
    const GopPlan plan = state_;
    PictureRequest next = request;
    const PictureType type = ChooseType(next).type;
    static_cast<GopPlan&>(state_) = plan;
    // If the stream ends with a frame whose first field is queued, that frame becomes an anchor itself.
    if (request.end.first && session_.field && state_.queued % 2 != 0) {
        QueuedPicture field = state_.queue[state_.queued - 1];
        field.type = PictureType::P;
        field.request.end = {};
        if (!EmitQueued(field)) return false;
        --state_.queued;
    }
    // Queued pictures would come after `request` in the stream and refer to pictures on both sides. That is
    // impossible if it is disposable, or an IDR picture, across which no picture may refer.
    const bool canBeAnchor = type != PictureType::Idr && type != PictureType::Disposable;
    return canBeAnchor || Flush();
}

/// Chooses the type of an input picture from the periods, the application's request and the stream's needs,
/// and sets in `request` which headers come with it. Returns `Automatic` if none of these asks for a type:
/// `Take` then queues the picture as a B picture, or makes it an anchor if enough pictures wait for one.
GopManager::Choice GopManager::ChooseType(PictureRequest& request) {
    Choice choice{.type = BeginPeriods(request)};
    // Decoders only accept new headers with an IDR picture, so these wait for it.
    if (state_.hasNewHeaders && (request.insertsHeaders || request.insertsMoreHeaders)) {
        request.insertsHeaders = request.insertsMoreHeaders = false;
        state_.restartsWithIdr = true;
    }
    if (IsSecondField()) {
        DeferRequestedType(request);
    } else {
        if (std::exchange(state_.restartsWithIdr, false)) request.ForceIdr();
        ApplyRequestedType(request, choice);
    }
    const bool mayBecomeB = choice.type == PictureType::Automatic || choice.type == PictureType::B;
    if (request.end.first && mayBecomeB) choice.type = PictureType::P;
    choice.recounts |= NeedsRecount();
    choice.type = FitIntoFrame(choice.type);
    if (choice.type == PictureType::Idr && state_.refreshRemaining == 0) {
        request.insertsHeaders = request.insertsMoreHeaders = true;
    }
    return choice;
}

/// Returns IDR or I if such a period begins with this picture, else `Automatic`. Streams with intra refreshes
/// begin a refresh there: as long as `refreshRemaining` isn't 0, `Emit` makes all pictures P.
PictureType GopManager::BeginPeriods(PictureRequest& request) {
    const uint32_t n = state_.pictures;
    const bool isIdr = IsDue(n, config_.idrPeriod), isI = IsDue(n, config_.iPeriod);
    const uint32_t length = config_.refreshPeriod;  // of a refresh, in pictures
    uint32_t& remaining = state_.refreshRemaining;
    if (isIdr || isI) {
        // Finish a refresh that still runs before the new one, as players may have joined the stream where it
        // began. The stream's first picture is an IDR picture, and needs no refresh.
        remaining = n == 0 || length == 0 ? 0 : remaining % length + length;
    }
    const bool beginsPeriodic = remaining != 0 && length != 0 && (isIdr || isI || remaining % length == 0);
    const bool beginsRequested = request.refresh && length != 0;
    // Players that join the stream where a refresh begins need SPS and PPS.
    if (beginsPeriodic || beginsRequested || IsDue(n, config_.headerPeriod)) {
        request.insertsHeaders = request.insertsMoreHeaders = true;
    }
    return isIdr ? PictureType::Idr : isI ? PictureType::I : PictureType::Automatic;
}

/// If the application asks for a type with a second field, keeps that type for the next frame. The type
/// of the second field itself follows from that of the first one.
void GopManager::DeferRequestedType(const PictureRequest& request) {
    const bool isFulfilled = request.type == PictureType::Disposable && FollowsDisposable();
    if (request.type == PictureType::Automatic || request.forcesIdr || isFulfilled) return;
    state_.pendingType = request.type;
}

/// Puts the type that the application asks for into `choice`. If it asks for none, that is the type that
/// `DeferRequestedType` has kept, if any.
void GopManager::ApplyRequestedType(const PictureRequest& request, Choice& choice) {
    PictureType wanted = request.type;
    if (wanted == PictureType::Automatic) {
        wanted = std::exchange(state_.pendingType, PictureType::Automatic);
        if (wanted == PictureType::Automatic) return;
    }
    choice.recounts = true;
    // A deferred type that has become impossible is ignored. The picture isn't refused for it, as the
    // application hasn't asked for that type now.
    const bool isImpossible = request.type == PictureType::Automatic &&
                              ((wanted == PictureType::B && config_.bFrames == 0) ||
                               (wanted == PictureType::Disposable && request.wantsReconstructed));
    if (isImpossible) return;
    choice.type = wanted;
    // An IDR or I picture refreshes all columns at once, which ends a running intra refresh.
    if (wanted == PictureType::Idr || wanted == PictureType::I) state_.refreshRemaining = 0;
}

/// Whether rate control needs new counts: at the start, with each counting period, and after changes.
bool GopManager::NeedsRecount() {
    if (state_.pictures == 0) return true;
    if (!config_.counts) return false;
    state_.recounts |= IsDue(state_.pictures, config_.countingPeriods[0]) && !IsSecondField();
    return state_.recounts;
}

/// Corrects `type` if it isn't possible at the start of the stream, in a second field, or after a
/// non-reference frame.
PictureType GopManager::FitIntoFrame(PictureType type) const {
    if (state_.pictures == 0) return PictureType::Idr;
    const bool isSecondOfIdr = session_.field && state_.orderCount == 1;  // IDR pictures restart the count
    if (isSecondOfIdr) return PictureType::P;
    if (!FollowsDisposable()) return type;
    if (IsSecondField()) return PictureType::Disposable;
    // With pic_order_cnt_type 2, H.264 allows no two non-reference frames in a row.
    return config_.codesInOrder && type == PictureType::Disposable ? PictureType::P : type;
}

/// Chooses the picture's type, and codes or queues it. If it fails, the caller restores the state.
bool GopManager::Take(const PictureRequest& given) {
    PictureRequest request = given;
    state_.expectsBottom = !request.bottomField;

    const auto [type, recounts] = ChooseType(request);
    if (type == PictureType::B && config_.bFrames == 0) return false;
    if (!SetLongTermRequest(request, type)) return false;
    if (recounts) {
        if (!LookAhead(request, type)) return false;
        state_.recounts = false;
    }
    if (request.refresh) {  // IDR and I pictures refresh all columns at once
        const bool isIntra = type == PictureType::Idr || type == PictureType::I;
        state_.refreshCountdown = isIntra ? 0 : config_.refreshPeriod;
    }

    bool isTaken = false;
    if (type == PictureType::Idr) {
        if (state_.refreshRemaining == 0) state_.orderCount = 0;
        isTaken = Emit(request, state_.orderCount, type);
    } else if (WaitsForAnchor(type)) {
        state_.queue[state_.queued++] = {request, state_.orderCount};
        isTaken = true;
    } else {
        // An anchor. Queued pictures follow it in the stream, so the last of them gets its end flags.
        PictureRequest anchor = request;
        if (state_.queued != 0) anchor.end = {};
        isTaken = Emit(anchor, state_.orderCount, IsCodedAtOnce(type) ? type : PictureType::P);
        if (isTaken && !IsFirstField()) MakeDue(request.end);
    }
    ++state_.pictures;
    ++state_.orderCount;
    return isTaken;
}

/// Whether a picture of that type is queued until a later one was coded: second fields as the first ones,
/// and others until there are `bFrames` of them, or more if the application asks for B pictures.
bool GopManager::WaitsForAnchor(PictureType type) const {
    if (IsCodedAtOnce(type)) return false;
    if (IsSecondField()) {
        return state_.queued != 0 && state_.queue[state_.queued - 1].orderCount + 1 == state_.orderCount;
    }
    const uint32_t most = type == PictureType::B ? kMaxQueue : config_.bFrames;
    return state_.queued < std::min(most, session_.mostQueued);
}

/// Marks all queued pictures as ready to be coded. The last of them gets the end flags.
void GopManager::MakeDue(EndFlags end) {
    if (state_.queued == 0) return;
    const std::span queue(state_.queue.data(), state_.queued);
    for (QueuedPicture& picture : queue) picture.request.end = {};
    queue.back().request.end = end;
    state_.due = state_.bCount = state_.queued;
}

/// Codes the pictures that are due. After a failure, the next call continues with the same picture.
bool GopManager::CodeDue() {
    for (; state_.due != 0; --state_.due) {
        if (!EmitQueued(state_.queue[0])) return false;
        std::shift_left(state_.queue.begin(), state_.queue.begin() + state_.queued, 1);
        --state_.queued;
    }
    return true;
}

/// Codes a queued picture, but leaves it in the queue. If that fails, the state is as before.
bool GopManager::EmitQueued(const QueuedPicture& picture) {
    const std::optional<Snapshot> before = Save();
    if (Emit(picture.request, picture.orderCount, picture.type)) return true;
    Restore(before);
    return false;
}

/// Codes all queued pictures, although the anchor that they wait for won't come: the last frame becomes one.
bool GopManager::Flush(EndFlags end) {
    if (!CodeDue()) return false;
    if (state_.queued == 0) return true;
    if (session_.field && state_.queued % 2 != 0) return false;
    // Move the last frame, which is one picture or two fields, to the start of the queue, as P pictures.
    const std::span queue(state_.queue.data(), state_.queued);
    std::ranges::rotate(queue, queue.end() - static_cast<ptrdiff_t>(fieldFactor_));
    for (QueuedPicture& anchor : queue.first(fieldFactor_)) anchor.type = PictureType::P;
    MakeDue(end);
    state_.bCount -= fieldFactor_;
    return CodeDue();
}

/// Numbers the picture and codes it. `order`: its POC, unless decoders derive that from frame_num.
bool GopManager::Emit(const PictureRequest& request, uint32_t order, PictureType type) {
    const bool isInRefresh = state_.refreshRemaining > 0;
    if (isInRefresh) type = PictureType::P;
    PictureRecord record{.request = request, .field = session_.field, .type = type};
    record.remaining = state_.remaining;
    record.refreshRemaining = state_.refreshRemaining;
    record.colocatedOffset = request.bottomField ? bottomColocated_ : 0;
    if (type == PictureType::Idr) {
        record.idrId = dpb_.nextIdrId++;
        state_.referenceCount = 0;
    }
    record.frameNumber = state_.referenceCount / fieldFactor_;
    const bool isDisposable = type == PictureType::Disposable;
    // With pic_order_cnt_type 2, the POC is twice frame_num, and one less for non-reference pictures.
    record.orderCount = config_.codesInOrder ? 2 * record.frameNumber - isDisposable : order;
    if (state_.refreshCountdown != 0 && !isDisposable) {  // the next columns of a refresh on request
        record.refreshFirst = (config_.refreshPeriod - state_.refreshCountdown) * config_.refreshColumns;
        record.refreshCount = config_.refreshColumns;
        if (config_.refreshOverlaps && record.refreshFirst != 0) {
            --record.refreshFirst;
            ++record.refreshCount;
        }
        --state_.refreshCountdown;
    }
    if (!Process(record)) return false;

    uint32_t& remaining = state_.remaining[CountIndexOf(type, isInRefresh)];
    if (remaining != 0) --remaining;
    if (isInRefresh) --state_.refreshRemaining;
    return true;
}

/// Makes room for a new anchor: the past anchor is released, and the future one becomes the past one.
void GopManager::ShiftAnchors(uint32_t fieldIndex, References& references) {
    uint32_t &past = state_.past[fieldIndex], &future = state_.future[fieldIndex];
    if (future == kNone) return;
    references.released = past;
    // With a setting of two or more B frames, pictures say which reference decoders drop. With fewer,
    // decoders drop the oldest one. That isn't `past` if `past` is a B picture, as these are coded after
    // `future`.
    const bool isOldest = FrameNumberOf(past) <= FrameNumberOf(future);
    if (config_.bFrames > fieldFactor_ || !isOldest) references.forgotten = FrameNumberOf(past);
    past = future;
    future = kNone;
}

/// Has a B picture refer to the anchors on both sides. False if one is missing.
///
/// The picture becomes a reference if there are other B frames between the same anchors, as only these can
/// refer to it. Fields also need a setting of two or more B frames, because pictures then say which reference
/// decoders drop. Otherwise decoders drop the oldest frame only when the DPB is full, and have no space for a
/// first field, which replaces only half of an old frame.
bool GopManager::SelectForB(PictureRecord& record, References& references) const {
    references.list0 = state_.past[state_.fieldIndex];
    references.list1 = state_.future[state_.fieldIndex];
    record.isReference = state_.bCount > fieldFactor_ && config_.bReferences &&
                         (!session_.field || config_.bFrames > fieldFactor_);
    if (record.isReference) {
        references.released = references.list0;
        references.forgotten = FrameNumberOf(references.released);
    }
    return references.list0 != kNone && references.list1 != kNone;
}

/// Chooses a picture's references, and those that are no longer needed. False if a necessary one is missing.
bool GopManager::SelectReferences(PictureRecord& record, References& references) {
    uint32_t fieldIndex = state_.fieldIndex;
    record.isReference = true;
    switch (record.type) {
        case PictureType::Idr:
            state_.past = state_.future = {kNone, kNone};
            state_.lastShortTerm = kNone;
            state_.fieldIndex = 0;
            return true;
        case PictureType::I: ShiftAnchors(fieldIndex, references); return true;
        case PictureType::P:
            // The second field of an IDR frame refers to the first one.
            if (session_.field && state_.referenceCount == 1) fieldIndex = 0;
            ShiftAnchors(fieldIndex, references);
            if (!dpb_.needsLongTerm) {
                references.list0 = state_.past[fieldIndex];
                references.isLatest = references.list0 == state_.lastShortTerm;
                return references.list0 != kNone;
            }
            references.list0 = FindLongTerm(session_.field && fieldIndex == 1);
            return references.list0 != kNone;
        case PictureType::Disposable:
            // Neither the engine nor decoders keep it, so all references stay as they are.
            record.isReference = false;
            references.list0 =
                state_.future[fieldIndex] != kNone ? state_.future[fieldIndex] : state_.past[fieldIndex];
            if (dpb_.needsLongTerm) references.list0 = FindLongTerm(session_.field && fieldIndex == 1);
            references.isLatest = references.list0 == state_.lastShortTerm;
            return references.list0 != kNone;
        case PictureType::B: return SelectForB(record, references);
        case PictureType::Automatic: break;
    }
    return false;
}

/// Remembers a coded reference as an anchor or for the next B picture, and updates the counters.
void GopManager::AfterPicture(const PictureRecord& record) {
    const uint32_t fieldIndex = state_.fieldIndex;
    if (record.isReference) {
        DpbEntry& entry = dpb_.entries[record.slot];
        entry.inUse = true;
        ++state_.referenceCount;
        if (entry.longTermIndex == kNone) state_.lastShortTerm = record.slot;
        uint32_t& past = state_.past[fieldIndex];
        if (!session_.allowsB || config_.bFrames == 0) {  // each reference replaces the one before it
            if (past != kNone && past != record.slot && dpb_.entries[past].longTermIndex == kNone) {
                dpb_.entries[past].inUse = false;
            }
            past = record.slot;
        } else if (record.type != PictureType::B && past != kNone) {  // the anchor after the next B pictures
            state_.future[fieldIndex] = record.slot;
        } else {  // the first anchor, or a B picture to which the next B picture refers
            past = record.slot;
        }
    }
    if (record.type != PictureType::Disposable) dpb_.needsLongTerm = false;
    state_.last = record.type;
    if (record.type == PictureType::Idr) state_.hasNewHeaders = false;
    if (session_.field) state_.fieldIndex ^= 1;
}

/// Forgets the references that the manager has remembered, except for long-term ones.
void GopManager::DropShortTermReferences() {
    const auto drop = [&](uint32_t& slot) {
        if (slot != kNone && dpb_.entries[slot].longTermIndex == kNone) slot = kNone;
    };
    drop(state_.lastShortTerm);
    for (uint32_t& anchor : state_.past) drop(anchor);
    for (uint32_t& anchor : state_.future) drop(anchor);
}

/// Counts the coming pictures of the counting period by type, for rate control. For that, a copy of the
/// manager takes them one after the other, beginning with `first`, without coding them.
bool GopManager::LookAhead(const PictureRequest& first, PictureType type) {
    if (!config_.counts) return true;
    PictureCounter counter;
    GopManager ahead = *this;
    ahead.config_.counts = false;
    ahead.looksAhead_ = true;
    ahead.sink_ = &counter;
    PictureRequest request;
    // During a refresh all pictures are P. A requested type would end it.
    if (state_.refreshRemaining == 0) request.type = type;
    request.forcesIdr = first.forcesIdr;
    request.bottomField = ahead.state_.expectsBottom = first.bottomField;
    uint32_t coming = config_.countingPeriods[0];  // pictures of a new period, which begins if `recounts`
    if (!state_.recounts) {                        // the old period continues, but types have changed
        coming = std::accumulate(state_.remaining.begin(), state_.remaining.end(), 0u);
        coming -= std::min(coming, state_.queued);  // `ahead` has these already
    }
    const uint32_t played = std::min(coming, kMostCountedAhead);
    for (uint32_t i = 0; i < played; ++i) {
        if (!ahead.AddPicture(request)) return false;
        request.type = PictureType::Automatic;
        if (session_.field) request.bottomField = !request.bottomField;
    }
    state_.remaining = counter.counts;
    state_.remaining[kCountOfB] += ahead.state_.queued;  // these would be coded as B pictures
    ExtendCounts(state_.remaining, played, coming);      // scales the counts up to `coming` pictures
    return true;
}

}  // namespace mmd::first
