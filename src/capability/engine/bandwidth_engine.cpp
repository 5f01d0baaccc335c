#include "capability/engine/bandwidth_engine.h"

#include <algorithm>

#include "capability/control_panel.h"
#include "capability/engine/activity_list.h"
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

constexpr uint32_t kHzPerMHz = 1'000'000;
constexpr uint32_t kHzPerClockUnit = 10'000;

/// The inputs of the bandwidth model that describe the GPU's memory, which never change.
BandwidthInputs MemoryOf(const AdapterCore& adapter) {
    const AdapterInfo& info = adapter.Info();
    constexpr uint32_t kUsualChannels = 2;  // of GPUs that don't report theirs
    const uint32_t channels =
        info.Hardware().memoryChannels != 0 ? info.Hardware().memoryChannels : kUsualChannels;
    const uint32_t forcedChannels = adapter.GetSettings().GetValue(Setting::RIR_memChannels);

    BandwidthInputs inputs;
    inputs.memWidthPerChannel = info.Hardware().memoryWidth / channels;
    inputs.memChannels = forcedChannels != 0 ? forcedChannels : channels;
    inputs.memSizeMB = static_cast<uint32_t>(info.Hardware().memorySize >> 20);
    inputs.forceLevel = adapter.Tweaks().GetBool("ForceFeatureLevel", false);
    return inputs;
}

bool IsJpeg(CodecFlag codec) { return codec == CodecFlag::MotionJpeg || codec == CodecFlag::PipeJpeg; }

/// The clock that the newer JPEG engine needs for pictures of this size, in units of 10 kHz.
uint32_t JpegClockFor(uint32_t width, uint32_t height) {
    const double pixels = static_cast<double>(uint64_t{width} * height);
    return static_cast<uint32_t>(std::max((pixels / 13.84 - 198620.0) / 847.0 + 400.0, 0.0));
}

/// Converts a clock to Hz. `unit` is the clock's unit in Hz. Limits the result to what 32 bits hold.
uint32_t HzOf(uint32_t clock, uint32_t unit) {
    return static_cast<uint32_t>(std::min<uint64_t>(uint64_t{clock} * unit, UINT32_MAX));
}

/// Replaces `value`, unless `by` is 0: a setting that isn't set, or a value that the driver doesn't report.
void Replace(uint32_t& value, uint32_t by) {
    if (by != 0) value = by;
}

}  // namespace

BandwidthEngine::ModelledGpu::ModelledGpu(const AdapterCore& adapter)
    : family(adapter.Info().GetFamilyId()), revision(adapter.Info().GetRevisionId()) {
    constexpr uint32_t kAnyGpu = 65535;  // no GPU's number, so that the model uses its general values
    if (adapter.GetSettings().IsOn(Setting::RIR_ForAllASICs)) family = revision = kAnyGpu;
}

BandwidthEngine::BandwidthEngine(const Environment& environment)
    : CapabilityEngine(environment),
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

/// Whether the GPU decodes JPEG with the newer engine, whose clock a `ClockRequest` has in `load`.
bool BandwidthEngine::HasNewJpegEngine() const {
    constexpr uint32_t kFirstFamily = 142;
    return adapter_.Info().GetFamilyId() >= kFirstFamily;
}

/// Adds a decode stream, and requests the clocks that decoding needs.
Status BandwidthEngine::RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info,
                                             uint32_t handle) {
    if (!streams_.Add(device, info, handle)) return Status::Failed;
    isDecided_ = false;
    SendStateReport(device, "a stream begins", ReportSubject::Streams);
    // If playback was paused, the new stream needs other clocks than the device had before.
    clocks_.ForgetPaused(device);
    // Requests clocks for decoding at once. Those for video features follow with the first blit.
    clocks_.Hold(device, JpegEngine(), JpegClocks(device));
    const ClockRequest held = clocks_.Of(device, EngineKind::Graphics);
    clocks_.Hold(device, EngineKind::Graphics, RaiseForDecoding(held));
    return Status::Ok;
}

Status BandwidthEngine::UnregisterDecodeStream(GpuDevice& device, uint32_t handle) {
    if (!streams_.Remove(handle)) return Status::Failed;
    // Other videos may now run more features, so the next blit decides anew. Not if a decoded video is shown:
    // it may be this one, and its last picture should look like those before.
    if (!shown_.inputs.isDecoded) isDecided_ = false;
    SendStateReport(device, "a stream ends", ReportSubject::Streams);
    clocks_.Change(device, JpegEngine(), JpegClocks(device));
    return Status::Ok;
}

