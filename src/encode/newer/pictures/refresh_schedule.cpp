#include "encode/newer/pictures/refresh_schedule.h"

#include <algorithm>

namespace mmd {
namespace {

/// How waves come.
enum Waves : uint32_t { kOneEachPeriod = 1, kAlways = 2 };

}  // namespace

bool RefreshSchedule::IsDue(uint32_t number) {
    if (pictures_ == 0) return true;
    if (isRequested_) {
        wasRequested_ = true;
        return true;
    }
    if (settings_.byNumber) {
        if (number - lastNumber_ < settings_.numberPeriod) return false;
        // Each period has a wave, or nobody could join the stream there. None ends before all is refreshed,
        // and those that follow each other need no begin.
        if (settings_.intraRefreshMode == kOneEachPeriod &&
            (wasRequested_ || turns_ >= settings_.intraRefreshLength))
            turns_ = 0;
    } else if (settings_.period == 0 || sinceRefresh_ != 0) {
        return false;
    }
    wasRequested_ = false;
    return true;
}

uint32_t RefreshSchedule::Length() const {
    // A period in pictures may still be set where numbers count. It would hold each wave at its begin.
    if (settings_.byNumber || settings_.period == 0) return settings_.intraRefreshLength;
    return std::clamp(settings_.period / settings_.layerStep, 1u, settings_.intraRefreshLength);
}

bool RefreshSchedule::Refreshes() const {
    if (settings_.intraRefreshMode != kOneEachPeriod) return settings_.intraRefreshMode != 0;
    return !wasRequested_ && turns_ < Length();
}

std::optional<uint32_t> RefreshSchedule::BeginningIntraRefresh() const {
    const uint32_t length = Length(), end = sinceRefresh_ + (length - 1) * settings_.layerStep;
    const bool isCut = !settings_.byNumber && settings_.period != 0 && end >= settings_.period;
    if (!Refreshes() || turns_ % length != 0 || isCut) return {};
    return length;
}

RefreshSchedule::Columns RefreshSchedule::NextColumns(bool isInFirstLayer) {
    constexpr uint32_t kOff = 0, kColumns = 2;
    const uint32_t period = settings_.byNumber ? 0 : settings_.period;
    const uint32_t length = Length();
    const bool refreshes = Refreshes() && isInFirstLayer;
    if (settings_.intraRefreshMode == kAlways) {
        if (isRequested_) wasRequested_ = false;
        // Waves that fill the period need no picture at its end.
        if (settings_.intraRefreshLength < period && (sinceRefresh_ + 1) % period == 0) isRequested_ = true;
    }
    const uint32_t overlap = settings_.overlaps ? 1 : 0;
    if (!refreshes) return {kOff, 0, overlap};
    const uint32_t turn = turns_ % length;  // until the next refresh the waves follow each other
    const uint32_t each = settings_.columns / length, first = each * turn;
    // Up to the last one, also where no filter wants an overlap.
    const bool takesRest = turn + 1 == length && settings_.columns % length != 0;
    return {kColumns, first, takesRest ? settings_.columns - first : each + overlap};
}

void RefreshSchedule::Advance(uint32_t number, bool wasDue, bool wasIdr, bool wasInFirstLayer) {
    if (wasDue && settings_.byNumber) lastNumber_ = number;
    if (wasIdr) {
        isRequested_ = false;
        sinceRefresh_ = 0;
        if (HasPeriods()) turns_ = 0;
    }
    ++sinceRefresh_;
    if (wasInFirstLayer) ++turns_;
    if (!settings_.byNumber && settings_.period != 0 && sinceRefresh_ % settings_.period == 0) {
        sinceRefresh_ = turns_ = 0;
    }
    ++pictures_;
}

}  // namespace mmd
