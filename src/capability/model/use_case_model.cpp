#include "capability/model/use_case_model.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "capability/engine/vq_feature.h"
#include "capability/model/gpu_facts.h"
#include "capability/model/model_tables.h"
#include "services/setting_overrides.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// The values of `ModePart::powerState`: when a use case may run.
enum PowerState : uint32_t { kOnBattery = 0, kOnMains = 1, kStabilizingOnBattery = 2 };

/// Makes a use case (the features that run for certain streams, and their clocks) with what every GPU can do,
/// for desktops up to this size: decode, deinterlace, compose.
CapabilityRecord MakeBasicRecord(uint32_t width, uint32_t height, double lowestMemoryClock) {
    CapabilityRecord record{.mode = {},
                            .features = {.decode = 0x4FFFFF,  // H.264, VC-1, MPEG-2 and MPEG-4
                                         .deinterlace = 1,
                                         .lcdOverdrive = 1,
                                         .mcom = 1,            // kernels compose frames
                                         .yuvPcomShaders = 1,  // and do so in YUV
                                         .maxResWidth = width,
                                         .maxResHeight = height,
                                         .maxResBpp = 32,
                                         .interGfx = 1,
                                         .subTitle = 1,
                                         .dynamicRange = 1,
                                         .decodeType = 3,  // with decoded streams and without
                                         .demoMode = 3}};  // of half the picture and of the whole
    record.mode.minMemoryMB = record.mode.minMemoryWidth = 0;
    record.mode.thirdClockMHz = record.mode.fourthClockMHz = 0;
    record.mode.memoryClockMHz = static_cast<uint32_t>(lowestMemoryClock / kHzPerMHz);
    record.mode.maxWidth = width;
    record.mode.maxHeight = height;
    record.mode.powerState = kCapabilityAny;
    record.mode.usable = kBasicUseCase;
    record.mode.recordKind = RecordKind::Basic;
    return record;
}

/// Makes the use case for computers on battery, if the user doesn't want features then.
CapabilityRecord MakeDefaultRecord(double lowestMemoryClock) {
    CapabilityRecord record = MakeBasicRecord(1920, 1200, lowestMemoryClock);
    record.mode.powerState = kOnBattery;
    record.mode.usable = kLesserCandidate;
    record.mode.recordKind = RecordKind::OnBattery;
    return record;
}

/// Makes a use case from `source` for computers on battery on which only stabilisation runs.
CapabilityRecord MakeShakeRecord(const CapabilityRecord& source) {
    const FeaturePart& all = source.features;
    CapabilityRecord record{.mode = source.mode,
                            .features = {.decode = all.decode,
                                         .decodeSecond = all.decodeSecond,
                                         .deinterlace = all.deinterlace,
                                         .maxResWidth = all.maxResWidth,
                                         .maxResHeight = all.maxResHeight,
                                         .maxResBpp = all.maxResBpp,
                                         .maxFps = all.maxFps,
                                         .dynamicRange = all.dynamicRange,
                                         .decodeType = all.decodeType,
                                         .demoMode = all.demoMode,
                                         .cameraShake = all.cameraShake}};
    record.mode.powerState = kStabilizingOnBattery;
    record.mode.usable = kLesserCandidate;
    record.mode.recordKind = RecordKind::StabilizationOnBattery;
    return record;
}

/// Makes a use case for two decoded streams that shaders draw, from one for kernels.
CapabilityRecord MakeSecondDecodeRecord(CapabilityRecord record) {
    record.mode.displayFlags = kDrawnFrames;
    record.mode.usable = kBasicUseCase;
    record.mode.recordKind = RecordKind::SecondDecode;
    return record;
}

/// Makes a fixed use case with many features for fast GPUs, with limits from the settings. `kind`: its type.
CapabilityRecord MakeGoldRecord(const Settings& settings, uint32_t kind) {
    const auto valueOr = [&](Setting id, uint32_t fallback) {
        return OverrideOf(settings, id).value_or(fallback);
    };
    CapabilityRecord record =
        MakeBasicRecord(valueOr(Setting::CmForceGoldFeatureMaxDeskWidth, 1920),
                        valueOr(Setting::CmForceGoldFeatureMaxDeskHeight, 1200), /*lowestMemoryClock=*/0);
    record.mode.engineClockMHz = valueOr(Setting::CmForceGoldFeatureMinSCLK, 514);
    record.mode.memoryClockMHz = valueOr(Setting::CmForceGoldFeatureMinMCLK, 800);
    record.mode.powerState = kOnMains;
    record.mode.usable = kCandidate;
    record.mode.recordKind = kind;
    FeaturePart& features = record.features;
    features.deinterlace = 8;  // `DeintMode::EdgeAdaptive`
    features.denoise = features.pulldown = features.scaling = features.dynamicContrast = 1;
    features.staticGamma = 1;
    features.detailEnhance = DetailModes::kByKernels;
    features.frameRateConv = FrameRateModes::kGlobalMotion;
    features.chosenLevel = 3;
    return record;
}

}  // namespace

UseCaseModel::UseCaseModel(const Settings& settings, ModelTables data)
    : settings_(&settings), data_(std::move(data)), supported_(data_.ceilings.front()) {
    for (const ModelUseCase& useCase : data_.useCases) pipelines_.emplace_back(useCase);
}

/// Loads the built-in data for a class, or that of a file if the settings say so. Empty if there is none.
std::optional<UseCaseModel> UseCaseModel::Load(const Settings& settings, uint32_t capabilityClass) {
    constexpr uint32_t kUseFile = 2;
    const bool usesFile = settings.GetValue(Setting::Cm_UseCM2) == kUseFile;
    auto data = usesFile ? ReadModelFile(capabilityClass) : MakeBuiltInModel(capabilityClass);
    if (!data) return {};
    return UseCaseModel(settings, std::move(*data));
}

