#include "videoproc/features/enhance/color_passes.h"

#include <bit>

#include "gpu/video_surface.h"
#include "videoproc/launchers/compute_pass.h"
#include "videoproc/launchers/plane_part.h"

namespace mmd {
namespace {

ComputePass ColorPass(const HwSurface& plane, Shader shader) {
    constexpr uint32_t kTag = 42;
    return {plane.owner->Surface().Device(), shader, kTag};
}

std::array<float, 4> Float(uint32_t number) { return {static_cast<float>(number)}; }

}  // namespace

Status CountColors(const HwSurface& counts, const HwSurface& luma, const HwSurface& chroma,
                   const programs::PlanePart& part) {
    constexpr std::array<uint16_t, 2> kThreads{32, 8};
    return ColorPass(chroma, Shader::CountColors)
        .Constants(PartConstants(part))
        .Image(chroma)
        .Image(luma)
        .Writes(counts)
        .Run(CountGroups({part.Width(), part.Height()}, kThreads, {4, 1}), kThreads);
}

Status PackColorCounts(const HwSurface& histograms, const HwSurface& counts, uint32_t scale) {
    return ColorPass(counts, Shader::PackColorCounts)
        .Constants(PartConstants({}, {Float(scale)}))
        .Reads(counts)
        .Writes(histograms)
        .Run({3, 1}, {256, 1});
}

Status LearnSkin(const HwSurface& histograms, const SkinMemory& memory, uint32_t scale) {
    return ColorPass(histograms, Shader::LearnSkin)
        .Constants(PartConstants({}, {Float(scale)}))
        .Reads(histograms, 2)
        .Writes(memory.hues)
        .Writes(memory.smoothHues)
        .Writes(memory.saturations)
        .Writes(memory.lumaScale)
        .Writes(memory.huePeak)
        .Writes(memory.saturationPeak)
        .Run({1, 1}, {8, 32});
}

Status FindSkinColors(const HwSurface& table, const HwSurface& histograms, const HwSurface& huePeak,
                      const HwSurface& saturationPeak, const HwSurface& lumaScale, float strength) {
    return ColorPass(table, Shader::FindSkinColors)
        .Constants(PartConstants({}, {{strength}}))
        .Writes(table)
        .Reads(histograms)
        .Reads(lumaScale)
        .Reads(huePeak)
        .Reads(saturationPeak)
        .Run({4, 32}, {32, 8});
}

Status MakeSectorTables(const HwSurface& colors, const HwSurface& weights, const HwSurface& sectors) {
    return ColorPass(colors, Shader::MakeSectorTables)
        .Constants(PartConstants({}))
        .Writes(colors)
        .Writes(weights)
        .Reads(sectors)
        .Run({32, 32}, {8, 8});
}

Status ChangeColors(const std::array<const HwSurface*, 2>& target,
                    const std::array<const HwSurface*, 2>& source, const ColorTables& tables,
                    const programs::PlanePart& part, const ColorChange& change) {
    constexpr std::array<uint16_t, 2> kThreads{8, 8};
    using Rows = std::array<std::array<uint32_t, 4>, sizeof(change.white) / 16>;
    ConstantList white;
    for (const auto& row : std::bit_cast<Rows>(change.white))
        white.push_back({static_cast<uint32_t>(white.size()), row});
    const auto& [newLuma, newChroma] = target;
    const auto flag = [](bool isSet) { return isSet ? 1.0f : 0.0f; };
    const auto pitch = static_cast<float>(newLuma->pitch * newLuma->bytesPerElement);
    return ColorPass(*newChroma, Shader::ChangeColors)
        .Constants(PartConstants(
            part, {{flag(change.knowsSkin), flag(change.usesTables), flag(change.stretchesWhite), pitch}}))
        .Constants(white)
        .Image(*source[1])
        .Image(*source[0])
        .Writes(*newChroma)
        .Writes(*newLuma)
        .Reads(tables.colors)
        .Reads(tables.skin)
        .Reads(tables.weights)
        .Reads(tables.sectors)
        .Run(CountGroups({part.Width(), part.Height()}, kThreads, {4, 1}), kThreads);
}

Status CorrectChroma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                     const programs::PlanePart& part, uint32_t level) {
    constexpr std::array<uint16_t, 2> kThreads{8, 8};
    constexpr PassImage kBytes = IntegerImage(HwFormat::R8G8B8A8);
    return ComputePass(source.owner->Surface().Device(), Shader::CorrectChroma)
        .Constants(PartConstants(part, {Float(level)}))
        .Image(luma, kBytes)
        .Image(source, kBytes)
        .Writes(target)
        .Run(CountGroups({part.Width(), part.Height()}, kThreads, {4, 1}), kThreads);
}

}  // namespace mmd
