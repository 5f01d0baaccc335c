#pragma once

#include <cstdint>

#include "programs/list.h"
#include "programs/shaders/names.h"

namespace programs {

/// What a scaler is told besides its rectangles. A group of threads computes a part of the target together.
enum class ScalerWord : uint8_t {
    Gamma,  ///< exponent, as a float
    Taps,   ///< horizontal taps for luma
    Sharpness,
    LineWidth,  ///< source pixels that a group reads in each row
    PixelsPerThread,
    SourceRows,       ///< source rows that a group reads
    ExactSourceRows,  ///< the same before rounding, as a float
    Offset,           ///< always 0
    SharedBytes,      ///< memory that a group shares
};

/// A compute shader that scales NV12 by polyphase filters: the weights of a pixel's taps are in tables. Its
/// constants are the source rectangle, the destination rectangle (left, top, width, height), the number of
/// source pixels per destination pixel, horizontally and vertically, and then `words`, each in a register.
struct ScalerShader {
    Shader shader{};
    uint16_t mode = 0;          ///< number that applications use for the filter: its taps
    bool toRgb = false;         ///< the target is RGB, not NV12
    uint8_t across = 2;         ///< horizontal taps for luma
    uint8_t down = 2;           ///< vertical taps for luma
    uint8_t chroma = 2;         ///< taps for chroma; two are a bilinear filter without a table
    uint8_t tables = 0;         ///< 1: one table for all; 2: luma horizontally and vertically; 3: chroma, too
    uint8_t firstConstant = 0;  ///< register of the source rectangle
    List<ScalerWord, 8> words;
    bool chromaFirst = false;  ///< the chroma image is bound before luma

    /// The register with this word; 0 if the shader doesn't get it.
    constexpr uint32_t ConstantOf(ScalerWord word) const {
        for (uint32_t i = 0; i < words.size(); ++i)
            if (words[i] == word) return firstConstant + 3u + i;
        return 0;
    }
};

namespace detail {
using enum ScalerWord;
using enum Shader;

/// Columns: the fields of `ScalerShader`.
inline constexpr ScalerShader kScalerShaders[] = {
    {ScaleByTaps22, 22, false, 2, 2, 2, 0, 4, {}},
    {ScaleByTaps44,
     44,
     false,
     4,
     4,
     4,
     1,
     5,
     {SourceRows, PixelsPerThread, ExactSourceRows, Offset, SharedBytes}},
    {ScaleByTaps84,
     84,
     false,
     8,
     4,
     4,
     3,
     7,
     {Taps, Sharpness, LineWidth, PixelsPerThread, Offset, SharedBytes}},
    {ScaleByTaps88,
     88,
     false,
     8,
     8,
     4,
     3,
     7,
     {Taps, Sharpness, LineWidth, PixelsPerThread, Offset, SharedBytes}},
    {ScaleByTaps8822, 8822, false, 8, 8, 2, 2, 6, {LineWidth, PixelsPerThread, Offset}, true},
    {ScaleToRgbByTaps22, 22, true, 2, 2, 2, 0, 5, {Gamma}},
    {ScaleToRgbByTaps44,
     44,
     true,
     4,
     4,
     4,
     1,
     6,
     {Gamma, SourceRows, PixelsPerThread, ExactSourceRows, Offset, SharedBytes}},
    {ScaleToRgbByTaps84,
     84,
     true,
     8,
     4,
     4,
     3,
     8,
     {Taps, Sharpness, Gamma, LineWidth, PixelsPerThread, Offset, SharedBytes}},
    {ScaleToRgbByTaps88,
     88,
     true,
     8,
     8,
     4,
     3,
     8,
     {Taps, Sharpness, Gamma, LineWidth, PixelsPerThread, Offset, SharedBytes}},
    {ScaleToRgbByTaps8822,
     8822,
     true,
     8,
     8,
     2,
     2,
     7,
     {Gamma, LineWidth, PixelsPerThread, Offset, SharedBytes},
     true},
};
}  // namespace detail
using detail::kScalerShaders;

}  // namespace programs
