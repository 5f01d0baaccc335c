#pragma once

#include "capability/features/detailed_choices.h"

namespace mmd {

/// The detailed control panel, which has a switch and often a slider for each feature. For the features
/// without a row, the user's choices come with an event of the host.
class DetailedPanel final : public ListedPanel {
public:
    explicit DetailedPanel(const Settings& settings);

    Status Build(AdapterCore& adapter) override;
    void TakeSettings(std::span<const std::byte> block) override;
    Status ReportCapabilities(GpuDevice& device) override;
    void SetShakeStatus(GpuDevice& device, bool isShaky) override;

private:
    void Offer() override;
    Answers MakeAnswers(const VideoProfile& profile) const override;

    void Support();
    void SupportShakeRows();
    void MakeAvailable();
    void OfferDeinterlacing();

    HostVideoSettings block_;  ///< the user's choices without a row
    BatteryRows battery_;      ///< depend on the GPU
    bool allowsSuperResolution_ = true;
};

}  // namespace mmd
