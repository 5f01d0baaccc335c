#pragma once

#include "capability/features/listed_panel.h"

namespace mmd {

/// The simple control panel: the user chooses a preset for all features, or mixes a few simple controls.
class SimplePanel final : public ListedPanel {
public:
    explicit SimplePanel(const Settings& settings);

    void AcknowledgeVideoProbe(GpuDevice& device) override;

private:
    struct Mixture;

    void Offer() override;
    Answers MakeAnswers(const VideoProfile& profile) const override;
    void OnStatesRead(GpuDevice& device) override;

    bool IsDefaultPreset() const;
    Mixture ChosenMixture() const;
    Answers MakeDefaults() const;
    void ApplyPreset(Answers& answers) const;
    void PushColorAdjustments(GpuDevice& device) const;

    const bool isCompositor_;     ///< the process composes the desktop
    bool hasUserStates_ = false;  ///< the user's choices have been read; before, the settings count
};

}  // namespace mmd
