#include "encode/newer/pictures/hevc_references.h"

#include <algorithm>

namespace mmd {

HevcReferences::HevcReferences(const HevcReferenceSettings& settings)
    : settings_(settings),
      activeLayers_(std::clamp(settings.activeLayers, 1u, settings.layers)),
      schedule_(settings.refresh) {
    longTerm_.fill(kNone);
    pattern_.fill(kNone);
}

/// Interface 106 never keeps more than two short-term references, also with four layers.
uint32_t HevcReferenceSettings::MaxReferences() const {
    const uint32_t shortTerm = HevcLayers::Of(layers).shortTermPictures;
    return longTermSlots + (isInterface106 ? std::min(shortTerm, 2u) : shortTerm);
}

/// Pictures from one anchor of the pattern to the next, if all temporal layers are active.
uint32_t HevcReferences::PatternLength() const {
    return static_cast<uint32_t>(HevcLayers::Of(settings_.layers).positions.size());
}

/// The temporal layer of a position in the pattern. Position 0 is the anchor.
uint32_t HevcReferences::LayerAt(uint32_t position) const {
    return position == 0 ? 0 : HevcLayers::Of(settings_.layers).positions[position - 1].layer;
}

/// Frees a slot, and clears the reference to it.
void HevcReferences::Release(int8_t& slot) {
    if (slot >= 0) slots_[static_cast<size_t>(slot)].isUsed = false;
    slot = kNone;
}

void HevcReferences::ReleasePattern() {
    for (int8_t& slot : pattern_) Release(slot);
}

/// Frees the long-term references without a bit in `keptMask`.
void HevcReferences::ReleaseLongTerm(uint32_t keptMask) {
    for (uint32_t i = 0; i < kMostHevcLongTerm; ++i) {
        if ((keptMask >> i & 1) == 0) Release(longTerm_[i]);
    }
}

/// The `PictureKind` for a request's `type`. Random access points are intra pictures, whatever this returns.
uint32_t HevcReferences::KindFor(uint32_t request) const {
    if (request == HevcPictureRequest::kIntra) return PictureKind::Intra;
    const bool isOtherPredicted = request == HevcPictureRequest::kOtherPredicted && !settings_.isInterface106;
    return isOtherPredicted ? PictureKind::OtherPredicted : PictureKind::Predicted;
}

/// Remembers the long-term index for the next picture if this one can't have it because of its kind.
void HevcReferences::KeepLongTermMark(const HevcPictureRequest& request) {
    if (request.type == HevcPictureRequest::kOtherPredicted && request.keepAs &&
        *request.keepAs < settings_.longTermSlots) {
        keepAs_ = request.keepAs;
    }
}

/// Takes over what the application asks of this picture and later ones: a long-term index, an IDR picture,
/// and which long-term references they may use.
Status HevcReferences::TakeRequest(const HevcPictureRequest& request) {
    if (request.keepAs) {
        if (*request.keepAs >= settings_.longTermSlots ||
            request.type == HevcPictureRequest::kOtherPredicted) {
            return Status::NotSupported;
        }
        keepAs_ = request.keepAs;
    }
    if (request.type == HevcPictureRequest::kIdr) schedule_.Request();
    if (!request.longTermMask) return Status::Ok;
    allowedLongTerm_ = *request.longTermMask;
    if (!settings_.keepsLongTerm) ReleaseLongTerm(allowedLongTerm_);
    // If an earlier request for a long-term index still waits for a picture, that picture must not replace a
    // reference that the application has just allowed.
    const bool replacesAllowed =
        keepAs_ && !request.keepAs && longTerm_[*keepAs_] >= 0 && (allowedLongTerm_ >> *keepAs_ & 1) != 0;
    if (replacesAllowed) keepAs_.reset();
    ReleasePattern();  // so that pictures refer to long-term references
    return Status::Ok;
}

/// Chooses the picture's type: a random access point where a refresh begins, else that of its position in the
/// pattern. Returns whether decoders keep the picture.
bool HevcReferences::ChooseType(const HevcPictureRequest& request, HevcPicture& picture) {
    // Intra refresh replaces random access points, except the first picture and requested ones.
    const bool isRequired = schedule_.IsFirst() || schedule_.IsRequested();
    const bool hasIntraRefresh = settings_.refresh.intraRefreshMode != RefreshSchedule::kNone;
    if (picture.startsRefresh && (isRequired || !hasIntraRefresh)) {
        // The first picture has to be an IDR picture: if a file has another recording before this one, the
        // POC mustn't continue, or pictures would be shown in the wrong order.
        const bool isIdr =
            isRequired || request.hasNewSets || (settings_.idrInterval != 0 && idrCounter_ == 0);
        picture.kind = PictureKind::Intra;
        picture.type = isIdr ? HevcPictureType::Idr : HevcPictureType::Cra;
        BeginPattern(isIdr);
        return true;
    }
    const uint32_t layer = LayerAt(position_);
    const bool isReference = layer == 0 || layer + 1 < activeLayers_;
    picture.type = layer == 0    ? HevcPictureType::TrailR
                   : isReference ? HevcPictureType::TsaR
                                 : HevcPictureType::TsaN;
    return isReference;
}

/// Decides about the next picture: type, position in the pattern, reference, and whether decoders keep it.
Status HevcReferences::Decide(const HevcPictureRequest& request, HevcPicture& picture) {
    picture = {};
    if (const Status status = TakeRequest(request); status != Status::Ok) return status;
    picture.kind = KindFor(request.type);

    const bool isLowestInPattern = LayerAt(position_) == 0;  // before `ChooseType`
    picture.isFirst = schedule_.IsFirst();
    picture.startsRefresh = schedule_.BeginPicture(request.number);
    const bool isKept = ChooseType(request, picture);  // a random access point also changes the position
    picture.layer = LayerAt(position_);
    const bool isInFirstLayer = picture.layer == 0;  // after `ChooseType`
    // The number of active layers changes with a picture of layer 0. Through interface 106 that may
    // be a random access point that has replaced a picture of another layer.
    const bool mayChangeLayers = settings_.isInterface106 ? isInFirstLayer : isLowestInPattern;
    if (mayChangeLayers) activeLayers_ = std::clamp(request.activeLayers, 1u, settings_.layers);
    picture.orderCount = anchorOrder_ + position_;

    // Find the reference, keep what later pictures need, and free the rest.
    ChooseReference(request, picture);
    ReleaseUnneeded(picture);
    ListLongTerm(picture);
    picture.slot = FreeSlot();
    slots_[picture.slot] = {.isUsed = isKept, .orderCount = picture.orderCount};
    if (isKept) Keep(picture);
    // If an intra refresh begins here, work out when it is complete. Its pictures are one pattern apart.
    const std::optional<uint32_t> refreshPictures = schedule_.BeginningIntraRefresh();
    if (refreshPictures && isInFirstLayer && picture.kind != PictureKind::Intra)
        picture.recoveryOrderCount = (*refreshPictures - 1) * PatternLength();
    picture.refresh = schedule_.NextColumns(isInFirstLayer);
    schedule_.EndPicture(request.number, picture.startsRefresh, picture.type == HevcPictureType::Idr,
                         isInFirstLayer);
    Advance(picture);
    return Status::Ok;
}

/// Makes a random access point the anchor of a new pattern, and frees all references. The POC continues,
/// except with IDR pictures.
void HevcReferences::BeginPattern(bool isIdr) {
    ReleaseLongTerm(0);
    ReleasePattern();
    // Interface 106 continues with the next POC, the others with that of the next anchor.
    anchorOrder_ += settings_.isInterface106 ? position_ : PatternLength();
    if (isIdr) anchorOrder_ = 0;
    position_ = 0;
}

/// Chooses what a predicted picture refers to: the picture that the pattern names, or else the latest
/// long-term reference that the application allows. Without any it becomes an intra picture.
void HevcReferences::ChooseReference(const HevcPictureRequest& request, HevcPicture& picture) {
    if (picture.type == HevcPictureType::Idr || picture.type == HevcPictureType::Cra) return;
    const HevcLayers::Position& position = HevcLayers::Of(settings_.layers).positions[position_ - 1];
    const int8_t ofPattern = pattern_[position.reference];
    if (ofPattern >= 0) {
        // The reference picture set must not have the anchor if decoders don't keep that any more.
        const bool hasAnchor = pattern_[0] >= 0;
        picture.referenceSet = hasAnchor ? position.set : static_cast<uint32_t>(position.setWithoutAnchor);
        if (picture.kind != PictureKind::Intra) picture.reference = static_cast<uint32_t>(ofPattern);
        return;
    }
    if (picture.kind == PictureKind::Intra) return;
    std::optional<uint32_t> latest;
    for (uint32_t i = 0; i < settings_.longTermSlots; ++i) {
        const int8_t slot = longTerm_[i];
        if (slot < 0 || (allowedLongTerm_ >> i & 1) == 0) continue;
        const uint32_t order = slots_[static_cast<size_t>(slot)].orderCount;
        if (latest && order < slots_[*picture.reference].orderCount) continue;
        latest = i;
        picture.reference = static_cast<uint32_t>(slot);
    }
    if (!latest) picture.kind = PictureKind::Intra;
    if (request.longTermMask) picture.longTermReference = latest;  // for applications that choose references
}

/// Frees the pattern's pictures that aren't in this picture's reference picture set, as decoders drop them.
void HevcReferences::ReleaseUnneeded(const HevcPicture& picture) {
    if (!picture.referenceSet) return ReleasePattern();
    const auto& kept = HevcLayers::Of(settings_.layers).sets[*picture.referenceSet].distances;
    for (int8_t& slot : pattern_) {
        if (slot < 0) continue;
        const uint32_t distance = picture.orderCount - slots_[static_cast<size_t>(slot)].orderCount;
        if (std::ranges::find(kept, distance) == kept.end()) Release(slot);
    }
}

/// Lists all long-term references for the slice header, by descending POC.
void HevcReferences::ListLongTerm(HevcPicture& picture) const {
    for (const int8_t slot : longTerm_) {
        if (slot < 0) continue;
        picture.longTerm[picture.longTermCount++] = {slots_[static_cast<size_t>(slot)].orderCount,
                                                     picture.reference == static_cast<uint32_t>(slot)};
    }
    std::ranges::sort(std::span(picture.longTerm).first(picture.longTermCount), std::ranges::greater(),
                      &HevcSliceHeader::LongTerm::orderCount);
}

uint32_t HevcReferences::FreeSlot() const {
    const auto free = std::ranges::find(slots_, false, &Slot::isUsed);
    return static_cast<uint32_t>(free - slots_.begin());
}

/// Keeps the picture as a reference: a long-term one if one is wanted and the picture is of the lowest layer,
/// else a short-term one for its position in the pattern.
void HevcReferences::Keep(HevcPicture& picture) {
    const auto slot = static_cast<int8_t>(picture.slot);
    if (!keepAs_ || picture.layer != 0) {
        pattern_[position_] = slot;
        return;
    }
    Release(longTerm_[*keepAs_]);
    longTerm_[*keepAs_] = slot;
    allowedLongTerm_ |= 1u << *keepAs_;
    picture.longTermIndex = keepAs_;
    keepAs_.reset();
}

/// Moves on to the next position of an active layer.
void HevcReferences::Advance(const HevcPicture& picture) {
    // Count the periodic intra pictures, of which each `idrInterval`th is an IDR picture.
    if (picture.startsRefresh) {
        if (picture.type == HevcPictureType::Idr) idrCounter_ = 0;
        if (settings_.idrInterval != 0) idrCounter_ = (idrCounter_ + 1) % settings_.idrInterval;
    }

    // The last picture of a pattern is the anchor of the next.
    const size_t last = PatternLength();
    if (position_ == last) {
        for (size_t i = 0; i < last; ++i) Release(pattern_[i]);
        std::swap(pattern_[0], pattern_[last]);
        anchorOrder_ = picture.orderCount;
        position_ = 0;
    }
    do {
        ++position_;
    } while (LayerAt(position_) >= activeLayers_);
}

}  // namespace mmd
