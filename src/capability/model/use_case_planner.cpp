#include "capability/model/use_case_planner.h"

#include <algorithm>
#include <limits>

#include "capability/model/decode_classes.h"
#include "capability/model/gpu_facts.h"
#include "capability/model/model_feature_rules.h"

namespace mmd {
namespace {

/// A use case is a set of features that run for certain streams. These are the streams, by its type.
struct UseCaseType {
    uint32_t rate;          ///< pictures per second; 0: 24 or 30, see `PictureTime`
    uint32_t decode;        ///< the classes of the first stream
    uint32_t decodeSecond;  ///< the classes of another stream that is decoded besides; 0 for none
    uint32_t displayFlags;  ///< the frames that it is for
};
using namespace decode_class;
/// In the order of `RecordKind`, from 1 on.
constexpr UseCaseType kUseCaseTypes[] = {
    {60, kHdInterlaced, 0, kDrawnFrames},                  // HdInterlaced
    {0, kHdProgressive, 0, kDrawnFrames},                  // Hd
    {60, kSdInterlaced, 0, kDrawnFrames},                  // SdInterlaced
    {0, kSdProgressive, 0, kDrawnFrames},                  // Sd
    {60, kHdInterlaced, kHdInterlaced, kComposedFrames},   // TwoComposedHdInterlaced
    {60, kHdInterlaced, kSdInterlaced, kComposedFrames},   // ComposedHdAndSdInterlaced
    {60, kHdInterlaced, 0, kComposedFrames},               // ComposedHdInterlaced
    {0, kHdProgressive, kHdProgressive, kComposedFrames},  // TwoComposedHd
    {0, kHdProgressive, kSdProgressive, kComposedFrames},  // ComposedHdAndSd
    {0, kHdProgressive, 0, kComposedFrames},               // ComposedHd
    {0, kStereo, 0, kAllFrames},                           // Stereo
    {0, kSdProgressive, 0, kComposedFrames},               // ComposedSd
    {30, kUhd, 0, kDrawnUhdFrames},                        // Uhd
    {30, kUhd, 0, kComposedFrames},                        // ComposedUhd
};
constexpr UseCaseType kUnknownType{60, 0, 0, kCapabilityAny};

const UseCaseType& TypeOf(uint32_t type) {
    return type >= 1 && type <= std::size(kUseCaseTypes) ? kUseCaseTypes[type - 1] : kUnknownType;
}

/// The part of a picture's time for features, as others use the GPU, too. Developers' settings replace it.
double BudgetPart(const UseCasePlanner::Conditions& conditions) {
    constexpr double kUsual = 0.85, kCareful = 0.7;
    const GpuFacts& gpu = conditions.gpu;
    if (conditions.capabilityClass == 56) return 0.75;  // settings don't change that of these GPUs
    const bool isIntegrated = conditions.capabilityClass == 53;
    float percent = gpu.isHybrid ? gpu.hybridBudget : gpu.discreteBudget;
    if (isIntegrated) percent = gpu.integratedBudget;
    if (percent > 0 && percent < 100) return percent / 100.0;
    return isIntegrated || gpu.isHybrid ? kCareful : kUsual;
}

/// From this class on, use cases needn't fit into the GPU's memory.
constexpr uint32_t kFirstClassWithAnyMemory = 58;
/// The level of features that were chosen one by one, and not by a scenario.
constexpr uint32_t kFreeChoice = 5;

}  // namespace

/// The level of a fixed feature set, by its code: 0 (fewest features) to 4 (most); 5 for unknown codes.
uint32_t LevelOfScenario(uint32_t code) {
    constexpr uint32_t kLevels[] = {5, 0, 1, 1, 2, 2, 3, 3, 3, 4, 4, 4};
    return code < std::size(kLevels) ? kLevels[code] : 5;
}

bool UseCasePlanner::Has(uint32_t feature) const {
    return std::ranges::find(useCase_->features, feature, &ModelFeature::id) != useCase_->features.end();
}

/// The time that features may take for each picture, in seconds.
double UseCasePlanner::PictureTime(const Conditions& conditions) const {
    const double usualRate = conditions.capabilityClass >= 58 ? 30 : 24;
    const uint32_t typeRate = TypeOf(useCase_->type).rate;
    double rate = typeRate != 0 ? typeRate : usualRate;
    if (useCase_->fixedRate != 0) rate = useCase_->fixedRate;
    // Frame rate conversion, the first feature of its use cases, makes 60 pictures.
    if (!useCase_->features.empty() && useCase_->features.front().id == kCmFrameRate) rate = 60;
    return BudgetPart(conditions) / rate;
}

/// Plans the use case for this GPU: chooses its features one by one. If the model has scenarios, one of them
/// makes the use case instead, and the first choice only tells `DropLesserFeatures` which features don't run
/// in their best mode. Returns false if the GPU has too little memory.
bool UseCasePlanner::Evaluate(GpuSpeed& hardware, const Conditions& conditions, uint32_t level) {
    record_.reset();
    cost_ = {};
    std::ranges::fill(choices_, Choice{});
    if (useCase_->features.empty()) return true;
    hardware.SetDecodeLoad(useCase_->type, useCase_->fixedRate);
    const double time = PictureTime(conditions);
    FeaturePart features;
    if (Select(hardware, time, features) && conditions.scenarios.empty()) {
        features.chosenLevel = kFreeChoice;
        features.levelCost = static_cast<float>(cost_.time);
        record_ = MakeRecord(hardware, time, cost_, features, conditions);
        if (conditions.capabilityClass < kFirstClassWithAnyMemory && !FitMemory(hardware, conditions.gpu)) {
            record_.reset();
            return false;
        }
        constexpr double kMiB = 1 << 20;
        record_->mode.minMemoryMB =
            static_cast<uint32_t>((cost_.surfaceBytes + useCase_->decodeBytes) / kMiB);
    }
    ChooseScenario(hardware, time, conditions, level);
    return true;
}

/// Makes the use case from a scenario, a fixed set of features: the highest up to `level` that the GPU runs.
void UseCasePlanner::ChooseScenario(const GpuSpeed& hardware, double time, const Conditions& conditions,
                                    uint32_t level) {
    uint32_t highest = 0;
    for (const ModelScenario& scenario : conditions.scenarios) {
        const uint32_t scenarioLevel = LevelOfScenario(scenario.code);
        if (scenarioLevel > level || scenarioLevel < highest) continue;
        if (auto record = TryScenario(hardware, time, scenario, conditions)) {
            record_ = record;
            highest = scenarioLevel;
        }
    }
}

/// Chooses a mode for each feature, the most important feature first: the best one that leaves enough time
/// for the cheapest modes of the features after it. False if not even all the cheapest fit into `time`.
bool UseCasePlanner::Select(const GpuSpeed& hardware, double time, FeaturePart& features) {
    constexpr double kNever = std::numeric_limits<double>::infinity();
    const std::vector<ModelFeature>& all = useCase_->features;
    std::vector<std::vector<FeatureCost>> costs(all.size());  // by feature and value
    std::vector<double> cheapestRest(all.size() + 1);  // the least time for this feature and all after it
    for (size_t i = all.size(); i-- > 0;) {
        double cheapest = kNever;
        for (const ModelValue& value : all[i].values) {
            costs[i].push_back(hardware.CostOf(value));
            cheapest = std::min(cheapest, costs[i].back().time);
        }
        cheapestRest[i] = cheapestRest[i + 1] + cheapest;
    }
    if (cheapestRest[0] > time) return false;
    for (size_t i = 0; i < all.size(); ++i) {
        size_t value = 0;
        // Stops at the last value, the cheapest, for which the comparison may fail by a rounding error.
        while (value + 1 < costs[i].size() && costs[i][value].time + cheapestRest[i + 1] > time) ++value;
        time -= costs[i][value].time;
        cost_ += costs[i][value];
        choices_[i] = {value, all[i].values[value].priority};
        WriteFeature(all[i].id, all[i].values[value].value, features);
    }
    return true;
}

/// Runs features in cheaper modes until their surfaces fit into the GPU's memory. False if they never do.
bool UseCasePlanner::FitMemory(const GpuSpeed& hardware, const GpuFacts& gpu) {
    const double free = static_cast<double>(gpu.memorySize) - useCase_->decodeBytes;
    while (free < cost_.surfaceBytes) {
        if (!StepDown(hardware)) return false;
    }
    return true;
}

/// Runs the least important feature that has a cheaper mode in that mode.
bool UseCasePlanner::StepDown(const GpuSpeed& hardware) {
    if (!record_) return false;
    for (size_t i = choices_.size(); i-- > 0;) {
        const ModelFeature& feature = useCase_->features[i];
        if (choices_[i].value + 1 >= feature.values.size()) continue;
        cost_ -= hardware.CostOf(feature.values[choices_[i].value]);
        const ModelValue& next = feature.values[++choices_[i].value];
        cost_ += hardware.CostOf(next);
        choices_[i].priority = next.priority;
        WriteFeature(feature.id, next.value, record_->features);
        return true;
    }
    return false;
}

/// Makes the use case with the features of a scenario. Empty if they don't fit into `time`, or if only the
/// use case or only the scenario has frame rate conversion, stabilisation or super resolution.
std::optional<CapabilityRecord> UseCasePlanner::TryScenario(const GpuSpeed& hardware, double time,
                                                            const ModelScenario& scenario,
                                                            const Conditions& conditions) {
    const FeaturePart& wanted = scenario.wanted;
    if (Has(kCmFrameRate) != (wanted.frameRateConv != 0) ||
        Has(kCmCameraShake) != (wanted.cameraShake != 0) || Has(kCmSuperRes) != (wanted.superRes != 0)) {
        return {};
    }
    FeatureCost cost;
    FeaturePart features;
    std::vector<size_t> values;
    for (size_t i = 0; i < choices_.size(); ++i) {
        const ModelFeature& feature = useCase_->features[i];
        const auto value = std::ranges::find_if(feature.values, [&](const ModelValue& each) {
            return IsValueWanted(feature.id, each.value, wanted);
        });
        const bool isOn = value != feature.values.end() && value->value != 0;
        values.push_back(isOn ? static_cast<size_t>(value - feature.values.begin()) : feature.values.size());
        if (!isOn) continue;
        cost += hardware.CostOf(*value);
        // Counts as the best mode for `DropLesserFeatures`, even if the scenario is refused.
        choices_[i].priority = 1;
        WriteFeature(feature.id, value->value, features);
    }
    if (!(cost.time <= time)) return {};
    for (size_t i = 0; i < values.size(); ++i) choices_[i].value = values[i];
    features.chosenLevel = LevelOfScenario(scenario.code);
    features.levelCost = static_cast<float>(cost.time);
    cost_ = cost;
    return MakeRecord(hardware, time, cost, features, conditions);
}

/// Makes the use case with these features. Its clocks are those with which the GPU just needs `time`.
CapabilityRecord UseCasePlanner::MakeRecord(const GpuSpeed& hardware, double time, const FeatureCost& cost,
                                            FeaturePart features, const Conditions& conditions) const {
    const UseCaseType& type = TypeOf(useCase_->type);
    CapabilityRecord record{.mode = {}, .features = features};
    record.mode.engineClockMHz = static_cast<uint32_t>(cost.engineCycles / time / kHzPerMHz);
    record.mode.memoryClockMHz =
        static_cast<uint32_t>(std::max(cost.memoryCycles / time, hardware.LowestMemoryClock()) / kHzPerMHz);
    record.mode.displayFlags = type.displayFlags;
    record.mode.recordKind = useCase_->type;
    record.features.decode = type.decode;
    record.features.decodeSecond = type.decodeSecond;
    record.features.maxResWidth = record.features.maxResHeight = 8192;
    record.features.maxResBpp = 32;
    record.features.maxFps = useCase_->fixedRate;
    record.features.smrhd = conditions.ceiling.smrhd;
    record.features.dynamicRange = 1;
    record.features.decodeType = 3;  // runs with decoded streams, and without
    record.features.demoMode = 3;    // of half the picture and of the whole
    return record;
}

/// Turns these features off if a more important one doesn't run in its best mode.
void UseCasePlanner::DropLesserFeatures(FeaturePart& features) const {
    std::vector<Choice> choices = choices_;
    for (const uint32_t id : {kCmScaling, kCmNoiseAndBlocks, kCmArtifacts, kCmNoiseAndContour, kCmDeblock,
                              kCmCompression, kCmHolistic}) {
        const auto feature = std::ranges::find(useCase_->features, id, &ModelFeature::id);
        if (feature == useCase_->features.end()) continue;
        const auto index = feature - useCase_->features.begin();
        const auto before = std::span(choices).first(index);
        if (std::ranges::all_of(before, [](const Choice& each) { return each.priority == 1; })) continue;
        WriteFeature(id, 0, features);
        choices[index].priority = 2;  // not its best mode: lesser features of the list go, too
    }
}

}  // namespace mmd
