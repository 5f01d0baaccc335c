#include "encode/newer/pictures/hevc_references.h"

#include <algorithm>

#include "encode/newer/pictures/hevc_layers.h"

namespace mmd {

uint32_t HevcReferences::Settings::MaxReferences() const {
    const uint32_t shortTerm = HevcLayers::Of(layers).shortTermPictures;
    return longTermSlots + (isInterface106 ? std::min(shortTerm, 2u) : shortTerm);
}

/// The temporal layer of a position in the pattern.
uint32_t HevcReferences::LayerAt(uint32_t position) const {
    return position == 0 ? 0 : HevcLayers::Of(settings_.layers).positions[position - 1].layer;
}

/// Frees a slot, and clears the reference to it.
void HevcReferences::Release(int8_t& slot) {
    if (slot >= 0) state_.slots[static_cast<size_t>(slot)].isUsed = false;
    slot = -1;
}

void HevcReferences::ReleasePattern() {
    for (int8_t& slot : state_.pattern) Release(slot);
}

/// Frees the long-term references without a bit in `keptMask`.
void HevcReferences::ReleaseLongTerm(uint32_t keptMask) {
    for (uint32_t i = 0; i < kMostLongTerm; ++i) {
        if ((keptMask >> i & 1) == 0) Release(state_.longTerm[i]);
    }
}

/// The kind for a `Request::Type`, except at random access points. Interface 106 has one way of prediction.
uint32_t HevcReferences::KindFor(uint32_t request) const {
    switch (request) {
        case Request::kIdr:
            return settings_.isInterface106 ? 0 : 1;
        case Request::kIntra:
            return 0;
        case Request::kOtherPredicted:
            return settings_.isInterface106 ? 1 : 2;
        default:
            return 1;
    }
}

/// Remembers the long-term index for the next picture if this one can't have it because of its kind.
void HevcReferences::KeepLongTermMark(const Request& request) {
    if (request.type == Request::kOtherPredicted && request.keepAs &&
        *request.keepAs < settings_.longTermSlots) {
        state_.keepAs = request.keepAs;
    }
}

/// Takes over what the application asks of this picture and later ones: a long-term index, an IDR picture,
/// and which long-term references they may use.
Status HevcReferences::TakeRequest(const Request& request) {
    if (request.keepAs) {
        if (*request.keepAs >= settings_.longTermSlots || request.type == Request::kOtherPredicted) {
            return Status::NotSupported;
        }
        state_.keepAs = request.keepAs;
    }
    if (request.type == Request::kIdr) state_.schedule.Request();
    if (!request.longTermMask) return Status::Ok;
    state_.allowedLongTerm = *request.longTermMask;
    if (!settings_.keepsLongTerm) ReleaseLongTerm(state_.allowedLongTerm);
    // A mark that still waits for a picture must not replace a reference that was just allowed.
    const bool isCountedOn = state_.keepAs && !request.keepAs && state_.longTerm[*state_.keepAs] >= 0 &&
                             (*request.longTermMask >> *state_.keepAs & 1) != 0;
    if (isCountedOn) state_.keepAs.reset();
    ReleasePattern();
    return Status::Ok;
}

/// Chooses the picture's type: a random access point where a refresh begins, else that of its position in the
/// pattern. Returns whether decoders keep the picture.
bool HevcReferences::ChooseType(const Request& request, Picture& picture) {
    const uint32_t layer = LayerAt(state_.position);
    const bool refreshes = settings_.refresh.intraRefreshMode != 0 && !state_.schedule.IsRequested() &&
                           !state_.schedule.IsFirst();
    if (picture.startsRefresh && !refreshes) {
        // The first picture has to be an IDR picture: if a file has another recording before this one, the
        // POC mustn't continue, or pictures would be shown in the wrong order.
        const bool isIdr = state_.schedule.IsFirst() || state_.schedule.IsRequested() || request.hasNewSets ||
                           (settings_.idrInterval != 0 && state_.idrCounter == 0);
        picture.kind = 0;
        picture.type = isIdr ? HevcPictureType::Idr : HevcPictureType::Cra;
        BeginPattern(isIdr);
        return true;
    }
    const bool isReference = layer == 0 || layer + 1 < state_.activeLayers;
    picture.type = layer == 0    ? HevcPictureType::TrailR
                   : isReference ? HevcPictureType::TsaR
                                 : HevcPictureType::TsaN;
    return isReference;
}

/// Decides about the next picture: type, position in the pattern, reference, and whether decoders keep it.
Status HevcReferences::Decide(const Request& request, Picture& picture) {
    picture = {};
    if (const Status status = TakeRequest(request); status != Status::Ok) return status;
    picture.kind = KindFor(request.type);

    const bool wasAtLowestLayer = LayerAt(state_.position) == 0;
    picture.startsRefresh = state_.schedule.IsDue(request.number);
    const bool isKept = ChooseType(request, picture);
    picture.layer = LayerAt(state_.position);
    // The number of active layers changes with a picture of the lowest layer. Through interface 106 that may
    // be a random access point that has replaced a picture of another layer.
    if (settings_.isInterface106 ? picture.layer == 0 : wasAtLowestLayer)
        state_.activeLayers = std::clamp(request.activeLayers, 1u, settings_.layers);
    picture.orderCount = state_.anchorOrder + state_.position;

    // Find the reference, keep what later pictures need, and free the rest.
    ChooseReference(request, picture);
    ReleaseUnneeded(picture);
    ListLongTerm(picture);
    picture.slot = FreeSlot();
    state_.slots[picture.slot] = {.isUsed = isKept, .orderCount = picture.orderCount};
    if (isKept) Keep(picture);
    // If an intra refresh begins here, work out when it is complete.
    const bool isInFirstLayer = picture.layer == 0;
    if (const auto wave = state_.schedule.BeginningIntraRefresh();
        wave && isInFirstLayer && picture.kind != 0) {
        const auto orders = static_cast<uint32_t>(HevcLayers::Of(settings_.layers).positions.size());
        picture.recoveryOrderCount = (*wave - 1) * orders;
    }
    picture.refresh = state_.schedule.NextColumns(isInFirstLayer);
    state_.schedule.Advance(request.number, picture.startsRefresh, picture.type == HevcPictureType::Idr,
                            isInFirstLayer);
    Advance(picture);
    return Status::Ok;
}

/// Makes a random access point the anchor of a new pattern, and frees all references. The POC continues,
/// except with IDR pictures.
void HevcReferences::BeginPattern(bool isIdr) {
    ReleaseLongTerm(0);
    ReleasePattern();
    const auto patternLength = static_cast<uint32_t>(HevcLayers::Of(settings_.layers).positions.size());
    if (isIdr) {
        state_.anchorOrder = 0;
    } else {
        state_.anchorOrder += settings_.isInterface106 ? state_.position : patternLength;
    }
    state_.position = 0;
}

/// Chooses what a predicted picture refers to: the picture that the pattern names, or else the latest
/// long-term reference that the application allows. Without any it becomes an intra picture.
void HevcReferences::ChooseReference(const Request& request, Picture& picture) {
    if (picture.type == HevcPictureType::Idr || picture.type == HevcPictureType::Cra) return;
    const HevcLayers::Position& position = HevcLayers::Of(settings_.layers).positions[state_.position - 1];
    const int8_t usual = state_.pattern[position.reference];
    if (usual >= 0) {
        // The reference picture set must not have a picture that decoders don't have.
        const bool hasAnchor = state_.pattern[0] >= 0;
        picture.referenceSet = hasAnchor ? position.set : static_cast<uint32_t>(position.setWithoutAnchor);
        if (picture.kind != 0) picture.reference = static_cast<uint32_t>(usual);
        return;
    }
    if (picture.kind == 0) return;
    std::optional<uint32_t> latest;
    for (uint32_t i = 0; i < settings_.longTermSlots; ++i) {
        const int8_t slot = state_.longTerm[i];
        if (slot < 0 || (state_.allowedLongTerm >> i & 1) == 0) continue;
        const uint32_t order = state_.slots[static_cast<size_t>(slot)].orderCount;
        if (latest && order < state_.slots[*picture.reference].orderCount) continue;
        latest = i;
        picture.reference = static_cast<uint32_t>(slot);
    }
    if (!latest) picture.kind = 0;                                 // intra
    if (request.longTermMask) picture.longTermReference = latest;  // for applications that choose references
}

/// Frees the pattern's pictures that aren't in this picture's reference picture set, as decoders drop them.
void HevcReferences::ReleaseUnneeded(const Picture& picture) {
    for (int8_t& slot : state_.pattern) {
        if (slot < 0) continue;
        const uint32_t distance = picture.orderCount - state_.slots[static_cast<size_t>(slot)].orderCount;
        const auto& sets = HevcLayers::Of(settings_.layers).sets;
        const bool isNeeded =
            picture.referenceSet && std::ranges::find(sets[*picture.referenceSet].distances, distance) !=
                                        sets[*picture.referenceSet].distances.end();
        if (!isNeeded) Release(slot);
    }
}

/// Lists all long-term references for the slice header, by descending POC.
void HevcReferences::ListLongTerm(Picture& picture) const {
    for (const int8_t slot : state_.longTerm) {
        if (slot < 0) continue;
        picture.longTerm[picture.longTermCount++] = {state_.slots[static_cast<size_t>(slot)].orderCount,
                                                     picture.reference == static_cast<uint32_t>(slot)};
    }
    std::ranges::sort(std::span(picture.longTerm).first(picture.longTermCount), std::ranges::greater(),
                      &HevcSliceHeader::LongTerm::orderCount);
}

uint32_t HevcReferences::FreeSlot() const {
    const auto free = std::ranges::find(state_.slots, false, &State::Slot::isUsed);
    return static_cast<uint32_t>(free - state_.slots.begin());
}

/// Keeps the picture as a reference: a long-term one if one is wanted and the picture is of the lowest layer,
/// else a short-term one for its position in the pattern.
void HevcReferences::Keep(Picture& picture) {
    const auto slot = static_cast<int8_t>(picture.slot);
    if (!state_.keepAs || picture.layer != 0) {
        state_.pattern[state_.position] = slot;
        return;
    }
    Release(state_.longTerm[*state_.keepAs]);
    state_.longTerm[*state_.keepAs] = slot;
    state_.allowedLongTerm |= 1u << *state_.keepAs;
    picture.longTermIndex = state_.keepAs;
    state_.keepAs.reset();
}

/// Moves on to the next position of an active layer.
void HevcReferences::Advance(const Picture& picture) {
    if (picture.startsRefresh) {
        if (picture.type == HevcPictureType::Idr) state_.idrCounter = 0;
        if (settings_.idrInterval != 0) state_.idrCounter = (state_.idrCounter + 1) % settings_.idrInterval;
    }

    // The last picture of a pattern is the anchor of the next.
    const size_t last = HevcLayers::Of(settings_.layers).positions.size();
    if (state_.position == last) {
        for (size_t i = 0; i < last; ++i) Release(state_.pattern[i]);
        std::swap(state_.pattern[0], state_.pattern[last]);
        state_.anchorOrder = picture.orderCount;
        state_.position = 0;
    }
    do {
        ++state_.position;
    } while (LayerAt(state_.position) >= state_.activeLayers);
}

}  // namespace mmd
