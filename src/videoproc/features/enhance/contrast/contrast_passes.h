#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "programs/shaders/names.h"
#include "services/status.h"
#include "videoproc/passes/plane_part.h"

// The compute shaders that change contrast. Counts and tables have a number for each luma.

namespace mmd {

/// Adds the lumas of a part to what has been counted.
Status CountLumas(const HwSurface& counts, const HwSurface& luma, const PlanePart& part);
/// Takes each luma from the table. The counts that it was made from have served and are cleared.
Status MapLumas(const HwSurface& target, const HwSurface& source, const HwSurface& table,
                const HwSurface& spentCounts, const PlanePart& part);

struct LumaTableNumbers {
    uint32_t pixels = 0;
    float strength = 1;
    float displacementScale = 0.5f;
    bool fadesHighlights = true;
};
/// How many numbers the shader keeps from picture to picture. They begin as zeros.
inline constexpr uint32_t kLumaTableHistory = 2052;
/// Evens a histogram out.
Status MakeLumaTable(const HwSurface& counts, const HwSurface& table, const HwSurface& chromaGain,
                     const HwSurface& history, const LumaTableNumbers& numbers);

/// Multiplies chroma. A gain of 0 stands for the one that a shader has stored.
Status ScaleChroma(const HwSurface& target, const HwSurface& source, const PlanePart& part, float gain,
                   const HwSurface& storedGain);
/// The same, but less where luma is dark or bright. The limits are as the shader wants them.
Status ScaleChromaByLuma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                         const PlanePart& part, float gain, const HwSurface& storedGain,
                         const std::array<float, 8>& limits);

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
    float noiseSlope = 0;  ///< how much faster a pixel follows as it differs more
    float detail = 0;
    std::array<float, 2> detailRange{};  ///< in eight bits
    uint32_t modes = 0;                  ///< `programs::records::DelayedMode`s
    // Nobody knows what these mean to the shader.
    float numberA = 1;
    std::array<float, 3> numbersEToG{};
    std::array<uint32_t, 3> modesBToD{2, 1, 0};
};
/// Shows the last picture, sharpened and with the lumas of the table.
Status EnhanceDelayed(const DelayedPlanes& planes, const PlanePart& part, const DelayedNumbers& numbers);

/// Copies a plane by elements, as far as both planes go.
Status CopyPlaneElements(const HwSurface& target, const HwSurface& source);
Status CopyPlaneElements(const HwSurface& target, const HwSurface& source, programs::Shader shader);

}  // namespace mmd