/// The special rules for the GPU's class; class 0, which has none, for data from a file.
ClassRules UseCaseModel::RulesFor(const GpuFacts& gpu) const {
    return {data_.hasClassRules ? data_.capabilityClass : 0, gpu, *settings_};
}

/// Whether the GPU has a power floor (limits from the settings replace clocks), and the settings apply it.
bool UseCaseModel::UsesPowerFloor(const GpuFacts& gpu) const {
    return settings_->IsOn(Setting::Cm_ApplyCorvalePowerFloor) && RulesFor(gpu).HasPowerFloor();
}

/// Estimates the GPU's speed, then plans all use cases for it.
bool UseCaseModel::Evaluate(const GpuFacts& gpu, bool hasAllFeatures) {
    const ClassRules rules = RulesFor(gpu);
    modes_.clear();
    hardware_ = GpuSpeed::Make(gpu, *settings_, UsesPowerFloor(gpu));
    if (!hardware_) {
        TraceFailure(TraceCategory::CapabilityModel);
        return false;
    }
    NarrowSupported(rules);
    const UseCasePlanner::Conditions conditions{.gpu = gpu,
                                                .capabilityClass = data_.capabilityClass,
                                                .ceiling = data_.ceilings.front().features,
                                                .scenarios = data_.scenarios};
    bool wasAnyJudged = false;
    for (UseCasePlanner& pipeline : pipelines_) {
        const uint32_t level = LevelFor(gpu, hasAllFeatures, rules, pipeline.Type());
        wasAnyJudged |= pipeline.Evaluate(*hardware_, conditions, level);
    }
    if (wasAnyJudged) {
        ListModes(rules);
    } else {
        TraceFailure(TraceCategory::CapabilityModel);
    }
    return wasAnyJudged;
}

/// Turns one feature down in each use case, because the GPU was slowed down.
void UseCaseModel::StepDown(const GpuFacts& gpu) {
    if (modes_.empty()) return;
    for (UseCasePlanner& pipeline : pipelines_) pipeline.StepDown(*hardware_);
    ListModes(RulesFor(gpu));
}

/// The highest level of features (see `LevelOfScenario`) for use cases of a type. Power schemes that save
/// power (1 and 2) only allow level 1, unless the user wants all features.
uint32_t UseCaseModel::LevelFor(const GpuFacts& gpu, bool hasAllFeatures, const ClassRules& rules,
                                uint32_t type) const {
    constexpr uint32_t kHighest = 4, kClassDecides = 3;
    if (hasAllFeatures || gpu.playbackLevel == kClassDecides) return rules.GetMaxLevel(type);
    return gpu.playbackLevel == 1 || gpu.playbackLevel == 2 ? 1 : kHighest;
}

/// Finds the modes that the GPU supports: those of its class. If the class has scenarios (fixed feature
/// sets), modes are dropped that only occur in scenarios above the GPU's highest level.
void UseCaseModel::NarrowSupported(const ClassRules& rules) {
    // The level of progressive SD videos is the highest.
    constexpr uint32_t kAlwaysAllowed = 1;  // the scenario with the fewest features
    supported_ = data_.ceilings.front();
    if (!data_.scenarios.empty()) {
        FeaturePart reachable;
        for (const ModelScenario& scenario : data_.scenarios) {
            if (scenario.code != kAlwaysAllowed &&
                LevelOfScenario(scenario.code) > rules.GetMaxLevel(RecordKind::Sd))
                continue;
            for (const auto word : kFeatureWords) reachable.*word |= scenario.wanted.*word;
        }
        for (const auto word : kFeatureWords) supported_.features.*word &= reachable.*word;
    }
    rules.AdjustSupported(supported_);
}

/// Lists the calculated use cases, and those that are always there.
void UseCaseModel::ListModes(const ClassRules& rules) {
    std::vector<CapabilityRecord> useCases;
    for (const UseCasePlanner& pipeline : pipelines_) {
        if (!pipeline.Record() || !rules.DoesDesktopFit()) continue;
        useCases.push_back(*pipeline.Record());
        rules.AdjustUseCase(useCases.back(), pipeline);
    }
    modes_ = useCases;
    AddOwnRecords(rules, useCases);
    for (CapabilityRecord& record : modes_) rules.Finish(record);
    std::ranges::reverse(modes_);  // those that were added last come first
}

/// Adds use cases that aren't calculated. Some are made from `useCases`.
void UseCaseModel::AddOwnRecords(const ClassRules& rules, std::span<const CapabilityRecord> useCases) {
    const double lowestMemoryClock = hardware_->LowestMemoryClock();
    modes_.push_back(MakeBasicRecord(8192, 8192, lowestMemoryClock));
    modes_.push_back(MakeDefaultRecord(lowestMemoryClock));
    for (const CapabilityRecord& record : useCases | std::views::reverse) {
        if (record.features.cameraShake != 0) modes_.push_back(MakeShakeRecord(record));
    }
    for (const CapabilityRecord& record : useCases | std::views::reverse) {
        if (record.mode.displayFlags == kComposedFrames && record.features.decodeSecond != 0)
            modes_.push_back(MakeSecondDecodeRecord(record));
    }
    if (!rules.HasGoldRecords()) return;
    for (const uint32_t kind : {RecordKind::ComposedHd, RecordKind::Hd})
        modes_.push_back(MakeGoldRecord(*settings_, kind));
}

}  // namespace mmd
