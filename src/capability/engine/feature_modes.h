#pragma once

#include <array>
#include <cstdint>

#include "capability/engine/vq_feature.h"

namespace mmd {

/// The mode of each feature, as an engine found, supports or runs it. A feature that a state doesn't mention
/// is left to whoever reads it.
class FeatureModes {
public:
    /// The largest output that kernels compose.
    struct ComposingLimits {
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t depth = 0;
        uint32_t frameRate = 0;

        bool operator==(const ComposingLimits&) const = default;
    };

    /// A feature's value. Writing it doesn't change `IsSet`.
    uint32_t operator[](VqFeature feature) const { return At(feature).value; }
    uint32_t& operator[](VqFeature feature) { return At(feature).value; }

    bool IsSet(VqFeature feature) const { return At(feature).isSet; }
    void Set(VqFeature feature, uint32_t value) { At(feature) = {value, true}; }
    void Unset(VqFeature feature) { At(feature).isSet = false; }
    /// States all features, with the values that they have.
    void MarkAllSet() {
        for (Entry& entry : entries_) entry.isSet = true;
    }

    bool operator==(const FeatureModes&) const = default;

    ComposingLimits pcomLimits;
    uint32_t pipelineWord = 0;  ///< which kind of record the modes come from
    bool dwmSupport = false;    ///< also with desktop composition
    bool decodeTypeLow = false;
    bool decodeTypeHigh = false;
    uint32_t pipelineId = 0;
    /// The modes that are on, of all features whose mode matters to the kernel-mode driver.
    uint32_t activeMask = 0;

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

}  // namespace mmd
