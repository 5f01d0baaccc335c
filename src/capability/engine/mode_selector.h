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

/// Has the use cases of an adapter, and chooses among them. A use case (`CapabilityRecord`) says which
/// features run for certain streams, and what GPU, displays and power that needs. They come from the
/// calculated `UseCaseModel` or from a table file. Without any use case, no feature runs.
class ModeSelector {
public:
    /// Which use cases count: those for frames that kernels compose ("PCOM"), all others, or both.
    enum class Paths : uint8_t { Pcom, Others, All };

    /// What decides which use cases fit at the moment.
    struct Situation {
        const GpuFacts& gpu;
        const UserChoices& choices;
        const ActivityList& streams;
        bool hasFullPower = true;    ///< `ComputerState::HasFullPower`
        bool hasNewPrograms = true;  ///< `CapabilityEngine::HasNewPrograms`
        uint32_t frameRate = 0;      ///< of the decoded video
    };

    /// The modes that run, and the clocks that they need, in MHz. The clocks are empty if no use case fits.
    struct Choice {
        FeatureModes modes;
        std::optional<EngineClocks> clocks;
    };

    explicit ModeSelector(const Settings& settings) : settings_(settings) {}

    /// Reads the use cases anew, and drops those that the GPU can't run with any clocks and displays.
    void Load(const GpuFacts& gpu, const UserChoices& choices);
    /// Finds out anew which of them the GPU can run with the clocks and displays that `gpu` has at present.
    void Apply(const GpuFacts& gpu, const UserChoices& choices);
    /// Turns a feature down in each use case of the model, because the GPU was slowed down.
    void StepDown(const GpuFacts& gpu, const UserChoices& choices);

    /// Combines the modes of all use cases for these paths. With a single path, it prefers use cases that can
    /// run the `wanted` modes.
    FeatureModes GetSupportedModes(Paths paths, const FeatureModes& wanted, const GpuFacts& gpu) const;
    /// The modes of those use cases that fit the situation.
    FeatureModes GetAvailableModes(Paths paths, const FeatureModes& wanted, const Situation& situation) const;
    /// The modes of the best use case for what is shown, without those that aren't wanted.
    Choice ChooseCurrentModes(const FeatureModes& wanted, const DecisionInputs& shown,
                              const Situation& situation) const;
    /// The modes of stabilisation that any use case has. Other features are unset.
    FeatureModes GetSummary() const;

    /// The modes of the use case with this number (`recordKind`); none if there is no such use case.
    FeatureModes DescribeMode(uint32_t number) const;

    bool HasModel() const { return model_.has_value(); }
    /// Whether fixed limits from the settings are requested for the GPU, instead of clocks.
    bool UsesPowerFloor(const GpuFacts& gpu) const { return model_ && model_->UsesPowerFloor(gpu); }
    /// Whether `Apply` has to run when the user's power scheme changes.
    bool FollowsPowerScheme() const { return model_ && model_->FollowsPowerScheme(); }

private:
    using Records = std::vector<CapabilityRecord>;
    /// Two tables of use cases: `kBase` has the usual ones of the table file, `kOverlay` those of the model
    /// or the file's overlay. Where both have a fitting use case, the modes of `kOverlay` count.
    using Tables = std::array<Records, 2>;
    enum : size_t { kBase, kOverlay };
    using RecordList = std::vector<const CapabilityRecord*>;
    /// Combines the modes of the given use cases. Returns false if none of them fits.
    using Collector = std::function<bool(const RecordList&, FeatureModes&)>;

    void SelectUseCases(const GpuFacts& gpu, const UserChoices& choices, bool hasDevice);
    Tables ListRecords() const;
    void Prune(Tables& tables, const GpuFacts& gpu, bool hasDevice) const;
    static bool HasCandidates(const Tables& tables);
    std::optional<FeatureModes> Collect(const Collector& collect) const;

    const Settings& settings_;
    std::optional<UseCaseModel> model_;  ///< empty: the use cases come from the table file
    uint32_t class_ = 0;                 ///< the GPU's capability class: GPUs that share use cases
    Records fileRecords_;                ///< of the table file, for this class
    Tables tables_;                      ///< the use cases that the GPU can run
};

}  // namespace mmd
