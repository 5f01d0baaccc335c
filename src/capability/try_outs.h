#pragma once

#include <functional>
#include <optional>

#include "capability/engine/feature_modes.h"

namespace mmd {

class ActivityList;
class CapabilityEngine;
class GpuDevice;
class QualityManager;
struct DecisionInputs;
struct GpuFacts;
struct UserChoices;

/// Returns the modes that would run for the streams in `inputs` if the user had turned on all supported
/// features. `overridesModel`: also those that may be too much for the GPU. The adapter's engine keeps these
/// inputs until the next blit describes its own. Empty without an engine, or if the main stream has no size.
std::optional<FeatureModes> TryStreams(GpuDevice& device, const DecisionInputs& inputs, bool overridesModel);

/// Calls `trial` with a temporary engine, which decides as if the computer had this GPU and its user had made
/// these choices. The adapter's own engine isn't changed; it is locked meanwhile.
void TryComputer(QualityManager& manager, const GpuFacts& gpu, const UserChoices& choices,
                 const std::function<void(CapabilityEngine&, ActivityList&)>& trial);

}  // namespace mmd
