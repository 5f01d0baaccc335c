#include "capability/engine/use_case_engine.h"

#include <algorithm>
#include <new>
#include <utility>

#include "capability/engine/activity_list.h"
#include "capability/engine/shown_streams.h"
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
    : adapter_(environment.adapter),
      streams_(environment.streams),
      listener_(environment.listener),
      asksForClocks_(environment.asksForClocks),
      class_(adapter_.Quality().GetFacts(/*device=*/nullptr).capabilityClass),
      selector_(adapter_.GetSettings()),
      clocks_(adapter_),
      exporter_(SystemStateExporter::Create(adapter_.GetSettings())) {
    ReloadModel();
    summary_ = selector_.GetSummary();
    UpdateSupportedModes(/*device=*/nullptr);
}

const Settings& UseCaseEngine::GetSettings() const { return adapter_.GetSettings(); }

/// Reads the GPU's use cases anew. Each says which features run for certain streams, with which clocks.
void UseCaseEngine::ReloadModel() {
    const GpuFacts gpu = adapter_.Quality().GetFacts(/*device=*/nullptr);
    selector_.Load(gpu, adapter_.Quality().GetUserChoices());
    clocks_.SetPowerFloor(selector_.UsesPowerFloor(gpu));
}

/// Finds the use cases that fit the device's clocks and displays. Features that were off due to heat return.
void UseCaseEngine::ApplyModel(GpuDevice& device) {
    isModelDue_ = true;  // in case memory runs out below
    adapter_.Info().RefreshDisplays(device);
    const GpuFacts gpu = adapter_.Quality().GetFacts(&device);
    selector_.Apply(gpu, adapter_.Quality().GetUserChoices());
    playbackLevel_ = gpu.playbackLevel;
    isModelDue_ = isHot_ = false;
}

/// Requests the power level for normal playback, as the device is about to decode, and later what it needs.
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

    Held().ForgetPaused(device);
    Held().Hold(device, EngineKind::Jpeg, JpegClocks(device));
    return Status::Ok;
}

Status UseCaseEngine::UnregisterDecodeStream(GpuDevice& device, uint32_t handle) {
    if (!streams_.Remove(handle)) return Status::Failed;
    // Other videos may now run more features. If a decoded video is shown, its last picture keeps its modes.
    isDirty_ |= !shown_.inputs.isDecoded;
    Held().Change(device, EngineKind::Jpeg, JpegClocks(device));
    SendStateReport(device, "a stream ends", ReportSubject::Streams);
    return DecidePowerLevel(device, /*isForced=*/false);
}

/// Stores what is shown. Returns true if that needs a new decision. `pixels` is the main stream's area.
bool UseCaseEngine::UpdateShown(const Shown& shown, float pixels) {
    ++descriptions_;
    // Videos up to HD cost so little that another frame rate is no reason to decide anew.
    if (pixels <= kLargestHdPicture) shown_.inputs.cadenceRate = shown.inputs.cadenceRate;
    wasShown_ = true;
    if (!std::exchange(isDirty_, false) && shown == shown_) return false;
    if (exporter_) changes_ = ListChanges(shown_.inputs, shown.inputs);
    shown_ = shown;
    return true;
}

/// Chooses power level and modes for what is shown, and requests clocks if it really is (`isShown`).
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

/// Converts the description of a Direct3D 9 blit.
UseCaseEngine::Shown UseCaseEngine::ShownBy(const StreamDescriptor& streams) const {
    return {.inputs = InputsOf(streams),
            .source = Source::Direct3D9,
            .isBypassed = streams.isBypassed,
            // False for the first bypassed picture only, which resets the needed clocks.
            .isProcessed = !streams.isBypassed || shown_.isBypassed};
}

/// Describes a Direct3D 9 blit. Decides anew if it differs from the last one, else only requests its clocks.
Status UseCaseEngine::SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) {
    Shown shown = ShownBy(streams);
    processor_ = streams.processor;
    DescribeDevice(shown.inputs, streams_, device);
    if (UpdateShown(shown, static_cast<float>(uint64_t{streams.main.width} * streams.main.height)))
        return Decide(device, streams.isShown);
    if (streams.isShown) AdaptClocks(device);
    return Status::Ok;
}

Status UseCaseEngine::ForceStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) {
    MarkStreamInfoDirty();
    return SetStreamInfoDX9(device, streams);
}

/// Describes a Direct3D 9 frame that kernels compose ("PCOM") of several streams: those in `info` or of the
/// last blit. Does nothing after a Direct3D 11 blit, which has described all of its streams itself.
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

/// Describes a Direct3D 11 blit. Decides anew if it differs from the last one, else only requests its clocks.
Status UseCaseEngine::SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) {
    Shown shown{.inputs = InputsOf(streams), .source = Source::Direct3D11, .isBypassed = streams.isBypassed};
    DescribeDevice(shown.inputs, streams_, device);
    // Unlike with Direct3D 9, features may need the user's permission.
    shown.isProcessed = !streams.isBypassed && AllowsVideoQuality(adapter_, needsPermission_);
    processor_ = streams.processor;
    const PictureDescription& main = shown.inputs.main;
    if (UpdateShown(shown, static_cast<float>(uint64_t{main.width} * main.height)))
        return Decide(device, /*isShown=*/true);
    AdaptClocks(device);
    return Status::Ok;
}

/// Replaces what is shown, for a trial.
bool UseCaseEngine::SetDecisionInputs(const DecisionInputs& inputs) {
    if (inputs.main.width == 0 || inputs.main.height == 0) return false;
    shown_.inputs = inputs;
    shown_.isProcessed = true;
    wasShown_ = true;
    return true;
}

/// Decides anew with the new power state. Clocks may fall at once.
void UseCaseEngine::OnPower(GpuDevice& device) {
    DecidePowerLevel(device, /*isForced=*/false);
    clocks_.ForgetHistory();
    UpdateAvailableModes(device);
    UpdateCurrentModes(device);
}

/// Decides anew after a change of the power scheme, which may change the use cases that the model allows.
Status UseCaseEngine::OnPowerPolicy(GpuDevice& device) {
    const bool isOther = playbackLevel_ && *playbackLevel_ != adapter_.Computer().PlaybackLevel();
    if (isOther && selector_.FollowsPowerScheme()) ApplyModel(device);
    OnPower(device);
    UpdateDecodeModes(device);
    return Status::Ok;
}

/// Turns a feature down in each use case if the GPU now runs slower than its videos have requested. Not on
/// GPUs with a power floor, whose limits are fixed, nor on those of class 53, for unknown reasons.
void UseCaseEngine::OnHeat(GpuDevice& device, uint32_t engineClock) {
    constexpr uint32_t kUnaffectedClass = 53;
    if (class_ == kUnaffectedClass || clocks_.HasPowerFloor() ||
        GetSettings().GetValue(Setting::Cm_IgnoreHeatpaceEvents) == 1 || engineClock == 0 ||
        engineClock / kClockUnitsPerMHz > clocks_.Granted().engine) {
        return;
    }
    if (isModelDue_) ApplyModel(device);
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

void UseCaseEngine::SetUnderlayState(GpuDevice& device, uint32_t state) {
    underlayState_ = state;
    SendStateReport(device, "the underlay changes", ReportSubject::Anything);
}

void UseCaseEngine::SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) {
    if (exporter_ && exporter_->Wants(subject)) exporter_->Send(device, DescribeState(device), event);
}

}  // namespace mmd
