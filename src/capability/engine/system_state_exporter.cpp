#include "capability/engine/system_state_exporter.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <iterator>
#include <span>
#include <utility>

#include "capability/control_panel.h"
#include "capability/engine/report_text.h"
#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/desktop.h"
#include "platform/files.h"
#include "power/computer_state.h"
#include "power/decode_power_queue.h"
#include "services/monitor_client.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

// Reports are for a developers' tool, which knows these names and numbers. Modes of features are bit masks.

using enum VqFeature;

struct ReportedCodec {
    const char* name;
    uint32_t codecs;  ///< a set of `CodecFlag`
    /// Bits in the modes of `Decode1stStream`: SD interlaced, SD progressive, HD interlaced, HD progressive.
    decode_class::OfCodec classes{};
    uint32_t uhdClass = 0;  ///< the bit for UHD; 0 for none
};
using enum CodecFlag;
/// A codec's index is its number in the report.
constexpr ReportedCodec kCodecs[] = {
    {"H.264", CodecSet(H264), decode_class::kH264},
    {"VC-1", CodecSet(Vc1), decode_class::kVc1},
    {"MPEG-2", CodecSet(Mpeg2Idct, Mpeg2), decode_class::kMpeg2},
    {"MPEG-4 ASP", CodecSet(Mpeg4Vendor, Mpeg4), decode_class::kMpeg4},
    {"H.264 MVC", CodecSet(H264View, H264Stereo), decode_class::kH264Views},
    {"WMV9", CodecSet(Vc1Idct), decode_class::kVc1Idct},
    {"Unknown", CodecSet(Hevc), decode_class::kHevc},
    {"H264 Performance", CodecSet(NewH264Engine), {}, decode_class::kUhd},  // the engine that decodes UHD
    {"MJPEG", CodecSet(MotionJpeg), decode_class::kMotionJpeg},
    {"Unknown", CodecSet(HevcMain10)},
    {"Unknown", CodecSet(Vp9)},
    {"Unknown", CodecSet(Vp9Profile2)},
    {"Unknown", CodecSet(Av1)},
};

/// The name for each combination of a codec's classes: "i" is interlaced, "p" progressive. The index has a
/// bit for each class: 1 SDi, 2 SDp, 4 HDi, 8 HDp, 16 UHDp.
constexpr const char* kSupportNames[] = {
    "None",      "SDi",         "SDp",         "SDi/p",         "HDi",       "HDi + SDi",
    "HDi + SDp", "HDi + SDi/p", "HDp",         "HDp + SDi",     "HDp + SDp", "HDp + SDi/p",
    "HDi/p",     "HDi/p + SDi", "HDi/p + SDp", "HDi/p + SDi/p", "UHDp"};

struct ReportedFeature {
    const char* name;
    VqFeature feature;
    uint32_t bit = 0;  ///< only reports whether the feature has this mode; 0: reports all modes
};
// In the order of the report, which has other values between these three lists.
constexpr ReportedFeature kFirstFeatures[] = {
    {"deinterlacing", Deinterlace},
    {"denoise", Denoise},
    {"pulldown", Pulldown},
    {"scaling", Scaling},
    {"detailEnhancement", DetailEnhance},
    {"colorVibrance", ColorVibrance},
    {"dynamicContrast", DynamicContrast},
    {"fleshtoneEnhancement", FleshtoneEnhance},
    {"blueStretch", BlueStretch},
    {"staticGamma", StaticGamma},
    {"yuvOverlay", YuvPcomShaders},
};
constexpr ReportedFeature kMiddleFeatures[] = {
    {"demoModeFullscreen", DemoMode, DemoModes::kWhole},
    {"demoModeSplitscreen", DemoMode, DemoModes::kHalf},
    {"mosquitoNR", MosquitoNR},
    {"deBlocking", DeBlock},
    {"thirdPartyFilters", Smrhd},
};
constexpr ReportedFeature kLastFeatures[] = {
    {"imageStabilization", CameraShake},
    {"superResolution", SuperRes},
    {"colorStretch", ColorStretch},
    {"holisticAdaptivity", HolisticAdapt},
    {"falseContour", FalseContour},
    {"comprArtifRemov", ComprArtifRemov},
    {"trueWhite", TrueWhite},
    {"yuy2ToNv12", YUY2ToNV12},
    {"lcdOverdrive", LCDOverdrive},
    {"frameRateConv", FrameRateConv},
    {"colorRange", ColorRange},
    {"shakeDetection", ShakeDetection},
};

