#include "videoproc/features/enhance/color_passes.h"

#include "gpu/pass_tags.h"
#include "gpu/video_surface.h"
#include "programs/shaders/color_records.h"
#include "videoproc/passes/compute_pass.h"
#include "videoproc/passes/plane_part.h"

// Each function runs one compute shader. Its record in `programs/shaders/color_records.h` tells what the
// constants mean; buffers are bound in the shader's order.

namespace mmd {
namespace {

/// Begins a pass on the device that the plane lies on.
ComputePass ColorPass(const HwSurface& plane, Shader shader) {
    return {plane.owner->Surface().Device(), shader, pass_tag::kColors};
}

/// Returns the columns of four bytes and the rows of a part, first and last. Cut columns count as whole ones.
records::ColumnsAndRows RangeOf(const PlanePart& part) {
    return {part.left / 4, WordsOf(part.right) - 1, part.top, part.bottom - 1};
}

}  // namespace

Status CountColors(const HwSurface& counts, const HwSurface& luma, const HwSurface& chroma,
                   const PlanePart& part) {
    return ColorPass(chroma, Shader::CountColors)
        .Constants(records::CountColors{
            .chroma = SizeInWords(chroma), .luma = SizeInWords(luma), .part = RangeOf(part)})
        .Image(chroma)
        .Image(luma)
        .Writes(counts)
        .RunOver({part.right, part.bottom}, /*threads=*/{32, 8}, /*perThread=*/{4, 1});
}

/// Packs histograms of hue and saturation into 16 bits a count, which is divided by `scale` to fit.
Status PackColorCounts(const HwSurface& histograms, const HwSurface& counts, uint32_t scale) {
    return ColorPass(counts, Shader::PackColorCounts)
        .Constants(records::PackColorCounts{.scale = scale})
        .Reads(counts)
        .Writes(histograms)
        .Run(/*groups=*/{3, 1}, /*threads=*/{256, 1});
}

/// Adapts what the GPU knows of skin, `memory`, to a picture's histograms from `PackColorCounts`.
Status LearnSkin(const HwSurface& histograms, const SkinMemory& memory, uint32_t scale) {
    return ColorPass(histograms, Shader::LearnSkin)
        .Constants(records::LearnSkin{.scale = scale})
        .Reads(histograms, /*elementBytes=*/2)
        .Writes(memory.hues)
        .Writes(memory.smoothHues)
        .Writes(memory.saturations)
        .Writes(memory.lumaScale)
        .Writes(memory.huePeak)
        .Writes(memory.saturationPeak)
        .Run(/*groups=*/{1, 1}, /*threads=*/{8, 32});
}

Status FindSkinColors(const HwSurface& table, const HwSurface& histograms, const HwSurface& huePeak,
                      const HwSurface& saturationPeak, const HwSurface& lumaScale, uint32_t scale,
                      float strength) {
    return ColorPass(table, Shader::FindSkinColors)
        .Constants(records::FindSkinColors{.scale = scale, .pitch = WordPitch(table), .strength = strength})
        .Writes(table)
        .Reads(histograms)
        .Reads(lumaScale)
        .Reads(huePeak)
        .Reads(saturationPeak)
        .Run(/*groups=*/{4, 32}, /*threads=*/{32, 8});
}

/// Writes, for all colours, the new colour and which sectors of hue change it most (`weights`).
Status MakeSectorTables(const HwSurface& colors, const HwSurface& weights, const HwSurface& sectors) {
    return ColorPass(colors, Shader::MakeSectorTables)
        .Constants({{0, {}}})  // one register of zeros
        .Writes(colors)
        .Writes(weights)
        .Reads(sectors)
        .Run(/*groups=*/{32, 32}, /*threads=*/{8, 8});
}

Status ChangeColors(const std::array<const HwSurface*, 2>& target,
                    const std::array<const HwSurface*, 2>& source, const ColorTables& tables,
                    const PlanePart& part, const ColorChange& change) {
    const auto& [newLuma, newChroma] = target;
    return ColorPass(*newChroma, Shader::ChangeColors)
        .Constants(records::ChangeColors{.chroma = SizeInWords(*source[1]),
                                         .luma = SizeInWords(*source[0]),
                                         .knowsSkin = change.knowsSkin,
                                         .usesTables = change.usesTables,
                                         .stretchesWhite = change.stretchesWhite,
                                         .chromaPitch = WordPitch(*newChroma),
                                         .lumaPitch = WordPitch(*newLuma),
                                         .part = RangeOf(part)})
        .Constants(change.white)
        .Image(*source[1])
        .Image(*source[0])
        .Writes(*newChroma)
        .Writes(*newLuma)
        .Reads(tables.colors)
        .Reads(tables.skin)
        .Reads(tables.weights)
        .Reads(tables.sectors)
        .RunOver({part.right, part.bottom}, /*threads=*/{8, 8}, /*perThread=*/{4, 1});
}

Status CorrectChroma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                     const PlanePart& part, uint32_t level) {
    constexpr PassImage kBytes = IntegerImage(HwFormat::R8G8B8A8);
    const uint32_t columns = WordsOf(part.right);
    return ComputePass(source.owner->Surface().Device(), Shader::CorrectChroma)
        .Constants(records::CorrectChroma{
            .pitch = BytePitch(luma), .columns = columns, .rows = part.bottom, .level = level})
        .Image(luma, kBytes)
        .Image(source, kBytes)
        .Writes(target)
        .RunOver({columns, part.bottom}, /*threads=*/{8, 8});
}

}  // namespace mmd
