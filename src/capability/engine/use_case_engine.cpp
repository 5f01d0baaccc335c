#include "capability/engine/use_case_engine.h"

#include <new>
#include <utility>

#include "capability/engine/activity_list.h"
#include "capability/engine/vq_feature_rules.h"
#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"
#include "capability/quality_manager.h"
#include "capability/sysinfo/user_choices.h"
#include "module/adapter_core.h"
#include "power/computer_state.h"
#include "power/decode_power_queue.h"
#include "services/settings.h"

namespace mmd {

UseCaseEngine::UseCaseEngine(const Environment& environment)
    : CapabilityEngine(environment),
      asksForClocks_(environment.asksForClocks),
      class_(adapter_.Quality().GetFacts(/*device=*/nullptr).capabilityClass),
      selector_(adapter_.GetSettings()),
      clocks_(adapter_),
      exporter_(SystemStateExporter::Create(adapter_.GetSettings())) {
    ReloadUseCases();
    summary_ = selector_.GetSummary();
    UpdateSupportedModes(/*device=*/nullptr);
}

const Settings& UseCaseEngine::GetSettings() const { return adapter_.GetSettings(); }

void UseCaseEngine::ReloadUseCases() {
    const GpuFacts gpu = adapter_.Quality().GetFacts(/*device=*/nullptr);
    selector_.Load(gpu, adapter_.Quality().GetUserChoices());
    clocks_.SetPowerFloor(selector_.UsesPowerFloor(gpu));
}

/// Finds the use cases that fit the device's clocks and displays. Features that were off due to heat return.
void UseCaseEngine::FindUseCases(GpuDevice& device) {
    isModelDue_ = true;  // in case memory runs out below
    adapter_.Info().RefreshDisplays(device);
    const GpuFacts gpu = adapter_.Quality().GetFacts(&device);
    selector_.Apply(gpu, adapter_.Quality().GetUserChoices());
    playbackLevel_ = gpu.playbackLevel;
    isModelDue_ = isHot_ = false;
}

/// Requests the power level of normal playback at once, as the device is about to decode, and then the level
/// that the present streams need. If that is lower, it follows after a delay.
Status UseCaseEngine::OpenDevice(GpuDevice& device, bool /*aboveSd*/) {
    ++openDevices_;
    const Status status = DecidePowerLevel(device, /*isForced=*/true);
    return status == Status::Ok ? DecidePowerLevel(device, /*isForced=*/false) : status;
}

Status UseCaseEngine::CloseDevice(GpuDevice& device) {
    if (openDevices_ == 0) return Status::Ok;
    --openDevices_;
    return DecidePowerLevel(device, /*isForced=*/false);
}

/// Adds a decode stream, and requests the power level and the JPEG clocks that it needs.
Status UseCaseEngine::RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle) {
    if (!streams_.Add(device, info, handle)) return Status::Failed;
    isDirty_ = true;
    SendStateReport(device, "a stream begins", ReportSubject::Streams);
    if (const Status status = DecidePowerLevel(device, /*isForced=*/false); status != Status::Ok)
        return status;

    Held().ForgetPaused(device);  // if playback was paused, the new stream needs other clocks than before
    Held().Hold(device, EngineKind::Jpeg, JpegClocks(device));
    return Status::Ok;
}

Status UseCaseEngine::UnregisterDecodeStream(GpuDevice& device, uint32_t handle) {
    if (!streams_.Remove(handle)) return Status::Failed;
    // Other videos may now run more features, so the next blit decides anew. Not if a decoded video is shown:
    // it may be this one, and its last picture should look like those before.
    if (!shown_.inputs.isDecoded) isDirty_ = true;
    Held().Change(device, EngineKind::Jpeg, JpegClocks(device));
    SendStateReport(device, "a stream ends", ReportSubject::Streams);
    return DecidePowerLevel(device, /*isForced=*/false);
}

/// Stores what is shown. Returns true if the engine has to decide anew. `pixels`: the main stream's area.
bool UseCaseEngine::UpdateShown(const Shown& shown, float pixels) {
    ++blits_;
    // Stored before the comparison: videos up to HD cost too little to decide anew for another frame rate.
    if (pixels <= kLargestHdPicture) shown_.inputs.cadenceRate = shown.inputs.cadenceRate;
    isShownKnown_ = true;
    if (!std::exchange(isDirty_, false) && shown == shown_) return false;
    if (exporter_) changes_ = ListChanges(shown_.inputs, shown.inputs);
    shown_ = shown;
    return true;
}

/// Chooses power level and modes for the last description. Only requests clocks if the described frame is
/// really going to be shown (`isShown`), and not if a caller just wants to know its modes.
Status UseCaseEngine::Decide(GpuDevice& device, bool isShown) try {
    DecidePowerLevel(device, /*isForced=*/false);
    UpdateCurrentModes(device);
    if (isShown) RequestClocks(device);
    SendStateReport(device, changes_, ReportSubject::Anything);
    return Status::Ok;
} catch (const std::bad_alloc&) {
    isDirty_ = true;  // the next picture tries again
    throw;
}