void AddFeatures(ReportText& report, const FeatureModes& modes, std::span<const ReportedFeature> features) {
    for (const auto& [name, feature, bit] : features)
        report.Add(name, bit == 0 ? modes[feature] : (modes[feature] & bit) != 0);
}

uint64_t LargestOutput(const FeatureModes& modes) {
    return uint64_t{modes.pcomLimits.width} * modes.pcomLimits.height;
}

/// Adds the codecs that can be decoded. `stream` is `Decode1stStream` or `Decode2ndStream`.
void AddDecoding(ReportText& report, const FeatureModes& modes, VqFeature stream, size_t number) {
    report.Open("streamDecodeSupport", number);
    size_t count = 0;
    for (const ReportedCodec& codec : kCodecs) {
        size_t support = 0;  // index in `kSupportNames`
        for (size_t i = 0; i < codec.classes.size(); ++i)
            if (modes[stream] & codec.classes[i]) support |= size_t{1} << i;
        if (modes[stream] & codec.uhdClass) support |= size_t{1} << codec.classes.size();
        if (!modes.runsBesideDecoding || support == 0) continue;
        report.Open("codecs", count++);
        report.Add("name", codec.name);
        report.Add("support", kSupportNames[support]);
        report.Close();
    }
    report.Add("numSupportedCodecs", count);
    report.Close();
}

/// Adds a group with the modes of all features.
void AddModes(ReportText& report, const char* name, const FeatureModes& modes, uint32_t underlayState) {
    report.Open(name);
    AddDecoding(report, modes, Decode1stStream, /*number=*/0);
    AddDecoding(report, modes, Decode2ndStream, /*number=*/1);
    AddFeatures(report, modes, kFirstFeatures);
    report.Add("dwmSupport", modes.runsComposed);
    AddFeatures(report, modes, kMiddleFeatures);
    report.Add({{"maxPcomResSize", LargestOutput(modes)}, {"maxFPS", modes.pcomLimits.frameRate}});
    AddFeatures(report, modes, kLastFeatures);
    report.Add("underlayState", underlayState);
    report.Close();
}

/// The report's groups of modes. "Pcom": for frames that kernels compose; "qmxSettings": the user's choices.
constexpr std::pair<const char*, FeatureModes SystemState::*> kModes[] = {
    {"pcomSupported", &SystemState::pcomSupported},
    {"nonPcomSupported", &SystemState::otherSupported},
    {"pcomAvailable", &SystemState::pcomAvailable},
    {"nonPcomAvailable", &SystemState::otherAvailable},
    {"current", &SystemState::current},
    {"allSupported", &SystemState::supported},
    {"allAvailable", &SystemState::available},
    {"qmxSettings", &SystemState::wanted},
    {"currentRecord", &SystemState::useCase},
};

void AddStreams(ReportText& report, const SystemState& state) {
    constexpr size_t kMostStreams = 4;
    const size_t count = std::min(state.streams.size(), kMostStreams);
    report.Open("decodeInfo");
    report.Add({{"frameNumber", state.blits}, {"numHardwareDecodeStreams", count}});
    for (size_t i = 0; i < count; ++i) {
        const ActivityList::Stream& stream = state.streams[i];
        const auto* const codec = std::ranges::find_if(kCodecs, [&](const ReportedCodec& each) {
            return (each.codecs & static_cast<uint32_t>(stream.codec)) != 0;
        });
        report.Open("hardwareDecodeStreamInfo", i);
        report.Add({{"width", stream.coded.width},
                    {"height", stream.coded.height},
                    {"codec", static_cast<uint64_t>(codec - std::begin(kCodecs))},
                    {"interlaced", state.shown.isInterlaced}});
        report.Add("name", codec != std::end(kCodecs) ? codec->name : "Unknown");
        report.Close();
    }
    report.Close();
}

/// The power levels of the decode engine. A level's index is its number in the report.
constexpr DecodePowerLevel kPowerLevels[] = {DecodePowerLevel::None, DecodePowerLevel::High,
                                             DecodePowerLevel::Middle, DecodePowerLevel::Low,
                                             DecodePowerLevel::Highest};

