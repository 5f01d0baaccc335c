#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "programs/plane_part.h"
#include "programs/shaders/names.h"
#include "services/status.h"

// The compute shaders that change contrast. Counts and tables have a number for each luma.

namespace mmd {

/// Adds the lumas of a part to what has been counted.
Status CountLumas(const HwSurface& counts, const HwSurface& luma, const programs::PlanePart& part);
/// Takes each luma from the table. The counts that it was made from have served and are cleared.
Status MapLumas(const HwSurface& target, const HwSurface& source, const HwSurface& table,
                const HwSurface& spentCounts, const programs::PlanePart& part);

struct LumaTableNumbers {
    uint32_t pixels = 0;
    float strength = 1;
    float displacementScale = 0.5f;
    bool fadesHighlights = true;
    bool startsAnew = false;
};
/// Evens a histogram out. `history` has 513 numbers that only the shader knows.
Status MakeLumaTable(const HwSurface& counts, const HwSurface& table, const HwSurface& chromaGain,
                     const HwSurface& history, const LumaTableNumbers& numbers);

/// Multiplies chroma. A gain of 0 stands for the one that a shader has stored.
Status ScaleChroma(const HwSurface& target, const HwSurface& source, const programs::PlanePart& part,
                   float gain, const HwSurface& storedGain);
/// The same, but less where luma is below the first limit or above the second one; the others tell how far
/// the gain fades.
Status ScaleChromaByLuma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                         const programs::PlanePart& part, float gain, const HwSurface& storedGain,
                         const std::array<float, 4>& limits);

struct DelayedPlanes {
    const HwSurface& target;
    const HwSurface& source;
    const HwSurface& last;  ///< the source of the picture before, cleaned
    const HwSurface& next;  ///< becomes that
    // For contrast; else null.
    const HwSurface* table = nullptr;
    const HwSurface* spentCounts = nullptr;
    const HwSurface* counts = nullptr;
};
struct DelayedNumbers {
    std::array<float, 4> noise{0, 1, 1};  ///< how fast a pixel follows: slope by difference, start, least
    float detail = 0;
    std::array<float, 2> detailRange{};  ///< in eight bits
};
/// Shows the last picture, sharpened and with the lumas of the table.
Status EnhanceDelayed(const DelayedPlanes& planes, const programs::PlanePart& part,
                      const DelayedNumbers& numbers);

/// Copies a plane by elements, as far as both planes go.
Status CopyPlaneElements(const HwSurface& target, const HwSurface& source);
Status CopyPlaneElements(const HwSurface& target, const HwSurface& source, programs::Shader shader);

}  // namespace mmd
