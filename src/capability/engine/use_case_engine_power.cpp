// How the `UseCaseEngine` chooses a power level for the decode engine, and requests clocks.

#include <algorithm>
#include <chrono>
#include <utility>

#include "capability/control_panel.h"
#include "capability/engine/activity_list.h"
#include "capability/engine/use_case_engine.h"
#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"
#include "capability/quality_manager.h"
#include "capability/sysinfo/user_choices.h"
#include "module/adapter_core.h"
#include "power/computer_state.h"
#include "power/decode_power_queue.h"
#include "services/settings.h"
#include "services/trace.h"
#include "services/tweak_parameters.h"

namespace mmd {
namespace {

uint64_t AreaOf(const PictureDescription& picture) { return uint64_t{picture.width} * picture.height; }

}  // namespace

/// Finds the lowest power level with which the decode engine keeps up. `High` is that of normal playback.
/// Lower ones are only for computers on battery with at most one active stream, and not if `isForced`.
DecodePowerLevel UseCaseEngine::FindPowerLevel(GpuDevice& device, bool isForced) const {
    using enum DecodePowerLevel;
    const DecisionInputs& shown = shown_.inputs;
    if (openDevices_ == 0) return None;
    if (shown.isStereo || IsStereo(streams_, device)) return Highest;
    const auto streams = streams_.Streams();
    const auto isLarge = [](const ActivityList::Stream& stream) {
        return AreaOf(stream.coded) > kLargestSdPicture;
    };
    if (shown.isInterlaced && std::ranges::count_if(streams, isLarge) >= 2) return Highest;

    // On battery, the power counts as full if the user lets features run there, or wants shake detection.
    const UserChoices choices = adapter_.Quality().GetUserChoices();
    if (isForced || adapter_.Computer().HasFullPower() ||
        choices.batteryMode != UserChoices::BatteryMode::None || choices.shakeDetection) {
        return High;
    }
    const auto active = std::ranges::count(streams, true, &ActivityList::Stream::isActive);
    if (active != 1) return active == 0 ? Low : High;

    constexpr uint32_t kLargestDisplays = 1920 * 1200;
    const uint32_t displays = adapter_.Info().GetSixtyHzNormalizedPixelCount(device);
    if (adapter_.Tweaks().GetUInt("CM_Tweak_AreaAt60Hz", displays) > kLargestDisplays) return High;
    const uint64_t area = AreaOf(std::ranges::find(streams, true, &ActivityList::Stream::isActive)->coded);
    if (area <= kLargestSdPicture) return Low;
    const auto mostCoverage = static_cast<int32_t>(GetSettings().GetValue(Setting::Cm_MaxSSCoverage));
    if (shown.usesPcom && shown.Coverage() > static_cast<float>(mostCoverage)) return High;
    constexpr uint64_t kSmallHdPicture = 1280 * 720;
    // These capability classes are the GPUs of family 105.
    const bool decodesSmallHdAtLow = class_ >= 43 && class_ <= 46;
    return decodesSmallHdAtLow && !shown.isInterlaced && area <= kSmallHdPicture ? Low : Middle;
}

/// Requests the power level that the streams need; a lower one only after a delay.
Status UseCaseEngine::DecidePowerLevel(GpuDevice& device, bool isForced) {
    const std::chrono::seconds delay(GetSettings().GetValue(Setting::Cm_PStateDelay));
    const Status status = adapter_.PowerQueue().Post(device, FindPowerLevel(device, isForced), delay);
    if (status != Status::Ok) TraceFailure(TraceCategory::CapabilityEngine);
    return status;
}

/// Requests 300 MHz for the JPEG engine, once for all callers.
Status UseCaseEngine::RequestInitialClocks(GpuDevice& device) {
    constexpr uint32_t kClock = 300 * kClockUnitsPerMHz;
    if (std::exchange(hasInitialClocks_, true)) return Status::Ok;
    return adapter_.PowerQueue().RequestDecodeClocks(device, {.decode = kClock}, /*mode=*/0,
                                                     EngineKind::Jpeg);
}

EngineClocks UseCaseEngine::GetRequiredClocks() const {
    const EngineClocks granted = clocks_.Granted();
    return {granted.engine * kClockUnitsPerMHz, granted.memory * kClockUnitsPerMHz};
}

/// Requests the clocks for the current modes; none for small videos. True if the granted clocks change.
bool UseCaseEngine::RequestClocks(GpuDevice& device) {
    constexpr uint64_t kSmallPicture = 426 * 248;
    if (!asksForClocks_) return false;
    const EngineClocks before = clocks_.Granted();
    const bool isSmall = AreaOf(shown_.inputs.main) <= kSmallPicture;
    clocks_.Request(device, processor_, isSmall ? std::nullopt : std::optional(needed_));
    const EngineClocks now = clocks_.Granted();
    return now.engine != before.engine || now.memory != before.memory;
}

void UseCaseEngine::AdaptClocks(GpuDevice& device) {
    if (RequestClocks(device)) SendStateReport(device, "other clocks", ReportSubject::Anything);
}

/// Releases the device's clocks. Forgets earlier requests, or they would keep the next video's clocks up.
Status UseCaseEngine::PauseClocks(GpuDevice& device) {
    clocks_.ForgetHistory();
    return CapabilityEngine::PauseClocks(device);
}

/// The clock that the JPEG engine needs for the device's streams; all 0 without a JPEG stream.
ClockRequest UseCaseEngine::JpegClocks(const GpuDevice& device) const {
    constexpr uint32_t kFirstFamilyWithRequests = 120;
    ClockRequest needed;
    if (!asksForClocks_ || adapter_.Info().GetFamilyId() < kFirstFamilyWithRequests) return needed;
    for (const ActivityList::Stream& stream : streams_.Streams()) {
        if (stream.device != &device) continue;
        if (stream.codec == CodecFlag::MotionJpeg) needed.decode = 600 * kClockUnitsPerMHz;
        if (stream.codec == CodecFlag::PipeJpeg)
            needed.decode = std::max(needed.decode, 300 * kClockUnitsPerMHz);
    }
    return needed;
}

}  // namespace mmd
