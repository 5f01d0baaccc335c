#pragma once

#include <cstddef>
#include <cstdint>
#include <iterator>

#include "programs/shaders/names.h"

namespace programs {

/// What a composition draws over each other, from the lowest on. A colour or a plane may lie below the
/// videos.
struct ComposedLayers {
    bool hasColor = false;
    uint8_t graphicsBelow = 0;
    uint8_t videos = 0;
    uint8_t graphicsAbove = 0;

    constexpr bool operator==(const ComposedLayers&) const = default;

    constexpr uint32_t CountGraphics() const { return uint32_t{graphicsBelow} + graphicsAbove; }
    /// The highest video may let the layers below through where its luma lies between two limits.
    constexpr bool HasKeyedVideo() const {
        return videos == 2 || (videos == 1 && (hasColor || graphicsBelow));
    }
};

/// Modes tell the layers by their number: six kinds of lowest layers, each with none to
/// three planes above.
constexpr ComposedLayers LayersOf(uint32_t mode) {
    constexpr ComposedLayers kLowest[] = {{false, 0, 1}, {false, 0, 2}, {false, 1, 1},
                                          {true, 0, 1},  {true, 0, 0},  {false, 1, 0}};
    ComposedLayers layers = kLowest[(mode - NumberOf(Shader::ComposeVideo)) / 4];
    layers.graphicsAbove = static_cast<uint8_t>((mode - NumberOf(Shader::ComposeVideo)) % 4);
    return layers;
}

/// How the values of a picture stand for light.
enum class TransferFunction : uint8_t {
    Sdr,     ///< as pictures for plain displays
    Pq,      ///< 1 is 10,000 nits
    Linear,  ///< 1 is the white of plain displays
    Hlg,
};

/// Black and grey of films in ten bits, as parts of what their elements hold. Kernels that know about light
/// are told of such films, and take these from Y, U and V by themselves, or add them.
inline constexpr float kOriginsInTenBits[] = {4096 / 65535.0f, 32768 / 65535.0f, 32768 / 65535.0f};

/// What a composition draws on. RGB has modes for all layers, with and without a curve.
enum class ComposedTarget : uint8_t { Rgb, Nv12, Other };

// The modes are the programs for RGB with a curve. Other targets have programs of their own.
inline constexpr Shader kFirstMode = Shader::ComposeVideo, kLastMode = Shader::ComposePlaneUnder3;
inline constexpr Shader kLastBentMode = Shader::ComposeVideoOverColorUnder3;
inline constexpr Shader kCompositionsToNv12[] = {
    Shader::ComposeVideo,          Shader::ComposeVideoUnder1,    Shader::ComposeVideos,
    Shader::ComposeVideoOverPlane, Shader::ComposeVideoOverColor, Shader::ComposeColor,
    Shader::ComposeColorUnder1,    Shader::ComposePlane,          Shader::ComposePlaneUnder1};

namespace detail {
/// The program that is to `mode` what `other` is to the first one.
constexpr Shader AsFarAs(Shader other, Shader mode) {
    return Shader{static_cast<uint16_t>(NumberOf(mode) + NumberOf(other) - NumberOf(kFirstMode))};
}
}  // namespace detail
constexpr Shader CompositionToOther(Shader mode) {
    return detail::AsFarAs(Shader::ComposeVideoToOther, mode);
}
constexpr Shader UnbentComposition(Shader mode) { return detail::AsFarAs(Shader::ComposeVideoUnbent, mode); }

/// `None` when no program draws these layers at once.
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
