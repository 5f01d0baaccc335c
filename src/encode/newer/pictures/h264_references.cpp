#include "encode/newer/pictures/h264_references.h"

#include <algorithm>
#include <span>
#include <utility>

namespace mmd {
namespace {

/// A picture in the pattern of the temporal layers. Position 0 is that of an IDR picture; then the others
/// follow each other again and again, and the last one takes the first one's place.
struct PatternPosition {
    uint8_t layer, reference;
    uint8_t number, orderCount;  ///< counted from the pattern's begin
    bool isReference;
};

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

/// What a picture becomes: intra, or predicted in one of two ways.
enum PictureType : uint32_t { kIntra = 0, kPredicted = 1, kSecondPredicted = 2 };

uint32_t TypeFor(uint32_t request) {
    switch (request) {
        case H264PictureRequest::kIntra:
            return kIntra;
        case H264PictureRequest::kSecondKind:
        case H264PictureRequest::kSecondKindToo:
            return kSecondPredicted;
        default:
            return kPredicted;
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

uint32_t H264Frames::NumberBitsFor(const H264ReferenceSettings& settings) {
    constexpr uint32_t kUsualBits = 4, kMostBits = 16;
    // Who joins the stream has to count through a wave, and decoders can't begin with a picture that has
    // number 0 and isn't an IDR one: the numbers mustn't begin anew every few waves. And where pictures are
    // kept, decoders count on rightly however many they have lost.
    const bool needsMost = settings.refresh.intraRefreshMode != 0 || settings.longTermCount != 0 ||
                           settings.referenceFrames >= 1u << kUsualBits;
    return needsMost ? kMostBits : kUsualBits;
}

uint32_t H264Frames::PlacesFor(const H264ReferenceSettings& settings) {
    constexpr std::array<uint32_t, 5> kOfLayers{0, 1, 1, 2, 4};
    return settings.longTermCount + kOfLayers[settings.temporalLayers] + 1;
}

void H264Frames::Release(int32_t& place) {
    if (place != kNone) stored_[static_cast<size_t>(place)].inUse = false;
    place = kNone;
}

void H264Frames::KeepLongTermMark(const H264PictureRequest& request) {
    if (!request.marksLongTerm || TypeFor(request.type) != kSecondPredicted) return;
    if (request.longTermIndex < longTermFilled_) longTermTarget_ = request.longTermIndex;
}

std::optional<H264Picture> H264Frames::Next(const H264PictureRequest& request) {
    const uint32_t wantedLayers = std::clamp(request.activeLayers, 1u, settings_.temporalLayers);
    const bool changesLayers = wantedLayers != layers_ && PatternOf(layers_)[position_].layer == 0;
    if (longTermFilled_ < settings_.longTermCount) {
        longTermTarget_ = longTermFilled_;
    } else if (request.marksLongTerm) {
        if (request.longTermIndex >= settings_.longTermCount) return {};
        longTermTarget_ = request.longTermIndex;
    }
    const uint32_t type = TypeFor(request.type);
    if (request.marksLongTerm && type == kSecondPredicted) return {};

    H264Picture picture;
    picture.type = type;
    picture.isFirst = schedule_.IsFirst();
    const std::span places = std::span(stored_).first(PlacesFor(settings_));
    const auto free = std::ranges::find(places, false, &Stored::inUse);
    picture.place = free == places.end() ? 0 : static_cast<uint32_t>(free - places.begin());
    if (request.type == H264PictureRequest::kIdr) schedule_.Request();
    if (request.dropsReferences) DropReferences(request);

    picture.isRefreshPoint = schedule_.IsDue(request.frameNumber);
    H264SliceHeader& slice = picture.slice;
    slice.isIdr = picture.isRefreshPoint &&
                  (settings_.refresh.intraRefreshMode == 0 || schedule_.IsRequested() || schedule_.IsFirst());
    if (slice.isIdr) {
        picture.type = 0;
        picture.isRequestedIdr = request.type == H264PictureRequest::kIdr;
        position_ = baseNumber_ = baseOrder_ = longTermFilled_ = shortTermCount_ = 0;
        for (int32_t& place : longTerm_) Release(place);
        for (int32_t& place : held_) Release(place);
        longTermTarget_ = settings_.longTermCount != 0 ? std::optional(0u) : std::nullopt;
    }

    const PatternPosition& position = PatternOf(layers_)[position_];
    picture.temporalLayer = position.layer;
    slice.isReference = position.isReference;
    slice.frameNumber = baseNumber_ + position.number;
    slice.orderCount = baseOrder_ + position.orderCount;
    slice.idrId = idrId_;
    if (picture.type != 0) FindReference(picture);
    slice.isIntra = picture.type == 0;
    stored_[picture.place] = {
        .type = picture.type, .frameNumber = slice.frameNumber, .orderCount = slice.orderCount};
    if (position.isReference) Mark(picture);
    const bool isInFirstLayer = position.layer == 0;
    if (const auto wave = schedule_.BeginningIntraRefresh(); wave && isInFirstLayer && !slice.isIdr) {
        // Of the pictures behind it. Should their layers change once more before the wave ends, players that
        // have joined here show some columns late or wait a little longer; the next wave is told rightly.
        const uint32_t layers = changesLayers ? wantedLayers : layers_;
        const uint32_t numbers = (*wave - 1) * PatternOf(layers).back().number;
        if (numbers < 1u << NumberBitsFor(settings_)) picture.recoveryFrameCount = numbers;
    }
    picture.refresh = schedule_.NextColumns(isInFirstLayer);
    schedule_.Advance(request.frameNumber, picture.isRefreshPoint, slice.isIdr, isInFirstLayer);
    Advance(picture);
    // Not before: decoders still keep what the old layers need while they make room for this picture.
    if (changesLayers) layers_ = wantedLayers;
    return picture;
}

void H264Frames::DropReferences(const H264PictureRequest& request) {
    usableLongTerm_ = request.longTermMask;
    for (uint32_t i = 0; i < settings_.longTermCount && !settings_.keepsLongTerm; ++i) {
        if ((usableLongTerm_ >> i & 1) == 0) Release(longTerm_[i]);
    }
    // The application counts on what is kept there, not on what an earlier mark would put in its place.
    const bool isCountedOn = longTermTarget_ && !request.marksLongTerm &&
                             longTerm_[*longTermTarget_] != kNone &&
                             (request.longTermMask >> *longTermTarget_ & 1) != 0;
    if (isCountedOn) longTermTarget_.reset();
    for (int32_t& place : held_) Release(place);
}

void H264Frames::FindReference(H264Picture& picture) {
    const std::span pattern = PatternOf(layers_);
    const PatternPosition& position = pattern[position_];
    int32_t place = held_[position.reference];
    if (place != kNone) {
        picture.slice.shortTermReference = position.number - pattern[position.reference].number - 1u;
    } else {
        for (uint32_t i = 0; i < settings_.longTermCount; ++i) {
            if (longTerm_[i] == kNone || (usableLongTerm_ >> i & 1) == 0) continue;
            const auto orderOf = [this](int32_t at) { return stored_[static_cast<size_t>(at)].orderCount; };
            if (place != kNone && orderOf(longTerm_[i]) < orderOf(place)) continue;
            place = longTerm_[i];
            picture.longTermMask = 1u << i;
            picture.slice.longTermReference = i;
        }
    }
    if (place == kNone) {
        picture.type = 0;
        return;
    }
    const Stored& reference = stored_[static_cast<size_t>(place)];
    picture.reference = {.place = place,
                         .type = reference.type,
                         .isLongTerm = reference.longTermIndex != kNone,
                         .orderCount = reference.orderCount};
}

void H264Frames::Mark(H264Picture& picture) {
    Stored& stored = stored_[picture.place];
    stored.inUse = true;
    const auto place = static_cast<int32_t>(picture.place);
    if (!longTermTarget_ || picture.temporalLayer != 0) {
        held_[position_] = place;
        if (shortTermCount_ != 0 && DecodersAreFull()) {
            std::shift_left(shortTerm_.begin(), shortTerm_.begin() + shortTermCount_, 1);
            --shortTermCount_;
        }
        shortTerm_[shortTermCount_++] = picture.slice.frameNumber;
        return;
    }
    const uint32_t index = *longTermTarget_;
    longTermTarget_.reset();
    if (longTerm_[index] != place) Release(longTerm_[index]);
    longTerm_[index] = place;
    usableLongTerm_ |= 1u << index;
    stored.longTermIndex = picture.longTermIndex = static_cast<int32_t>(index);

    H264SliceHeader& slice = picture.slice;
    slice.longTermIndex = index;
    // Each time: decoders may have lost the picture that said so.
    slice.longTermLimit = settings_.longTermCount;
    ForgetShortTerm(slice);
    if (longTermFilled_ < settings_.longTermCount) ++longTermFilled_;
}

void H264Frames::ForgetShortTerm(H264SliceHeader& slice) {
    if (shortTermCount_ == 0) return;
    // One that stayed until its number came again would be taken for the latest.
    constexpr uint32_t kMostAge = 100;
    const bool isOld = slice.frameNumber - shortTerm_[0] >= kMostAge;
    --shortTermCount_;
    const uint32_t number = shortTerm_[isOld ? 0 : shortTermCount_];
    if (isOld) std::shift_left(shortTerm_.begin(), shortTerm_.begin() + shortTermCount_ + 1, 1);
    slice.forgotten = slice.frameNumber - number - 1;
}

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

std::optional<H264Picture> H264Fields::Next(const H264PictureRequest& request) {
    const bool isDue = settings_.refresh.byNumber
                           ? request.frameNumber - lastIdrNumber_ >= settings_.refresh.numberPeriod
                           : settings_.refresh.period != 0 && sinceIdr_ == 0;
    if (firstField_ == H264SliceHeader::Field::None) firstField_ = request.field;
    const Stored last = stored_[(place_ + kPlaces - 1) % kPlaces];
    isIdrRequested_ |= request.type == H264PictureRequest::kIdr;
    isIdrDue_ |= pictures_ == 0 || isDue || isIdrRequested_;
    // Where first fields were left out, the next frame that has to be an IDR one begins with the right one.
    const bool beginsFrame =
        isIdrDue_ && request.field == firstField_ && !(last.isIdr && last.givenNumber == request.frameNumber);
    const bool isSecond = lacksSecond_ && request.field != last.field && !beginsFrame;
    lacksSecond_ = !isSecond;
    // Only a frame's first field may be an IDR one. Behind a lost one the second has to be; decoders take it
    // for a frame of its own, and the next frame begins anew.
    const bool isIdr = isIdrDue_ && (!isSecond || pictures_ == 0);
    if (isIdr) {
        isIdrDue_ = isSecond;
        stored_ = {};
        place_ = fields_ = 0;
    } else if (!isSecond) {
        fields_ += fields_ % 2;
    } else if (last.isIdr) {
        isIdrDue_ = false;  // both fields were meant
    }

    H264Picture picture;
    picture.type = isIdr ? 0 : TypeFor(request.type);
    picture.place = place_;
    picture.longTermMask = 0xFFFF;
    picture.isFirst = pictures_ == 0;
    picture.isRefreshPoint = isIdr;
    picture.isRequestedIdr = isIdr && isIdrRequested_;
    isIdrRequested_ = isIdrRequested_ && isIdrDue_;
    H264SliceHeader& slice = picture.slice;
    slice.isIdr = isIdr;
    slice.field = request.field;
    slice.frameNumber = fields_ / 2;
    slice.idrId = idrId_;
    slice.orderCount = fields_;
    if (picture.type != 0) FindReference(picture);
    slice.isIntra = picture.type == 0;
    stored_[place_] = {.type = picture.type,
                       .field = request.field,
                       .isIdr = isIdr,
                       .orderCount = fields_,
                       .givenNumber = request.frameNumber};

    if (isIdr) ++idrId_;
    if (isIdr && settings_.refresh.byNumber) lastIdrNumber_ = request.frameNumber;
    if (!settings_.refresh.byNumber && settings_.refresh.period != 0)
        sinceIdr_ = (sinceIdr_ + 1) % settings_.refresh.period;
    ++pictures_;
    ++fields_;
    place_ = (place_ + 1) % kPlaces;
    return picture;
}

void H264Fields::FindReference(H264Picture& picture) const {
    const auto isOfLastFrame = [&](const Stored& stored) {
        return stored.field == picture.slice.field && fields_ / 2 - stored.orderCount / 2 <= 1;
    };
    auto from = std::ranges::find_if(stored_, isOfLastFrame);
    if (fields_ == 1) from = stored_.begin();  // the IDR field
    if (from == stored_.end()) {
        picture.type = 0;  // decoders would take another field than the engine
        return;
    }
    picture.reference = {.place = static_cast<int32_t>(from - stored_.begin()),
                         .type = from->type,
                         .field = from->field,
                         .orderCount = from->orderCount};
}

}  // namespace mmd