/// The clocks that the JPEG engine needs for the device's streams; all 0 without a JPEG stream.
ClockRequest BandwidthEngine::JpegClocks(const GpuDevice& device) const {
    constexpr uint32_t kPipeClock = 300 * kClockUnitsPerMHz, kMotionClock = 600 * kClockUnitsPerMHz;
    ClockRequest needed;
    for (const ActivityList::Stream& stream : streams_.Streams()) {
        const bool isVideo = stream.codec == CodecFlag::MotionJpeg;
        if (stream.device != &device || !IsJpeg(stream.codec)) continue;
        if (HasNewJpegEngine()) {
            const uint32_t clock =
                isVideo ? JpegClockFor(stream.coded.width, stream.coded.height) : kPipeClock;
            needed.load = std::max(needed.load, clock);
        } else {
            needed.engine = 380 * kClockUnitsPerMHz;
            needed.decode = std::max(needed.decode, isVideo ? kMotionClock : kPipeClock);
        }
    }
    return needed;
}

/// Raises clocks to the minimum that GPUs from revision 110 on need to decode anything but JPEG.
ClockRequest BandwidthEngine::RaiseForDecoding(ClockRequest clocks) const {
    constexpr uint32_t kFirstRevision = 110;
    const auto usesDecoder = [](const ActivityList::Stream& stream) { return !IsJpeg(stream.codec); };
    if (adapter_.Info().GetRevisionId() < kFirstRevision ||
        std::ranges::none_of(streams_.Streams(), usesDecoder))
        return clocks;
    clocks.engine = std::max(clocks.engine, 300 * kClockUnitsPerMHz);
    clocks.memory = std::max(clocks.memory, 700 * kClockUnitsPerMHz);
    return clocks;
}

/// Requests 300 MHz for the JPEG engine. At present, nothing has the quality manager do that.
Status BandwidthEngine::RequestInitialClocks(GpuDevice& device) {
    constexpr uint32_t kClock = 300 * kClockUnitsPerMHz;
    const ClockRequest lowest =
        HasNewJpegEngine() ? ClockRequest{.load = kClock} : ClockRequest{.decode = kClock};
    return adapter_.PowerQueue().RequestDecodeClocks(device, lowest, /*mode=*/0, JpegEngine());
}

/// Updates displays, clocks and compute units (`gpuEngines`), by which the model calculates. Clocks in the
/// settings come first, then those that the GPU can sustain, and then the present ones.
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
        inputs_.gpuClockHz = 300 * kHzPerMHz;
        inputs_.memClockHz = 1066 * kHzPerMHz;
        inputs_.gpuEngines = 2;
    }
    if (const auto sustained = adapter_.PowerQueue().QuerySustainableClocks(device)) {
        Replace(inputs_.memClockHz, HzOf(sustained->memory, kHzPerMHz));
        if (sustained->engine != 0 && sustained->units != 0) {
            inputs_.gpuClockHz = HzOf(sustained->engine, kHzPerMHz);
            inputs_.gpuEngines = sustained->units;
        }
    }
    Replace(inputs_.gpuClockHz, GetSettings().GetValue(Setting::RIR_gpuClkHz));
    Replace(inputs_.memClockHz, GetSettings().GetValue(Setting::RIR_memClkHz));
    Replace(inputs_.gpuEngines, GetSettings().GetValue(Setting::RIR_gpuEngines));
}

/// Chooses the current modes anew. Debug texts call this engine "RIRCore", and mark where a decision begins
/// and ends with an @. `event` is their name for what has happened.
void BandwidthEngine::Decide(GpuDevice& device, const char* event) {
    DebugPrint("@RIRCore::%s\n", event);
    UpdateCurrentModes(device);
    DebugPrint("RIRCore::%s@\n", event);
}

void BandwidthEngine::OnPower(GpuDevice& device) {
    RefreshSystemInfo(device);
    UpdateAvailableModes(device);
    Decide(device, "NotifyPowerEvent");
}

