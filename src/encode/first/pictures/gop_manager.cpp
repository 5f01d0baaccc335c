#include "encode/first/pictures/gop_manager.h"

#include <algorithm>
#include <numeric>
#include <span>
#include <utility>

#include "services/bytes.h"

// The way of an input picture: `Take` chooses its type, and queues B pictures. `Emit` numbers it. `Process`
// of the base class adds references (`SelectReferences`), passes it on, and calls `AfterPicture`.

namespace mmd::first {
namespace {

/// Whether a picture of that type never waits in the queue. Nor do IDR pictures: `Take` handles them apart.
bool IsCodedAtOnce(PictureType type) {
    return type == PictureType::I || type == PictureType::P || type == PictureType::Disposable;
}

/// Whether a period begins with that picture, counted from 0. A period of 0 never does.
bool IsDue(uint32_t picture, uint32_t period) { return period != 0 && picture % period == 0; }

/// For periods of fields, which have to consist of whole frames.
uint32_t RoundUpToEven(uint32_t period) { return period == UINT32_MAX ? period - 1 : period + period % 2; }

/// Counts pictures by type instead of coding them, with the indices of `PictureRecord::remaining`.
class PictureCounter final : public PictureSink {
public:
    bool Submit(const PictureRecord& picture) override {
        ++counts[RemainingIndexOf(picture.type, picture.refreshRemaining > 0)];
        return true;
    }

    std::array<uint32_t, 4> counts{};
};

}  // namespace

/// Slots begin after the motion data. A macroblock row takes 24 rows of bytes: 16 of luma and 8 of chroma.
GopManagerBase::BufferLayout GopManager::LayoutOf(const Session& session) {
    const uint32_t fields = session.field ? 2 : 1;
    const uint64_t mbRows = DivideUp(session.height, 16 * fields);
    return {.first = fields * ColocatedBytes(session),
            .pictureBytes = AlignUp(session.pitch * mbRows * 24, 256),
            .chroma = session.pitch * mbRows * 16,
            .count = (session.references + 1) * fields};
}

/// Size of the engine's motion data for frames, or for fields of one parity.
uint32_t GopManager::ColocatedBytes(const Session& session) {
    const uint64_t mbRows = DivideUp(session.height, session.field ? 32 : 16);
    const uint64_t rowBytes = AlignUp(DivideUp(DivideUp(session.width, 16), 2), 8);
    return static_cast<uint32_t>(AlignUp(rowBytes * mbRows, 256));
}

GopManager::GopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink)
    : GopManagerBase(LayoutOf(session), session.longTermCount, session.field ? 2 : 1, firstIdrId, sink),
      session_(session),
      bottomColocated_(session.field ? ColocatedBytes(session) : 0) {
    session_.mostQueued -= session_.mostQueued % fieldFactor_;
}

