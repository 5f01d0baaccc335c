#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// Value of a field that has no requirement, or says nothing about a feature.
inline constexpr uint32_t kCapabilityAny = 0xFFFFFFFF;

/// What a use case requires of the GPU, its memory, the computer and the displays. `kCapabilityAny` means no
/// requirement; clocks are in MHz.
struct ModePart {
    uint32_t partSize = 144;            ///< bytes of this part
    uint32_t tableKind = 1;             ///< 0: the base table, others: the overlay table
    uint32_t classId = kCapabilityAny;  ///< capability class: GPUs that share a table of use cases
    uint32_t unused3 = kCapabilityAny;
    uint32_t unused4 = kCapabilityAny;
    uint32_t deviceId = kCapabilityAny;  ///< PCI device id, if the table has use cases for this very GPU
    /// 0: GPU with its own memory; 1 and 2: GPU that shares the system's memory.
    uint32_t platformKind = 0;
    uint32_t minMemoryMB = kCapabilityAny;
    uint32_t memoryTypeMask = kCapabilityAny;  ///< a bit for each type of memory; 32 is GDDR5
    uint32_t minMemoryWidth = kCapabilityAny;  ///< bits of the memory bus
    uint32_t engineClockMHz = 0;               ///< of the shader units
    uint32_t memoryClockMHz = 0;
    /// For `platformKind` 1 and 2: memory channels; for 1 also clock and size of side port memory, clock and
    /// width of the link to the CPU.
    uint32_t platformNeeds[5] = {kCapabilityAny, kCapabilityAny, kCapabilityAny, kCapabilityAny,
                                 kCapabilityAny};
    uint32_t thirdClockMHz = kCapabilityAny;   ///< of the engine that processes video
    uint32_t fourthClockMHz = kCapabilityAny;  ///< of the engine that decodes
    uint32_t maxWidth = 8192;                  ///< of the desktop
    uint32_t maxHeight = 8192;
    uint32_t maxBitsPerPixel = 32;
    /// A bit for each generation of operating systems and each service pack.
    uint32_t osMask = kCapabilityAny;
    /// 0: only without desktop composition; 1 and `kCapabilityAny`: also with it.
    uint32_t gateWord = kCapabilityAny;
    uint32_t powerState = 1;  ///< 0 and 2: on battery, 2 for stabilisation only; 1: on mains
    /// Bits for which frames the use case is: drawn by shaders (the lower three), composed by kernels (8), or
    /// for stereo displays (16).
    uint32_t displayFlags = kCapabilityAny;
    uint32_t unused26 = 0;
    uint32_t usable = 1;  ///< 0: a basic use case; 1 to 3: a candidate; 2 is never chosen on its own
    uint32_t unused28 = 0;
    uint32_t minProcessorCores = 0;  ///< of the CPU
    uint32_t unused30 = 0;
    uint32_t minRenderBackends = kCapabilityAny;  ///< units that write pixels
    uint32_t minComputeUnits = kCapabilityAny;    ///< shader units
    uint32_t recordKind = 1;                      ///< number of the use case's kind, such as those on battery
    /// PCI subsystem vendor id, if the table has use cases for this very board.
    uint32_t subvendorId = kCapabilityAny;
    uint32_t powerLimit = 0;  ///< configured power limit of the GPU

    bool operator==(const ModePart&) const = default;
};
static_assert(sizeof(ModePart) == 144);
static_assert(offsetof(ModePart, displayFlags) == 100);
static_assert(offsetof(ModePart, powerLimit) == 140);

/// What runs in a use case. Most fields have a bit for each mode of a feature; 0 is off.
struct FeaturePart {
    uint32_t partSize = 160;    ///< bytes of this part
    uint32_t decode = 0;        ///< classes of streams that can be decoded: codec, size, interlaced or not
    uint32_t decodeSecond = 0;  ///< the same for a second stream at the same time
    uint32_t deinterlace = 0;
    uint32_t denoise = 0;
    uint32_t pulldown = 0;
    uint32_t scaling = 0;
    uint32_t detailEnhance = 0;
    uint32_t colorVibrance = 0;
    uint32_t dynamicContrast = 0;
    uint32_t fleshtoneEnhance = 0;
    uint32_t trueWhite = 0;
    uint32_t comprArtifRemov = 0;  ///< removal of artefacts of scaling
    uint32_t lcdOverdrive = 0;
    uint32_t frameRateConv = 0;   ///< frame rate conversion
    uint32_t mcom = 0;            ///< kernels compose frames of several layers
    uint32_t yuvPcomShaders = 0;  ///< they compose in YUV, too
    uint32_t maxResWidth = 0;     ///< largest frame that kernels compose, in pixels
    uint32_t maxResHeight = 0;
    uint32_t maxResBpp = 0;  ///< bits per pixel
    uint32_t maxFps = 0;     ///< frames in a second
    uint32_t interGfx = 0;   ///< menus over the video
    uint32_t subTitle = 0;   ///< subtitles over the video
    uint32_t blueStretch = 0;
    uint32_t staticGamma = 0;
    uint32_t smrhd = 0;         ///< filters of other makers
    uint32_t dynamicRange = 0;  ///< conversion between studio and full range
    uint32_t decodeType = 0;    ///< bit 0: runs without decoded streams, bit 1: runs with them
    uint32_t demoMode = 0;      ///< the original beside the improved video
    uint32_t mosquitoNR = 0;    ///< removal of mosquito noise
    uint32_t deblock = 0;
    uint32_t decodeTile = 0;   ///< decoding into tiled memory
    uint32_t cameraShake = 0;  ///< stabilisation
    uint32_t yuy2ToNV12 = 0;
    uint32_t holisticAdapt = 0;  ///< features adapt to the picture
    uint32_t colorStretch = 0;   ///< adjustment of single hues
    uint32_t superRes = 0;       ///< details enhanced after scaling
    uint32_t falseContour = 0;   ///< removal of banding
    uint32_t chosenLevel = 0;    ///< level of the performance model from which the use case comes
    float levelCost = 0;         ///< time that its frames take, in seconds

    bool operator==(const FeaturePart&) const = default;
};
static_assert(sizeof(FeaturePart) == 160);
static_assert(offsetof(FeaturePart, blueStretch) == 92);
static_assert(offsetof(FeaturePart, levelCost) == 156);

/// A use case of a GPU: what it requires, and which features then run. Use cases come from the capability
/// table file, or from the library's performance model.
struct CapabilityRecord {
    ModePart mode;
    FeaturePart features;

    bool operator==(const CapabilityRecord&) const = default;
};
static_assert(sizeof(CapabilityRecord) == 304);

}  // namespace mmd
