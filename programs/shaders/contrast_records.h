#pragma once

#include <array>

#include "programs/shaders/constants.h"

// Pictures are counted in words of four samples, rows from one to the next in words of four bytes.
namespace programs::records {

struct CountLumas {
    Unread<1> unread{};
    PictureSize size{};
    Whole left{};
    Whole top{};
};

struct MapLumas {
    Unread<2> unread1{};
    PictureSize size{};
    Whole pitch{};  ///< of the target
    Unread<1> unread2{};
    Whole left{};
    Whole top{};
};

struct MakeLumaTable {
    Unread<3> unread{};
    Whole pixels{};
    Real strength{};
    Real displacementScale{};
    Real fadesHighlights{};  ///< 0 or 1
};

struct ScaleChroma {
    PictureSize size{};  ///< as wide as the picture, and as high as what changes
    Unread<1> unread{};
    Whole pitch{};
    Real gain{};  ///< 0 stands for the one that the shader before has stored
    Whole left{};
    Whole top{};
};

struct ScaleChromaByLuma {
    PictureSize luma{};
    PictureSize chroma{};
    Unread<1> unread1{};
    Whole pitch{};
    Real gain{};
    Whole left{};
    Whole top{};
    Unread<1> unread2{};
    std::array<float, 8>
        limits{};  ///< the fourth to seventh are levels of luma, and how far the gain fades there
};

/// With a table of lumas and without one.
struct EnhanceDelayed {
    Unread<11> unread{};
    uint32_t left = 0, top = 0, right = 0, bottom = 0;
    std::array<float, 4> noise{};  ///< how fast a pixel follows: slope by difference, start, least
    std::array<float, 4>
        detail{};  ///< strength, from a range of levels to another one, and a number for tools
    std::array<float, 4> unknown{};
    uint32_t modes = 0;  ///< `DelayedMode`s
    std::array<uint32_t, 3> unknownModes{};
};
enum DelayedMode : uint32_t { kCleansDelayed = 1, kSharpensDelayed = 2, kAdjustsDelayed = 4 };

}  // namespace programs::records
