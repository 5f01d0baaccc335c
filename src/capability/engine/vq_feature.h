#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// The video-quality features about which the capability engine decides. A feature's value is a bit mask of
/// its modes: 0 is off, and 1 is on if there is a single mode. The structs below name the other modes.
enum class VqFeature : uint8_t {
    Decode1stStream,  ///< the classes of streams that the GPU decodes, from `decode_classes.h`
    Decode2ndStream,  ///< likewise, for a stream that is decoded besides the first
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
    ComprArtifRemov,  ///< removes artefacts of scaling
    LCDOverdrive,
    FrameRateConv,
    MCOM,            ///< kernels compose frames of several layers
    YuvPcomShaders,  ///< and do so in YUV
    BlueStretch,
    StaticGamma,
    ColorRange,
    Smrhd,       ///< filters of other makers ("third-party" in reports)
    DemoMode,    ///< shows the original beside the improved video
    MosquitoNR,  ///< `ArtefactModes`
    DeBlock,
    DecodeTile,
    CameraShake,     ///< stabilises shaky videos
    ShakeDetection,  ///< only stabilises videos that are found to be shaky
    FalseContour,    ///< removes banding; `ArtefactModes`
    SuperRes,        ///< enhances details after scaling; modes 1, 2 and 4 do the same
    HolisticAdapt,   ///< adapts other features to the picture's content
    ColorStretch,    ///< adjusts single hues
};
inline constexpr size_t kVqFeatureCount = 31;

struct DenoiseModes {
    enum : uint32_t {
        kPlain = 1,              ///< averages each pixel with that of the last picture
        kMotionCompensated = 2,  ///< compensates motion first
        kCombined = 4,           ///< in a large program, which also enhances contrast and details
        kAll = kPlain | kMotionCompensated | kCombined,
    };
};
struct DetailModes {
    enum : uint32_t {
        kDrawn = 1,  ///< by shaders
        kByKernels = 2,
        kByWideKernels = 4,  ///< by kernels that read more pixels around each one
        kAfterScaling = 8,
        kCombined = 16,  ///< in the large program, see `DenoiseModes`
        kAllBeforeScaling = kDrawn | kByKernels | kByWideKernels | kCombined,
    };
};
struct ContrastModes {
    /// `kCombined`: in the large program, see `DenoiseModes`.
    enum : uint32_t { kPlain = 1, kByCurve = 2, kCombined = 4, kAll = kPlain | kByCurve | kCombined };
};
/// Of features that remove compression artefacts.
struct ArtefactModes {
    enum : uint32_t { kByContent = 1, kByKernels = 2, kAll = kByContent | kByKernels };
};
/// The modes of stabilisation. Depending on the GPU, the user turns on the older or the newer kind.
struct ShakeModes {
    enum : uint32_t {
        kOlder = 1,
        kNewer = 2,
        kNewerAsFallback = 4,  ///< the same, in use cases that only run if none has `kNewer`
        kAnyNewer = kNewer | kNewerAsFallback,
    };
};
/// The two ways to interpolate frames.
struct FrameRateModes {
    enum : uint32_t {
        kPlain = 1,         ///< only for frames that the host composes
        kGlobalMotion = 2,  ///< for all videos; searches with a model, the motion of most of the picture
    };
};
struct DemoModes {
    enum : uint32_t { kWhole = 1, kHalf = 2 };  ///< how much of the picture is improved
};
struct ScalingModes {
    enum : uint32_t {
        kSmooth = 1,
        kTaps22 = 2,  ///< a filter with 2 taps horizontally and 2 vertically
        kTaps44 = 4,
        kTaps84 = 8,
        kTaps88 = 16,
        kAdaptive = 32,
        kDirectional = 64,  ///< if the picture is scaled up 2:1, otherwise like `kAdaptive`
    };
};

}  // namespace mmd
