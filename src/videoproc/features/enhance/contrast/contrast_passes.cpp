#include "videoproc/features/enhance/contrast/contrast_passes.h"

#include "gpu/pass_tags.h"
#include "gpu/video_surface.h"
#include "programs/shaders/contrast_records.h"
#include "videoproc/passes/compute_pass.h"

// Each function runs one compute shader. Its record in `programs/shaders/contrast_records.h` tells what the
// constants mean; buffers are bound in the shader's order.

namespace mmd {
namespace {

constexpr std::array<uint16_t, 2> kContrastThreads{32, 8};
constexpr PassImage kFourPixels = IntegerImage(HwFormat::R8G8B8A8);

/// Begins a pass on the device that the plane lies on.
ComputePass ContrastPass(const HwSurface& plane, Shader shader) {
    return {plane.owner->Surface().Device(), shader, pass_tag::kContrast};
}

/// Whether samples have 16 bits instead of 8.
bool HasWords(const HwSurface& plane) {
    return plane.format == HwFormat::R16 || plane.format == HwFormat::R16G16;
}
/// The format that reads four samples as one element.
HwFormat FourOf(const HwSurface& plane) {
    return HasWords(plane) ? HwFormat::R16G16B16A16 : HwFormat::R8G8B8A8;
}

/// Returns the thread groups, across and down. There are always 16 groups of 8 rows, so each thread does four
/// samples in every 128th row. Columns count from the picture's left edge, not from that of the part.
std::array<uint32_t, 2> LumaGroups(const PlanePart& part, uint32_t bytesPerThread = 4) {
    return {CountGroups({part.right, 1}, kContrastThreads, {bytesPerThread, 1})[0], 16};
}

}  // namespace

/// Adds the luma of `part`, which counts bytes across, to the histogram `counts`. The shader's constants
/// count words of four bytes, and the size of its image counts pixels.
Status CountLumas(const HwSurface& counts, const HwSurface& luma, const PlanePart& part) {
    // The shader counts up to the end of its image, which therefore ends with the part.
    return ContrastPass(luma, Shader::CountLumas)
        .Constants(records::CountLumas{
            .size = {WordsOf(part.right), part.bottom}, .left = part.left / 4, .top = part.top})
        .Image(luma, kFourPixels, {part.right / luma.bytesPerElement, part.bottom})
        .Writes(counts)
        .Run(LumaGroups(part), kContrastThreads);
}

Status MapLumas(const HwSurface& target, const HwSurface& source, const HwSurface& table,
                const HwSurface& spentCounts, const PlanePart& part) {
    return ContrastPass(source, Shader::MapLumas)
        .Constants(records::MapLumas{
            .size = SizeInWords(source), .pitch = WordPitch(target), .left = part.left / 4, .top = part.top})
        .Image(source, kFourPixels)
        .Writes(target)
        .Reads(table)
        .Writes(spentCounts)
        .Run(LumaGroups(part), kContrastThreads);
}

Status MakeLumaTable(const HwSurface& counts, const HwSurface& table, const HwSurface& chromaGain,
                     const HwSurface& history, const LumaTableNumbers& numbers) {
    return ContrastPass(table, Shader::MakeLumaTable)
        .Constants(records::MakeLumaTable{.pixels = numbers.pixels,
                                          .strength = numbers.strength,
                                          .displacementScale = numbers.displacementScale,
                                          .fadesHighlights = numbers.fadesHighlights ? 1.0f : 0.0f})
        .Reads(counts)
        .Writes(table)
        .Writes(chromaGain)
        .Writes(history)
        .Run(/*groups=*/{1, 1}, /*threads=*/{256, 1});
}

Status ScaleChroma(const HwSurface& target, const HwSurface& source, const PlanePart& part, float gain,
                   const HwSurface& storedGain) {
    const HwFormat four = FourOf(source);
    const uint32_t bytes = HasWords(source) ? 8 : 4;
    return ContrastPass(source, Shader::ScaleChroma)
        .Constants(records::ScaleChroma{.size = {source.GetWidthInFormat(four), part.Height()},
                                        .pitch = WordPitch(target),
                                        .gain = gain,
                                        .left = part.left / bytes,
                                        .top = part.top})
        .Image(source, IntegerImage(four))
        .Writes(target)
        .Reads(storedGain)
        .RunOver({part.right, part.bottom}, kContrastThreads, {bytes, 1});
}

/// `part` lies in the chroma plane, whose rows have as many bytes as those of luma.
Status ScaleChromaByLuma(const HwSurface& target, const HwSurface& luma, const HwSurface& source,
                         const PlanePart& part, float gain, const HwSurface& storedGain,
                         const std::array<float, 8>& limits) {
    const programs::PictureSize chroma = SizeInWords(source);
    return ContrastPass(source, Shader::ScaleChromaByLuma)
        .Constants(records::ScaleChromaByLuma{.luma = {chroma.width, luma.height},
                                              .chroma = chroma,
                                              .pitch = WordPitch(target),
                                              .gain = gain,
                                              .left = part.left / 4,
                                              .top = part.top,
                                              .limits = limits})
        .Image(luma, kFourPixels)
        .Image(source, kFourPixels)
        .Writes(target)
        .Reads(storedGain)
        .RunOver({part.right, part.bottom}, kContrastThreads, {4, 1});
}

/// Denoises the new picture into `next`, and writes the last one, sharpened, into the target. With a table,
/// also maps the last one's luma, counts the new one's in `counts`, and clears the table's, `spentCounts`.
Status EnhanceDelayed(const DelayedPlanes& planes, const PlanePart& part, const DelayedNumbers& numbers) {
    const PassImage four{FourOf(planes.source)};
    const uint32_t bytes = HasWords(planes.source) ? 8 : 4;
    const auto& [low, high] = numbers.detailRange;
    const auto& [e, f, g] = numbers.numbersEToG;
    ComputePass pass =
        ContrastPass(planes.source, planes.table ? Shader::EnhanceDelayedByTable : Shader::EnhanceDelayed);
    pass
        .Constants(records::EnhanceDelayed{
            .left = part.left / bytes,
            .top = part.top,
            .right = WordsOf(part.right, bytes),
            .bottom = part.bottom,
            // Weight of a new pixel: slope, offset and minimum. Differences of 1.5 steps count as noise.
            .noise = {numbers.noiseSlope * 255, 0.1f - 1.5f * numbers.noiseSlope, 0.1f},
            .detail = {numbers.detail, low / 255, high / 255, numbers.numberA},
            .unknown = {e, f, g},
            .modes = numbers.modes,
            .unknownModes = numbers.modesBToD})
        .Image(planes.source, four)
        .Image(planes.last, four)
        .Target(planes.target, ChannelOrder::Rgba, FourOf(planes.target))
        .Target(planes.next, ChannelOrder::Rgba, FourOf(planes.next))
        .ReportsSizesOnly();  // the shader expects zeros for other facts about its dispatch
    if (planes.table) pass.Reads(*planes.table).Writes(*planes.spentCounts).Writes(*planes.counts);
    return pass.Run(LumaGroups(part, bytes), kContrastThreads);
}

Status CopyPlaneElements(const HwSurface& target, const HwSurface& source) {
    const bool hasPairs = source.format == HwFormat::R8G8 || source.format == HwFormat::R16G16;
    return CopyPlaneElements(target, source, hasPairs ? Shader::CopyPairs : Shader::CopySingles);
}

/// Copies a plane. `CopyElements` writes an element of the plane at once, the other shaders four samples.
Status CopyPlaneElements(const HwSurface& target, const HwSurface& source, Shader shader) {
    const HwFormat written = shader == Shader::CopyElements ? target.format : FourOf(target);
    const uint32_t rows = shader == Shader::CopyLuma ? 2 : 1;  // of each thread
    VideoSurface& picture = source.owner->Surface();
    return ComputePass(picture.Device(), shader)
        .Image(source, {HwFormat::None})  // in its own format
        .Target(target, ChannelOrder::Rgba, written)
        .ReportsSize({picture.GetWidth(), picture.GetHeight()})  // expected instead of the number of threads
        .ReportsSizesOnly()
        .RunOver({target.GetWidthInFormat(written), target.height}, {16, 4}, {1, rows});
}

}  // namespace mmd
