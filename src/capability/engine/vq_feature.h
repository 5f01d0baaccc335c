#pragma once

#include <cstddef>
#include <cstdint>

namespace mmd {

/// The features of video quality whose modes the capability engine decides. Values are masks of modes; 0 is
/// off, and 1 is on where a feature knows no more.
enum class VqFeature : uint8_t {
    Decode1stStream,  ///< codecs and sizes that the GPU decodes: a bit of `decode_classes.h` each
    Decode2ndStream,  ///< the same beside a first stream
    Deinterlace,      ///< see `kDeintBits`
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

}  // namespace mmd
