#pragma once

#include <array>
#include <cstdint>

#include "capability/provider_features.h"
#include "mmd/capability_provider.h"

namespace mmd {

class FeatureModes;

/// Lets an external program, the capability provider, change in which modes an adapter's features run. It is
/// either a callback, which is asked for each feature, or writes modes into a table before each blit.
class ProviderAnswers {
public:
    /// Whether a provider is registered.
    static bool IsWanted();

    /// Returns the modes that the provider wants instead of `value`. `providerId`: its number for the
    /// feature. `offered`: `value` has the modes that may run, not those that do. `isOverridden`: this thread
    /// just runs other modes than those that the engine chose.
    uint32_t Ask(uint32_t providerId, uint32_t value, bool offered, bool isOverridden) const;
    /// Shows a provider with a table which modes run now, on this device and video processor.
    void WriteRunningModes(const FeatureModes& running, uint32_t device, uint32_t processor);

private:
    std::array<FeatureTableEntry, kProviderFeatureCount>
        table_{};  ///< `featureId` is 0 before `WriteRunningModes`
};

}  // namespace mmd