Status BandwidthEngine::OnPowerPolicy(GpuDevice& device) {
    RefreshSystemInfo(device);
    UpdateAvailableModes(device);
    Decide(device, "NotifyPowerPolicyEvent");
    return Status::Ok;
}

/// Decides anew when protected playback begins or ends, as no video is stabilised meanwhile.
void BandwidthEngine::OnProtection(GpuDevice& device) {
    const bool isProtected = adapter_.Computer().IsProtected();
    if (isDecided_ && shown_.isProtected == isProtected) return;
    isDecided_ = false;  // in case memory runs out below
    shown_.isProtected = isProtected;
    Decide(device, "NotifyProtectionEvent");
    isDecided_ = true;
    SendStateReport(device, "protection changes", ReportSubject::Anything);
}

/// Sends the engine's state to a developers' tool, if the settings ask for that.
void BandwidthEngine::SendStateReport(GpuDevice& device, std::string_view event, ReportSubject subject) {
    if (!exporter_ || !exporter_->Wants(subject)) return;
    exporter_->Send(device,
                    {.shown = shown_.inputs,
                     .streams = streams_.Streams(),
                     .source = static_cast<uint32_t>(source_),
                     .blits = blits_,
                     .underlayState = underlayState_,
                     .requested = {needed_.engine / kClockUnitsPerMHz, needed_.memory / kClockUnitsPerMHz},
                     .sustained = SustainableClocks{.engine = inputs_.gpuClockHz / kHzPerMHz,
                                                    .units = inputs_.gpuEngines},
                     .isProtected = shown_.isProtected,
                     .supported = supported_,
                     // This engine reports the same modes for frames that kernels compose and for all others.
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

/// Fills in what blits don't describe: the state of the device and the computer.
void BandwidthEngine::FillDeviceState(GpuDevice& device, Shown& shown) const {
    DescribeDevice(shown.inputs, streams_, device);
    shown.needsPermission = needsPermission_;
    shown.isProtected = adapter_.Computer().IsProtected();
}

/// Stores what a blit shows, and chooses the current modes anew if it differs from what was shown before.
/// `operation` is the name of the calling function, for debug texts.
Status BandwidthEngine::UpdateShown(GpuDevice& device, const Shown& shown, const char* operation) {
    ++blits_;
    if (isDecided_ && shown == shown_) return Status::Ok;
    isDecided_ = false;  // in case memory runs out below
    const std::string changes = exporter_ ? ListChanges(shown_.inputs, shown.inputs) : std::string();
    shown_ = shown;
    Decide(device, operation);
    isDecided_ = true;
    SendStateReport(device, changes, ReportSubject::Streams);
    return Status::Ok;
}

/// Takes what a Direct3D 9 blit shows. Chooses modes if that has changed, and requests the clocks for them,
/// unless the caller only asks what would run (`isShown` is false).
Status BandwidthEngine::SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams) {
    Shown shown{.inputs = InputsOf(streams), .isBypassed = streams.isBypassed};
    FillDeviceState(device, shown);
    source_ = Source::Direct3D9;
    processor_ = streams.processor;
    const Status status = UpdateShown(device, shown, "SetStreamInfoDX9");
    if (streams.isShown) RequestClocks(device);
    return status;
}

/// Takes what a composed Direct3D 9 frame shows. Fails after a Direct3D 11 blit, which describes all streams.
Status BandwidthEngine::SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info) {
    if (source_ == Source::Direct3D11) return Status::Failed;
    Shown shown = shown_;  // if `info` has no videos, the frame shows those of the last blit
    if (info.videos) shown = {.inputs = InputsOf(*info.videos), .isBypassed = info.videos->isBypassed};
    AddLoad(shown.inputs, info);
    processor_ = info.processor;
    FillDeviceState(device, shown);
    shown.inputs.isStereo |= info.isStereo;
    const Status status = UpdateShown(device, shown, "SetStreamInfoPCOM");
    if (info.IsShown()) RequestClocks(device);
    return status;
}

/// Takes what a Direct3D 11 blit shows. Chooses modes if that has changed, and requests the clocks for them.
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

bool BandwidthEngine::SetDecisionInputs(const DecisionInputs& inputs) {
    if (inputs.main.width == 0 || inputs.main.height == 0) return false;
    shown_ = {.inputs = inputs};
    return true;
}

}  // namespace mmd
