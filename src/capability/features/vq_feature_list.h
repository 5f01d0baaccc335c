#pragma once

#include <optional>
#include <span>
#include <vector>

#include "capability/features/vq_rows.h"

namespace mmd {

class Settings;

/// The rows of a control panel: what the library offers for each, and what the user has chosen. A row is
/// offered if the GPU supports its feature and can run it at present (it is available).
class VqFeatureList {
public:
    VqFeatureList(const Settings& settings, VqRow first, VqRow last);

    /// Marks all rows as neither supported nor available.
    void BeginOffer();
    /// Marks rows as supported or not. Those that the settings hide stay unsupported.
    void Support(VqRow first, VqRow last, bool isSupported) { Set(first, last, kSupported, isSupported); }
    void Support(VqRow row, bool isSupported) { Support(row, row, isSupported); }
    /// Marks a row as supported even if the settings hide it.
    void SupportAnyway(VqRow row) { EntryOf(row).flags |= kSupported; }
    void MakeAvailable(VqRow first, VqRow last, bool isAvailable) {
        Set(first, last, kAvailable, isAvailable);
    }
    void MakeAvailable(VqRow row, bool isAvailable) { MakeAvailable(row, row, isAvailable); }
    /// Sets or clears one of the rows' first four attributes. They say how the panel shows a row.
    void SetAttribute(VqRow first, VqRow last, uint32_t attribute, bool isSet);
    /// Sets the choices of a row, as a mask, and the default one.
    void SetChoices(VqRow row, uint32_t choices, uint32_t usual);

    bool IsSupported(VqRow row) const { return (EntryOf(row).flags & kSupported) != 0; }
    bool IsOffered(VqRow row) const { return (EntryOf(row).flags & kOffered) == kOffered; }
    bool IsEnabled(VqRow row) const { return StateOf(row).enabled != 0; }
    bool IsOn(VqRow row) const { return IsEnabled(row) && IsOffered(row); }
    /// The user's value, limited to the row's range. 0 stays 0.
    float Value(VqRow row) const;
    /// The index of the user's choice. Empty if there is none.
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
    std::vector<FeatureEntry> entries_;  ///< what is offered
    std::vector<FeatureState> states_;   ///< what the user has chosen
};

}  // namespace mmd
