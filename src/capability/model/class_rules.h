#pragma once

#include <array>
#include <cstdint>

#include "mmd/capability_record.h"

namespace mmd {

class UseCasePlanner;
class Settings;
struct GpuFacts;

/// The words of a record that say how features run. Scenarios and switches cut them.
extern const std::array<uint32_t FeaturePart::*, 23> kFeatureWords;

/// What a capability class makes of the use cases that its GPUs could run. Data from a file has no class.
class ClassRules {
public:
    ClassRules(uint32_t capabilityClass, const GpuFacts& gpu, const Settings& settings)
        : class_(capabilityClass), gpu_(gpu), settings_(settings) {}

    /// Whether the displays leave room for any use case.
    bool DoesDesktopFit() const;
    /// The highest level of scenarios that use cases of this type may reach.
    uint32_t GetMaxLevel(uint32_t useCaseType) const;
    /// Whether the GPU keeps to a lowest clock.
    bool HasPowerFloor() const;

    void AdjustSupported(CapabilityRecord& record) const;
    void AdjustUseCase(CapabilityRecord& record, const UseCasePlanner& pipeline) const;
    /// The last change to any record of the class.
    void Finish(CapabilityRecord& record) const;
    /// Whether the GPU is strong enough for the class's best records.
    bool HasGoldRecords() const;

private:
    void ApplyCommonRules(CapabilityRecord& record, const UseCasePlanner& pipeline) const;
    void ApplyPowerFloor(CapabilityRecord& record) const;
    void ApplyDecodeDeviceRule(CapabilityRecord& record) const;
    void LimitFrameRate(CapabilityRecord& record) const;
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