/// The pixels of all displays, from the operating system or, if it reports none, from the driver.
uint64_t SizeOfDesktop(const GpuFacts& gpu) {
    uint64_t pixels = 0;
    size_t counted = 0;
    for (const platform::Display& display : platform::Displays()) {
        if (counted++ == kDisplayTargetCount) break;  // the driver doesn't know more displays
        pixels += uint64_t{display.current.width} * display.current.height;
    }
    return pixels != 0 ? pixels : gpu.desktopArea;
}

/// Reads a string from the driver's part of the registry. Empty if there is none.
std::string DriverText(GpuDevice& device, const char* name, const char* subkey) {
    std::array<std::byte, 256> text{};
    if (!Settings::ReadDriverValue(device, name, text, subkey)) return {};
    return reinterpret_cast<const char*>(text.data());
}

uint64_t WholeMHz(uint32_t clock) { return clock / kClockUnitsPerMHz; }

/// Asks the driver for the GPU's clocks at this moment. Older drivers only know another request for that.
EngineClocks ReadClocks(GpuDevice& device, const GpuFacts& gpu) {
    constexpr uint32_t kFirstFamilyWithReports = 120;
    const AdapterInfo& info = InfoOf(device);
    if (gpu.family < kFirstFamilyWithReports) return info.QueryClockPair(device).value_or(EngineClocks{});
    const auto clocks = info.QueryReportedClocks(device).value_or(AdapterInfo::ReportedClocks{});
    return {clocks.engine.value_or(0), clocks.memory.value_or(0)};
}

void AddGpu(ReportText& report, GpuDevice& device, const GpuFacts& gpu, const SystemState& state) {
    const EngineClocks now = ReadClocks(device, gpu);
    const LevelClocks playback = gpu.playbackClocks.value_or(LevelClocks{});
    const SustainableClocks sustained =
        state.sustained.value_or(gpu.sustainableClocks.value_or(SustainableClocks{}));
    report.Add({{"asicID", gpu.family},
                {"deviceID", gpu.deviceId},
                {"asicRevision", gpu.revision},
                {"memSize", gpu.memorySize >> 20},
                {"memWidth", gpu.memoryWidth},
                {"sClk", WholeMHz(now.engine)},
                {"mClk", WholeMHz(now.memory)},
                {"vClk", WholeMHz(playback.video)},
                {"dClk", WholeMHz(playback.decode)},
                {"sustainableSClk", sustained.engine},  // is in MHz already, and so are the requested clocks
                {"sustainableCUs", sustained.units},
                {"lastRequestedSClock", state.requested.engine},
                {"lastRequestedMClock", state.requested.memory},
                {"memoryType", gpu.memoryKind.value_or(0)},
                {"cpuCoresNum", gpu.processorCores},
                {"umaChannelNumber", gpu.memoryChannels},
                {"maxHTLinkWidth", gpu.linkWidth},
                {"umaClock", WholeMHz(gpu.sharedMemoryClock)},
                {"sidePortClock", WholeMHz(gpu.sidePortClock)},
                {"htLinkFreq", WholeMHz(gpu.linkClock)},
                {"sidePortSize", gpu.sidePortSize}});
}

