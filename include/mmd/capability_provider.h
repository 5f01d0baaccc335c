#pragma once

#include <cstddef>
#include <cstdint>

#include "mmd/packed.h"

// How a program outside the library can choose which video quality features run, and learn which do. It
// becomes the process's capability provider with a `CapabilityCallbackRequest`, or with a table of features
// through `CapabilityQuestion::RegisterTable`; a newer registration replaces the older one. The program sends
// each request as the `data` of a `HostExtensionBlit` (Direct3D 9) or with
// `DxxFunctionTable::SetOutputExtension` (Direct3D 11), to a device of `private_device::kCapabilityProvider`
// or to a video processor.
//
// Features have numbers here: 1 deinterlacing, 2 noise reduction, 3 pulldown detection, 4 sharpening, 5 vivid
// colours, 6 skin tones, 7 dynamic contrast, 8 white balance, 9 artefacts of scaling, 10 LCD overdrive, 11
// frame rate conversion, 12 composition by kernels, 13 the same in YUV, 14 blue stretch, 15 gamma, 16 colour
// range, 17 demonstration, 18 mosquito noise, 19 deblocking, 20 tiled decoding, 21 scaling, 22 stabilisation,
// 23 shake detection, 24 banding, 26 filters of other makers, 29 details after scaling, 27 classes of streams
// that can be decoded, 28 conversion of YUY2 to NV12, 30 single hues, 31 adaptation to the picture's content.
// A feature's value has a bit for each of its modes; 0 is off.

namespace mmd {

/// A feature of video quality with its modes.
struct FeatureTableEntry {
    uint32_t featureId = 0;  ///< number of the feature; 0: the entry isn't used
    uint32_t value = 0;      ///< a bit for each mode
};

/// What a provider with a table gets before each blit: the modes that run. It may change values in the table;
/// they are used until the next notice.
struct FeatureTableNotice {
    /// Number of the video processor that has shown a picture, counted in the process.
    uint32_t processor = 0;
    uint32_t device = 0;                 ///< number of its device, counted in the process
    FeatureTableEntry* table = nullptr;  ///< belongs to the library
    uint32_t count = 0;                  ///< entries in the table
};
static_assert(sizeof(FeatureTableNotice) == 24);
static_assert(offsetof(FeatureTableNotice, table) == 8);

/// Whether the library calls the provider for each feature, or hands it a table.
enum class ProviderType : uint32_t { Callback = 1, Table = 2 };

/// Called for each feature when the library decides what runs; returns the modes to use instead of `value`.
/// `overrideActive` is 1 while settings force the features. `supportQuery` is 1 if the library only asks what
/// may run at all.
using CapabilityCallback = uint32_t (*)(void* context, uint32_t featureId, uint32_t value,
                                        uint8_t overrideActive, uint8_t supportQuery);
/// Called before each blit.
using FeatureTableCallback = void (*)(void* context, FeatureTableNotice* notice);

/// Makes a function the process's capability provider.
struct CapabilityCallbackRequest {
    uint32_t size = sizeof(CapabilityCallbackRequest);
    ProviderType type = ProviderType::Callback;
    uint32_t reserved8 = 0;
    Packed<uint64_t> callback{};  ///< a `CapabilityCallback`; 0 ends the registration
    Packed<uint64_t> context{};   ///< first argument of each call
};
static_assert(sizeof(CapabilityCallbackRequest) == 28);

/// What a `CapabilityRequest` asks for. Queries write their answer to `CapabilityDetails::answer`.
enum class CapabilityQuestion : uint32_t {
    Supported = 1,   ///< `FeatureTableEntry`s: all that the GPU supports
    WouldRun,        ///< the same: what would run for the video that the details describe
    WouldRunAnyway,  ///< as `WouldRun`, features that may be too slow included
    Chosen,          ///< the same: what the user has chosen
    Settings,        ///< a `ProviderSetting` for each row of the control panel
    RegisterTable,   ///< no query: `CapabilityRequest::details` has a `FeatureTableRegistration`
};

/// A query, or the registration of a provider with a table.
struct CapabilityRequest {
    uint32_t size = sizeof(CapabilityRequest);
    ProviderType type = ProviderType::Table;
    uint32_t reserved8 = 0;
    CapabilityQuestion question{};
    uint32_t detailSize = 0;     ///< bytes at `details`
    Packed<uint64_t> details{};  ///< address of a `CapabilityDetails` or `FeatureTableRegistration`
    int32_t result = 0;          ///< out: 0 success, -1 failure, -2 the answer needs more memory
};
static_assert(sizeof(CapabilityRequest) == 32);

/// Arguments of a query, and memory for its answer.
struct CapabilityDetails {
    // The video that `WouldRun` and `WouldRunAnyway` are about.
    uint32_t deinterlacing = 0;  ///< modes that may be used, a bit for each
    uint32_t width = 0;          ///< pixels
    uint32_t height = 0;
    uint32_t isInterlaced = 0;
    uint32_t reserved16 = 0;
    uint32_t isStereo = 0;  ///< 1: a picture for each eye
    uint32_t reserved24 = 0;

    uint32_t room = 0;          ///< bytes at `answer`
    uint32_t written = 0;       ///< out: bytes of the answer; with result -2, bytes that it needs
    Packed<uint64_t> answer{};  ///< address of the memory
};
static_assert(sizeof(CapabilityDetails) == 44);

/// Makes a function the process's capability provider, with a table of features.
struct FeatureTableRegistration {
    uint64_t callback = 0;   ///< a `FeatureTableCallback`; 0 ends the registration
    uint64_t context = 0;    ///< first argument of each call
    uint32_t processor = 0;  ///< out: as in `FeatureTableNotice`
    uint32_t device = 0;     ///< out: as in `FeatureTableNotice`
};
static_assert(sizeof(FeatureTableRegistration) == 24);

/// A row of the control panel, and what the user has chosen there.
struct ProviderSetting {
    enum Kind : uint32_t {
        kRange = 1,   ///< a slider; `value` is a `float`
        kChoice,      ///< one of several
        kWholeRange,  ///< a slider of whole numbers
        kSwitch       ///< 0 or 1
    };

    uint32_t group = 0;  ///< number of the feature
    uint32_t item = 0;   ///< number of the row
    uint32_t kind = 0;
    uint32_t value = 0;  ///< what the user has chosen
    uint32_t usual = 0;  ///< default
    uint32_t minimum = 0;
    uint32_t maximum = 0;  ///< of a choice, the number of options
    uint32_t step = 0;
};
static_assert(sizeof(ProviderSetting) == 32);

}  // namespace mmd
