#include "encode/first/pictures/layered_gop_manager.h"

#include <algorithm>
#include <bit>
#include <span>

#include "services/bytes.h"

// The way of an input picture: `Take` finds layer and type, and `Process` of the base class adds references
// (`SelectReferences`), passes it to the sink, and calls `AfterPicture`.
//
// A decoder that doesn't get the upper layers fills the gaps in frame_num with frames, which push short-term
// references out of its DPB. That is why references of the lowest layer are long-term ones.

namespace mmd::first {
namespace {

constexpr bool kIsInRefresh = false;  // streams with temporal layers have no intra refresh

/// How the picture at a position of the pattern is coded.
struct PatternStep {
    uint8_t layer;      ///< temporal layer of the picture
    uint8_t reference;  ///< layer whose last picture it refers to
    bool releases;      ///< no later picture refers to that reference
};

/// The patterns for one to four layers, of 1, 2, 4 and 8 pictures.
constexpr PatternStep kPatterns[kMostTemporalLayers][8] = {
    {{0, 0, true}},
    {{0, 0, true}, {1, 0, false}},
    {{0, 0, true}, {2, 0, false}, {1, 0, false}, {2, 1, true}},
    {{0, 0, true},
     {3, 0, false},
     {2, 0, false},
     {3, 2, true},
     {1, 0, false},
     {3, 1, false},
     {2, 1, true},
     {3, 2, true}},
};

/// Returns whether a period begins now, and advances `counter`, which says how much of the period has passed.
bool Begins(uint32_t& counter, uint32_t period) {
    if (period == 0) return false;
    const bool begins = counter == 0;
    counter = (counter + 1) % period;
    return begins;
}

/// For rate control, counts coming pictures by layer and type, until each layer has as many as its period.
class LayerCounter final : public PictureSink {
public:
    explicit LayerCounter(const std::array<uint32_t, kMostTemporalLayers>& periods) {
        std::ranges::transform(periods, periods_.begin(),
                               [](uint32_t period) { return std::min(period, kMostCountedAhead); });
    }

    bool Submit(const PictureRecord& picture) override {
        if (!IsFull(picture.layer)) ++counts[picture.layer][CountIndexOf(picture.type, kIsInRefresh)];
        return true;
    }
    bool IsFull(uint32_t layer) const {
        return counts[layer][kCountOfI] + counts[layer][kCountOfP] >= periods_[layer];
    }
    /// Number of pictures that a full layer has.
    uint32_t PeriodOf(uint32_t layer) const { return periods_[layer]; }

    std::array<TypeCounts, kMostTemporalLayers> counts{};

private:
    std::array<uint32_t, kMostTemporalLayers> periods_{};
};

}  // namespace

/// Has one long-term reference more than applications can use, for the lowest layer (`UsualLongTermIndex`).
/// Without B pictures, the engine needs no motion data.
LayeredGopManager::LayeredGopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink)
    : GopManagerBase(session, session.longTermCount + 1, /*motionBytes=*/0, firstIdrId, sink) {}

/// Applies new settings. Periods that have begun continue as if they had always had the new lengths.
bool LayeredGopManager::Configure(const GopConfig& config) {
    if (config.layers == 0 || config.layers > session_.layers) return false;
    state_.hasNewHeaders = state_.pictures != 0 && config.hasNewHeaders;
    // From three layers on, upper ones have references. Players can only drop these if the SPS allows gaps in
    // frame_num, so a new one must come first.
    state_.wantsIdr |= state_.pictures != 0 && config.layers > 2 && !state_.allowsFrameNumberGaps;
    config_ = config;
    const uint32_t unit = UnitLength();  // length of the pattern, or with `wholeUnits` of the longest one
    config_.idrPeriod = static_cast<uint32_t>(DivideUp(config.idrPeriod, unit));
    config_.iPeriod = static_cast<uint32_t>(DivideUp(config.iPeriod, unit));
    config_.headerPeriod = static_cast<uint32_t>(DivideUp(config.headerPeriod, PatternLength()));
    const auto fit = [](uint32_t& counter, uint32_t period) { counter = period != 0 ? counter % period : 0; };
    fit(state_.idrCounter, config_.idrPeriod);
    fit(state_.iCounter, config_.iPeriod);
    fit(state_.headerCounter, config_.headerPeriod);
    state_.position %= PatternLength();
    state_.unitPosition %= unit;
    // Rate control gets new settings now, so its counts restart here and not with the next pattern.
    state_.recounts = true;
    return true;
}

