#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "programs/color_model.h"
#include "services/status.h"
#include "videoproc/passes/plane_part.h"

// The compute shaders that change colours. Tables have a row for each V and in it an entry for each U.

namespace mmd {

/// Adds up hues, saturations and lumas in a part of the chroma plane.
Status CountColors(const HwSurface& counts, const HwSurface& luma, const HwSurface& chroma,
                   const PlanePart& part);
/// Makes two histograms of 16-bit numbers, which are `scale` times too small, and clears the counts.
Status PackColorCounts(const HwSurface& histograms, const HwSurface& counts, uint32_t scale);

/// Where the GPU keeps what it has learned about skin, as in `ColorModel`.
struct SkinMemory {
    const HwSurface& hues;
    const HwSurface& smoothHues;
    const HwSurface& saturations;
    const HwSurface& huePeak;
    const HwSurface& saturationPeak;
    const HwSurface& lumaScale;
};
Status LearnSkin(const HwSurface& histograms, const SkinMemory& memory, uint32_t scale);
/// How much each colour counts as skin, and how its hue turns then. `strength` from 0 to 1.
Status FindSkinColors(const HwSurface& table, const HwSurface& histograms, const HwSurface& huePeak,
                      const HwSurface& saturationPeak, const HwSurface& lumaScale, uint32_t scale,
                      float strength);

Status MakeSectorTables(const HwSurface& colors, const HwSurface& weights, const HwSurface& sectors);

struct ColorTables {
    const HwSurface& colors;
    const HwSurface& skin;
    const HwSurface& weights;
    const HwSurface& sectors;
};
struct ColorChange {
    bool knowsSkin = false;  ///< by the table
    bool usesTables = false;
    bool stretchesWhite = false;
    programs::ColorSector white{};  ///< what it does to whites, by luma and saturation
};
/// Luma is copied. The part is one of the chroma plane.
Status ChangeColors(const std::array<const HwSurface*, 2>& target,
                    const std::array<const HwSurface*, 2>& source, const ColorTables& tables,
                    const PlanePart& part, const ColorChange& change);

/// Chroma becomes that of neighbours with a like luma, more so the higher the level from 0 to 10.
Status CorrectChroma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                     const PlanePart& part, uint32_t level);

}  // namespace mmd
