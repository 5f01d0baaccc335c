#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// The features of video quality whose modes the capability engine decides. Values are masks of modes; 0 is
/// off, and 1 is on where a feature knows no more. The structs below name the modes of those that do.
enum class VqFeature : uint8_t {
    Decode1stStream,  ///< codecs and sizes that the GPU decodes: a bit of `decode_classes.h` each
    Decode2ndStream,  ///< the same beside a first stream
    Deinterlace,      ///< see `kDeintBits`
    Denoise,
    Pulldown,
    Scaling,
    DetailEnhance,
    ColorVibrance,
    DynamicContrast,
    FleshtoneEnhance,
    TrueWhite,
    YUY2ToNV12,
    ComprArtifRemov,
    LCDOverdrive,
    FrameRateConv,
    MCOM,
    YuvPcomShaders,
    BlueStretch,
    StaticGamma,
    ColorRange,
    Smrhd,
    DemoMode,
    MosquitoNR,  ///< `ArtefactModes`
    DeBlock,
    DecodeTile,
    CameraShake,
    ShakeDetection,
    FalseContour,  ///< `ArtefactModes`
    SuperRes,      ///< 1, 2, 4: all do the same
    HolisticAdapt,
    ColorStretch,
};
inline constexpr size_t kVqFeatureCount = 31;

struct DenoiseModes {
    enum : uint32_t {
        kPlain = 1,        ///< by the last picture, pixel for pixel
        kAlongMotion = 2,  ///< wherever its parts have gone
        kLarge = 4,        ///< by a larger program, which also does `DetailModes::kLarge` and the like
    };
};
struct DetailModes {
    enum : uint32_t {
        kDrawn = 1,  ///< by shaders
        kByKernels = 2,
        kFurther = 4,  ///< by kernels that look at more pixels around each one
        kAfterScaling = 8,
        kLarge = 16,
    };
};
struct ContrastModes {
    enum : uint32_t { kPlain = 1, kByCurve = 2, kLarge = 4 };
};
/// For what compression leaves.
struct ArtefactModes {
    enum : uint32_t { kByContent = 1, kByKernels = 2 };
};
struct ShakeModes {
    enum : uint32_t {
        kOlder = 1,
        kNewer = 2,
        kNewerLast = 4,  ///< of use cases that come after those with `kNewer`
        kAnyNewer = kNewer | kNewerLast,
    };
};
struct FrameRateModes {
    enum : uint32_t {
        kPlain = 1,  ///< only for what hosts compose
        kWithModel = 2,
    };
};
struct DemoModes {
    enum : uint32_t { kWhole = 1, kHalf = 2 };  ///< of the picture
};
struct ScalingModes {
    enum : uint32_t {
        kSmooth = 1,
        // Filters by their taps, across and down.
        kTaps22 = 2,
        kTaps44 = 4,
        kTaps84 = 8,
        kTaps88 = 16,
        kAdaptive = 32,
        kDirectional = 64,  ///< where the picture gets twice as large; else as `kAdaptive`
    };
};

}  // namespace mmd
