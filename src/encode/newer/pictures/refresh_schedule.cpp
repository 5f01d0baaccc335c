#include "encode/newer/pictures/refresh_schedule.h"

#include <algorithm>

namespace mmd {

/// Begins a picture. Returns whether a refresh starts with it: with the first picture of the stream or of a
/// period, and with a requested one.
bool RefreshSchedule::BeginPicture(uint32_t number) {
    if (pictures_ == 0) return true;
    if (isRequested_) {
        wasRequested_ = true;
        return true;
    }
    if (settings_.byPictureNumber) {
        if (number - lastNumber_ < settings_.numberPeriod) return false;
        // Players have to be able to join the stream in each period, so begin a new cycle of intra refresh,
        // but not before the current one is complete. With `kAlways`, cycles follow each other anyway.
        const bool isCycleOver = wasRequested_ || cyclePosition_ >= settings_.intraRefreshLength;
        if (settings_.intraRefreshMode == kOncePerPeriod && isCycleOver) cyclePosition_ = 0;
    } else if (settings_.period == 0 || sinceRefresh_ != 0) {
        return false;
    }
    wasRequested_ = false;
    return true;
}

/// Pictures in a cycle of intra refresh: `intraRefreshLength`, or fewer if the period is shorter.
uint32_t RefreshSchedule::CycleLength() const {
    // If periods count the application's numbers, `period` has no meaning, even if it is set.
    if (settings_.byPictureNumber || settings_.period == 0) return settings_.intraRefreshLength;
    return std::clamp(settings_.period / settings_.layerStep, 1u, settings_.intraRefreshLength);
}

/// Whether the current picture is part of a cycle of intra refresh.
bool RefreshSchedule::IsInCycle() const {
    if (settings_.intraRefreshMode != kOncePerPeriod) return settings_.intraRefreshMode == kAlways;
    return !wasRequested_ && cyclePosition_ < CycleLength();
}

/// How many pictures the cycle of intra refresh takes that starts here, if the next refresh leaves it time.
std::optional<uint32_t> RefreshSchedule::BeginningIntraRefresh() const {
    const uint32_t length = CycleLength();
    const uint32_t lastPicture = sinceRefresh_ + (length - 1) * settings_.layerStep;
    const bool isCutShort =
        !settings_.byPictureNumber && settings_.period != 0 && lastPicture >= settings_.period;
    const bool isStart = IsInCycle() && cyclePosition_ % length == 0;
    return isStart && !isCutShort ? std::optional(length) : std::nullopt;
}

/// Which columns of this picture the engine intra-codes for the current cycle.
RefreshSchedule::Columns RefreshSchedule::NextColumns(bool isInFirstLayer) const {
    constexpr uint32_t kOff = 0, kColumns = 2;  // the engine's modes
    const uint32_t overlap = settings_.refreshesNextColumn ? 1 : 0;
    // Without a refresh, the engine also expects the overlap as the number of columns.
    if (!IsInCycle() || !isInFirstLayer) return {kOff, 0, overlap};
    const uint32_t length = CycleLength();
    const uint32_t position = cyclePosition_ % length;  // cycles follow each other until the next refresh
    const uint32_t each = settings_.columns / length, firstColumn = each * position;
    // The last picture of a cycle also takes the columns that the division left over.
    const bool takesRest = position + 1 == length && settings_.columns % length != 0;
    return {kColumns, firstColumn, takesRest ? settings_.columns - firstColumn : each + overlap};
}

/// Counts the picture in its period and its cycle, and ends the period if it was the last one.
void RefreshSchedule::EndPicture(uint32_t number, bool startedRefresh, bool wasIdr, bool wasInFirstLayer) {
    const uint32_t period = settings_.byPictureNumber ? 0 : settings_.period;
    // With `kAlways`, each period begins with an IDR picture if cycles are shorter than periods.
    const bool beginsWithIdr = settings_.intraRefreshMode == kAlways && settings_.intraRefreshLength < period;
    if (beginsWithIdr && (sinceRefresh_ + 1) % period == 0) isRequested_ = true;
    if (startedRefresh && settings_.byPictureNumber) lastNumber_ = number;
    if (wasIdr) {
        isRequested_ = false;
        sinceRefresh_ = 0;
        if (IsPeriodic()) cyclePosition_ = 0;  // without periods, cycles go on where they were
    }
    ++sinceRefresh_;
    if (wasInFirstLayer) ++cyclePosition_;
    if (period != 0 && sinceRefresh_ % period == 0) sinceRefresh_ = cyclePosition_ = 0;
    ++pictures_;
}

}  // namespace mmd
