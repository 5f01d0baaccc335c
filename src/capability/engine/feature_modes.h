#pragma once

#include <array>
#include <cstdint>

#include "capability/engine/vq_feature.h"

namespace mmd {

/// The modes of all video-quality features: supported, available, running or wanted ones. A feature may also
/// be unset, which says nothing about it, while a value of 0 says that it is off.
class FeatureModes {
public:
    /// The largest frames that kernels compose.
    struct ComposingLimits {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t depth = 0;  ///< bits per pixel
        uint32_t frameRate = 0;

        bool operator==(const ComposingLimits&) const = default;
    };

    /// A feature's value. Writing it doesn't change `IsSet`.
    uint32_t operator[](VqFeature feature) const { return At(feature).value; }
    uint32_t& operator[](VqFeature feature) { return At(feature).value; }

    bool IsSet(VqFeature feature) const { return At(feature).isSet; }
    void Set(VqFeature feature, uint32_t value) { At(feature) = {value, true}; }
    void Unset(VqFeature feature) { At(feature).isSet = false; }
    /// Marks all features as set, with their present values.
    void MarkAllSet() {
        for (Entry& entry : entries_) entry.isSet = true;
    }

    bool operator==(const FeatureModes&) const = default;

    ComposingLimits pcomLimits;
    // From a `UseCaseEngine`, the next four describe the use case (`CapabilityRecord`) with these modes.
    /// The field of the same name; 0 for basic use cases. From a `BandwidthEngine`: 1 if the level fits.
    uint32_t suitability = 0;
    uint32_t useCaseNumber = 0;       ///< its `recordKind`
    bool runsComposed = false;        ///< also runs while the system composes the desktop
    bool runsBesideDecoding = false;  ///< also runs while the GPU decodes
    /// From a `BandwidthEngine`: the modes of all improvements that run, in one mask; 0 if none runs.
    /// Features that most videos need, such as deinterlacing and scaling, don't count.
    uint32_t improvements = 0;

private:
    struct Entry {
        uint32_t value = 0;
        bool isSet = false;

        bool operator==(const Entry&) const = default;
    };

    const Entry& At(VqFeature feature) const { return entries_[static_cast<size_t>(feature)]; }
    Entry& At(VqFeature feature) { return entries_[static_cast<size_t>(feature)]; }

    std::array<Entry, kVqFeatureCount> entries_{};
};

/// A row of a table that has eight numbered sets of modes, such as levels: a feature's mode in each of them.
struct ModeRow {
    std::array<uint8_t, 8> modes;  ///< by the number of the set
    VqFeature feature;
};

}  // namespace mmd