bool LayeredGopManager::AddPicture(const PictureRequest& request) {
    const Snapshot before{dpb_, state_};
    if (Take(request, before)) return true;
    dpb_ = before.dpb;
    state_ = before.state;
    return false;
}

/// Chooses the type of the next picture from the application's request, the periods and the stream's needs,
/// and sets in `request` which headers come with it. IDR pictures only come where a pattern begins.
PictureType LayeredGopManager::ChooseType(PictureRequest& request) {
    PictureType type = PictureType::P;
    // The pattern begins again with an IDR picture, as the rest of it might refer to lost pictures.
    if (request.forcesIdr) state_.position = state_.unitPosition = 0;
    if (request.type == PictureType::Idr) {
        state_.wantsIdr = true;  // the IDR picture comes where the next pattern begins
    } else if (request.type != PictureType::Automatic) {
        type = request.type;
    }
    if (state_.unitPosition == 0) {
        if (Begins(state_.iCounter, config_.iPeriod)) type = PictureType::I;
        if (Begins(state_.idrCounter, config_.idrPeriod)) type = PictureType::Idr;
    }
    if (state_.position == 0 && Begins(state_.headerCounter, config_.headerPeriod)) {
        request.insertsHeaders = request.insertsMoreHeaders = true;
    }
    // Decoders only accept new headers with an IDR picture, so these wait for it.
    if (state_.hasNewHeaders && (request.insertsHeaders || request.insertsMoreHeaders)) {
        request.insertsHeaders = request.insertsMoreHeaders = false;
        state_.wantsIdr = true;
    }
    return state_.position == 0 ? BeginPattern(request, type) : type;
}

/// Returns the type of a picture with which a pattern begins: `type`, unless an IDR picture is due.
PictureType LayeredGopManager::BeginPattern(PictureRequest& request, PictureType type) {
    if (state_.restartsWithIdr) {
        state_.restartsWithIdr = false;
        state_.wantsIdr = true;
        request.ForceIdr();
    }
    if (state_.wantsIdr || state_.pictures == 0) {
        type = PictureType::Idr;
        state_.wantsIdr = false;
        state_.recounts = true;
    }
    if (type == PictureType::Idr) {
        request.insertsHeaders = request.insertsMoreHeaders = true;
        state_.frames = state_.orderCount = 0;
        state_.hasNewHeaders = false;
        state_.allowsFrameNumberGaps = config_.layers > 1;
    }
    // New counts are due when the counting period of the top layer ends. It counts only pictures of that
    // layer, which are half of all pictures if there are several layers.
    const uint64_t period =
        uint64_t{config_.countingPeriods[config_.layers - 1]} * (config_.layers > 1 ? 2 : 1);
    if (period != 0 && state_.pictures % period == 0) state_.recounts = true;
    return type;
}

