#pragma once

#include "capability/features/listed_feature_table.h"

namespace mmd {

/// The simple control panel: one preset decides about all features, or the user's own mixture of a few.
class VqFeatureTableB final : public ListedFeatureTable {
public:
    explicit VqFeatureTableB(const Settings& settings);

    void AcknowledgeVideoProbe(MmdDeviceBase& device) override;

private:
    struct Mixture;

    void Offer(MmdDeviceBase& device) override;
    Answers MakeAnswers(const VideoProfile& profile) const override;
    void OnStatesRead(MmdDeviceBase& device) override;

    bool IsDefaultPreset() const;
    Mixture ChosenMixture() const;
    /// The desktop's own pictures are adjusted by the display.
    void PushColorAdjustments(MmdDeviceBase& device) const;

    const bool isCompositor_;
    bool hasUserStates_ = false;  ///< until then the settings hold
};

}  // namespace mmd
