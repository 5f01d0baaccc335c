#pragma once

#include "capability/features/listed_feature_table.h"
#include "capability/features/vq_settings_block.h"

namespace mmd {

/// The detailed control panel: a switch and a strength for each feature.
class VqFeatureTableA final : public ListedFeatureTable {
public:
    explicit VqFeatureTableA(const Settings& settings);

    Status Build(AdapterCore& adapter) override;
    void SetSettingsBlock(std::span<const std::byte> block) override;
    Status ReportCapabilities(MmdDeviceBase& device) override;
    void SetMotionDetectStatus(MmdDeviceBase& device, bool isMoving) override;

private:
    void Offer(MmdDeviceBase& device) override;
    Answers MakeAnswers() const override;

    void Support();
    void SupportShakeRows();
    void MakeAvailable(MmdDeviceBase& device);
    void OfferDeinterlacing();
    UserChoices::BatteryMode BatteryMode() const;
    void FillChoices(UserChoices& choices) const;
    FeatureStrengths MakeStrengths() const;
    /// The value of the first row that is offered, else the strength that no row holds.
    float StrengthOf(std::initializer_list<VqRow> rows, uint32_t otherwise) const;

    VqSettingsBlock block_;
    VqRow batteryAll_ = VqRow::BSAllFeatures;
    VqRow batteryShake_ = VqRow::BSQuorlVidOnly;
    bool scalesWithDetail_ = true;  ///< detail is enhanced while pictures are scaled
};

}  // namespace mmd