/// Chooses type and layer of the picture, and codes it. `before`: the state before it, from which `LookAhead`
/// counts pictures. If it fails, the caller restores that state.
bool LayeredGopManager::Take(PictureRequest request, const Snapshot& before) {
    const PictureRequest given = request;
    if (request.type == PictureType::B) return false;
    const PictureType chosen = ChooseType(request);
    const uint32_t layer = kPatterns[config_.layers - 1][state_.position].layer;
    const bool isReference = config_.layers == 1 || layer != config_.layers - 1;
    if (session_.longTermCount == 0) {
        request.longTermIndex.reset();  // ignored in sessions without long-term references
    } else if (request.longTermMask) {
        *request.longTermMask &= static_cast<uint16_t>((1u << session_.longTermCount) - 1);
    }
    // Only the lowest layer can have long-term references: players that drop the others wouldn't get them.
    if (request.longTermIndex && (layer != 0 || *request.longTermIndex >= session_.longTermCount))
        return false;
    // A picture to which others in the pattern refer can't be disposable, and becomes a P picture.
    const PictureType type = chosen == PictureType::Disposable && isReference ? PictureType::P : chosen;
    if (!SetLongTermRequest(request, chosen)) return false;
    // From three layers on, upper layers have references, too, which need a slot besides the long-term ones.
    // Without such a slot, a pattern can only begin with a long-term reference of the application's.
    if (layer == 0 && !request.longTermIndex && config_.layers > 2 && FreeReferenceCount() == 0) return false;
    if (state_.recounts && !LookAhead(given, before)) return false;

    PictureRecord record{.request = request, .type = type};
    record.request.bottomField = false;
    record.frameNumber = state_.frames;
    record.orderCount = state_.orderCount;
    record.layer = layer;
    record.isReference = isReference;
    record.remaining = state_.remaining[layer];
    if (type == PictureType::Idr) record.idrId = dpb_.nextIdrId++;
    if (!Process(record)) return false;

    uint32_t& remaining = state_.remaining[layer][CountIndexOf(type, kIsInRefresh)];
    if (remaining != 0) --remaining;
    ++state_.pictures;
    ++state_.orderCount;
    state_.position = (state_.position + 1) % PatternLength();
    state_.unitPosition = (state_.unitPosition + 1) % UnitLength();
    return true;
}

/// All references of the lowest layer are long-term ones, so that gaps in frame_num don't push them out of
/// the DPB. They get the indices that the application hasn't used yet; once all are used, the newest
/// reference always gets the one after the application's, `session_.longTermCount`.
uint32_t LayeredGopManager::UsualLongTermIndex(const PictureRecord& record) const {
    return record.layer == 0 ? std::min(FirstUnusedLongTerm(), session_.longTermCount) : kNone;
}

/// Chooses the reference of a picture by its position in the pattern. False if there is none.
bool LayeredGopManager::SelectReferences(PictureRecord& record, References& references) {
    if (record.type == PictureType::Idr) {
        state_.slots.fill(kNone);
        state_.keptCount = 0;
    }
    if (record.isReference) references.forgotten = ChooseForgotten(record);
    if (record.type == PictureType::Idr || record.type == PictureType::I) return true;
    uint32_t slot = state_.slots[kPatterns[config_.layers - 1][state_.position].reference];
    if (slot != kNone && !dpb_.entries[slot].inUse) slot = kNone;
    const uint32_t longTerm = slot != kNone ? dpb_.entries[slot].longTermIndex : kNone;
    if (longTerm != kNone && !(dpb_.longTermAllowed >> longTerm & 1)) slot = kNone;
    // The application may have forbidden the pattern's reference (`PictureRequest::longTermMask`).
    if (slot == kNone) slot = FindLongTerm(/*bottomField=*/false);
    if (slot == kNone) return false;
    references.list0 = slot;
    references.isLatest = dpb_.entries[slot].frameNumber + 1 == record.frameNumber;
    return true;
}

/// Whether pictures after the present one refer to the short-term reference with that frame number. That is
/// so for all references in use, except for one that the present picture is the last to need.
bool LayeredGopManager::IsNeeded(uint32_t frameNumber) const {
    const PatternStep& step = kPatterns[config_.layers - 1][state_.position];
    const uint32_t released = step.releases ? state_.slots[step.reference] : kNone;
    for (uint32_t slot = 0; slot < slotCount_; ++slot) {
        const DpbEntry& entry = dpb_.entries[slot];
        if (entry.inUse && entry.longTermIndex == kNone && entry.frameNumber == frameNumber) {
            return slot != released;
        }
    }
    return false;
}

/// Returns the frame number of a short-term reference that decoders must be told to drop, so that `record`
/// fits into their DPB; `kNone` if they needn't be, or drop the right one on their own.
uint32_t LayeredGopManager::ChooseForgotten(const PictureRecord& record) const {
    const std::span kept = std::span(state_.kept).first(state_.keptCount);
    const auto unneeded = std::ranges::find_if(kept, [&](uint32_t number) { return !IsNeeded(number); });
    if (unneeded == kept.end()) return kNone;
    // frame_num wraps after 16 references. Each must be dropped before that, and a picture can drop just one.
    constexpr uint32_t kFrameNumbers = 16;
    if (record.frameNumber - *unneeded + state_.keptCount >= kFrameNumbers) return *unneeded;
    // Nothing has to go if the picture replaces another long-term reference, or the DPB has space.
    const uint32_t index = LongTermIndexOf(record);
    const bool replaces = index != kNone && (dpb_.longTermUsed >> index & 1) != 0;
    const auto longTermCount = static_cast<uint32_t>(std::popcount(dpb_.longTermUsed));
    if (replaces || state_.keptCount + longTermCount < session_.references) return kNone;
    // Decoders drop the oldest reference on their own if the picture has no marking. Long-term ones have one.
    const bool decodersChooseIt = index == kNone && unneeded == kept.begin();
    return decodersChooseIt ? kNone : *unneeded;
}