/// Codes queued pictures, then applies new settings. False if that fails, or if these contradict each other.
bool GopManager::Configure(const GopConfig& config) {
    if (config.bFrames > 0 && (!session_.allowsB || config.codesInOrder || config.refreshPeriod > 0)) {
        return false;
    }
    if (config.bFrames > kMaxQueue || !Flush(/*ends=*/false, /*endsToo=*/false)) return false;
    // With at most one B frame, decoders drop the oldest reference once the DPB is full. With more, pictures
    // say which anchor to drop, and what else decoders still keep would stay in the DPB for ever.
    const bool decodersKeepOthers = session_.references > 2 && config_.bFrames <= fieldFactor_;
    state_.restartsWithIdr |= state_.pictures != 0 && decodersKeepOthers && config.bFrames > fieldFactor_;
    state_.hasNewHeaders = state_.pictures != 0 && config.hasNewHeaders;
    // An intra refresh that has begun becomes no longer than the new ones are.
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

/// Codes a picture that refers to the application's surfaces. It is numbered like the picture after an IDR
/// picture, isn't counted for rate control, and leaves the stream's state as it is.
bool GopManager::CodeDirect(const PictureRequest& given) {
    PictureRecord record;
    record.request.frameId = given.frameId;
    record.request.direct = true;
    record.request.referenceUse = {true, true, given.referenceUse[2]};  // one pipe, no offloading
    record.type = record.request.type = PictureType::P;
    record.frameNumber = 1;
    record.orderCount = 2;
    for (DpbEntry& reference : record.references) reference.type = PictureType::P;
    record.remaining.fill(UINT32_MAX);
    return sink_->Submit(record);
}

/// Takes an input picture. If it fails, the state is as before, but for queued pictures that were coded.
bool GopManager::AddPicture(const PictureRequest& request) {
    if (request.direct) return CodeDirect(request);
    const bool isInTurn =
        !session_.field || state_.pictures == 0 || request.bottomField == state_.expectsBottom;
    if (!isInTurn && !CanGiveUpField()) return false;
    // Queued pictures aren't undone if this one fails: the engine has them already.
    if (!CodeDue() || !CodeQueuedBefore(request)) return false;
    const std::optional<Snapshot> before = Save();
    if (!isInTurn) GiveUpField();
    if (!Take(request)) {
        Restore(before);
        return false;
    }
    CodeDue();  // if it fails, the next call tries again
    return true;
}

/// Whether the next frame may begin though the last one lacks its second field. That is so after a disposable
/// first field: the second one is refused if the application wants it reconstructed, and may never come.
bool GopManager::CanGiveUpField() const {
    return !IsFirstField() && state_.last == PictureType::Disposable && state_.queued == 0;
}

/// Counts the missing field as if it had been coded.
void GopManager::GiveUpField() {
    uint32_t& remaining = state_.remaining[RemainingIndexOf(PictureType::Disposable, /*refreshes=*/false)];
    if (remaining != 0) --remaining;
    state_.expectsBottom = !state_.expectsBottom;
    state_.parity ^= 1;
    ++state_.pictures;
    ++state_.orderCount;
}

/// Codes queued pictures that must come before `request` in the stream.
bool GopManager::CodeQueuedBefore(const PictureRequest& request) {
    if (state_.queued == 0) return true;
    const Plan plan = state_;
    PictureRequest next = request;
    const PictureType type = ChooseType(next).type;
    static_cast<Plan&>(state_) = plan;
    // No anchor comes after the stream's last field, so its frame becomes one, with the queued first field.
    if (request.ends && session_.field && state_.queued % 2 != 0) {
        const std::optional<Snapshot> before = Save();
        if (!CodeQueuedField()) {
            Restore(before);
            return false;
        }
    }
    // The queue needs an anchor: no picture refers to a disposable one, or across an IDR picture.
    const bool canQueueWait = type != PictureType::Idr && type != PictureType::Disposable;
    return canQueueWait || Flush(/*ends=*/false, /*endsToo=*/false);
}

/// Chooses the type of an input picture from the periods, the application's request and the stream's needs,
/// and sets in `request` which headers come with it. `Automatic`: a B picture, or an anchor if enough wait.
GopManager::Choice GopManager::ChooseType(PictureRequest& request) {
    const bool isSecondField = session_.field && !IsFirstField();
    Choice choice{.type = BeginPeriods(request)};
    // Decoders only accept new headers with an IDR picture, so these wait for it.
    if (state_.hasNewHeaders && (request.insertsHeaders || request.insertsMoreHeaders)) {
        request.insertsHeaders = request.insertsMoreHeaders = false;
        state_.restartsWithIdr = true;
    }
    if (isSecondField) {
        DeferRequestedType(request);
    } else {
        if (std::exchange(state_.restartsWithIdr, false)) request.ForceIdr();
        ApplyRequestedType(request, choice);
    }
    if (request.ends && (choice.type == PictureType::Automatic || choice.type == PictureType::B)) {
        choice.type = PictureType::P;
    }
    choice.recounts |= NeedsRecount(isSecondField);
    choice.type = FitIntoFrame(choice.type, isSecondField);
    if (choice.type == PictureType::Idr && state_.refreshRemaining == 0) {
        request.insertsHeaders = request.insertsMoreHeaders = true;
    }
    return choice;
}

/// Returns IDR or I if such a period begins with this picture, else `Automatic`. With intra refreshes, starts
/// one instead: `Emit` makes P pictures as long as it runs.
PictureType GopManager::BeginPeriods(PictureRequest& request) {
    const uint32_t n = state_.pictures;
    const bool isIdr = IsDue(n, config_.idrPeriod), isI = IsDue(n, config_.iPeriod);
    const uint32_t length = config_.refreshPeriod;
    if (isIdr || isI) {
        // The new refresh follows one that still runs: players may have joined the stream where that began.
        state_.refreshRemaining = n == 0 || length == 0 ? 0 : state_.refreshRemaining % length + length;
    }
    const bool isRefreshing = state_.refreshRemaining != 0 && length != 0;
    const bool beginsRefresh = (isRefreshing && (isIdr || isI || state_.refreshRemaining % length == 0)) ||
                               (request.refresh && length != 0);
    // Players that join the stream where a refresh begins need SPS and PPS.
    if (beginsRefresh || IsDue(n, config_.headerPeriod))
        request.insertsHeaders = request.insertsMoreHeaders = true;
    return isIdr ? PictureType::Idr : isI ? PictureType::I : PictureType::Automatic;
}

/// Both fields of a frame have the type that came with the first; one with the second is for the next frame.
void GopManager::DeferRequestedType(const PictureRequest& request) {
    const bool isFulfilled = request.type == PictureType::Disposable && FollowsDisposable();
    if (request.type == PictureType::Automatic || request.forcesIdr || isFulfilled) return;
    state_.pendingType = request.type;
}

/// Puts the requested type into `choice`, or the one that came with the last second field.
void GopManager::ApplyRequestedType(const PictureRequest& request, Choice& choice) {
    PictureType wanted = request.type;
    if (wanted == PictureType::Automatic) {
        wanted = std::exchange(state_.pendingType, PictureType::Automatic);
        if (wanted == PictureType::Automatic) return;
    }
    choice.recounts = true;
    // A deferred type may have become impossible. That isn't this picture's fault, so it doesn't fail.
    const bool isImpossible = request.type == PictureType::Automatic &&
                              ((wanted == PictureType::B && config_.bFrames == 0) ||
                               (wanted == PictureType::Disposable && request.isGivenBack));
    if (isImpossible) return;
    choice.type = wanted;
    // It is intra coded as a whole, so the refresh has nothing left to do.
    if (wanted == PictureType::Idr || wanted == PictureType::I) state_.refreshRemaining = 0;
}

/// Whether rate control needs new counts: at the start, with each counting period, and after changes.
bool GopManager::NeedsRecount(bool isSecondField) {
    if (state_.pictures == 0) return true;
    if (!config_.counts) return false;
    state_.recounts |= IsDue(state_.pictures, config_.countingPeriods[0]) && !isSecondField;
    return state_.recounts;
}

/// Corrects `type` at the stream's start, and for fields whose frame or predecessor doesn't allow it.
PictureType GopManager::FitIntoFrame(PictureType type, bool isSecondField) const {
    if (state_.pictures == 0) return PictureType::Idr;
    if (session_.field && state_.orderCount == 1) return PictureType::P;  // second field of an IDR frame
    if (!FollowsDisposable()) return type;
    if (isSecondField) return PictureType::Disposable;
    // With pic_order_cnt_type 2, two frames in turn can't both be disposable.
    return config_.codesInOrder && type == PictureType::Disposable ? PictureType::P : type;
}

/// Codes or queues an input picture. If it fails, the caller restores the state.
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
    if (request.refresh) {
        const bool isIntra = type == PictureType::Idr || type == PictureType::I;
        state_.refreshCountdown = isIntra ? 0 : config_.refreshPeriod;
    }

    bool isTaken = false;
    if (type == PictureType::Idr) {
        if (state_.refreshRemaining == 0) state_.orderCount = 0;
        isTaken = Emit(request, state_.orderCount, type);
    } else if (WaitsForAnchor(type)) {
        isTaken = Queue(request);
    } else {
        // An anchor: the pictures that were waiting for it come right behind it.
        PictureRequest anchor = request;
        if (state_.queued != 0) anchor.ends = anchor.endsToo = false;
        isTaken = Emit(anchor, state_.orderCount, IsCodedAtOnce(type) ? type : PictureType::P);
        if (isTaken && !IsFirstField()) MakeDue(request.ends, request.endsToo);
    }
    ++state_.pictures;
    ++state_.orderCount;
    return isTaken;
}

