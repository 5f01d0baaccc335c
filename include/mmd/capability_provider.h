#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// How a program outside the library has a say in which features of video quality run, and learns which do.
// The features have numbers from 1 to 31 here. The program sends a `CapabilityCallbackRequest` or a
// `CapabilityRequest`: on Direct3D 9 as the `data` of a `HostExtensionBlit`.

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

/// Makes a function the process's one provider.
struct CapabilityCallbackRequest {
    uint32_t size = sizeof(CapabilityCallbackRequest);
    ProviderType type = ProviderType::Callback;
    uint32_t reserved8 = 0;
    Packed<uint64_t> callback{};  ///< a `CapabilityCallback`; 0: there is none any more
    Packed<uint64_t> context{};
};
static_assert(sizeof(CapabilityCallbackRequest) == 28);

enum class CapabilityQuestion : uint32_t {
    Supported = 1,   ///< a `FeatureTableEntry` for each feature, as for the next three
    WouldRun,        ///< with another film
    WouldRunAnyway,  ///< the same, and also what may be too much for the GPU
    Chosen,          ///< by the user
    Settings,        ///< a `ProviderSetting` for each row of the control panel
    RegisterTable,   ///< no question: `FeatureTableRegistration`
};

struct CapabilityRequest {
    uint32_t size = sizeof(CapabilityRequest);
    ProviderType type = ProviderType::Table;
    uint32_t reserved8 = 0;
    CapabilityQuestion question{};
    uint32_t detailSize = 0;
    Packed<uint64_t> details{};  ///< address of a `CapabilityDetails`
    int32_t result = 0;          ///< out: 0 done, -1 refused, -2 the answer needs more room
};
static_assert(sizeof(CapabilityRequest) == 32);

struct CapabilityDetails {
    // The other film.
    uint32_t deinterlacing = 0;  ///< a bit for each way that it may be done in
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t isInterlaced = 0;
    uint32_t reserved16 = 0;
    uint32_t isStereo = 0;
    uint32_t reserved24 = 0;

    uint32_t room = 0;          ///< bytes
    uint32_t written = 0;       ///< out; or how many bytes it needs
    Packed<uint64_t> answer{};  ///< address
};
static_assert(sizeof(CapabilityDetails) == 44);

struct FeatureTableRegistration {
    uint64_t callback = 0;  ///< a `FeatureTableCallback`; 0: there is none any more
    uint64_t context = 0;
    uint32_t processor = 0;  ///< out, as in notices
    uint32_t device = 0;
};
static_assert(sizeof(FeatureTableRegistration) == 24);

/// A row of the control panel, by the provider's numbers.
struct ProviderSetting {
    enum Kind : uint32_t { kRange = 1, kChoice, kWholeRange, kSwitch };

    uint32_t group = 0;  ///< a feature
    uint32_t item = 0;
    uint32_t kind = 0;
    uint32_t value = 0;  ///< of a range, a float
    uint32_t usual = 0;
    uint32_t minimum = 0;
    uint32_t maximum = 0;  ///< of a choice, how many there are
    uint32_t step = 0;
};
static_assert(sizeof(ProviderSetting) == 32);

}  // namespace mmd