/// Adds what decides about modes at present: power, displays and the shown video.
void AddSituation(ReportText& report, GpuDevice& device, const GpuFacts& gpu, const SystemState& state) {
    const AdapterCore& adapter = device.Adapter();
    const FeatureModes& current = state.current;
    const auto coverage = static_cast<uint64_t>(state.shown.Coverage());
    constexpr uint32_t kLargestDisplays = 1920 * 1200;
    const auto powerLevel = static_cast<uint64_t>(
        std::ranges::find(kPowerLevels, adapter.PowerQueue().GetCurrentLevel()) - std::begin(kPowerLevels));
    // As for low power levels of the decode engine: small displays, and little graphics beside the video.
    const bool canSavePower = gpu.areaAt60Hz <= kLargestDisplays &&
                              coverage < adapter.GetSettings().GetValue(Setting::Cm_MaxSSCoverage);
    report.Add({{"powerPolicy", static_cast<uint8_t>(gpu.playbackLevel)},
                {"perfMode", adapter.Computer().HasFullPower()},
                {"currentPowerState", powerLevel},
                {"paStatus", current.suitability},
                {"lowPowerStateCapable", canSavePower},
                {"pcomSupport", state.shown.usesPcom},
                {"usingPcom", state.shown.usesPcom},
                {"dwmState", gpu.isComposed},
                {"slsEnabled", gpu.spansDisplays},
                {"inExlusiveMode", state.shown.isExclusive},
                {"overlaysInUse", adapter.Info().GetOverlaysInUse(device)},
                {"activeWimContexts", adapter.Info().GetActiveDecodeContexts(device)},
                {"isStereoEnabled", state.shown.isStereo},
                {"desktopSize", SizeOfDesktop(gpu)},
                {"sixtyHzNormalizedPixelCount", gpu.areaAt60Hz},
                {"maxPcomResSize", LargestOutput(current)},
                {"substreamSize", coverage},
                {"maxFPS", current.pcomLimits.frameRate},
                {"rbNum", gpu.renderBackends},
                {"simdNum", gpu.computeUnits},
                {"isVyrCPU", gpu.hasOwnProcessor},
                {"capClass", gpu.capabilityClass},
                {"internetVideoMode", state.shown.internetVideoMode},
                {"key", current.useCaseNumber}});
    for (size_t i = 0; i < gpu.displays.size(); ++i) {
        report.Add("desktopWidth", gpu.displays[i].width, i);
        report.Add("desktopHeight", gpu.displays[i].height, i);
    }
    report.Add({{"isCloneMode", gpu.HasScaledDesktop()},
                {"streamWidth", state.shown.main.width},
                {"streamHeight", state.shown.main.height},
                {"isProtected", state.isProtected}});
}

/// Adds clocks by the tool's names: "WIM" are those for usual videos, of which shaders and memory have the
/// present clocks; "MVC" are those for stereo videos.
void AddClocks(ReportText& report, const GpuFacts& gpu) {
    const EngineClocks now = gpu.currentClocks.value_or(EngineClocks{});
    const LevelClocks playback = gpu.playbackClocks.value_or(LevelClocks{});
    const LevelClocks highest = gpu.highestClocks.value_or(LevelClocks{});
    report.Add({{"sClkWIM", WholeMHz(now.engine)},
                {"sClkMax", WholeMHz(highest.engine)},
                {"mClkWIM", WholeMHz(now.memory)},
                {"mClkMax", WholeMHz(highest.memory)},
                {"vClkWIM", WholeMHz(playback.video)},
                {"dClkWIM", WholeMHz(playback.decode)},
                {"sClkMVC", WholeMHz(highest.engine)},
                {"mClkMVC", WholeMHz(highest.memory)},
                {"vClkMVC", WholeMHz(highest.video)},
                {"dClkMVC", WholeMHz(highest.decode)}});
}

void AddPlatform(ReportText& report, GpuDevice& device, const GpuFacts& gpu, const SystemState& state) {
    const AdapterInfo& info = InfoOf(device);
    report.Add({{"driverInstance", device.SerialNumber()},
                {"os", gpu.systemGeneration},
                {"servicePack", gpu.servicePack},
                {"isInterlaced", state.shown.isInterlaced},
                {"subsystemVendorID", gpu.subvendorId},
                {"processId", info.GetProcessId()}});
    report.Add("processPath", info.GetProcessImagePath());
    report.Add("driverVersion", DriverText(device, "ReleaseVersion", /*subkey=*/nullptr));
    report.Add("deviceDescription", DriverText(device, "Device Description", "Settings"));
    report.Add("cTDP", gpu.powerLimit);
}

void AddVersions(ReportText& report, GpuDevice& device, const SystemState& state) {
    const AdapterCore& adapter = device.Adapter();
    const FirmwareInfo firmware = adapter.Info().GetFirmwareInfo();
    constexpr uint32_t kModel = 2;  // the `modelVersion` for use cases of the model
    report.Add("biosVersion", firmware.version);
    report.Add("biosDate", firmware.date);
    report.Add("biosPartNumber", firmware.partNumber);
    report.Add({{"numHeatPaceEvents", state.heatPaceEvents},
                {"cmVersion", state.modelVersion},
                {"dxVersion", state.source},
                {"isEnforceSmoothPlayback", !adapter.Panel().GetUserChoices().overridesModel},
                {"pipelineId", state.modelVersion == kModel ? state.current.useCaseNumber : 0}});
}

}  // namespace

