#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "capability/engine/feature_modes.h"
#include "capability/model/use_case_model.h"
#include "mmd/capability_record.h"
#include "module/adapter_info.h"

namespace mmd {

class ActivityList;
class Settings;
struct DecisionInputs;
struct GpuFacts;
struct UserChoices;

/// Keeps the use cases of an adapter, from the capability model or from the table file, and tells which
/// features they offer to the streams that run. Without any use case no feature runs.
class ModeSelector {
public:
    /// Use cases of kernels that compose pictures, of everything else, or of both.
    enum class Paths : uint32_t { Pcom = 1, Others = 2, All = 3 };

    /// What use cases are judged by while a device works.
    struct Situation {
        const GpuFacts& gpu;
        const UserChoices& choices;
        const ActivityList& streams;
        bool hasFullPower = true;    ///< `ComputerState::HasFullPower`
        bool hasNewPrograms = true;  ///< `CapabilityEngine::HasNewPrograms`
        uint32_t frameRate = 0;      ///< of the device's pictures, as estimated
    };

    /// The modes that run, and the clocks that they need, in MHz. There are no clocks where no use case fits.
    struct Choice {
        FeatureModes modes;
        std::optional<EngineClocks> clocks;
    };

    explicit ModeSelector(const Settings& settings) : settings_(settings) {}

    /// Reads the use cases anew and drops those that the GPU can't run. There need not be a device: clocks
    /// and displays don't count yet.
    void Load(const GpuFacts& gpu, const UserChoices& choices);
    /// Judges the use cases by the clocks and displays of a device, too.
    void Apply(const GpuFacts& gpu, const UserChoices& choices);
    /// The GPU became slower: takes a feature back in each use case of the model.
    void StepDown(const GpuFacts& gpu, const UserChoices& choices);

    FeatureModes GetSupportedModes(Paths paths, const FeatureModes& wanted, const GpuFacts& gpu) const;
    FeatureModes GetAvailableModes(Paths paths, const FeatureModes& wanted, const Situation& situation) const;
    Choice ChooseCurrentModes(const FeatureModes& wanted, const DecisionInputs& shown,
                              const Situation& situation) const;
    /// The ways to steady the camera that any use case knows.
    FeatureModes GetSummary() const;

    /// The use case of this number as it is, or nothing.
    FeatureModes DescribeMode(uint32_t pipelineId) const;

    bool HasModel() const { return model_.has_value(); }
    /// Whether the GPU keeps to a lowest clock, which takes the place of requests for clocks.
    bool UsesPowerFloor(const GpuFacts& gpu) const { return model_ && model_->UsesPowerFloor(gpu); }
    /// Whether the use cases have to be judged again when the user's power scheme changes.
    bool FollowsPowerScheme() const { return model_ && model_->FollowsPowerScheme(); }

private:
    using Records = std::vector<CapabilityRecord>;
    using Tables = std::array<Records, 2>;  ///< base and overlay
    using RecordList = std::vector<const CapabilityRecord*>;
    /// Puts what records offer into the modes. False when none took part.
    using Collector = std::function<bool(const RecordList&, FeatureModes&)>;

    /// Keeps the use cases that the GPU can run. Without memory for that, the former ones stay.
    void Judge(const GpuFacts& gpu, const UserChoices& choices, bool hasDevice);
    Tables ListRecords() const;
    void Prune(Tables& tables, const GpuFacts& gpu, bool hasDevice) const;
    static bool HasCandidates(const Tables& tables);

    /// Asks the candidates of each table, and its plain records if none of these took part.
    std::optional<FeatureModes> Collect(const Collector& collect) const;

    const Settings& settings_;
    std::optional<UseCaseModel> model_;
    uint32_t class_ = 0;
    Records fileRecords_;
    Tables tables_;
};

}  // namespace mmd
