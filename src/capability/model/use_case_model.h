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

/// The capability model: calculates which features a GPU can run in each use case, that is, for certain
/// streams on the screen, and which clocks that needs. It knows the shaders and kernels of each feature, and
/// estimates how long they take with the GPU's clocks, memory and displays.
class UseCaseModel {
public:
    /// Loads the data for a class: built-in, or from a file if the settings say so. Empty if none is valid.
    static std::optional<UseCaseModel> Load(const Settings& settings, uint32_t capabilityClass);

    UseCaseModel(const Settings& settings, ModelTables data);
    UseCaseModel(UseCaseModel&&) = default;
    UseCaseModel& operator=(UseCaseModel&&) = default;

    /// Calculates all use cases anew. False if that isn't possible for any, for example without known clocks.
    /// `hasAllFeatures`: the user wants all features on battery, too.
    bool Evaluate(const GpuFacts& gpu, bool hasAllFeatures);
    /// Turns one feature down in each use case, because the GPU was slowed down.
    void StepDown(const GpuFacts& gpu);

    /// The use cases from the last `Evaluate`, preferred first. If it failed, the class's supported modes.
    std::span<const CapabilityRecord> Records() const { return modes_.empty() ? data_.ceilings : modes_; }
    /// All modes that the class supports on this GPU.
    const CapabilityRecord& SupportedFeatures() const { return supported_; }
    /// Whether the GPU has a power floor, see `ClassRules::HasPowerFloor`, and the settings apply it.
    bool UsesPowerFloor(const GpuFacts& gpu) const;
    /// Whether the user's power scheme limits the features. It only does so if the class has scenarios.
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
    std::vector<UseCasePlanner> pipelines_;  ///< for each use case in `data_`
    std::optional<GpuSpeed> hardware_;       ///< empty if the GPU's clocks or memory aren't known
    std::vector<CapabilityRecord> modes_;    ///< see `Records`
};

}  // namespace mmd
