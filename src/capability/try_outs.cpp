#include "capability/try_outs.h"

#include "capability/decision_basis.h"
#include "capability/engine/activity_list.h"
#include "capability/quality_manager.h"
#include "capability/sysinfo/user_choices.h"
#include "module/device_services.h"

namespace mmd {

/// Decides as if the user had turned all features on, returns the modes, and restores the user's choices.
/// `overridesModel`: even features run for which the GPU may be too slow.
std::optional<FeatureModes> TryStreams(GpuDevice& device, const DecisionInputs& inputs, bool overridesModel) {
    QualityManager& manager = QualityOf(device);
    std::optional<FeatureModes> modes;
    manager.WithEngine([&](CapabilityEngine& engine) {
        if (!engine.SetDecisionInputs(inputs)) return;  // they stay until the next blit describes its own
        const UserChoices choices =
            WhatIfChoices(manager.GetUserChoices(), engine.GetSupportedModes(), overridesModel);
        {
            const DecisionBasis::Trial trial(manager.Basis(), choices);
            manager.TakeUserChoices(device);
            modes = engine.GetCurrentModes();
        }
        manager.TakeUserChoices(device);  // decides by the user's own choices again
    });
    return modes;
}

void TryComputer(QualityManager& manager, const GpuFacts& gpu, const UserChoices& choices,
                 const std::function<void(CapabilityEngine&, ActivityList&)>& trial) {
    // The control panel isn't told what the temporary engine decides.
    struct NoListener final : CapabilityEngine::Listener {
        Status OnAvailableModesChanged(GpuDevice&) override { return Status::Ok; }
    } listener;
    ActivityList streams([](GpuDevice&) {});
    const std::scoped_lock lock(manager.EngineLock());
    const DecisionBasis::Trial other(manager.Basis(), choices, &gpu);
    trial(*manager.MakeEngine(streams, listener, /*asksForClocks=*/false), streams);
}

}  // namespace mmd
