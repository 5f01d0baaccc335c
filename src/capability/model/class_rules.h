#pragma once

#include <array>
#include <cstdint>

#include "mmd/capability_record.h"

namespace mmd {

class UseCasePlanner;
class Settings;
struct GpuFacts;

/// The fields of a use case that have modes of features, without those about decoding.
extern const std::array<uint32_t FeaturePart::*, 23> kFeatureWords;

/// Special rules for single capability classes (groups of GPUs) and devices. The capability model has a list
/// of use cases, which say in which modes features run for certain streams, and which clocks that needs. The
/// rules turn off what is too slow on some GPUs, or choose other modes (bit masks, 0 is off) and clocks.
class ClassRules {
public:
    ClassRules(uint32_t capabilityClass, const GpuFacts& gpu, const Settings& settings)
        : class_(capabilityClass), gpu_(gpu), settings_(settings) {}

    /// Whether the displays are small enough for any features.
    bool DoesDesktopFit() const;
    /// The highest level of features, 0 (fewest) to 4 (most), that use cases of this type may run.
    uint32_t GetMaxLevel(uint32_t useCaseType) const;
    /// Whether the GPU has a "power floor": while videos play, the library requests limits from the settings,
    /// such as a lowest engine clock, instead of the clocks that a use case needs.
    bool HasPowerFloor() const;

    // Apply the rules to the modes that the class supports, and to a use case that `planner` has planned.
    void AdjustSupported(CapabilityRecord& record) const;
    void AdjustUseCase(CapabilityRecord& record, const UseCasePlanner& planner) const;
    /// Changes any use case at the end, also those that don't come from the model.
    void Finish(CapabilityRecord& record) const;
    /// Whether the GPU is fast enough for the fixed use cases with most features ("gold" in settings).
    bool HasGoldRecords() const;

private:
    void ApplyCommonRules(CapabilityRecord& record, const UseCasePlanner& planner) const;
    void ApplyPowerFloor(CapabilityRecord& record) const;
    void ApplyDecodeDeviceRule(CapabilityRecord& record) const;
    void LimitFrameRate(CapabilityRecord& record) const;
    void AdjustMemoryClock(CapabilityRecord& record) const;
    void ChooseNewerModes(FeaturePart& features) const;
    void AdjustSupported54(FeaturePart& features) const;
    void AdjustSupported58(FeaturePart& features) const;
    bool IsMemoryShort() const;
    bool HasNewerShaders() const;
    bool IsConsolidated(const FeaturePart& features) const;
    bool IsLateRevision() const;

    uint32_t class_;
    const GpuFacts& gpu_;
    const Settings& settings_;
};

}  // namespace mmd
