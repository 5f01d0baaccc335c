#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

#include "programs/shaders/names.h"

namespace programs {

/// The layers of a composed frame, the lowest first: a colour, graphics, videos, more graphics. Graphics are
/// RGB layers such as subtitles and menus; hosts call them planes, and so do the names of shaders.
struct ComposedLayers {
    bool hasColor = false;
    uint8_t graphicsBelow = 0;  ///< number of graphics layers under the videos
    uint8_t videos = 0;
    uint8_t graphicsAbove = 0;

    constexpr bool operator==(const ComposedLayers&) const = default;

    constexpr uint32_t CountGraphics() const { return uint32_t{graphicsBelow} + graphicsAbove; }
    /// Whether the highest video has something under it, which a luma key can show: pixels whose luma is
    /// between two limits are transparent then.
    constexpr bool HasKeyedVideo() const {
        return videos == 2 || (videos == 1 && (hasColor || graphicsBelow));
    }
};

/// The layers of a mode. Modes are the combinations of layers that GPU programs draw at once: six lower
/// parts, each with none to three graphics above. Their numbers are those of the shaders for RGB.
constexpr ComposedLayers LayersOf(uint32_t mode) {
    constexpr ComposedLayers kLowest[] = {{false, 0, 1}, {false, 0, 2}, {false, 1, 1},
                                          {true, 0, 1},  {true, 0, 0},  {false, 1, 0}};
    ComposedLayers layers = kLowest[(mode - NumberOf(Shader::ComposeVideo)) / 4];
    layers.graphicsAbove = static_cast<uint8_t>((mode - NumberOf(Shader::ComposeVideo)) % 4);
    return layers;
}

/// The transfer function of a picture, that is what its values mean as light.
enum class TransferFunction : uint8_t {
    Sdr,     ///< gamma of SDR displays
    Pq,      ///< 1 is 10,000 nits
    Linear,  ///< linear light; 1 is the white of SDR displays
    Hlg,     ///< hybrid log-gamma
};

/// Black, and grey of both chroma components, in ten-bit video, as values from 0 to 1. HDR kernels that are
/// told of ten-bit video subtract or add them on their own, so that matrices mustn't.
inline constexpr float kOriginsInTenBits[] = {4096 / 65535.0f, 32768 / 65535.0f, 32768 / 65535.0f};

/// Kinds of targets of a composition. Only on RGB can all modes be drawn.
enum class ComposedTarget : uint8_t { Rgb, Nv12, Other };

// Modes are the shaders for RGB with the display's gamma. Up to `kLastBentMode`, there are others without
// gamma; other targets have shaders of their own.
inline constexpr Shader kFirstMode = Shader::ComposeVideo, kLastMode = Shader::ComposePlaneUnder3;
inline constexpr Shader kLastBentMode = Shader::ComposeVideoOverColorUnder3;
inline constexpr Shader kCompositionsToNv12[] = {
    Shader::ComposeVideo,          Shader::ComposeVideoUnder1,    Shader::ComposeVideos,
    Shader::ComposeVideoOverPlane, Shader::ComposeVideoOverColor, Shader::ComposeColor,
    Shader::ComposeColorUnder1,    Shader::ComposePlane,          Shader::ComposePlaneUnder1};

namespace detail {
/// Rows of shaders are in the same order: returns the one for `mode` in the row that begins with `other`.
constexpr Shader AsFarAs(Shader other, Shader mode) {
    return Shader{static_cast<uint16_t>(NumberOf(mode) + NumberOf(other) - NumberOf(kFirstMode))};
}
}  // namespace detail
/// The shaders that draw a mode's layers on another target than RGB and NV12, and on RGB without gamma.
constexpr Shader CompositionToOther(Shader mode) {
    return detail::AsFarAs(Shader::ComposeVideoToOther, mode);
}
constexpr Shader UnbentComposition(Shader mode) { return detail::AsFarAs(Shader::ComposeVideoUnbent, mode); }

/// The shader that draws these layers on that target; `None` if there is none that draws them at once.
constexpr Shader CompositionOf(const ComposedLayers& layers, ComposedTarget target) {
    for (uint32_t number = NumberOf(kFirstMode); number <= NumberOf(kLastMode); ++number) {
        const Shader mode{static_cast<uint16_t>(number)};
        if (LayersOf(number) != layers) continue;
        if (target == ComposedTarget::Rgb) return mode;
        if (target == ComposedTarget::Other) return CompositionToOther(mode);
        for (size_t i = 0; i < std::size(kCompositionsToNv12); ++i) {
            const size_t first = NumberOf(Shader::ComposeVideoToNv12);
            if (kCompositionsToNv12[i] == mode) return Shader{static_cast<uint16_t>(first + i)};
        }
    }
    return Shader::None;
}

}  // namespace programs
