#pragma once

#include "capability/features/listed_panel.h"

namespace mmd {

/// The simple control panel: one preset decides about all features, or the user's own mixture of a few.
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
    /// The desktop's own pictures are adjusted by the display.
    void PushColorAdjustments(GpuDevice& device) const;

    const bool isCompositor_;
    bool hasUserStates_ = false;  ///< until then the settings hold
};

}  // namespace mmd
