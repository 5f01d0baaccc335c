#pragma once

#include <array>
#include <cstdint>

#include "programs/shaders/names.h"
#include "services/status.h"
#include "videoproc/passes/plane_part.h"

// Runs the compute shaders that adjust contrast. Each picture is counted into a histogram, from which a table
// with a new luma for each luma is made. Both have 256 values of 32 bits: counts, or floats.

namespace mmd {

/// The 32-bit values of a histogram's surface. The first 256 are the counts; no use of others is known.
inline constexpr uint32_t kHistogramValues = 1024;
/// Adds the luma of a part to the histogram in `counts`.
Status CountLumas(const HwSurface& counts, const HwSurface& luma, const PlanePart& part);
/// Replaces each luma by the table's. Clears `spentCounts`, a histogram that isn't needed any more.
Status MapLumas(const HwSurface& target, const HwSurface& source, const HwSurface& table,
                const HwSurface& spentCounts, const PlanePart& part);

struct LumaTableNumbers {
    uint32_t pixels = 0;             ///< that the histogram has
    float strength = 1;              ///< limits how far lumas move: 1 is 7.5 % of the range
    float displacementScale = 0.5f;  ///< by which their moves are multiplied
    bool fadesHighlights = true;     ///< brightens bright lumas less, the brighter they are
};
/// The 32-bit values that `MakeLumaTable` keeps in `history` from picture to picture. They begin as zeros.
inline constexpr uint32_t kLumaTableHistory = 2052;
/// Makes the table that spreads a histogram evenly, and the factor for chroma that suits it.
Status MakeLumaTable(const HwSurface& counts, const HwSurface& table, const HwSurface& chromaGain,
                     const HwSurface& history, const LumaTableNumbers& numbers);

/// Multiplies chroma by `gain`; if that is 0, by `storedGain`, which `MakeLumaTable` has written.
Status ScaleChroma(const HwSurface& target, const HwSurface& source, const PlanePart& part, float gain,
                   const HwSurface& storedGain);
/// The same, but less where luma is dark or bright, by `DynamicContrastSettings::lumaLimits`.
Status ScaleChromaByLuma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                         const PlanePart& part, float gain, const HwSurface& storedGain,
                         const std::array<float, 8>& limits);

/// Luma planes for `EnhanceDelayed`.
struct DelayedPlanes {
    const HwSurface& target;  ///< gets the last picture, enhanced
    const HwSurface& source;  ///< the new picture
    const HwSurface& last;    ///< the last picture, denoised
    const HwSurface& next;    ///< gets the new picture, denoised: the next `last`
    // All null if contrast isn't adjusted.
    const HwSurface* table = nullptr;        ///< luma table for the last picture
    const HwSurface* spentCounts = nullptr;  ///< the histogram that the table was made from; is cleared
    const HwSurface* counts = nullptr;       ///< gets the histogram of the new picture
};
struct DelayedNumbers {
    /// How much the weight of a new pixel grows for each 8-bit step that it differs by.
    float noiseSlope = 0;
    float detail = 0;                    ///< strength of the sharpener
    std::array<float, 2> detailRange{};  ///< 8-bit steps: full detail up to the first, none from the second
    uint32_t modes = 0;                  ///< what the shader does: bits of `programs::records::DelayedMode`
    // What these mean to the shader isn't known.
    float numberA = 1;
    std::array<float, 3> numbersEToG{};
    std::array<uint32_t, 3> modesBToD{2, 1, 0};
};
/// Denoises the new picture, and writes the last one into the target, sharpened and changed by the table.
Status EnhanceDelayed(const DelayedPlanes& planes, const PlanePart& part, const DelayedNumbers& numbers);

/// Copies a plane without scaling, as far as both planes go. `shader` is one of the `Copy...` shaders; by
/// default, the one that suits the plane's format.
Status CopyPlaneElements(const HwSurface& target, const HwSurface& source);
Status CopyPlaneElements(const HwSurface& target, const HwSurface& source, programs::Shader shader);

}  // namespace mmd
