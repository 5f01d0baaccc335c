#include "encode/first/pictures/layered_gop_manager.h"

#include <algorithm>
#include <bit>
#include <span>

#include "services/bytes.h"

namespace mmd::first {
namespace {

/// A place in the pattern.
struct PatternPlace {
    uint8_t layer, reference;  ///< layers of the picture and of the one that it refers to
    bool releases;             ///< nobody else refers to that one
};

/// By the number of layers, less one.
constexpr PatternPlace kPatterns[LayeredGopManager::kMostLayers][8] = {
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

/// Whether a period begins, of which `counter` counts the units.
bool Begins(uint32_t& counter, uint32_t period) {
    if (period == 0) return false;
    const bool begins = counter == 0;
    counter = (counter + 1) % period;
    return begins;
}

/// Sees how many pictures of each type and layer would be coded, up to a period of each layer.
class LayerCounter final : public PictureSink {
public:
    explicit LayerCounter(const std::array<uint32_t, LayeredGopManager::kMostLayers>& periods) {
        std::ranges::transform(periods, periods_.begin(),
                               [](uint32_t period) { return std::min(period, kMostCountedAhead); });
    }

    bool Submit(const PictureRecord& picture) override {
        if (!IsFull(picture.layer)) ++counts[picture.layer][RemainingIndexOf(picture.type, false)];
        return true;
    }
    bool IsFull(uint32_t layer) const { return counts[layer][0] + counts[layer][1] >= periods_[layer]; }
    uint32_t PlayedOf(uint32_t layer) const { return periods_[layer]; }

    std::array<std::array<uint32_t, 4>, LayeredGopManager::kMostLayers> counts{};

private:
    std::array<uint32_t, LayeredGopManager::kMostLayers> periods_{};
};

}  // namespace

GopManagerBase::Places LayeredGopManager::PlacesOf(const Session& session) {
    const uint64_t rows = AlignUp(session.height, 16);
    return {.first = 0,
            .pictureBytes = AlignUp(session.pitch * rows * 3 / 2, 256),
            .chroma = session.pitch * rows,
            .count = session.references + 1};
}

LayeredGopManager::LayeredGopManager(const Session& session, uint16_t firstIdrId, PictureSink& sink)
    : GopManagerBase(PlacesOf(session), session.longTermCount + 1, 1, firstIdrId, sink), session_(session) {}

bool LayeredGopManager::Configure(const GopConfig& config) {
    if (config.layers == 0 || config.layers > session_.layers) return false;
    state_.hasNewHeaders = state_.pictures != 0 && config.hasNewHeaders;
    // From three on some have references. Decoders would miss these.
    state_.wantsIdr |= state_.pictures != 0 && config.layers > 2 && !state_.allowsFrameNumberGaps;
    config_ = config;
    const uint32_t unit = UnitLength();
    config_.idrPeriod = static_cast<uint32_t>(DivideUp(config.idrPeriod, unit));
    config_.iPeriod = static_cast<uint32_t>(DivideUp(config.iPeriod, unit));
    config_.headerPeriod = static_cast<uint32_t>(DivideUp(config.headerPeriod, PatternLength()));
    const auto limit = [](uint32_t& counter, uint32_t period) {
        counter = period != 0 ? counter % period : 0;
    };
    limit(state_.idrCounter, config_.idrPeriod);
    limit(state_.iCounter, config_.iPeriod);
    limit(state_.headerCounter, config_.headerPeriod);
    state_.position %= PatternLength();
    state_.unitPosition %= unit;
    // Rate control hears of the new settings now, so its counts begin here and not with the next pattern.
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

PictureType LayeredGopManager::ChooseType(PictureRequest& request) {
    PictureType type = PictureType::P;
    if (request.beginsAnew) state_.position = state_.unitPosition = 0;  // others would need what is lost
    if (request.type == PictureType::Idr) {
        state_.wantsIdr = true;  // at the pattern's next start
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
    if (state_.hasNewHeaders && (request.insertsHeaders || request.insertsMoreHeaders)) {
        request.insertsHeaders = request.insertsMoreHeaders = false;
        state_.wantsIdr = true;
    }
    if (state_.position != 0) return type;

    if (state_.beginsAnew) {
        state_.beginsAnew = false;
        state_.wantsIdr = true;
        request.BeginAnew();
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
    const uint64_t period =
        uint64_t{config_.countingPeriods[config_.layers - 1]} * (config_.layers > 1 ? 2 : 1);
    if (period != 0 && state_.pictures % period == 0) state_.recounts = true;
    return type;
}

bool LayeredGopManager::Take(PictureRequest request, const Snapshot& before) {
    const PictureRequest given = request;
    if (request.type == PictureType::B) return false;
    const PictureType chosen = ChooseType(request);
    const uint32_t layer = kPatterns[config_.layers - 1][state_.position].layer;
    const bool isReference = config_.layers == 1 || layer != config_.layers - 1;
    if (session_.longTermCount == 0) {
        request.longTermIndex.reset();  // means nothing there
    } else if (request.longTermMask) {
        *request.longTermMask &= static_cast<uint16_t>((1u << session_.longTermCount) - 1);
    }
    // Who leaves out other layers would miss it, or have an earlier one under its number.
    if (request.longTermIndex && (layer != 0 || *request.longTermIndex >= session_.longTermCount))
        return false;
    // The pattern says which pictures are needed.
    const PictureType type = chosen == PictureType::Disposable && isReference ? PictureType::P : chosen;
    if (!SetLongTermRequest(request, chosen)) return false;
    // With three layers or more others are references, too. They need a place beside those that are kept.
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

    uint32_t& remaining = state_.remaining[layer][RemainingIndexOf(type, false)];
    if (remaining != 0) --remaining;
    ++state_.pictures;
    ++state_.orderCount;
    state_.position = (state_.position + 1) % PatternLength();
    state_.unitPosition = (state_.unitPosition + 1) % UnitLength();
    return true;
}

/// The lowest layer's pictures always are such, the latest one under a number of its own. Who leaves out
/// other layers takes their missing frame numbers for pictures, which push out what isn't kept.
uint32_t LayeredGopManager::UsualLongTermIndex(const PictureRecord& record) const {
    return record.layer == 0 ? std::min(FirstUnusedLongTerm(), session_.longTermCount) : kNone;
}

bool LayeredGopManager::SelectReferences(PictureRecord& record, References& references) {
    if (record.type == PictureType::Idr) {
        state_.slots.fill(kNone);
        state_.keptCount = 0;
    }
    if (record.isReference) references.forgotten = ChooseForgotten(record);
    if (record.type == PictureType::Idr || record.type == PictureType::I) return true;
    uint32_t slot = state_.slots[kPatterns[config_.layers - 1][state_.position].reference];
    if (slot != kNone && !dpb_.entries[slot].inUse) slot = kNone;
    if (slot != kNone && dpb_.entries[slot].longTermIndex != kNone &&
        !(dpb_.longTermAllowed >> dpb_.entries[slot].longTermIndex & 1)) {
        slot = kNone;
    }
    if (slot == kNone) slot = FindLongTerm(false);
    if (slot == kNone) return false;
    references.list0 = slot;
    references.isLatest = dpb_.entries[slot].frameNumber + 1 == record.frameNumber;
    return true;
}

/// Whether pictures behind the present one refer to a short-term picture.
bool LayeredGopManager::IsNeeded(uint32_t frameNumber) const {
    const PatternPlace& place = kPatterns[config_.layers - 1][state_.position];
    const uint32_t released = place.releases ? state_.slots[place.reference] : kNone;
    for (uint32_t slot = 0; slot < pictureCount_; ++slot) {
        const DpbEntry& entry = dpb_.entries[slot];
        if (entry.inUse && entry.longTermIndex == kNone && entry.frameNumber == frameNumber) {
            return slot != released;
        }
    }
    return false;
}

uint32_t LayeredGopManager::ChooseForgotten(const PictureRecord& record) const {
    const std::span kept = std::span(state_.kept).first(state_.keptCount);
    const auto unneeded = std::ranges::find_if(kept, [&](uint32_t number) { return !IsNeeded(number); });
    if (unneeded == kept.end()) return kNone;
    // Frame numbers begin anew after so many, and each picture makes decoders forget one at most.
    constexpr uint32_t kFrameNumbers = 16;
    if (record.frameNumber - *unneeded + state_.keptCount >= kFrameNumbers) return *unneeded;
    const uint32_t index = LongTermIndexOf(record);
    const bool replaces = index != kNone && (dpb_.longTermUsed >> index & 1) != 0;
    const auto longTerm = static_cast<uint32_t>(std::popcount(dpb_.longTermUsed));
    if (replaces || state_.keptCount + longTerm < session_.references) return kNone;
    // Decoders drop the oldest one by themselves, unless they are told what to keep.
    return index == kNone && unneeded == kept.begin() ? kNone : *unneeded;
}

void LayeredGopManager::FollowDecoder(const PictureRecord& record) {
    const auto forget = [&](std::ptrdiff_t place) {
        std::shift_left(state_.kept.begin() + place, state_.kept.end(), 1);
        --state_.keptCount;
    };
    const DpbEntry& picture = dpb_.entries[record.slot];
    const auto longTerm = static_cast<uint32_t>(std::popcount(dpb_.longTermUsed));
    const bool isTold = record.markings[0].operation != Marking::kEnd;
    if (!isTold && state_.keptCount != 0 && state_.keptCount + longTerm >= session_.references) forget(0);
    for (const Marking& marking : record.markings) {
        if (marking.operation != Marking::kForget) continue;
        const uint32_t number = record.frameNumber - marking.pictureDifference - 1;
        const auto place = std::ranges::find(state_.kept, number);
        forget(place - state_.kept.begin());
    }
    if (picture.longTermIndex != kNone) return;
    if (state_.keptCount == state_.kept.size()) forget(0);
    state_.kept[state_.keptCount++] = record.frameNumber;
}

void LayeredGopManager::AfterPicture(const PictureRecord& record) {
    const PatternPlace& place = kPatterns[config_.layers - 1][state_.position];
    uint32_t& reference = state_.slots[place.reference];
    if (place.releases && reference != kNone && dpb_.entries[reference].longTermIndex == kNone) {
        dpb_.entries[reference].inUse = false;
        reference = kNone;
    }
    std::ranges::replace(state_.slots, record.slot, kNone);  // what was there is gone
    if (record.isReference) {
        dpb_.entries[record.slot].inUse = true;
        state_.slots[place.layer] = record.slot;
        ++state_.frames;
        FollowDecoder(record);
    }
    dpb_.longTermSet = false;
}

void LayeredGopManager::ForgetShortTerm() {
    for (uint32_t& slot : state_.slots) {
        if (slot != kNone && dpb_.entries[slot].longTermIndex == kNone) slot = kNone;
    }
}

/// Plays the coming pictures through, to count them by type and layer.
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
            request = {};
            if (session_.longTermCount != 0 && ahead.state_.position == 0) request.longTermIndex = 0;
        }
        state_.remaining[layer] = counter.counts[layer];
        ExtendCounts(state_.remaining[layer], counter.PlayedOf(layer), config_.countingPeriods[layer]);
    }
    return true;
}

}  // namespace mmd::first
