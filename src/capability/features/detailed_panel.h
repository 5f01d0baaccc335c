#pragma once

#include "capability/features/detailed_choices.h"

namespace mmd {

/// The detailed control panel: a switch and a strength for each feature.
class DetailedPanel final : public ListedPanel {
public:
    explicit DetailedPanel(const Settings& settings);

    Status Build(AdapterCore& adapter) override;
    void TakeSettings(std::span<const std::byte> block) override;
    Status ReportCapabilities(GpuDevice& device) override;
    void SetMotionDetectStatus(GpuDevice& device, bool isMoving) override;

private:
    void Offer() override;
    Answers MakeAnswers(const VideoProfile& profile) const override;

    void Support();
    void SupportShakeRows();
    void MakeAvailable();
    void OfferDeinterlacing();

    HostVideoSettings block_;
    BatteryRows battery_;
    bool scalesWithDetail_ = true;  ///< detail is enhanced while pictures are scaled
};

}  // namespace mmd
