#include "capability/engine/bandwidth_engine.h"

#include <algorithm>
#include <utility>

#include "capability/control_panel.h"
#include "capability/engine/activity_list.h"
#include "capability/engine/shown_streams.h"
#include "capability/engine/vq_feature_rules.h"
#include "capability/model/gpu_facts.h"
#include "capability/quality_manager.h"
#include "module/adapter_core.h"
#include "power/computer_state.h"
#include "power/decode_power_queue.h"
#include "services/debug_print.h"
#include "services/settings.h"
#include "services/tweak_parameters.h"

namespace mmd {
namespace {

constexpr uint32_t kMHz = 1'000'000;
constexpr uint32_t kHzPerClockUnit = 10'000;

/// The inputs of the bandwidth model that describe the GPU's memory, which never change.
BandwidthInputs MemoryOf(const AdapterCore& adapter) {
    const AdapterInfo& info = adapter.Info();
    const uint32_t channels =
        std::max(info.Hardware().memoryChannels == 0 ? 2 : info.Hardware().memoryChannels, 1u);
    const uint32_t forcedChannels = adapter.GetSettings().GetValue(Setting::RIR_memChannels);

    BandwidthInputs inputs;
    inputs.memWidthPerChannel = info.Hardware().memoryWidth / channels;
    inputs.memChannels = forcedChannels != 0 ? forcedChannels : channels;
    inputs.memSizeMB = static_cast<uint32_t>(info.Hardware().memorySize >> 20);
    inputs.forceLevel = adapter.Tweaks().GetBool("ForceFeatureLevel", false);
    return inputs;
}

bool IsJpeg(CodecFlag codec) { return codec == CodecFlag::MotionJpeg || codec == CodecFlag::PipeJpeg; }

/// The clock that the newer JPEG engine needs for pictures of this size, in units of 10 kHz: a linear
/// function of the number of pixels. It isn't known how its constants were found.
uint32_t JpegClockFor(uint32_t width, uint32_t height) {
    const double pixels = static_cast<double>(uint64_t{width} * height);
    return static_cast<uint32_t>(std::max((pixels / 13.84 - 198620.0) / 847.0 + 400.0, 0.0));
}

/// Converts a clock to Hz. `unit` is the clock's unit in Hz. Limits the result to what 32 bits hold.
uint32_t HzOf(uint32_t clock, uint32_t unit) {
    return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{clock} * unit, UINT32_MAX));
}

/// Replaces the value unless the setting is 0.
void Replace(uint32_t& value, uint32_t setting) {
    if (setting != 0) value = setting;
}

}  // namespace

BandwidthEngine::ModelledGpu::ModelledGpu(const AdapterCore& adapter)
    : family(adapter.Info().GetFamilyId()), revision(adapter.Info().GetRevisionId()) {
    constexpr uint32_t kAnyGpu = 65535;  // no GPU's number, so that the model uses its general values
    if (adapter.GetSettings().IsOn(Setting::RIR_ForAllASICs)) family = revision = kAnyGpu;
}

BandwidthEngine::BandwidthEngine(const Environment& environment)
    : adapter_(environment.adapter),
      streams_(environment.streams),
      listener_(environment.listener),
      gpu_(adapter_),
      model_(gpu_.family, gpu_.revision),
      inputs_(MemoryOf(adapter_)),
      exporter_(SystemStateExporter::Create(adapter_.GetSettings())),
      clocks_([this](GpuDevice& device, EngineKind engine, const ClockRequest& request) {
          return adapter_.PowerQueue().RequestSystemClocks(device, request, /*mode=*/0, engine);
      }) {
    const uint32_t print = GetSettings().GetValue(Setting::RIR_DebugPrintRelease);
    if (static_cast<int32_t>(print) > 0) SetDebugPrintFlags(print);
}

const Settings& BandwidthEngine::GetSettings() const { return adapter_.GetSettings(); }

