#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "capability/model/gpu_speed.h"
#include "capability/model/model_tables.h"

namespace mmd {

struct GpuFacts;

/// Finds the features of one use case that a GPU runs in the time of a picture.
class UseCasePlanner {
public:
    /// What all use cases of a model are judged by.
    struct Conditions {
        const GpuFacts& gpu;
        uint32_t capabilityClass;
        const FeaturePart& ceiling;
        std::span<const ModelScenario> scenarios;
    };

    /// `useCase` must outlive the planner.
    explicit UseCasePlanner(const ModelUseCase& useCase)
        : useCase_(&useCase), choices_(useCase.features.size()) {}

    /// False when the GPU has too little memory for the use case. `level` bounds the scenarios.
    bool Evaluate(GpuSpeed& hardware, const Conditions& conditions, uint32_t level);
    /// Takes one feature back, the last ones first. False when each runs in its cheapest way.
    bool StepDown(const GpuSpeed& hardware);

    /// The use case with its features and clocks. Null when none of its ways fits.
    const CapabilityRecord* Record() const { return record_ ? &*record_ : nullptr; }
    uint32_t Type() const { return useCase_->type; }
    /// Turns off in `features` what is not worth it once a feature before it doesn't run in its best way.
    void DropLesserFeatures(FeaturePart& features) const;

private:
    struct Choice {
        size_t value = 0;  ///< behind the last one: the feature is off
        uint32_t priority = 1;
    };

    double PictureTime(const Conditions& conditions) const;
    bool Select(const GpuSpeed& hardware, double time, FeaturePart& features);
    bool FitMemory(const GpuSpeed& hardware, const GpuFacts& gpu);
    std::optional<CapabilityRecord> TryScenario(const GpuSpeed& hardware, double time,
                                                const ModelScenario& scenario, const Conditions& conditions);
    CapabilityRecord MakeRecord(const GpuSpeed& hardware, double time, const FeatureCost& cost,
                                FeaturePart features, const Conditions& conditions) const;
    bool Has(uint32_t feature) const;

    const ModelUseCase* useCase_;
    std::vector<Choice> choices_;  ///< for each feature
    FeatureCost cost_;
    std::optional<CapabilityRecord> record_;
};

/// Scenarios with higher codes run more. The level that a code stands for is 0 to 5.
uint32_t LevelOfScenario(uint32_t code);

}  // namespace mmd
