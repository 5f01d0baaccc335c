/*
 * Tracks where a stream stands between two refreshes. `IsDue` reads the counters to decide on a
 * full refresh, `NextColumns` derives the part of a wave from them, and `Advance` then moves them
 * on. Both earlier calls can change the request flags, so the order matters.
 */
#include "encode/packets/refresh_schedule.h"

#include <algorithm>

namespace mmd {

bool RefreshSchedule::IsDue(uint32_t number, bool isInFirstLayer) {
    if (pictures_ == 0) return true;
    // The request stays set until `Advance` sees an IDR picture, so pictures of other layers don't
    // use it up.
    if (isRequested_ && isInFirstLayer) {
        wasRequested_ = true;
        return true;
    }
    if (settings_.byNumber) {
        // The unsigned difference stays right when numbers wrap: from 0xFFFFFFFE to 3 it is 5.
        if (number - lastNumber_ < settings_.numberPeriod) return false;
        // No wave ends before all is refreshed.
        if (wasRequested_ || sinceRefresh_ >= settings_.waveLength) sinceRefresh_ = 0;
    } else if (settings_.period == 0 || sinceRefresh_ != 0) {
        return false;
    }
    wasRequested_ = false;
    return true;
}

RefreshSchedule::Columns RefreshSchedule::NextColumns() {
    constexpr uint32_t kOff = 0, kColumns = 2;
    constexpr uint32_t kOneEachPeriod = 1, kAlways = 2;
    const uint32_t period = settings_.byNumber ? 0 : settings_.period;
    const uint32_t length = period == 0 ? settings_.waveLength : std::min(settings_.waveLength, period);
    const uint32_t step = settings_.byNumber || period != 0 ? sinceRefresh_ : pictures_;
    bool refreshes = settings_.waves != 0;
    if (settings_.waves == kOneEachPeriod) {
        refreshes = !wasRequested_ && step < length;
    } else if (settings_.waves == kAlways) {
        if (isRequested_) wasRequested_ = false;
        // Waves that are shorter than the period end in a requested refresh: with a period of 30,
        // step 29 requests it for the next picture.
        if (length < period && (step + 1) % period == 0) isRequested_ = true;
    }
    const uint32_t overlap = settings_.overlaps ? 1 : 0;
    if (!refreshes) return {kOff, 0, overlap};
    const uint32_t turn = step % length;  // until the next refresh the waves follow each other
    const uint32_t each = settings_.columns / length, first = each * turn;
    const bool takesRest = turn + 1 == length && settings_.columns % length != 0;
    // With 30 columns in 8 pictures, turn 0 gets columns 0 to 3, one of them overlap, and turn 7
    // gets the remaining 9 from column 21.
    return {kColumns, first, takesRest ? settings_.columns - first : each + overlap};
}

void RefreshSchedule::Advance(uint32_t number, bool wasDue, bool wasIdr) {
    if (wasDue && settings_.byNumber) lastNumber_ = number;
    if (wasIdr) {
        isRequested_ = false;
        sinceRefresh_ = 0;
    }
    ++sinceRefresh_;
    // Back at 0, the counter makes the next picture due. With a period of 30, that is the 30th
    // after an IDR picture.
    if (!settings_.byNumber && settings_.period != 0) sinceRefresh_ %= settings_.period;
    ++pictures_;
}

}  // namespace mmd
