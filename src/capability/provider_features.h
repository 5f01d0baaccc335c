#pragma once

#include <cstdint>
#include <optional>

#include "capability/engine/vq_feature.h"

namespace mmd {

// A capability provider is an external program that may change which features run. It has numbers for them.

inline constexpr uint32_t kProviderFeatureCount = 31;
/// The provider's number for `FeatureModes::suitability`, which isn't a feature; 0: only basic ones fit.
inline constexpr uint32_t kUsableId = 25;

/// Empty for numbers that stand for no feature.
std::optional<VqFeature> FeatureOfProviderId(uint32_t id);
/// 0 for a feature that providers don't know.
uint32_t ProviderIdOf(VqFeature feature);

/// Removes the modes from `value` that providers don't know of this feature.
uint32_t MapFeatureValueToProvider(uint32_t id, uint32_t value);
/// Removes the modes from a provider's answer that it may not choose.
uint32_t MapFeatureValueFromProvider(uint32_t id, uint32_t value);

}  // namespace mmd
