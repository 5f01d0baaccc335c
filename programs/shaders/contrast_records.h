#pragma once

#include <array>

#include "programs/shaders/constants.h"

// Of dynamic contrast: a histogram of luma gives a table that maps it. Widths and positions count 32-bit
// values, each with four samples; so do pitches.
namespace programs::records {

/// Makes a histogram of luma.
struct CountLumas {
    Unread<1> unread{};
    PictureSize size{};
    Whole left{};
    Whole top{};
};

/// Maps luma by a table.
struct MapLumas {
    Unread<2> unread1{};
    PictureSize size{};
    Whole pitch{};  ///< of the target
    Unread<1> unread2{};
    Whole left{};
    Whole top{};
};

/// Makes the table from the histogram.
struct MakeLumaTable {
    Unread<3> unread{};
    Whole pixels{};  ///< number of pixels in the histogram
    Real strength{};
    Real displacementScale{};
    Real fadesHighlights{};  ///< 0 or 1
};

/// Changes saturation by a common gain.
struct ScaleChroma {
    PictureSize size{};  ///< width of the picture, height of the area that changes
    Unread<1> unread{};
    Whole pitch{};
    Real gain{};  ///< 0: the gain that `MakeLumaTable` has stored
    Whole left{};
    Whole top{};
};

/// Changes saturation by a gain that fades in dark and bright parts.
struct ScaleChromaByLuma {
    PictureSize luma{};
    PictureSize chroma{};
    Unread<1> unread1{};
    Whole pitch{};
    Real gain{};
    Whole left{};
    Whole top{};
    Unread<1> unread2{};
    /// [3] to [6]: levels of luma, and how far the gain fades there.
    std::array<float, 8> limits{};
};

/// Denoises the new picture, and writes the last one, sharpened and with another contrast. One shader maps
/// luma by a table, another one doesn't.
struct EnhanceDelayed {
    Unread<11> unread{};
    // The area that changes.
    uint32_t left = 0, top = 0, right = 0, bottom = 0;
    /// How fast a pixel follows changes: slope by difference, start, least value.
    std::array<float, 4> noise{};
    /// Strength, lower limit and range of the levels that are sharpened, and a value for tools.
    std::array<float, 4> detail{};
    std::array<float, 4> unknown{};
    uint32_t modes = 0;  ///< `DelayedMode`s
    std::array<uint32_t, 3> unknownModes{};
};
/// What the shader does.
enum DelayedMode : uint32_t { kCleansDelayed = 1, kSharpensDelayed = 2, kAdjustsDelayed = 4 };

}  // namespace programs::records