/// Whether a picture of that type is queued until a later one was coded. Second fields follow the first ones.
bool GopManager::WaitsForAnchor(PictureType type) const {
    if (IsCodedAtOnce(type)) return false;
    if (session_.field && !IsFirstField()) {
        return state_.queued != 0 && state_.queue[state_.queued - 1].orderCount + 1 == state_.orderCount;
    }
    return state_.queued <
           std::min(type == PictureType::B ? kMaxQueue : config_.bFrames, session_.mostQueued);
}

bool GopManager::Queue(const PictureRequest& request) {
    state_.queue[state_.queued++] = {request, state_.orderCount};
    return true;
}

/// Codes the first field of a frame that has become an anchor with its second field.
bool GopManager::CodeQueuedField() {
    Queued field = state_.queue[--state_.queued];
    field.request.ends = field.request.endsToo = false;
    return Emit(field.request, field.orderCount, PictureType::P);
}

/// Marks all queued pictures as due, that is as ready to be coded. The last of them gets the end flags.
void GopManager::MakeDue(bool ends, bool endsToo) {
    if (state_.queued == 0) return;
    const std::span queue(state_.queue.data(), state_.queued);
    for (Queued& picture : queue) picture.request.ends = picture.request.endsToo = false;
    queue.back().request.ends = ends;
    queue.back().request.endsToo = endsToo;
    state_.due = state_.batch = state_.queued;
}

