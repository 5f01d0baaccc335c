#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// The features of video quality whose modes the capability engine decides. Values are masks of modes; 0 is
/// off, and 1 is on where a feature knows no more.
enum class VqFeature : uint8_t {
    Decode1stStream,  ///< codecs and sizes that the GPU decodes: a bit of `decode_classes.h` each
    Decode2ndStream,  ///< the same beside a first stream
    Deinterlace,      ///< 1, 2, 4, 8 and 64, in rising order of cost; from 4 on they adapt to motion
    Denoise,          ///< levels 1, 2, 4
    Pulldown,
    Scaling,
    DetailEnhance,  ///< levels 1, 2, 4, 8, 16
    ColorVibrance,
    DynamicContrast,  ///< levels 1, 2, 4
    FleshtoneEnhance,
    TrueWhite,
    YUY2ToNV12,
    ComprArtifRemov,
    LCDOverdrive,
    FrameRateConv,  ///< 2: 30 to 60 frames, 3: 24 to 60
    MCOM,
    YuvPcomShaders,
    BlueStretch,
    StaticGamma,
    ColorRange,
    Smrhd,
    DemoMode,    ///< 1: the whole screen, 2: half of it
    MosquitoNR,  ///< levels 1, 2
    DeBlock,
    DecodeTile,
    CameraShake,  ///< modes 1, 2, 4
    ShakeDetection,
    FalseContour,  ///< levels 1, 2
    SuperRes,      ///< levels 1, 2, 4
    HolisticAdapt,
    ColorStretch,
};
inline constexpr size_t kVqFeatureCount = 31;

/// The methods of deinterlacing that adapt to motion. Only with one of them a cadence is looked for.
inline constexpr uint32_t kAdaptiveDeinterlacing = 4 | 8 | 64;

/// The dearest method of a mask.
constexpr uint32_t HighestDeinterlacing(uint32_t mask) {
    for (const uint32_t method : {64u, 8u, 4u, 2u, 1u}) {
        if (mask & method) return method;
    }
    return 0;
}
/// A method with all simpler ones; 0 for anything else than a method.
constexpr uint32_t DeinterlacingUpTo(uint32_t method) {
    switch (method) {
        case 1:
        case 2:
        case 4:
        case 8:
            return 2 * method - 1;
        case 64:
            return 64 | 15;
        default:
            return 0;
    }
}

}  // namespace mmd
