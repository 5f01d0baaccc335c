#pragma once

#include <optional>
#include <span>
#include <vector>

#include "capability/features/vq_rows.h"

namespace mmd {

class Settings;

/// The rows of one table: what the GPU offers of each, and what the user made of it.
class VqFeatureList {
public:
    VqFeatureList(const Settings& settings, VqRow first, VqRow last);

    /// Works the offer of the rows out anew: none is left, but what the settings keep away can't come back.
    void BeginOffer();
    void Support(VqRow first, VqRow last, bool isSupported) { Set(first, last, kSupported, isSupported); }
    void Support(VqRow row, bool isSupported) { Support(row, row, isSupported); }
    /// Whatever the settings say.
    void SupportAnyway(VqRow row) { EntryOf(row).flags |= kSupported; }
    void MakeAvailable(VqRow first, VqRow last, bool isAvailable) {
        Set(first, last, kAvailable, isAvailable);
    }
    void MakeAvailable(VqRow row, bool isAvailable) { MakeAvailable(row, row, isAvailable); }
    /// Whether the control panel lets the user change the row in the second way that it knows.
    void SetAttribute(VqRow first, VqRow last, uint32_t attribute, bool isSet);
    void SetChoices(VqRow row, uint32_t choices, uint32_t usual);

    bool IsSupported(VqRow row) const { return (EntryOf(row).flags & kSupported) != 0; }
    bool IsOffered(VqRow row) const { return (EntryOf(row).flags & kOffered) == kOffered; }
    bool IsEnabled(VqRow row) const { return StateOf(row).enabled != 0; }
    bool IsOn(VqRow row) const { return IsEnabled(row) && IsOffered(row); }
    /// The user's value, within the row's range. 0 stays 0.
    float Value(VqRow row) const;
    /// The number of the lowest choice; empty without one.
    std::optional<uint32_t> Choice(VqRow row) const;

    FeatureState& StateOf(VqRow row) { return states_[PlaceOf(row)]; }
    const FeatureState& StateOf(VqRow row) const { return states_[PlaceOf(row)]; }
    const FeatureEntry& EntryOf(VqRow row) const { return entries_[PlaceOf(row)]; }
    VqRow First() const { return first_; }
    std::span<const FeatureEntry> Entries() const { return entries_; }
    std::span<FeatureState> States() { return states_; }

private:
    using enum FeatureEntry::Flags;

    size_t PlaceOf(VqRow row) const { return static_cast<size_t>(row) - static_cast<size_t>(first_); }
    FeatureEntry& EntryOf(VqRow row) { return entries_[PlaceOf(row)]; }
    void Set(VqRow first, VqRow last, uint32_t flag, bool isSet);

    const Settings& settings_;
    const VqRow first_;
    std::vector<FeatureEntry> entries_;
    std::vector<FeatureState> states_;
};

}  // namespace mmd
