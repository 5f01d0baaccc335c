#pragma once

#include "capability/features/listed_panel.h"
#include "mmd/event_records.h"

namespace mmd {

/// The rows by which the user decides what runs on battery. Newer GPUs have others.
struct BatteryRows {
    VqRow all = VqRow::BSAllFeatures;
    VqRow shake = VqRow::BSQuorlVidOnly;

    UserChoices::BatteryMode ModeIn(const VqFeatureList& rows) const;
};

/// What the rows of the detailed control panel amount to, with the choices that no row holds. Works on
/// copies: an application's profile goes before the user's choices, which stay as they are.
class DetailedChoices {
public:
    DetailedChoices(const Settings& settings, const VqFeatureList& rows, const HostVideoSettings& block)
        : settings_(settings), rows_(rows), block_(block) {}

    void Take(const VideoProfile& profile);
    /// `scalesWithDetail`: detail is enhanced while pictures are scaled.
    ListedPanel::Answers MakeAnswers(const BatteryRows& battery, bool scalesWithDetail) const;

private:
    void Take(const ProfileValue& value);
    void FillSwitches(UserChoices& choices, bool scalesWithDetail) const;
    FeatureStrengths MakeStrengths() const;
    float ShakeStrength() const;
    /// The value of the first row that is offered, else the strength that no row holds.
    float StrengthOf(std::initializer_list<VqRow> rows, uint32_t otherwise) const;

    const Settings& settings_;
    VqFeatureList rows_;
    HostVideoSettings block_;
};

}  // namespace mmd
