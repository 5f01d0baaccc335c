#include "encode/newer/pictures/hevc_references.h"

#include <algorithm>

#include "encode/newer/pictures/hevc_layers.h"

namespace mmd {

uint32_t HevcReferences::Settings::MaxReferences() const {
    const uint32_t shortTerm = HevcLayers::Of(layers).shortTermPictures;
    return longTermSlots + (isInterface106 ? std::min(shortTerm, 2u) : shortTerm);
}

uint32_t HevcReferences::LayerAt(uint32_t position) const {
    return position == 0 ? 0 : HevcLayers::Of(settings_.layers).positions[position - 1].layer;
}

void HevcReferences::Release(int8_t& slot) {
    if (slot >= 0) state_.slots[static_cast<size_t>(slot)].isUsed = false;
    slot = -1;
}

void HevcReferences::ReleasePattern() {
    for (int8_t& slot : state_.pattern) Release(slot);
}

void HevcReferences::ReleaseLongTerm(uint32_t keptMask) {
    for (uint32_t i = 0; i < kMostLongTerm; ++i) {
        if ((keptMask >> i & 1) == 0) Release(state_.longTerm[i]);
    }
}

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

void HevcReferences::KeepLongTermMark(const Request& request) {
    if (request.type == Request::kOtherPredicted && request.keepAs &&
        *request.keepAs < settings_.longTermSlots) {
        state_.keepAs = request.keepAs;
    }
}

Status HevcReferences::Decide(const Request& request, Picture& picture) {
    picture = {};
    if (request.keepAs) {
        if (*request.keepAs >= settings_.longTermSlots || request.type == Request::kOtherPredicted) {
            return Status::NotSupported;
        }
        state_.keepAs = request.keepAs;
    }
    if (request.type == Request::kIdr) state_.schedule.Request();
    picture.kind = KindFor(request.type);
    if (request.longTermMask) {
        state_.usableLongTerm = *request.longTermMask;
        if (!settings_.keepsLongTerm) ReleaseLongTerm(state_.usableLongTerm);
        // The application counts on what is kept there, not on what an earlier mark would put in its place.
        const bool isCountedOn = state_.keepAs && !request.keepAs && state_.longTerm[*state_.keepAs] >= 0 &&
                                 (*request.longTermMask >> *state_.keepAs & 1) != 0;
        if (isCountedOn) state_.keepAs.reset();
        ReleasePattern();
    }

    const bool beganAtFirstLayer = LayerAt(state_.position) == 0;
    picture.startsPeriod = state_.schedule.IsDue(request.number);
    const bool refreshes = settings_.refresh.intraRefreshMode != 0 && !state_.schedule.IsRequested() &&
                           !state_.schedule.IsFirst();
    const bool isReference =
        LayerAt(state_.position) == 0 || LayerAt(state_.position) + 1 < state_.activeLayers;
    bool isKept = isReference;
    if (picture.startsPeriod && !refreshes) {
        // Behind another recording a stream that went on with its orders would be shown in a wrong one.
        const bool isIdr = state_.schedule.IsFirst() || state_.schedule.IsRequested() || request.hasNewSets ||
                           (settings_.idrInterval != 0 && state_.idrCounter == 0);
        picture.kind = 0;
        picture.type = isIdr ? HevcPictureType::Idr : HevcPictureType::Cra;
        BeginPattern(isIdr);
        isKept = true;  // also where a picture fell on that nobody would refer to
    } else {
        const bool isFirstLayer = LayerAt(state_.position) == 0;
        picture.type = isFirstLayer  ? HevcPictureType::TrailR
                       : isReference ? HevcPictureType::TsaR
                                     : HevcPictureType::TsaN;
    }
    picture.layer = LayerAt(state_.position);
    // Elsewhere an intra picture that falls on another layer leaves that to the next one of the first layer.
    if (settings_.isInterface106 ? picture.layer == 0 : beganAtFirstLayer)
        state_.activeLayers = std::clamp(request.activeLayers, 1u, settings_.layers);
    picture.orderCount = state_.anchorOrder + state_.position;

    ChooseReference(request, picture);
    ReleaseUnneeded(picture);
    ListLongTerm(picture);
    picture.slot = FreeSlot();
    state_.slots[picture.slot] = {.isUsed = isKept, .orderCount = picture.orderCount};
    if (isKept) Keep(picture);
    const bool isInFirstLayer = picture.layer == 0;
    if (const auto wave = state_.schedule.BeginningIntraRefresh();
        wave && isInFirstLayer && picture.kind != 0) {
        const auto orders = static_cast<uint32_t>(HevcLayers::Of(settings_.layers).positions.size());
        picture.recoveryOrderCount = (*wave - 1) * orders;
    }
    picture.refresh = state_.schedule.NextColumns(isInFirstLayer);
    state_.schedule.Advance(request.number, picture.startsPeriod, picture.type == HevcPictureType::Idr,
                            isInFirstLayer);
    Advance(picture);
    return Status::Ok;
}

/// The picture becomes the anchor of a new pattern, and nothing before it is needed any more.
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

void HevcReferences::ChooseReference(const Request& request, Picture& picture) {
    if (picture.type == HevcPictureType::Idr || picture.type == HevcPictureType::Cra) return;
    const HevcLayers::Position& position = HevcLayers::Of(settings_.layers).positions[state_.position - 1];
    const int8_t usual = state_.pattern[position.reference];
    if (usual >= 0) {
        // Decoders must not be told to keep what they don't have.
        const bool hasAnchor = state_.pattern[0] >= 0;
        picture.set = hasAnchor ? position.set : static_cast<uint32_t>(position.setWithoutAnchor);
        if (picture.kind != 0) picture.reference = static_cast<uint32_t>(usual);
        return;
    }
    if (picture.kind == 0) return;
    std::optional<uint32_t> latest;
    for (uint32_t i = 0; i < settings_.longTermSlots; ++i) {
        const int8_t slot = state_.longTerm[i];
        if (slot < 0 || (state_.usableLongTerm >> i & 1) == 0) continue;
        const uint32_t order = state_.slots[static_cast<size_t>(slot)].orderCount;
        if (latest && order < state_.slots[*picture.reference].orderCount) continue;
        latest = i;
        picture.reference = static_cast<uint32_t>(slot);
    }
    if (!latest) picture.kind = 0;
    if (request.longTermMask) picture.longTermReference = latest;
}

void HevcReferences::ReleaseUnneeded(const Picture& picture) {
    for (int8_t& slot : state_.pattern) {
        if (slot < 0) continue;
        const uint32_t distance = picture.orderCount - state_.slots[static_cast<size_t>(slot)].orderCount;
        const auto& sets = HevcLayers::Of(settings_.layers).sets;
        const bool isNeeded = picture.set && std::ranges::find(sets[*picture.set].distances, distance) !=
                                                 sets[*picture.set].distances.end();
        if (!isNeeded) Release(slot);
    }
}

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

void HevcReferences::Keep(Picture& picture) {
    const auto slot = static_cast<int8_t>(picture.slot);
    if (!state_.keepAs || picture.layer != 0) {
        state_.pattern[state_.position] = slot;
        return;
    }
    Release(state_.longTerm[*state_.keepAs]);
    state_.longTerm[*state_.keepAs] = slot;
    state_.usableLongTerm |= 1u << *state_.keepAs;
    picture.longTermIndex = state_.keepAs;
    state_.keepAs.reset();
}

void HevcReferences::Advance(const Picture& picture) {
    if (picture.startsPeriod) {
        if (picture.type == HevcPictureType::Idr) state_.idrCounter = 0;
        if (settings_.idrInterval != 0) state_.idrCounter = (state_.idrCounter + 1) % settings_.idrInterval;
    }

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
