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

/// What would run for other streams, if the user wanted everything. The engine keeps the streams until the
/// next blit. Empty without an engine or a size.
std::optional<FeatureModes> TryStreams(GpuDevice& device, const DecisionInputs& inputs, bool overridesModel);

/// Lets `trial` work with an engine of its own, which takes the computer for another one. Nothing of it
/// stays, and no other thread notices.
void TryComputer(QualityManager& manager, const GpuFacts& gpu, const UserChoices& choices,
                 const std::function<void(CapabilityEngine&, ActivityList&)>& trial);

}  // namespace mmd
