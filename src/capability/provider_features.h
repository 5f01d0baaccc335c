#pragma once

#include <cstdint>
#include <optional>

#include "capability/engine/vq_feature.h"

namespace mmd {

/// The numbers under which capability providers know features run from 1 to this. 29 has none of ours behind
/// it.
inline constexpr uint32_t kProviderFeatureCount = 31;
/// The number of `FeatureModes::pipelineWord`.
inline constexpr uint32_t kPipelineWordId = 25;

std::optional<VqFeature> FeatureOfProviderId(uint32_t id);
/// 0 for a feature that providers don't know.
uint32_t ProviderIdOf(VqFeature feature);

/// Keeps the modes that a provider knows of a feature, and those that it may answer with.
uint32_t MapFeatureValueToProvider(uint32_t id, uint32_t value);
uint32_t MapFeatureValueFromProvider(uint32_t id, uint32_t value);

}  // namespace mmd
