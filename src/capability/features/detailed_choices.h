#pragma once

#include "capability/features/listed_panel.h"
#include "mmd/event_records.h"

namespace mmd {

/// The rows in which the user chooses the features that run on battery. Newer GPUs have others.
struct BatteryRows {
    VqRow all = VqRow::BSAllFeatures;     ///< all features
    VqRow shake = VqRow::BSQuorlVidOnly;  ///< only stabilisation

    /// What the user has chosen in these rows.
    UserChoices::BatteryMode ModeIn(const VqFeatureList& rows) const;
};

/// Converts the rows of the detailed control panel, and the user's choices without a row (`block`), to what
/// the library asks the panel for. In its copies of both, an application's choices can replace general ones.
class DetailedChoices {
public:
    DetailedChoices(const Settings& settings, const VqFeatureList& rows, const HostVideoSettings& block)
        : settings_(settings), rows_(rows), block_(block) {}

    /// Replaces the user's general choices by those for an application.
    void Take(const VideoProfile& profile);
    /// `allowsSuperResolution`: the GPU may enhance details after scaling.
    ListedPanel::Answers MakeAnswers(const BatteryRows& battery, bool allowsSuperResolution) const;

private:
    void Take(const ProfileValue& value);
    void FillSwitches(UserChoices& choices, bool allowsSuperResolution) const;
    FeatureStrengths MakeStrengths() const;
    float ShakeStrength() const;
    float StrengthOf(std::initializer_list<VqRow> rows, uint32_t otherwise) const;

    const Settings& settings_;
    VqFeatureList rows_;
    HostVideoSettings block_;
};

}  // namespace mmd