/// Whether the GPU has the newer engine for JPEG, whose clocks are requested differently.
bool BandwidthEngine::UsesNewerEngines() const {
    constexpr uint32_t kFirstFamily = 142;
    return adapter_.Info().GetFamilyId() >= kFirstFamily;
}

/// Adds a decode stream, and requests the clocks that decoding needs.
Status BandwidthEngine::RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info,
                                             uint32_t handle) {
    if (!streams_.Add(device, info, handle)) return Status::Failed;
    isDecided_ = false;
    SendStateReport(device, "a stream begins", ReportSubject::Streams);
    // Drops clocks from before a pause. Decoding needs its own before the first blit requests some.
    clocks_.ForgetPaused(device);
    clocks_.Hold(device, JpegEngine(), JpegClocks(device));
    const ClockRequest held = clocks_.Of(device, EngineKind::Graphics);
    clocks_.Hold(device, EngineKind::Graphics, RaiseForDecoding(held));
    return Status::Ok;
}

Status BandwidthEngine::UnregisterDecodeStream(GpuDevice& device, uint32_t handle) {
    if (!streams_.Remove(handle)) return Status::Failed;
    // Other videos may now run more features. If a decoded video is shown, its last picture keeps its modes.
    isDecided_ &= shown_.inputs.isDecoded;
    SendStateReport(device, "a stream ends", ReportSubject::Streams);
    clocks_.Change(device, JpegEngine(), JpegClocks(device));
    return Status::Ok;
}

/// The JPEG engine's clocks for the device's JPEG streams, in units of 10 kHz; all 0 without such a stream.
/// Motion JPEG needs more than the JPEG decoders of display pipes.
ClockRequest BandwidthEngine::JpegClocks(const GpuDevice& device) const {
    ClockRequest needed;
    for (const ActivityList::Stream& stream : streams_.Streams()) {
        const bool isVideo = stream.codec == CodecFlag::MotionJpeg;
        if (stream.device != &device || !IsJpeg(stream.codec)) continue;
        if (UsesNewerEngines()) {
            const uint32_t clock = isVideo ? JpegClockFor(stream.coded.width, stream.coded.height) : 30000;
            needed.load = std::max(needed.load, clock);
        } else {
            needed.engine = 38000;
            needed.decode = std::max(needed.decode, isVideo ? 60000u : 30000u);
        }
    }
    return needed;
}

/// Raises clocks to the minimum that GPUs from revision 110 on need to decode: 300 MHz, and 700 MHz for the
/// memory. Returns them unchanged on other GPUs, or if only JPEG is decoded.
ClockRequest BandwidthEngine::RaiseForDecoding(ClockRequest clocks) const {
    constexpr uint32_t kFirstRevision = 110;
    const auto usesDecoder = [](const ActivityList::Stream& stream) { return !IsJpeg(stream.codec); };
    if (adapter_.Info().GetRevisionId() < kFirstRevision ||
        std::ranges::none_of(streams_.Streams(), usesDecoder))
        return clocks;
    clocks.engine = std::max(clocks.engine, 30000u);
    clocks.memory = std::max(clocks.memory, 70000u);
    return clocks;
}

/// Requests 300 MHz for the JPEG engine. At present, nothing has the quality manager do that.
Status BandwidthEngine::RequestInitialClocks(GpuDevice& device) {
    constexpr uint32_t kClock = 30000;
    return UsesNewerEngines() ? adapter_.PowerQueue().RequestDecodeClocks(device, {.load = kClock},
                                                                          /*mode=*/0, EngineKind::NewJpeg)
                              : adapter_.PowerQueue().RequestDecodeClocks(device, {.decode = kClock},
                                                                          /*mode=*/0, EngineKind::Jpeg);
}

EngineClocks BandwidthEngine::GetRequiredClocks() const { return {needed_.engine, needed_.memory}; }

