#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "capability/model/gpu_speed.h"
#include "capability/model/model_tables.h"

namespace mmd {

struct GpuFacts;

/// Plans a use case: finds the best modes of its features that a GPU can run in the time of a picture, all
/// together. If the model has scenarios, it chooses one of these fixed feature sets instead.
class UseCasePlanner {
public:
    /// What is the same for all use cases of a model.
    struct Conditions {
        const GpuFacts& gpu;
        uint32_t capabilityClass;
        const FeaturePart& ceiling;  ///< all supported modes
        std::span<const ModelScenario> scenarios;
    };

    /// `useCase` must outlive the planner.
    explicit UseCasePlanner(const ModelUseCase& useCase)
        : useCase_(&useCase), choices_(useCase.features.size()) {}

    /// Plans the use case anew, with scenarios up to `level`. False if the GPU has too little memory.
    bool Evaluate(GpuSpeed& hardware, const Conditions& conditions, uint32_t level);
    /// Runs the least important feature in a cheaper mode. False if all run in their cheapest one.
    bool StepDown(const GpuSpeed& hardware);

    /// The planned use case with its features and clocks. Null if the GPU is too slow for it.
    const CapabilityRecord* Record() const { return record_ ? &*record_ : nullptr; }
    uint32_t Type() const { return useCase_->type; }
    /// Turns some less important features off if a more important one doesn't run in its best mode.
    void DropLesserFeatures(FeaturePart& features) const;

private:
    /// The mode that was chosen for a feature.
    struct Choice {
        size_t value = 0;       ///< its index in `ModelFeature::values`; their number if the feature is off
        uint32_t priority = 1;  ///< 1 if it is the best one
    };

    double PictureTime(const Conditions& conditions) const;
    bool Select(const GpuSpeed& hardware, double time, FeaturePart& features);
    bool FitMemory(const GpuSpeed& hardware, const GpuFacts& gpu);
    void ChooseScenario(const GpuSpeed& hardware, double time, const Conditions& conditions, uint32_t level);
    std::optional<CapabilityRecord> TryScenario(const GpuSpeed& hardware, double time,
                                                const ModelScenario& scenario, const Conditions& conditions);
    CapabilityRecord MakeRecord(const GpuSpeed& hardware, double time, const FeatureCost& cost,
                                FeaturePart features, const Conditions& conditions) const;
    bool Has(uint32_t feature) const;

    const ModelUseCase* useCase_;
    std::vector<Choice> choices_;  ///< for each feature
    FeatureCost cost_;             ///< of all chosen modes
    std::optional<CapabilityRecord> record_;
};

/// The level of a scenario, by its code: 0 to 4, from the fewest features to the most; 5 for unknown codes.
uint32_t LevelOfScenario(uint32_t code);

}  // namespace mmd
