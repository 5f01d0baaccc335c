#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// A requirement that any GPU meets, or a feature that a record says nothing about.
inline constexpr uint32_t kCapabilityAny = 0xFFFFFFFF;

/// What a use case needs of GPU, memory and displays. Clocks are in MHz.
struct ModePart {
    uint32_t partSize = 144;
    uint32_t tableKind = 1;  ///< 0: the base table, others: the overlay table
    uint32_t classId = kCapabilityAny;
    uint32_t unused3 = kCapabilityAny;
    uint32_t unused4 = kCapabilityAny;
    uint32_t deviceId = kCapabilityAny;
    uint32_t platformKind = 0;
    uint32_t minMemoryMB = kCapabilityAny;
    uint32_t memoryTypeMask = kCapabilityAny;
    uint32_t minMemoryWidth = kCapabilityAny;
    uint32_t engineClockMHz = 0;
    uint32_t memoryClockMHz = 0;
    uint32_t platformNeeds[5] = {kCapabilityAny, kCapabilityAny, kCapabilityAny, kCapabilityAny,
                                 kCapabilityAny};
    uint32_t thirdClockMHz = kCapabilityAny;
    uint32_t fourthClockMHz = kCapabilityAny;
    uint32_t maxWidth = 8192;  ///< of the desktop
    uint32_t maxHeight = 8192;
    uint32_t maxBitsPerPixel = 32;
    uint32_t osMask = kCapabilityAny;
    uint32_t gateWord = kCapabilityAny;  ///< 1: also with desktop composition
    uint32_t powerState = 1;
    uint32_t displayFlags = kCapabilityAny;  ///< which paths and displays the record is for
    uint32_t unused26 = 0;
    uint32_t usable = 1;  ///< 0 plain, 1 to 3 a candidate; 2 is never chosen on its own
    uint32_t unused28 = 0;
    uint32_t minProcessorCores = 0;
    uint32_t unused30 = 0;
    uint32_t minRenderBackends = kCapabilityAny;
    uint32_t minComputeUnits = kCapabilityAny;
    uint32_t recordKind = 1;
    uint32_t subvendorId = kCapabilityAny;
    uint32_t powerLimit = 0;

    bool operator==(const ModePart&) const = default;
};
static_assert(sizeof(ModePart) == 144);
static_assert(offsetof(ModePart, displayFlags) == 100);
static_assert(offsetof(ModePart, powerLimit) == 140);

/// What a use case runs. Most words are masks of a feature's modes.
struct FeaturePart {
    uint32_t partSize = 160;
    uint32_t decode = 0;  ///< of the first stream and, below, of one beside it
    uint32_t decodeSecond = 0;
    uint32_t deinterlace = 0;
    uint32_t denoise = 0;
    uint32_t pulldown = 0;
    uint32_t scaling = 0;
    uint32_t detailEnhance = 0;
    uint32_t colorVibrance = 0;
    uint32_t dynamicContrast = 0;
    uint32_t fleshtoneEnhance = 0;
    uint32_t trueWhite = 0;
    uint32_t comprArtifRemov = 0;
    uint32_t lcdOverdrive = 0;
    uint32_t frameRateConv = 0;
    uint32_t mcom = 0;
    uint32_t yuvPcomShaders = 0;
    uint32_t maxResWidth = 0;
    uint32_t maxResHeight = 0;
    uint32_t maxResBpp = 0;
    uint32_t maxFps = 0;
    uint32_t interGfx = 0;
    uint32_t subTitle = 0;
    uint32_t blueStretch = 0;
    uint32_t staticGamma = 0;
    uint32_t smrhd = 0;
    uint32_t dynamicRange = 0;
    uint32_t decodeType = 0;  ///< bit 0: without decode streams, bit 1: beside them
    uint32_t demoMode = 0;
    uint32_t mosquitoNR = 0;
    uint32_t deblock = 0;
    uint32_t decodeTile = 0;
    uint32_t cameraShake = 0;
    uint32_t yuy2ToNV12 = 0;
    uint32_t holisticAdapt = 0;
    uint32_t colorStretch = 0;
    uint32_t superRes = 0;
    uint32_t falseContour = 0;
    uint32_t chosenLevel = 0;
    float levelCost = 0;  ///< seconds

    bool operator==(const FeaturePart&) const = default;
};
static_assert(sizeof(FeaturePart) == 160);
static_assert(offsetof(FeaturePart, blueStretch) == 92);
static_assert(offsetof(FeaturePart, levelCost) == 156);

/// One use case of a GPU, as the capability table file holds it and the capability model makes it.
struct CapabilityRecord {
    ModePart mode;
    FeaturePart features;

    bool operator==(const CapabilityRecord&) const = default;
};
static_assert(sizeof(CapabilityRecord) == 304);

}  // namespace mmd
