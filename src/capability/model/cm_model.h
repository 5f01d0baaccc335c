#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "capability/model/class_rules.h"
#include "capability/model/cm_pipeline.h"
#include "mmd/capability_record.h"

namespace mmd {

class Settings;
struct GpuFacts;

/// What the GPUs of a capability class can do for video, as use cases with the shaders and kernels that their
/// features take. Judged by a GPU's clocks, memory and displays, it tells which features run in each use case
/// and which clocks that needs.
class CmModel {
public:
    /// The class's built-in data, or the model file's if the settings say so. Empty when there is none for
    /// the class, or the file is damaged.
    static std::optional<CmModel> Load(const Settings& settings, uint32_t capabilityClass);

    CmModel(const Settings& settings, CmModelData data);
    CmModel(CmModel&&) = default;
    CmModel& operator=(CmModel&&) = default;

    /// Judges all use cases anew. False when none could be judged: `Records` are those of the class then.
    /// `hasAllFeatures`: the user wants every feature on battery, too.
    bool Evaluate(const GpuFacts& gpu, bool hasAllFeatures);
    /// The GPU became slower: takes one feature back in each use case.
    void StepDown(const GpuFacts& gpu);

    /// The use cases that the last evaluation found, or what the class offers at most.
    std::span<const CmCapabilityRecord> Records() const { return modes_.empty() ? data_.ceilings : modes_; }
    /// Everything that the class supports on this GPU.
    const CmCapabilityRecord& SupportedFeatures() const { return supported_; }
    /// Whether the GPU keeps to a lowest clock, which takes the place of requests for clocks.
    bool UsesPowerFloor(const GpuFacts& gpu) const;
    /// Whether the user's power scheme decides how much each use case runs.
    bool FollowsPowerScheme() const { return !data_.scenarios.empty(); }

private:
    ClassRules RulesFor(const GpuFacts& gpu) const;
    void NarrowSupported(const ClassRules& rules);
    uint32_t LevelFor(const GpuFacts& gpu, bool hasAllFeatures, const ClassRules& rules, uint32_t type) const;
    void ListModes(const ClassRules& rules);
    void AddOwnRecords(const ClassRules& rules, std::span<const CmCapabilityRecord> useCases);

    const Settings* settings_;
    CmModelData data_;
    CmCapabilityRecord supported_;
    std::vector<CmPipeline> pipelines_;
    std::optional<CmHwModel> hardware_;
    std::vector<CmCapabilityRecord> modes_;  ///< those to try first in front
};

}  // namespace mmd