/// Codes the pictures that are due. After a failure, the next call continues with the same picture.
bool GopManager::CodeDue() {
    while (state_.due != 0) {
        const Queued& next = state_.queue[0];
        const std::optional<Snapshot> before = Save();
        const bool refreshes = state_.refreshRemaining > 0;
        if (!Emit(next.request, next.orderCount, refreshes ? PictureType::P : next.type)) {
            Restore(before);
            return false;
        }
        std::shift_left(state_.queue.begin(), state_.queue.begin() + state_.queued, 1);
        --state_.queued;
        --state_.due;
    }
    return true;
}

/// Codes all queued pictures, although the anchor that they wait for won't come.
bool GopManager::Flush(bool ends, bool endsToo) {
    if (!CodeDue()) return false;
    if (state_.queued == 0) return true;
    if (session_.field && state_.queued % 2 != 0) return false;
    // No anchor will come, so the last frame becomes one: it moves to the queue's start, as a P picture.
    const std::span queue(state_.queue.data(), state_.queued);
    const size_t anchors = std::min<size_t>(fieldFactor_, queue.size());
    MakeDue(ends, endsToo);
    std::ranges::rotate(queue, queue.end() - static_cast<ptrdiff_t>(anchors));
    for (Queued& anchor : queue.first(anchors)) anchor.type = PictureType::P;
    if (queue.size() > anchors) {
        for (Queued& anchor : queue.first(anchors)) anchor.request.ends = anchor.request.endsToo = false;
        queue.back().request.ends = ends;
        queue.back().request.endsToo = endsToo;
    }
    state_.batch = static_cast<uint32_t>(queue.size() - anchors);
    return CodeDue();
}

/// Completes the picture's record and codes it. `order`: its POC.
bool GopManager::Emit(const PictureRequest& request, uint32_t order, PictureType type) {
    const bool refreshes = state_.refreshRemaining > 0;
    if (refreshes) type = PictureType::P;
    PictureRecord record{.request = request, .field = session_.field, .type = type};
    record.remaining = state_.remaining;
    record.refreshRemaining = state_.refreshRemaining;
    record.colocatedOffset = request.bottomField ? bottomColocated_ : 0;
    if (type == PictureType::Idr) {
        record.idrId = dpb_.nextIdrId++;
        state_.frames = 0;
    }
    record.frameNumber = state_.frames / fieldFactor_;
    const bool isDisposable = type == PictureType::Disposable;
    // With pic_order_cnt_type 2, decoders derive the POC from frame_num like this.
    record.orderCount = config_.codesInOrder ? 2 * record.frameNumber - isDisposable : order;
    if (state_.refreshCountdown != 0 && !isDisposable) {
        record.refreshFirst = (config_.refreshPeriod - state_.refreshCountdown) * config_.refreshUnits;
        record.refreshCount = config_.refreshUnits;
        if (config_.refreshOverlaps && record.refreshFirst != 0) {
            --record.refreshFirst;
            ++record.refreshCount;
        }
        --state_.refreshCountdown;
    }
    if (!Process(record)) return false;

    uint32_t& remaining = state_.remaining[RemainingIndexOf(type, refreshes)];
    if (remaining != 0) --remaining;
    if (refreshes) --state_.refreshRemaining;
    return true;
}

/// Makes room for a new anchor: the one after the last B pictures becomes the one before the next ones.
void GopManager::ShiftAnchors(uint32_t parity, References& references) {
    if (state_.future[parity] == kNone) return;
    references.released = state_.past[parity];
    // Decoders drop the past anchor on their own if it is the oldest reference. It isn't where B pictures are
    // references, and after some changes of settings.
    const uint32_t past = FrameNumberOf(state_.past[parity]), future = FrameNumberOf(state_.future[parity]);
    if (config_.bFrames > fieldFactor_ || past > future) references.forgotten = past;
    state_.past[parity] = state_.future[parity];
    state_.future[parity] = kNone;
}

