#include "encode/newer/pictures/refresh_schedule.h"

#include <algorithm>

// A wave is one cycle of intra refresh: each picture intra-codes other block columns, until all have been.

namespace mmd {
namespace {

/// Values of `intraRefreshMode`.
enum Waves : uint32_t { kOneEachPeriod = 1, kAlways = 2 };

}  // namespace

/// Whether a refresh begins with the next picture: the first one, a requested one, or the first of a period.
bool RefreshSchedule::IsDue(uint32_t number) {
    if (pictures_ == 0) return true;
    if (isRequested_) {
        wasRequested_ = true;
        return true;
    }
    if (settings_.byNumber) {
        if (number - lastNumber_ < settings_.numberPeriod) return false;
        // Begin a new wave, as players have to be able to join the stream in each period, but not before the
        // current one is complete. Waves of mode 2 follow each other anyway.
        if (settings_.intraRefreshMode == kOneEachPeriod &&
            (wasRequested_ || wavePosition_ >= settings_.intraRefreshLength))
            wavePosition_ = 0;
    } else if (settings_.period == 0 || sinceRefresh_ != 0) {
        return false;
    }
    wasRequested_ = false;
    return true;
}

/// Pictures of a wave: `intraRefreshLength`, or fewer if the period is shorter.
uint32_t RefreshSchedule::Length() const {
    // Where periods count numbers, a period in pictures may be set, too, and has to be ignored here.
    if (settings_.byNumber || settings_.period == 0) return settings_.intraRefreshLength;
    return std::clamp(settings_.period / settings_.layerStep, 1u, settings_.intraRefreshLength);
}

/// Whether the current picture is part of a wave.
bool RefreshSchedule::Refreshes() const {
    if (settings_.intraRefreshMode != kOneEachPeriod) return settings_.intraRefreshMode != 0;
    return !wasRequested_ && wavePosition_ < Length();
}

/// How many pictures the cycle of intra refresh takes that starts here, if the next refresh leaves it time.
std::optional<uint32_t> RefreshSchedule::BeginningIntraRefresh() const {
    const uint32_t length = Length(), end = sinceRefresh_ + (length - 1) * settings_.layerStep;
    // The next refresh comes before the wave is complete.
    const bool isCut = !settings_.byNumber && settings_.period != 0 && end >= settings_.period;
    if (!Refreshes() || wavePosition_ % length != 0 || isCut) return {};
    return length;
}

/// Which columns of the picture the engine intra-codes for the current wave.
RefreshSchedule::Columns RefreshSchedule::NextColumns(bool isInFirstLayer) {
    constexpr uint32_t kOff = 0, kColumns = 2;
    const uint32_t period = settings_.byNumber ? 0 : settings_.period;
    const uint32_t length = Length();
    const bool refreshes = Refreshes() && isInFirstLayer;
    if (settings_.intraRefreshMode == kAlways) {
        if (isRequested_) wasRequested_ = false;
        // If a wave is shorter than the period, an IDR picture begins the next period.
        if (settings_.intraRefreshLength < period && (sinceRefresh_ + 1) % period == 0) isRequested_ = true;
    }
    const uint32_t overlap = settings_.overlaps ? 1 : 0;
    if (!refreshes) return {kOff, 0, overlap};
    const uint32_t position = wavePosition_ % length;  // waves follow each other until the next refresh
    const uint32_t each = settings_.columns / length, firstColumn = each * position;
    // The last picture of a cycle also takes the columns that the division left over.
    const bool takesRest = position + 1 == length && settings_.columns % length != 0;
    return {kColumns, firstColumn, takesRest ? settings_.columns - firstColumn : each + overlap};
}

/// Counts the picture in its period and its wave, and ends the period if it was the last one.
void RefreshSchedule::Advance(uint32_t number, bool startedRefresh, bool wasIdr, bool wasInFirstLayer) {
    if (startedRefresh && settings_.byNumber) lastNumber_ = number;
    if (wasIdr) {
        isRequested_ = false;
        sinceRefresh_ = 0;
        if (HasPeriods()) wavePosition_ = 0;  // without periods, waves go on where they were
    }
    ++sinceRefresh_;
    if (wasInFirstLayer) ++wavePosition_;
    if (!settings_.byNumber && settings_.period != 0 && sinceRefresh_ % settings_.period == 0) {
        sinceRefresh_ = wavePosition_ = 0;
    }
    ++pictures_;
}

}  // namespace mmd