UseCaseEngine::Shown UseCaseEngine::ShownBy(const StreamDescriptor& streams) const {
    return {
        .inputs = InputsOf(streams),
        .source = Source::Direct3D9,
        .isBypassed = streams.isBypassed,
        // False only for the first of several bypassed pictures: `ChooseModes` then resets the needed clocks.
        .isProcessed = !streams.isBypassed || shown_.isBypassed};
}

/// Takes the description of a Direct3D 9 blit, and decides anew if it differs from the last one. Otherwise
/// only requests the clocks again, as lower ones need several requests in a row.
Status UseCaseEngine::SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) {
    Shown shown = ShownBy(streams);
    processor_ = streams.processor;
    DescribeDevice(shown.inputs, streams_, device);
    if (UpdateShown(shown, static_cast<float>(uint64_t{streams.main.width} * streams.main.height)))
        return Decide(device, streams.isShown);
    if (streams.isShown) AdaptClocks(device);
    return Status::Ok;
}

/// Takes the description of a Direct3D 9 frame that kernels compose of several streams: those in `info` or,
/// if it has none, of the last blit. Does nothing after a Direct3D 11 blit, which describes all its streams.
Status UseCaseEngine::SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) {
    if (shown_.source == Source::Direct3D11) return Status::Ok;
    // Another size of the smaller streams is no reason to decide anew, so it is stored before the comparison.
    shown_.inputs.substreamArea = info.substreamArea;
    shown_.inputs.substreamTarget = info.substreamTarget;
    Shown shown = info.videos ? ShownBy(*info.videos) : shown_;
    AddLoad(shown.inputs, info);
    processor_ = info.processor;
    DescribeDevice(shown.inputs, streams_, device);
    shown.inputs.isStereo |= info.isStereo;
    if (UpdateShown(shown, info.mainArea)) return Decide(device, info.IsShown());
    if (info.IsShown()) AdaptClocks(device);
    return Status::Ok;
}

/// Like `SetStreamInfoDX9`, for a Direct3D 11 blit. Its features may need the user's permission.
Status UseCaseEngine::SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) {
    Shown shown{.inputs = InputsOf(streams), .source = Source::Direct3D11, .isBypassed = streams.isBypassed};
    DescribeDevice(shown.inputs, streams_, device);
    shown.isProcessed = !streams.isBypassed && AllowsVideoQuality(adapter_, needsPermission_);
    processor_ = streams.processor;
    const PictureDescription& main = shown.inputs.main;
    if (UpdateShown(shown, static_cast<float>(uint64_t{main.width} * main.height)))
        return Decide(device, /*isShown=*/true);
    AdaptClocks(device);
    return Status::Ok;
}

bool UseCaseEngine::SetDecisionInputs(const DecisionInputs& inputs) {
    if (inputs.main.width == 0 || inputs.main.height == 0) return false;
    shown_.inputs = inputs;
    shown_.isProcessed = true;
    isShownKnown_ = true;
    return true;
}

/// Decides anew with the new power state. Forgets earlier clock requests, so that clocks may fall at once.
void UseCaseEngine::OnPower(GpuDevice& device) {
    DecidePowerLevel(device, /*isForced=*/false);
    clocks_.ForgetHistory();
    UpdateAvailableModes(device);
    UpdateCurrentModes(device);
}

/// Decides anew after a change of the power scheme. On some GPUs, it limits how much the use cases run.
Status UseCaseEngine::OnPowerPolicy(GpuDevice& device) {
    const bool hasChanged = playbackLevel_ && *playbackLevel_ != adapter_.Computer().PlaybackLevel();
    if (hasChanged && selector_.FollowsPowerScheme()) FindUseCases(device);
    OnPower(device);
    UpdateDecodeModes(device);
    return Status::Ok;
}

/// Turns a feature down in each use case if the GPU now runs no faster than its videos have requested. Not on
/// GPUs with a power floor, whose limits are fixed, nor on those of class 53.
void UseCaseEngine::OnHeat(GpuDevice& device, uint32_t engineClock) {
    constexpr uint32_t kUnaffectedClass = 53;
    const bool isFastEnough = engineClock / kClockUnitsPerMHz > clocks_.Granted().engine;
    if (class_ == kUnaffectedClass || clocks_.HasPowerFloor() || isFastEnough || engineClock == 0 ||
        GetSettings().GetValue(Setting::Cm_IgnoreHeatpaceEvents) == 1)
        return;
    if (isModelDue_) FindUseCases(device);
    isModelDue_ = true;  // in case memory runs out before all use cases are changed
    adapter_.Info().RefreshDisplays(device);
    selector_.StepDown(adapter_.Quality().GetFacts(&device), adapter_.Quality().GetUserChoices());
    isHot_ = true;
    clocks_.ForgetHistory();
    UpdateCurrentModes(device);
    ++heatPaceEvents_;
    SendStateReport(device, "the GPU became slower", ReportSubject::Anything);
    isModelDue_ = false;
}

void UseCaseEngine::SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) {
    if (exporter_ && exporter_->Wants(subject)) exporter_->Send(device, DescribeState(device), event);
}

}  // namespace mmd