/// Chooses a picture's references, and those that are no longer needed. False if a necessary one is missing.
bool GopManager::SelectReferences(PictureRecord& record, References& references) {
    uint32_t parity = state_.parity;
    record.isReference = true;
    switch (record.type) {
        case PictureType::Idr:
            state_.past = state_.future = {kNone, kNone};
            state_.lastShortTerm = kNone;
            state_.parity = 0;
            return true;
        case PictureType::I:
            ShiftAnchors(parity, references);
            return true;
        case PictureType::P:
            if (session_.field && state_.frames == 1) parity ^= 1;  // refers to the IDR frame's first field
            ShiftAnchors(parity, references);
            if (!dpb_.longTermSet) {
                references.list0 = state_.past[parity];
                references.isLatest = references.list0 == state_.lastShortTerm;
                return references.list0 != kNone;
            }
            references.list0 = FindLongTerm(session_.field && parity == 1);
            return references.list0 != kNone;
        case PictureType::Disposable:
            // Neither the engine nor decoders keep it, so all references stay as they are.
            record.isReference = false;
            references.list0 = state_.future[parity] != kNone ? state_.future[parity] : state_.past[parity];
            if (dpb_.longTermSet) references.list0 = FindLongTerm(session_.field && parity == 1);
            references.isLatest = references.list0 == state_.lastShortTerm;
            return references.list0 != kNone;
        case PictureType::B:
            // It becomes a reference if there are other B frames between the same anchors, as only these can
            // refer to it. B fields also need a setting of two or more B frames: pictures then say which
            // reference decoders drop. Else decoders drop the oldest frame themselves once they are full, and
            // have no space for a new frame's first field, which replaces only half of an old one.
            record.isReference = state_.batch > fieldFactor_ && config_.bReferences &&
                                 (!session_.field || config_.bFrames > fieldFactor_);
            references.list0 = state_.past[parity];
            references.list1 = state_.future[parity];
            if (record.isReference) {
                references.released = state_.past[parity];
                references.forgotten = FrameNumberOf(references.released);
            }
            return references.list0 != kNone && references.list1 != kNone;
        case PictureType::Automatic:
            break;
    }
    return false;
}

/// Makes a coded reference an anchor, and updates the counters.
void GopManager::AfterPicture(const PictureRecord& record) {
    const uint32_t parity = state_.parity;
    if (record.isReference) {
        DpbEntry& entry = dpb_.entries[record.slot];
        entry.inUse = true;
        ++state_.frames;
        if (entry.longTermIndex == kNone) state_.lastShortTerm = record.slot;
        uint32_t& past = state_.past[parity];
        if (!session_.allowsB || config_.bFrames == 0) {  // each reference replaces the one before it
            if (past != kNone && past != record.slot && dpb_.entries[past].longTermIndex == kNone) {
                dpb_.entries[past].inUse = false;
            }
            past = record.slot;
        } else if (record.type != PictureType::B && past != kNone) {  // the anchor after the next B pictures
            state_.future[parity] = record.slot;
        } else {  // the first anchor, or a B picture to which the next B picture refers
            past = record.slot;
        }
    }
    if (record.type != PictureType::Disposable) dpb_.longTermSet = false;
    state_.last = record.type;
    if (record.type == PictureType::Idr) state_.hasNewHeaders = false;
    if (session_.field) state_.parity ^= 1;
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

/// Counts the coming pictures by type, for rate control: a copy of the manager plays them through.
bool GopManager::LookAhead(const PictureRequest& first, PictureType type) {
    if (!config_.counts) return true;
    PictureCounter counter;
    GopManager ahead = *this;
    ahead.config_.counts = ahead.canGoBack_ = false;
    ahead.sink_ = &counter;
    PictureRequest request;
    // During a refresh all pictures are P. A requested type would end it.
    if (state_.refreshRemaining == 0) request.type = type;
    request.forcesIdr = first.forcesIdr;
    request.bottomField = ahead.state_.expectsBottom = first.bottomField;
    uint32_t coming = config_.countingPeriods[0];  // pictures in a whole period
    if (!state_.recounts) {                        // the period goes on, with other types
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
    state_.remaining[2] += ahead.state_.queued;  // B pictures
    ExtendCounts(state_.remaining, played, coming);
    return true;
}

}  // namespace mmd::first