/// Connects to the developers' tool. Returns null if that fails, or if the settings don't ask for reports.
std::unique_ptr<SystemStateExporter> SystemStateExporter::Create(const Settings& settings) {
    constexpr uint16_t kPort = 1234;
    if (!settings.IsOn(Setting::GeneratePAMessages)) return nullptr;
    auto link = RealTimeMonitorClient::Create(settings.GetValue(Setting::MmpaSocketAddress), kPort,
                                              MonitorMessageKind::SystemState);
    if (!link) {
        TraceFailure(TraceCategory::CapabilityEngine);
        return nullptr;
    }
    // From 1 on, this setting limits reports to those about streams.
    const bool wantsAll = static_cast<int32_t>(settings.GetValue(Setting::GenerateTarvexMessages)) < 1;
    return std::unique_ptr<SystemStateExporter>(new SystemStateExporter(std::move(link), wantsAll));
}

SystemStateExporter::SystemStateExporter(std::unique_ptr<RealTimeMonitorClient> link, bool wantsAll)
    : link_(std::move(link)), wantsAll_(wantsAll) {}

SystemStateExporter::~SystemStateExporter() = default;

/// Writes a report and sends it, unless it is the same as the last one.
void SystemStateExporter::Send(GpuDevice& device, const SystemState& state, std::string_view event) {
    constexpr uint32_t kVersion = 14;
    const GpuFacts gpu = GpuFacts::Read(device.Adapter(), &device);
    ReportText report;
    report.Open("caps");
    report.Add("version", kVersion);
    report.Open("systemInfo");
    AddGpu(report, device, gpu, state);
    AddSituation(report, device, gpu, state);
    AddClocks(report, gpu);
    AddPlatform(report, device, gpu, state);
    const size_t eventOffset = report.Text().size();
    AddVersions(report, device, state);
    report.Close();
    AddStreams(report, state);
    for (const auto& [name, modes] : kModes) AddModes(report, name, state.*modes, state.underlayState);
    report.Close();
    if (report.Text() == last_) return;

    // The event is added last, because two reports that only differ in their event are the same.
    ReportText description;
    description.Add("eventDescription", event);
    last_ = report.Text();
    std::string text = last_;
    text.insert(eventOffset, description.Text());
    if (!link_->Send(std::as_bytes(std::span(text.c_str(), text.size() + 1))))
        TraceFailure(TraceCategory::CapabilityEngine);
}

bool WriteSystemCsv(uint32_t family, uint32_t revision, uint32_t pciRevision, const BandwidthInputs& inputs) {
    constexpr uint32_t kMHz = 1'000'000;
    // The file has a number and a value on each line. These values have the numbers from 2 on.
    const uint32_t values[] = {family,
                               revision,
                               pciRevision,
                               inputs.memWidthPerChannel,
                               inputs.memChannels,
                               inputs.memClockHz / kMHz,
                               inputs.memType,
                               inputs.memSizeMB,
                               inputs.gpuClockHz / kMHz,
                               inputs.gpuEngines,
                               inputs.actualDstWidth,
                               inputs.actualDstHeight,
                               inputs.dstFps};
    std::string text = "******************************************\r\n0000, 0001,\r\n";
    uint32_t number = 2;
    for (const uint32_t value : values) {
        char line[32];
        std::snprintf(line, sizeof(line), "%04X,%d,\r\n", number++, static_cast<int>(value));
        text += line;
    }
    text += " \r\n";
    auto file = platform::File::Open(platform::PathOf(platform::Place::Temporary) + "sys.csv",
                                     platform::Mode::Append);
    return file && file->Write(std::as_bytes(std::span(text)));
}

/// Names a report's event after what differs between two descriptions, such as "shown, picture, stereo".
std::string ListChanges(const DecisionInputs& before, const DecisionInputs& now) {
    std::string changes = "shown";
    const auto list = [&](const char* name, auto... values) {
        if (((before.*values != now.*values) || ...)) changes.append(", ").append(name);
    };
    using Inputs = DecisionInputs;
    list("picture", &Inputs::main);
    list("other streams", &Inputs::streamCount, &Inputs::others);
    list("deinterlacing", &Inputs::isInterlaced, &Inputs::deinterlaceMode);
    list("composition", &Inputs::usesPcom, &Inputs::mainArea, &Inputs::mainTarget);
    list("exclusive mode", &Inputs::isExclusive);
    list("internet video", &Inputs::internetVideoMode);
    list("stereo", &Inputs::isStereo);
    list("frame rate", &Inputs::frameRateConversion, &Inputs::cadenceRate);
    return changes;
}

}  // namespace mmd
