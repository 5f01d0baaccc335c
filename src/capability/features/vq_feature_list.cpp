#include "capability/features/vq_feature_list.h"

#include <algorithm>
#include <bit>

#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

constexpr uint32_t kChangeable = 3;  ///< attributes with which the panel lets the user change a row
// Groups of rows (the panel's switches and sliders): for each range of hue, or for all hues together.
constexpr uint32_t kStretchByColor = 9;
constexpr uint32_t kStretchAll = 10;

/// The attributes of a row. A setting decides whether the user adjusts each range of hue, or all together.
uint32_t AttributesOf(const VqRowRule& rule, const Settings& settings) {
    if (settings.IsOn(Setting::ColorUseAdvancedControls)) return rule.attributes;
    if (rule.group == kStretchByColor) return rule.attributes & ~kChangeable;
    return rule.group == kStretchAll ? rule.attributes | kChangeable : rule.attributes;
}

/// Makes the description of a row for the control panel, with the default value from the settings.
FeatureEntry EntryFor(const VqRowRule& rule, const Settings& settings) {
    const uint32_t attributes = AttributesOf(rule, settings);  // five bits; the flags have the last apart
    const uint32_t usual = settings.GetValue(rule.usual);
    FeatureEntry entry{
        .group = rule.group, .category = rule.category, .scope = rule.scope, .kind = rule.kind};
    std::ranges::copy(rule.name, entry.name.begin());
    entry.flags = (attributes & 0xF) << FeatureEntry::kFirstAttribute |
                  static_cast<uint32_t>(rule.type) << FeatureEntry::kValueType |
                  (attributes >> 4 & 1) << FeatureEntry::kLastAttribute;
    entry.isOnByDefault = usual != 0;
    if (rule.type == VqValueType::Choice) {
        entry.choice = usual;
        entry.choices = rule.range.choices;
    } else {
        entry.minimum = rule.range.minimum;
        entry.maximum = rule.range.maximum;
        entry.step = rule.range.step;
        entry.value = static_cast<float>(static_cast<int32_t>(usual));
    }
    return entry;
}

}  // namespace

/// Fills the rows from `first` to `last` with their rules and the defaults of the settings.
VqFeatureList::VqFeatureList(const Settings& settings, VqRow first, VqRow last)
    : settings_(settings), first_(first) {
    for (size_t row = static_cast<size_t>(first); row <= static_cast<size_t>(last); ++row) {
        const FeatureEntry& entry =
            entries_.emplace_back(EntryFor(RuleOf(static_cast<VqRow>(row)), settings));
        states_.push_back({.name = entry.name,
                           .enabled = entry.isOnByDefault,
                           .value = entry.value,
                           .choice = entry.choice});
    }
}

/// Marks all rows as neither supported nor available.
void VqFeatureList::BeginOffer() {
    for (FeatureEntry& entry : entries_) entry.flags &= ~uint32_t{kOffered};
}

/// Sets or clears a flag of rows. Rows that the settings hide can't become supported.
void VqFeatureList::Set(VqRow first, VqRow last, uint32_t flag, bool isSet) {
    for (size_t row = static_cast<size_t>(first); row <= static_cast<size_t>(last); ++row) {
        const bool isHidden =
            flag == kSupported && settings_.IsOn(RuleOf(static_cast<VqRow>(row)).notAvailable);
        uint32_t& flags = EntryOf(static_cast<VqRow>(row)).flags;
        flags = isSet && !isHidden ? flags | flag : flags & ~flag;
    }
}

void VqFeatureList::SetAttribute(VqRow first, VqRow last, uint32_t attribute, bool isSet) {
    Set(first, last, 1u << (FeatureEntry::kFirstAttribute + attribute), isSet);
}

void VqFeatureList::SetChoices(VqRow row, uint32_t choices, uint32_t usual) {
    EntryOf(row).choices = choices;
    EntryOf(row).choice = usual;
}

/// The user's value, limited to the row's range. 0 stays 0.
float VqFeatureList::Value(VqRow row) const {
    const FeatureEntry& entry = EntryOf(row);
    const float value = StateOf(row).value;
    if (value == 0 || (value >= entry.minimum && value <= entry.maximum)) return value;
    TraceFailure(TraceCategory::FeatureTables);
    return value > entry.maximum ? entry.maximum : entry.minimum;
}

std::optional<uint32_t> VqFeatureList::Choice(VqRow row) const {
    const uint32_t choice = StateOf(row).choice;  // a bit, whose index is returned
    return choice == 0 ? std::nullopt : std::optional(static_cast<uint32_t>(std::countr_zero(choice)));
}

}  // namespace mmd
