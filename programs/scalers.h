#pragma once

#include <cstdint>

#include "programs/list.h"
#include "programs/shaders/names.h"

namespace programs {

/// What a scaler is told besides its rectangles.
enum class ScalerWord : uint8_t {
    Gamma,  ///< a float
    Taps,
    Sharpness,
    LineWidth,  ///< source texels that a group reads in each row
    PixelsPerThread,
    SourceRows,       ///< that a group reads
    ExactSourceRows,  ///< a float
    Offset,
    SharedBytes,
};

/// A compute shader that scales a picture with luma and chroma in two planes, by weights in tables. Three
/// constants tell it the source's rectangle, that of the destination (left, top, width, height) and how many
/// source texels a pixel covers each way. Each further constant holds one word.
struct ScalerShader {
    Shader shader{};
    uint16_t mode = 0;  ///< the name of its filter
    bool toRgb = false;
    uint8_t across = 2;  ///< taps for luma
    uint8_t down = 2;
    uint8_t chroma = 2;  ///< taps for chroma; a filter of two is linear and needs no table
    uint8_t tables = 0;  ///< for luma across, for luma down, for chroma; a lone one serves all
    uint8_t firstConstant = 0;
    List<ScalerWord, 8> words;
    bool chromaFirst = false;  ///< among the images

    /// The constant with this word; 0 if there is none.
    constexpr uint32_t ConstantOf(ScalerWord word) const {
        for (uint32_t i = 0; i < words.size(); ++i)
            if (words[i] == word) return firstConstant + 3u + i;
        return 0;
    }
};

namespace detail {
using enum ScalerWord;
using enum Shader;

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
