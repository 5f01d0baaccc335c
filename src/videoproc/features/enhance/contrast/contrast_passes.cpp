#include "videoproc/features/enhance/contrast/contrast_passes.h"

#include "gpu/video_surface.h"
#include "videoproc/launchers/compute_pass.h"
#include "videoproc/launchers/plane_part.h"

namespace mmd {
namespace {

constexpr std::array<uint16_t, 2> kContrastThreads{32, 8};
constexpr PassImage kFourPixels = IntegerImage(HwFormat::R8G8B8A8);

ComputePass ContrastPass(const HwSurface& plane, Shader shader) {
    constexpr uint32_t kTag = 40;
    return {plane.owner->Surface().Device(), shader, kTag};
}

bool HasWords(const HwSurface& plane) {
    return plane.format == HwFormat::R16 || plane.format == HwFormat::R16G16;
}
/// Four columns, of bytes or words.
HwFormat FourOf(const HwSurface& plane) {
    return HasWords(plane) ? HwFormat::R16G16B16A16 : HwFormat::R8G8B8A8;
}

/// Each thread does all rows of its four columns that belong to it.
std::array<uint32_t, 2> LumaGroups(const programs::PlanePart& part, uint32_t bytesPerThread = 4) {
    return {CountGroups({part.Width(), 1}, kContrastThreads, {bytesPerThread, 1})[0], 16};
}
std::array<uint32_t, 2> ChromaGroups(const programs::PlanePart& part, uint32_t bytesPerThread = 4) {
    return CountGroups({part.Width(), part.Height()}, kContrastThreads, {bytesPerThread, 1});
}

}  // namespace

Status CountLumas(const HwSurface& counts, const HwSurface& luma, const programs::PlanePart& part) {
    return ContrastPass(luma, Shader::CountLumas)
        .Constants(PartConstants(part))
        .Image(luma, kFourPixels)
        .Writes(counts)
        .Run(LumaGroups(part), kContrastThreads);
}

Status MapLumas(const HwSurface& target, const HwSurface& source, const HwSurface& table,
                const HwSurface& spentCounts, const programs::PlanePart& part) {
    return ContrastPass(source, Shader::MapLumas)
        .Constants(PartConstants(part))
        .Image(source, kFourPixels)
        .Writes(target)
        .Reads(table)
        .Writes(spentCounts)
        .Run(LumaGroups(part), kContrastThreads);
}

Status MakeLumaTable(const HwSurface& counts, const HwSurface& table, const HwSurface& chromaGain,
                     const HwSurface& history, const LumaTableNumbers& numbers) {
    return ContrastPass(table, Shader::MakeLumaTable)
        .Constants(PartConstants({}, {{static_cast<float>(numbers.pixels), numbers.strength,
                                       numbers.displacementScale, numbers.fadesHighlights ? 1.0f : 0.0f},
                                      {numbers.startsAnew ? 1.0f : 0.0f}}))
        .Reads(counts)
        .Writes(table)
        .Writes(chromaGain)
        .Writes(history)
        .Run({1, 1}, {256, 1});
}

Status ScaleChroma(const HwSurface& target, const HwSurface& source, const programs::PlanePart& part,
                   float gain, const HwSurface& storedGain) {
    return ContrastPass(source, Shader::ScaleChroma)
        .Constants(PartConstants(part, {{gain}}))
        .Image(source, IntegerImage(FourOf(source)))
        .Writes(target)
        .Reads(storedGain)
        .Run(ChromaGroups(part, HasWords(source) ? 8 : 4), kContrastThreads);
}

Status ScaleChromaByLuma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                         const programs::PlanePart& part, float gain, const HwSurface& storedGain,
                         const std::array<float, 4>& limits) {
    return ContrastPass(source, Shader::ScaleChromaByLuma)
        .Constants(PartConstants(part, {{gain}, limits}))
        .Image(luma, kFourPixels)
        .Image(source, kFourPixels)
        .Writes(target)
        .Reads(storedGain)
        .Run(ChromaGroups(part), kContrastThreads);
}

Status EnhanceDelayed(const DelayedPlanes& planes, const programs::PlanePart& part,
                      const DelayedNumbers& numbers) {
    const PassImage four{FourOf(planes.source)};
    const auto& [low, high] = numbers.detailRange;
    ComputePass pass =
        ContrastPass(planes.source, planes.table ? Shader::EnhanceDelayedByTable : Shader::EnhanceDelayed);
    pass.Constants(PartConstants(part, {numbers.noise, {numbers.detail, low / 255, high / 255}}))
        .Image(planes.source, four)
        .Image(planes.last, four)
        .Target(planes.target)
        .Target(planes.next);
    if (planes.table) pass.Reads(*planes.table).Writes(*planes.spentCounts).Writes(*planes.counts);
    return pass.Run(LumaGroups(part, HasWords(planes.source) ? 8 : 4), kContrastThreads);
}

Status CopyPlaneElements(const HwSurface& target, const HwSurface& source) {
    const bool hasPairs = source.format == HwFormat::R8G8 || source.format == HwFormat::R16G16;
    return CopyPlaneElements(target, source, hasPairs ? Shader::CopyPairs : Shader::CopySingles);
}

Status CopyPlaneElements(const HwSurface& target, const HwSurface& source, Shader shader) {
    constexpr std::array<uint16_t, 2> kThreads{16, 4};
    return ComputePass(target.owner->Surface().Device(), shader)
        .Constants({{1, {source.width, source.height}}})
        .Image(source, {HwFormat::None})
        .Target(target)
        .Run(CountGroups({target.width, target.height}, kThreads), kThreads);
}

}  // namespace mmd
