#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "programs/color_model.h"
#include "services/status.h"
#include "videoproc/passes/plane_part.h"

// Runs the compute shaders that change colours. Their tables have a row for each 8-bit V, with all 8-bit U.

namespace mmd {

/// Adds a part of the chroma plane, with its luma, to the histograms `counts`: of hue, saturation and luma.
Status CountColors(const HwSurface& counts, const HwSurface& luma, const HwSurface& chroma,
                   const PlanePart& part);
/// Divides the counts of hue and saturation by `scale`, so that 16 bits hold them, and writes these into
/// `histograms`. The first two numbers hold the mean luma instead.
Status PackColorCounts(const HwSurface& histograms, const HwSurface& counts, uint32_t scale);

/// What the GPU has learnt about skin. Each buffer holds the member of `programs::ColorModel` with its name.
struct SkinMemory {
    const HwSurface& hues;
    const HwSurface& smoothHues;
    const HwSurface& saturations;
    const HwSurface& huePeak;
    const HwSurface& saturationPeak;
    const HwSurface& lumaScale;
};
/// Adapts `memory` to the histograms of a picture, which `PackColorCounts` has divided by `scale`.
Status LearnSkin(const HwSurface& histograms, const SkinMemory& memory, uint32_t scale);
/// Writes into `table` how much each colour counts as skin, and how far its hue turns then. `strength` goes
/// from 0 to 1; the other surfaces are those of `LearnSkin`.
Status FindSkinColors(const HwSurface& table, const HwSurface& histograms, const HwSurface& huePeak,
                      const HwSurface& saturationPeak, const HwSurface& lumaScale, uint32_t scale,
                      float strength);

/// Writes the tables `colors` and `weights` for the `programs::ColorSector`s in `sectors`.
Status MakeSectorTables(const HwSurface& colors, const HwSurface& weights, const HwSurface& sectors);

/// Buffers that `ChangeColors` looks colours up in.
struct ColorTables {
    const HwSurface& colors;   ///< the new U and V
    const HwSurface& skin;     ///< as `FindSkinColors` writes it
    const HwSurface& weights;  ///< the two sectors that change the colour most, and the share of the second
    const HwSurface& sectors;  ///< six `programs::ColorSector`s
};
struct ColorChange {
    bool knowsSkin = false;         ///< spares skin, and rotates its hue, by `ColorTables::skin`
    bool usesTables = false;        ///< changes colours by their sectors
    bool stretchesWhite = false;    ///< adds `white.shift` to whites
    programs::ColorSector white{};  ///< which colours are whites, by luma and saturation
};
/// Changes a picture's chroma, and copies luma. Pictures are {luma, chroma}; `part` lies in the chroma plane.
Status ChangeColors(const std::array<const HwSurface*, 2>& target,
                    const std::array<const HwSurface*, 2>& source, const ColorTables& tables,
                    const PlanePart& part, const ColorChange& change);

/// Corrects chroma that bleeds over the edges of luma, more so the higher the level from 0 to 10.
Status CorrectChroma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                     const PlanePart& part, uint32_t level);

}  // namespace mmd
