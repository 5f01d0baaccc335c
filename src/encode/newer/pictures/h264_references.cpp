#include "encode/newer/pictures/h264_references.h"

#include <algorithm>
#include <span>
#include <utility>

namespace mmd {
namespace {

/// A position in the pattern of temporal layers. An IDR picture has position 0. The positions from 1 on
/// repeat, and for the next round, the last picture counts as the one at position 0.
struct PatternPosition {
    uint8_t layer;               ///< temporal layer
    uint8_t reference;           ///< position of the picture that it refers to
    uint8_t number, orderCount;  ///< frame_num and POC, relative to the picture at position 0
    bool isReference;            ///< other pictures refer to it
};

// Each row: layer, reference, number, orderCount, isReference.
constexpr PatternPosition kOneLayer[] = {{0, 0, 0, 0, true}, {0, 0, 1, 2, true}};
constexpr PatternPosition kTwoLayers[] = {{0, 0, 0, 0, true}, {1, 0, 1, 2, false}, {0, 0, 1, 4, true}};
constexpr PatternPosition kThreeLayers[] = {
    {0, 0, 0, 0, true}, {2, 0, 1, 2, false}, {1, 0, 1, 4, true}, {2, 2, 2, 6, false}, {0, 0, 2, 8, true}};
constexpr PatternPosition kFourLayers[] = {{0, 0, 0, 0, true},  {3, 0, 1, 2, false},  {2, 0, 1, 4, true},
                                           {3, 2, 2, 6, false}, {1, 0, 2, 8, true},   {3, 4, 3, 10, false},
                                           {2, 4, 3, 12, true}, {3, 6, 4, 14, false}, {0, 0, 4, 16, true}};

std::span<const PatternPosition> PatternOf(uint32_t layers) {
    constexpr std::array<std::span<const PatternPosition>, 4> kPatterns{kOneLayer, kTwoLayers, kThreeLayers,
                                                                        kFourLayers};
    return kPatterns[layers - 1];
}

/// The `PictureKind` for an `H264PictureRequest::Type`, unless the picture becomes an IDR picture.
uint32_t KindFor(uint32_t request) {
    switch (request) {
        case H264PictureRequest::kIntra: return PictureKind::Intra;
        case H264PictureRequest::kOtherPredicted:
        case H264PictureRequest::kOtherPredictedToo: return PictureKind::OtherPredicted;
        default: return PictureKind::Predicted;
    }
}

}  // namespace

H264Frames::H264Frames(const H264ReferenceSettings& settings, uint32_t activeLayers)
    : settings_(settings),
      layers_(std::clamp(activeLayers, 1u, settings.temporalLayers)),
      schedule_(settings.refresh),
      idrId_(settings.firstIdrId) {
    longTerm_.fill(kNone);
    held_.fill(kNone);
}

/// How many bits frame_num needs.
uint32_t H264Frames::FrameNumberBits(const H264ReferenceSettings& settings) {
    constexpr uint32_t kUsualBits = 4, kMostBits = 16;
    // With intra refresh, players that join the stream count frame numbers up to the end of the refresh, and
    // can't begin with number 0 unless it is an IDR picture: so numbers mustn't wrap around often. With
    // long-term references, decoders may lose many pictures, and still have to know the next number. And
    // references need different numbers, so there have to be more numbers than references.
    const bool needsMost = settings.refresh.intraRefreshMode != 0 || settings.longTermCount != 0 ||
                           settings.referenceFrames >= 1u << kUsualBits;
    return needsMost ? kMostBits : kUsualBits;
}

/// How many reconstructed frames the engine has to keep at once, the new one included.
uint32_t H264Frames::PlacesFor(const H264ReferenceSettings& settings) {
    // Short-term references that the pattern needs at once, by its number of layers, from 0 on.
    constexpr std::array<uint32_t, 5> kShortTerm{0, 1, 1, 2, 4};
    return settings.longTermCount + kShortTerm[settings.temporalLayers] + 1;
}

/// Frees a frame's place in the pool, and clears the reference to it.
void H264Frames::Release(int32_t& place) {
    if (place != kNone) stored_[static_cast<size_t>(place)].inUse = false;
    place = kNone;
}

/// Keeps the long-term index for the next frame if this one can't have it because of its kind.
void H264Frames::KeepLongTermMark(const H264PictureRequest& request) {
    if (!request.marksLongTerm || KindFor(request.type) != PictureKind::OtherPredicted) return;
    if (request.longTermIndex < longTermFilled_) longTermTarget_ = request.longTermIndex;
}

/// Finds a free place for the next frame in the engine's pool. `PlacesFor` has counted one for it.
uint32_t H264Frames::FindPlace() const {
    const std::span places = std::span(stored_).first(PlacesFor(settings_));
    const auto free = std::ranges::find(places, false, &Stored::inUse);
    return free == places.end() ? 0 : static_cast<uint32_t>(free - places.begin());
}

/// For an IDR picture: begins the pattern again, and frees all references.
void H264Frames::RestartPattern() {
    position_ = baseNumber_ = baseOrder_ = longTermFilled_ = shortTermCount_ = 0;
    for (int32_t& place : longTerm_) Release(place);
    for (int32_t& place : held_) Release(place);
    // The IDR picture itself becomes the first long-term reference, if the stream has any.
    longTermTarget_ = settings_.longTermCount != 0 ? std::optional(0u) : std::nullopt;
}

/// If an intra refresh begins with this frame, which is of the lowest layer: after how many frame numbers it
/// is complete. Empty if no refresh begins, or if frame_num can't count so far. `layers`: how many layers the
/// next frames have. If that changes before the end, players show some columns late, or wait too long.
std::optional<uint32_t> H264Frames::FindRecoveryPoint(uint32_t layers) const {
    const std::optional<uint32_t> refreshFrames = schedule_.BeginningIntraRefresh();
    if (!refreshFrames) return {};
    const uint32_t numbers = (*refreshFrames - 1) * PatternOf(layers).back().number;
    return numbers < 1u << FrameNumberBits(settings_) ? std::optional(numbers) : std::nullopt;
}

/// Chooses the long-term index for the next frame of the lowest layer, if it gets one. False if the
/// application asks for an index that doesn't exist, or for a frame that can't become a long-term reference.
bool H264Frames::ChooseLongTermIndex(const H264PictureRequest& request) {
    if (longTermFilled_ < settings_.longTermCount) {
        longTermTarget_ = longTermFilled_;  // frames fill unused indices without a request
    } else if (request.marksLongTerm) {
        if (request.longTermIndex >= settings_.longTermCount) return false;
        longTermTarget_ = request.longTermIndex;
    }
    return !request.marksLongTerm || KindFor(request.type) != PictureKind::OtherPredicted;
}

/// Decides about the next frame: type, position in the pattern, reference, and whether decoders keep it. The
/// request's `frameNumber` is the application's own, that of the slice is frame_num.
std::optional<H264Picture> H264Frames::Next(const H264PictureRequest& request) {
    // The number of active layers can change where the pattern has a picture of the lowest layer.
    const uint32_t wantedLayers = std::clamp(request.activeLayers, 1u, settings_.temporalLayers);
    const bool changesLayers = wantedLayers != layers_ && PatternOf(layers_)[position_].layer == 0;
    if (!ChooseLongTermIndex(request)) return {};

    H264Picture picture;
    picture.type = KindFor(request.type);
    picture.isFirst = schedule_.IsFirst();
    picture.place = FindPlace();
    if (request.type == H264PictureRequest::kIdr) schedule_.Request();
    if (request.dropsReferences) DropReferences(request);

    // Is it an IDR picture? With intra refresh, only the first picture and requested ones are.
    picture.startsRefresh = schedule_.BeginPicture(request.frameNumber);
    const bool hasIntraRefresh = settings_.refresh.intraRefreshMode != RefreshSchedule::kNone;
    H264SliceHeader& slice = picture.slice;
    slice.isIdr =
        picture.startsRefresh && (!hasIntraRefresh || schedule_.IsRequested() || schedule_.IsFirst());
    if (slice.isIdr) {
        picture.type = PictureKind::Intra;
        picture.isRequestedIdr = request.type == H264PictureRequest::kIdr;
        RestartPattern();
    }

    // Follow the pattern, and find the reference.
    const PatternPosition& position = PatternOf(layers_)[position_];
    picture.temporalLayer = position.layer;
    slice.isReference = position.isReference;
    slice.frameNumber = baseNumber_ + position.number;
    slice.orderCount = baseOrder_ + position.orderCount;
    slice.idrId = idrId_;
    if (picture.type != PictureKind::Intra) FindReference(picture);
    slice.isIntra = picture.type == PictureKind::Intra;
    stored_[picture.place] = {
        .type = picture.type, .frameNumber = slice.frameNumber, .orderCount = slice.orderCount};
    if (position.isReference) KeepAsReference(picture);

    // Go on with the intra refresh.
    const bool isInFirstLayer = position.layer == 0;
    if (isInFirstLayer && !slice.isIdr)
        picture.recoveryFrameCount = FindRecoveryPoint(changesLayers ? wantedLayers : layers_);
    picture.refresh = schedule_.NextColumns(isInFirstLayer);
    schedule_.EndPicture(request.frameNumber, picture.startsRefresh, slice.isIdr, isInFirstLayer);
    Advance(picture);
    // Change the layers last, as this picture still belongs to the old pattern.
    if (changesLayers) layers_ = wantedLayers;
    return picture;
}

/// Drops the references that the application doesn't want any more: all short-term ones, and long-term ones
/// without a bit in its mask. With `keepsLongTerm`, the latter are kept, as it may allow them again.
void H264Frames::DropReferences(const H264PictureRequest& request) {
    allowedLongTerm_ = request.longTermMask;
    for (uint32_t i = 0; i < settings_.longTermCount && !settings_.keepsLongTerm; ++i) {
        if ((allowedLongTerm_ >> i & 1) == 0) Release(longTerm_[i]);
    }
    // If an earlier request for a long-term index still waits for a frame, that frame must not replace a
    // reference that the application has just allowed.
    const bool replacesAllowed = longTermTarget_ && !request.marksLongTerm &&
                                 longTerm_[*longTermTarget_] != kNone &&
                                 (allowedLongTerm_ >> *longTermTarget_ & 1) != 0;
    if (replacesAllowed) longTermTarget_.reset();
    for (int32_t& place : held_) Release(place);
}

/// Chooses what a predicted frame refers to: the short-term reference that the pattern of temporal layers
/// names by its position (`held_` has their places), or else the latest long-term reference that the
/// application allows. Without any, the frame becomes an intra picture.
void H264Frames::FindReference(H264Picture& picture) {
    const std::span pattern = PatternOf(layers_);
    const PatternPosition& position = pattern[position_];
    int32_t place = held_[position.reference];
    if (place != kNone) {
        // abs_diff_pic_num_minus1
        picture.slice.shortTermReference = position.number - pattern[position.reference].number - 1u;
    } else {
        for (uint32_t i = 0; i < settings_.longTermCount; ++i) {
            if (longTerm_[i] == kNone || (allowedLongTerm_ >> i & 1) == 0) continue;
            const auto orderOf = [this](int32_t at) { return stored_[static_cast<size_t>(at)].orderCount; };
            if (place != kNone && orderOf(longTerm_[i]) < orderOf(place)) continue;
            place = longTerm_[i];
            picture.usedLongTerm = 1u << i;
            picture.slice.longTermReference = i;
        }
    }
    if (place == kNone) {
        picture.type = PictureKind::Intra;
        return;
    }
    const Stored& reference = stored_[static_cast<size_t>(place)];
    picture.reference = {.place = place,
                         .type = reference.type,
                         .isLongTerm = reference.longTermIndex != kNone,
                         .orderCount = reference.orderCount};
}

/// Keeps the frame as a reference: a long-term one if one is wanted and the frame is of the lowest layer,
/// else a short-term one for its position in the pattern. Also follows which frames decoders keep.
void H264Frames::KeepAsReference(H264Picture& picture) {
    stored_[picture.place].inUse = true;
    if (longTermTarget_ && picture.temporalLayer == 0)
        return KeepAsLongTerm(picture, *std::exchange(longTermTarget_, std::nullopt));
    held_[position_] = static_cast<int32_t>(picture.place);
    // Decoders drop the oldest short-term reference (sliding window).
    if (shortTermCount_ != 0 && DecodersAreFull()) {
        std::shift_left(shortTerm_.begin(), shortTerm_.begin() + shortTermCount_, 1);
        --shortTermCount_;
    }
    shortTerm_[shortTermCount_++] = picture.slice.frameNumber;
}

/// Keeps the frame as the long-term reference `index`, instead of the one that had the index before.
void H264Frames::KeepAsLongTerm(H264Picture& picture, uint32_t index) {
    const auto place = static_cast<int32_t>(picture.place);
    if (longTerm_[index] != place) Release(longTerm_[index]);
    longTerm_[index] = place;
    allowedLongTerm_ |= 1u << index;
    stored_[picture.place].longTermIndex = picture.longTermIndex = static_cast<int32_t>(index);

    H264SliceHeader& slice = picture.slice;
    slice.longTermIndex = index;
    // Signalled with each long-term reference, as decoders may have lost the picture that signalled it first.
    slice.longTermLimit = settings_.longTermCount;
    DropShortTermReference(slice);
    if (longTermFilled_ < settings_.longTermCount) ++longTermFilled_;
}

/// Has decoders drop a short-term reference to make space for a new long-term one, which they don't do
/// automatically. The pattern doesn't need the dropped one any more. This is also done if the new long-term
/// reference replaces another, as a decoder may have lost that.
void H264Frames::DropShortTermReference(H264SliceHeader& slice) {
    if (shortTermCount_ == 0) return;
    // Drop the latest one, as decoders drop the oldest on their own. But drop the oldest if its frame_num
    // might soon be used again. The limit is far below 2^16, as each picture can drop only one.
    constexpr uint32_t kMostAge = 100;
    const bool isOld = slice.frameNumber - shortTerm_[0] >= kMostAge;
    --shortTermCount_;
    const uint32_t number = shortTerm_[isOld ? 0 : shortTermCount_];
    if (isOld) std::shift_left(shortTerm_.begin(), shortTerm_.begin() + shortTermCount_ + 1, 1);
    slice.forgotten = slice.frameNumber - number - 1;
}

/// Moves on to the next position of the pattern. After the last one, that picture counts as the one at
/// position 0, and the other short-term references are freed.
void H264Frames::Advance(const H264Picture& picture) {
    if (picture.slice.isIdr) ++idrId_;
    const size_t last = PatternOf(layers_).size() - 1;
    if (position_ == last) {
        for (size_t i = 0; i < last; ++i) Release(held_[i]);
        held_[0] = std::exchange(held_[last], kNone);
        baseNumber_ = picture.slice.frameNumber;
        baseOrder_ = picture.slice.orderCount;
        position_ = 1;
    } else {
        ++position_;
    }
}

/// Decides whether the field is an IDR picture, and counts the fields before it, including missing ones.
bool H264Fields::BeginField(const H264PictureRequest& request) {
    // Is an IDR picture due, by the period, or because the application or a restart needs it?
    const bool isPeriodOver = settings_.refresh.byPictureNumber
                                  ? request.frameNumber - lastIdrNumber_ >= settings_.refresh.numberPeriod
                                  : settings_.refresh.period != 0 && periodPosition_ == 0;
    isIdrRequested_ |= request.type == H264PictureRequest::kIdr;
    isIdrDue_ |= pictures_ == 0 || isPeriodOver || isIdrRequested_;
    // Does the field begin a frame? Usually it does if the last frame has both fields, or already one of this
    // parity, as applications may leave out a second field. If an IDR picture is due, a field of the parity
    // with which frames begin starts a new frame in any case, unless its frame began with the last IDR field.
    if (firstField_ == H264SliceHeader::Field::None) firstField_ = request.field;
    const Stored last = stored_[(place_ + kPlaces - 1) % kPlaces];
    const bool isOfLastIdr = last.isIdr && last.givenNumber == request.frameNumber;
    const bool beginsIdrFrame = isIdrDue_ && request.field == firstField_ && !isOfLastIdr;
    const bool isSecond = lacksSecond_ && request.field != last.field && !beginsIdrFrame;
    lacksSecond_ = !isSecond;
    // Only the first field of a frame can be an IDR picture. If that field was lost, the second has to be
    // one. Decoders take it for a frame of its own, so the next frame gets another IDR picture.
    const bool isIdr = isIdrDue_ && (!isSecond || pictures_ == 0);
    if (isIdr) {
        isIdrDue_ = isSecond;
        stored_ = {};
        place_ = fields_ = 0;
    } else if (!isSecond) {
        fields_ += fields_ % 2;  // count the second field that the last frame may lack
    } else if (last.isIdr) {
        isIdrDue_ = false;  // this field only repeats the request that the first field has met
    }
    return isIdr;
}

/// Decides about the next field: whether it is an IDR picture, and what it refers to.
std::optional<H264Picture> H264Fields::Next(const H264PictureRequest& request) {
    const bool isIdr = BeginField(request);
    H264Picture picture;
    picture.type = isIdr ? uint32_t{PictureKind::Intra} : KindFor(request.type);
    picture.place = place_;
    picture.usedLongTerm = 0xFFFF;  // what applications get for fields, which have no long-term references
    picture.isFirst = pictures_ == 0;
    picture.startsRefresh = isIdr;
    picture.isRequestedIdr = isIdr && isIdrRequested_;
    isIdrRequested_ = isIdrRequested_ && isIdrDue_;
    H264SliceHeader& slice = picture.slice;
    slice.isIdr = isIdr;
    slice.field = request.field;
    slice.frameNumber = fields_ / 2;
    slice.idrId = idrId_;
    slice.orderCount = fields_;
    if (picture.type != PictureKind::Intra) FindReference(picture);
    slice.isIntra = picture.type == PictureKind::Intra;
    stored_[place_] = {.type = picture.type,
                       .field = request.field,
                       .isIdr = isIdr,
                       .orderCount = fields_,
                       .givenNumber = request.frameNumber};

    if (isIdr) ++idrId_;
    if (isIdr && settings_.refresh.byPictureNumber) lastIdrNumber_ = request.frameNumber;
    if (!settings_.refresh.byPictureNumber && settings_.refresh.period != 0)
        periodPosition_ = (periodPosition_ + 1) % settings_.refresh.period;
    ++pictures_;
    ++fields_;
    place_ = (place_ + 1) % kPlaces;
    return picture;
}

/// Finds the field of the same parity in the last frame. The second field of an IDR frame refers to the first
/// instead. A field without a reference becomes an intra picture.
void H264Fields::FindReference(H264Picture& picture) const {
    const auto isWanted = [&](const Stored& stored) {
        const uint32_t framesAgo = fields_ / 2 - stored.orderCount / 2;
        return stored.field == picture.slice.field && framesAgo <= 1;
    };
    const bool isSecondOfIdr = fields_ == 1;
    const auto from = isSecondOfIdr ? stored_.begin() : std::ranges::find_if(stored_, isWanted);
    if (from == stored_.end()) {
        picture.type = PictureKind::Intra;
        return;
    }
    picture.reference = {.place = static_cast<int32_t>(from - stored_.begin()),
                         .type = from->type,
                         .field = from->field,
                         .orderCount = from->orderCount};
}

}  // namespace mmd
