#pragma once

#include <cstddef>
#include <cstdint>

// How a program outside the library has a say in which features of video quality run. The features have
// numbers from 1 to 31 here.

namespace mmd {

struct FeatureTableEntry {
    uint32_t featureId = 0;
    uint32_t value = 0;
};

/// What a provider with a table gets after each blit. Values that it writes into the table hold until the
/// next.
struct FeatureTableNotice {
    uint32_t processor = 0;  ///< which of the process's video processors has shown something
    uint32_t device = 0;     ///< the same for its device
    FeatureTableEntry* table = nullptr;
    uint32_t count = 0;
};
static_assert(sizeof(FeatureTableNotice) == 24);
static_assert(offsetof(FeatureTableNotice, table) == 8);

enum class ProviderType : uint32_t { Callback = 1, Table = 2 };

/// Asked for each feature: answers with the modes to use in place of `value`.
using CapabilityCallback = uint32_t (*)(void* context, uint32_t featureId, uint32_t value,
                                        uint8_t overrideActive, uint8_t supportQuery);
using FeatureTableCallback = void (*)(void* context, FeatureTableNotice* notice);

}  // namespace mmd
