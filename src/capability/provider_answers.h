#pragma once

#include <array>
#include <cstdint>

#include "capability/provider_features.h"
#include "mmd/capability_provider.h"

namespace mmd {

class FeatureModes;

/// What a program that is registered as a provider of capabilities says about an adapter's features. Without
/// one the engine's word holds.
class ProviderAnswers {
public:
    static bool IsWanted();

    /// `mayRun`: the question is what may run, not what runs. `isOverridden`: somebody tries out other modes.
    uint32_t Ask(uint32_t providerId, uint32_t value, bool mayRun, bool isOverridden) const;
    /// A provider with a table hears what runs now, and may change it there.
    void Tell(const FeatureModes& running, uint32_t device, uint32_t processor);

private:
    std::array<FeatureTableEntry, kProviderFeatureCount> table_{};  ///< shared with the provider
};

}  // namespace mmd