/// Updates the model's inputs about displays, clocks and compute units. In rising order of precedence, these
/// are the present clocks, those that the GPU can sustain, and those in the settings.
void BandwidthEngine::RefreshSystemInfo(GpuDevice& device) {
    AdapterInfo& info = adapter_.Info();
    info.RefreshDisplays(device);

    // If the driver doesn't answer, the last values stay.
    if (const auto clocks = info.GetClocks(device)) {
        inputs_.gpuClockHz = HzOf(clocks->engine, kHzPerClockUnit);
        inputs_.memClockHz = HzOf(clocks->memory, kHzPerClockUnit);
    }
    inputs_.gpuEngines = info.Hardware().activeUnitCount;
    if (inputs_.gpuClockHz == 0 || inputs_.memClockHz == 0 || inputs_.gpuEngines == 0) {
        // The model needs all three, so take those of a slow GPU.
        inputs_.gpuClockHz = 300 * kMHz;
        inputs_.memClockHz = 1066 * kMHz;
        inputs_.gpuEngines = 2;
    }
    if (const auto sustained = adapter_.PowerQueue().QuerySustainableClocks(device)) {
        Replace(inputs_.memClockHz, HzOf(sustained->memory, kMHz));
        if (sustained->engine != 0 && sustained->units != 0) {
            inputs_.gpuClockHz = HzOf(sustained->engine, kMHz);
            inputs_.gpuEngines = sustained->units;
        }
    }
    Replace(inputs_.gpuClockHz, GetSettings().GetValue(Setting::RIR_gpuClkHz));
    Replace(inputs_.memClockHz, GetSettings().GetValue(Setting::RIR_memClkHz));
    Replace(inputs_.gpuEngines, GetSettings().GetValue(Setting::RIR_gpuEngines));
}

/// Decides anew with the new clocks. In debug texts, "RIRCore" is this engine; an @ marks a decision's ends.
void BandwidthEngine::OnPower(GpuDevice& device) {
    RefreshSystemInfo(device);
    UpdateAvailableModes(device);
    DebugPrint("@RIRCore::NotifyPowerEvent\n");
    UpdateCurrentModes(device);
    DebugPrint("RIRCore::NotifyPowerEvent@\n");
}

Status BandwidthEngine::OnPowerPolicy(GpuDevice& device) {
    RefreshSystemInfo(device);
    UpdateAvailableModes(device);
    DebugPrint("@RIRCore::NotifyPowerPolicyEvent\n");
    UpdateCurrentModes(device);
    DebugPrint("RIRCore::NotifyPowerPolicyEvent@\n");
    return Status::Ok;
}

/// Decides anew when a protected video begins or ends: it turns stabilisation off for all videos.
void BandwidthEngine::OnProtection(GpuDevice& device) {
    const bool isProtected = adapter_.Computer().IsProtected();
    if (isDecided_ && shown_.isProtected == isProtected) return;
    isDecided_ = false;  // in case memory runs out below
    shown_.isProtected = isProtected;
    DebugPrint("@RIRCore::NotifyProtectionEvent\n");
    UpdateCurrentModes(device);
    isDecided_ = true;
    DebugPrint("RIRCore::NotifyProtectionEvent@\n");
    SendStateReport(device, "protection changes", ReportSubject::Anything);
}

void BandwidthEngine::SetUnderlayState(GpuDevice& device, uint32_t state) {
    underlayState_ = state;
    SendStateReport(device, "the underlay changes", ReportSubject::Anything);
}

/// Sends the engine's state to a developers' tool, if the settings ask for that.
void BandwidthEngine::SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) {
    if (!exporter_ || !exporter_->Wants(subject)) return;
    exporter_->Send(
        device,
        {.shown = shown_.inputs,
         .streams = streams_.Streams(),
         .source = static_cast<uint32_t>(source_),
         .descriptions = descriptions_,
         .underlayState = underlayState_,
         .requested = {needed_.engine / kClockUnitsPerMHz, needed_.memory / kClockUnitsPerMHz},
         .sustained = SustainableClocks{.engine = inputs_.gpuClockHz / kMHz, .units = inputs_.gpuEngines},
         .isProtected = shown_.isProtected,
         .supported = supported_,
         .pcomSupported = supported_,
         .otherSupported = supported_,
         .available = available_,
         .pcomAvailable = available_,
         .otherAvailable = available_,
         .current = current_,
         .wanted = ReadUserModes(adapter_.Panel().GetUserChoices())},
        event);
}