/// Keeps `LayeredGopState::kept` like the DPB of decoders: removes the references that these drop for
/// `record`, and adds the picture itself if it is a short-term one.
void LayeredGopManager::FollowDecoder(const PictureRecord& record) {
    const auto remove = [&](std::ptrdiff_t index) {
        std::shift_left(state_.kept.begin() + index, state_.kept.end(), 1);
        --state_.keptCount;
    };
    const DpbEntry& picture = dpb_.entries[record.slot];
    const auto longTerm = static_cast<uint32_t>(std::popcount(dpb_.longTermUsed));
    // Without markings, decoders drop the oldest reference if the DPB is full.
    const bool hasMarkings = record.markings[0].operation != Marking::kEnd;
    if (!hasMarkings && state_.keptCount != 0 && state_.keptCount + longTerm >= session_.references)
        remove(0);
    for (const Marking& marking : record.markings) {
        if (marking.operation != Marking::kForget) continue;
        const uint32_t number = record.frameNumber - marking.pictureDifference - 1;
        const auto place = std::ranges::find(state_.kept, number);
        remove(place - state_.kept.begin());
    }
    if (picture.longTermIndex != kNone) return;
    if (state_.keptCount == state_.kept.size()) remove(0);
    state_.kept[state_.keptCount++] = record.frameNumber;
}

/// Releases the picture's reference if no later one needs it, and keeps the picture as the last of its layer.
void LayeredGopManager::AfterPicture(const PictureRecord& record) {
    const PatternStep& step = kPatterns[config_.layers - 1][state_.position];
    uint32_t& reference = state_.slots[step.reference];
    if (step.releases && reference != kNone && dpb_.entries[reference].longTermIndex == kNone) {
        dpb_.entries[reference].inUse = false;
        reference = kNone;
    }
    std::ranges::replace(state_.slots, record.slot, kNone);  // the picture that was there is overwritten
    if (record.isReference) {
        dpb_.entries[record.slot].inUse = true;
        state_.slots[step.layer] = record.slot;
        ++state_.frames;
        FollowDecoder(record);
    }
    dpb_.needsLongTerm = false;
}

/// Forgets the last reference of each layer, if it isn't a long-term one.
void LayeredGopManager::DropShortTermReferences() {
    for (uint32_t& slot : state_.slots) {
        if (slot != kNone && dpb_.entries[slot].longTermIndex == kNone) slot = kNone;
    }
}

/// Counts the coming pictures by layer and type, for rate control. For that, a copy of the manager takes them
/// one after the other without coding them, from the state `before` on, and with `first` as the next picture.
bool LayeredGopManager::LookAhead(const PictureRequest& first, const Snapshot& before) {
    state_.recounts = false;
    if (!config_.counts) return true;
    LayerCounter counter(config_.countingPeriods);
    LayeredGopManager ahead = *this;
    ahead.config_.counts = false;
    ahead.sink_ = &counter;
    ahead.dpb_ = before.dpb;
    ahead.state_ = before.state;
    PictureRequest request = first;
    for (uint32_t layer = 0; layer < config_.layers; ++layer) {
        while (!counter.IsFull(layer)) {
            if (!ahead.AddPicture(request)) return false;
            request = {};  // the application's wishes are only for `first`
            if (session_.longTermCount != 0 && ahead.state_.position == 0) request.longTermIndex = 0;
        }
        state_.remaining[layer] = counter.counts[layer];
        ExtendCounts(state_.remaining[layer], counter.PeriodOf(layer), config_.countingPeriods[layer]);
    }
    return true;
}

}  // namespace mmd::first
