#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "capability/model/class_rules.h"
#include "capability/model/use_case_planner.h"
#include "mmd/capability_record.h"

namespace mmd {

class Settings;
struct GpuFacts;

/// What the GPUs of a capability class can do for video, as use cases with the shaders and kernels that their
/// features take. Judged by a GPU's clocks, memory and displays, it tells which features run in each use case
/// and which clocks that needs.
class UseCaseModel {
public:
    /// The class's built-in data, or the model file's if the settings say so. Empty when there is none for
    /// the class, or the file is damaged.
    static std::optional<UseCaseModel> Load(const Settings& settings, uint32_t capabilityClass);

    UseCaseModel(const Settings& settings, ModelTables data);
    UseCaseModel(UseCaseModel&&) = default;
    UseCaseModel& operator=(UseCaseModel&&) = default;

    /// Judges all use cases anew. False when none could be judged: `Records` are those of the class then.
    /// `hasAllFeatures`: the user wants every feature on battery, too.
    bool Evaluate(const GpuFacts& gpu, bool hasAllFeatures);
    /// The GPU became slower: takes one feature back in each use case.
    void StepDown(const GpuFacts& gpu);

    /// The use cases that the last evaluation found, or what the class offers at most.
    std::span<const CapabilityRecord> Records() const { return modes_.empty() ? data_.ceilings : modes_; }
    /// Everything that the class supports on this GPU.
    const CapabilityRecord& SupportedFeatures() const { return supported_; }
    /// Whether the GPU keeps to a lowest clock, which takes the place of requests for clocks.
    bool UsesPowerFloor(const GpuFacts& gpu) const;
    /// Whether the user's power scheme decides how much each use case runs.
    bool FollowsPowerScheme() const { return !data_.scenarios.empty(); }

private:
    ClassRules RulesFor(const GpuFacts& gpu) const;
    void NarrowSupported(const ClassRules& rules);
    uint32_t LevelFor(const GpuFacts& gpu, bool hasAllFeatures, const ClassRules& rules, uint32_t type) const;
    void ListModes(const ClassRules& rules);
    void AddOwnRecords(const ClassRules& rules, std::span<const CapabilityRecord> useCases);

    const Settings* settings_;
    ModelTables data_;
    CapabilityRecord supported_;
    std::vector<UseCasePlanner> pipelines_;
    std::optional<GpuSpeed> hardware_;
    std::vector<CapabilityRecord> modes_;  ///< those to try first in front
};

}  // namespace mmd