bool BandwidthEngine::IsVideoQualityAllowed() const {
    return !shown_.isBypassed && AllowsVideoQuality(adapter_, needsPermission_);
}

/// Adds what blits don't describe: the state of the device and the computer.
void BandwidthEngine::FillDeviceState(GpuDevice& device, Shown& shown) const {
    DescribeDevice(shown.inputs, streams_, device);
    shown.needsPermission = needsPermission_;
    shown.isProtected = adapter_.Computer().IsProtected();
}

/// Chooses the current modes anew if `shown` differs from what was shown before. `operation`: for debugging.
Status BandwidthEngine::UpdateShown(GpuDevice& device, const Shown& shown, const char* operation) {
    ++descriptions_;
    if (isDecided_ && shown == shown_) return Status::Ok;
    isDecided_ = false;  // in case memory runs out below
    const std::string changes = exporter_ ? ListChanges(shown_.inputs, shown.inputs) : std::string();
    shown_ = shown;
    DebugPrint("@RIRCore::%s\n", operation);
    UpdateCurrentModes(device);
    isDecided_ = true;
    DebugPrint("RIRCore::%s@\n", operation);
    SendStateReport(device, changes, ReportSubject::Streams);
    return Status::Ok;
}

/// Describes a Direct3D 9 blit. Chooses modes if it differs from the last one, and requests their clocks.
Status BandwidthEngine::SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) {
    Shown shown{.inputs = InputsOf(streams), .isBypassed = streams.isBypassed};
    FillDeviceState(device, shown);
    source_ = Source::Direct3D9;
    processor_ = streams.processor;
    const Status status = UpdateShown(device, shown, "SetStreamInfoDX9");
    if (streams.isShown) RequestClocks(device);
    return status;
}

/// Describes a Direct3D 9 frame that is composed of several streams: those in `info` or of the last blit.
/// Fails after a Direct3D 11 blit, which has described all of its streams itself.
Status BandwidthEngine::SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) {
    if (source_ == Source::Direct3D11) return Status::Failed;
    Shown shown = shown_;
    if (info.videos) shown = {.inputs = InputsOf(*info.videos), .isBypassed = info.videos->isBypassed};
    AddLoad(shown.inputs, info);
    processor_ = info.processor;
    FillDeviceState(device, shown);
    shown.inputs.isStereo |= info.isStereo;
    const Status status = UpdateShown(device, shown, "SetStreamInfoPCOM");
    if (info.IsShown()) RequestClocks(device);
    return status;
}

/// Describes a Direct3D 11 blit. Chooses modes if it differs from the last one, and requests their clocks.
Status BandwidthEngine::SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams) {
    const Dx11StreamDescriptor::Stream& main = streams.Main();
    Shown shown{.inputs = InputsOf(streams),
                .isBypassed = streams.isBypassed,
                .restrictsLevels = streams.restrictsLevels,
                .forcesLevel2 = main.isBt2020};
    FillDeviceState(device, shown);
    source_ = Source::Direct3D11;
    processor_ = streams.processor;
    const Status status = UpdateShown(device, shown, "SetStreamInfoDX11");
    RequestClocks(device);
    // The application's method of deinterlacing replaces the engine's, unless the user wants a simpler one.
    current_[VqFeature::Deinterlace] =
        main.isInterlaced ? DeinterlacingFor(main.deinterlaceMode, adapter_.Quality().GetUserChoices()) : 0;
    return status;
}

/// Replaces what is shown, for a trial.
bool BandwidthEngine::SetDecisionInputs(const DecisionInputs& inputs) {
    if (inputs.main.width == 0 || inputs.main.height == 0) return false;
    shown_ = {.inputs = inputs};
    return true;
}

}  // namespace mmd
