#include "videoproc/features/enhance/holistic/adaptation_passes.h"

#include <algorithm>

#include "gpu/video_surface.h"
#include "videoproc/launchers/compute_pass.h"
#include "videoproc/launchers/plane_part.h"

namespace mmd {
namespace {

using Memory = AdaptationWork::Memory;

uint32_t TagOf(AdaptationShader shader) {
    if (shader == kRowCopier) return 0;
    if (shader <= kSmoothChromaDrawer) return 39;
    if (shader <= kUpperEdgeSmoother) return 38;
    if (shader <= kPowerFinder) return 33;
    return shader == kBlockEdgeCounter ? 36 : 37;
}

std::array<uint32_t, 2> Size(const programs::PlanePart& part) { return {part.Width(), part.Height()}; }

}  // namespace

Status RunAdaptation(MmdDeviceBase& device, AdaptationShader shader, const AdaptationWork& work) {
    ComputePass pass(device, shader, TagOf(shader));
    const auto& [a, b, c, d, e, f, g, h] = work.numbers;
    pass.Constants(PartConstants(work.part, {{a, b, c, d}, {e, f, g, h}}));
    if (work.image) pass.Image(*work.image);
    for (const auto& [plane, isWritten] : work.memory) isWritten ? pass.Writes(*plane) : pass.Reads(*plane);
    return pass.Run(work.groups, work.threads);
}

namespace {

/// Memory in the shader's order.
Status RunOn(AdaptationShader shader, std::initializer_list<Memory> memory, AdaptationWork work) {
    work.memory = memory;
    return RunAdaptation(memory.begin()->plane->owner->Surface().Device(), shader, work);
}

/// All that both planes have.
programs::PlanePart WholePartOf(const HwSurface& source, const HwSurface& target) {
    programs::PlanePart part = WholePlanePart(source);
    part.right = std::min(part.right, target.width * target.bytesPerElement);
    part.bottom = std::min(part.bottom, target.height);
    part.targetPitch = target.pitch * target.bytesPerElement;
    return part;
}

}  // namespace

Status CopyRows(const HwSurface& target, const HwSurface& source) {
    const programs::PlanePart part = WholePartOf(source, target);
    return RunOn(kRowCopier, {{&target, true}},
                 {.part = part, .image = &source, .groups = {(part.right + 15) / 16, part.bottom}});
}

Status CountBlockEdges(const HwSurface& count, const HwSurface& luma, const programs::PlanePart& part) {
    constexpr std::array<uint16_t, 2> kThreads{1, 256};
    return RunOn(kBlockEdgeCounter, {{&count, true}},
                 {.part = part,
                  .image = &luma,
                  .groups = CountGroups(Size(part), kThreads, {8, 1}),
                  .threads = kThreads});
}

Status FindBlockEdges(const HwSurface& luma, const BlockMaps& maps, const programs::PlanePart& part,
                      float strength) {
    constexpr std::array<uint16_t, 2> kThreads{8, 8};
    const auto groups = CountGroups({part.Width() / 8, part.Height() / 8}, kThreads);
    const Status status = RunOn(kBlockEdgeMeter,
                                {{&luma},
                                 {maps.steps[0], true},
                                 {maps.steps[1], true},
                                 {maps.limits[0], true},
                                 {maps.limits[1], true}},
                                {.part = part, .numbers = {strength}, .groups = groups, .threads = kThreads});
    if (status != Status::Ok) return status;
    return RunOn(kBlockEdgeComparer,
                 {{maps.steps[0]}, {maps.steps[1]}, {maps.artefacts[0], true}, {maps.artefacts[1], true}},
                 {.part = {.right = part.Width() / 8, .bottom = part.Height() / 8},
                  .groups = groups,
                  .threads = kThreads});
}

Status CopyPicturePart(const PicturePlanes& target, const PicturePlanes& source,
                       const programs::PlanePart& part) {
    constexpr std::array<uint16_t, 2> kThreads{8, 8};
    const auto pitch = [](const HwSurface& plane) {
        return static_cast<float>(plane.pitch * plane.bytesPerElement);
    };
    return RunOn(kPlaneCopier,
                 {{&source.luma}, {&target.luma, true}, {&source.chroma}, {&target.chroma, true}},
                 {.part = part,
                  .numbers = {pitch(source.chroma), pitch(target.chroma)},
                  .groups = CountGroups(Size(part), kThreads, {4, 1}),
                  .threads = kThreads});
}

Status SmoothBlockEdges(const PicturePlanes& picture, const HwSurface& artefacts, const HwSurface& limits,
                        const programs::PlanePart& part, bool areUpper) {
    constexpr std::array<uint16_t, 2> kThreads{8, 8};
    return RunOn(areUpper ? kUpperEdgeSmoother : kLeftEdgeSmoother,
                 {{&picture.luma, true}, {&picture.chroma, true}, {&artefacts}, {&limits}},
                 {.part = part,
                  .numbers = {static_cast<float>(picture.chroma.pitch * picture.chroma.bytesPerElement)},
                  .groups = CountGroups({part.Width() / 8, part.Height() / 8}, kThreads),
                  .threads = kThreads});
}

Status FindFlatBlocks(const HwSurface& map, const HwSurface& luma, const HwSurface& strength,
                      const programs::PlanePart& part) {
    return RunOn(kFlatBlockFinder, {{&map, true}, {&strength}},
                 {.part = part,
                  .numbers = {static_cast<float>(FlatMapPitch(luma.width * luma.bytesPerElement))},
                  .image = &luma,
                  .groups = {(part.Width() + 223) / 224, (part.Height() + 223) / 224 * 4},
                  .threads = {16, 16}});
}

Status SmoothFlatBlocks(const HwSurface& smoothMap, const HwSurface& map, const programs::PlanePart& part,
                        uint32_t mapPitch) {
    return RunOn(kFlatBlockSmoother, {{&map}, {&smoothMap, true}},
                 {.part = part,
                  .numbers = {static_cast<float>(mapPitch)},
                  .groups = {(part.Width() + 223) / 224, (part.Height() + 51) / 52},
                  .threads = {16, 16}});
}

Status DrawSmoothAreas(const HwSurface& target, const HwSurface& luma, const HwSurface& map,
                       const HwSurface& noise, const HwSurface& strength, const programs::PlanePart& part,
                       uint32_t mapPitch) {
    return RunOn(kSmoothAreaDrawer, {{&map}, {&noise}, {&strength}, {&target, true}},
                 {.part = part,
                  .numbers = {static_cast<float>(mapPitch)},
                  .image = &luma,
                  .groups = {(part.Width() + 63) / 64, (part.Height() + 15) / 16},
                  .threads = {16, 4}});
}

Status FindFlatChroma(const HwSurface& map, const HwSurface& chroma) {
    const programs::PlanePart part = WholePlanePart(chroma);
    return RunOn(kFlatChromaFinder, {{&map, true}},
                 {.part = part,
                  .numbers = {static_cast<float>(FlatMapPitch(part.right))},
                  .image = &chroma,
                  .groups = {(part.right + 255) / 256, (part.bottom + 63) / 64},
                  .threads = {16, 16}});
}

Status DrawSmoothChroma(const HwSurface& target, const HwSurface& chroma, const HwSurface& map,
                        const HwSurface& noise, uint32_t mapPitch, float strength) {
    const programs::PlanePart part = WholePartOf(chroma, target);
    return RunOn(kSmoothChromaDrawer, {{&map}, {&noise}, {&target, true}},
                 {.part = part,
                  .numbers = {static_cast<float>(mapPitch), strength},
                  .image = &chroma,
                  .groups = {(part.right + 127) / 128, (part.bottom + 15) / 16},
                  .threads = {16, 4}});
}

Status WeakenForDrawings(const HwSurface& counts, const HwSurface& strength, const HwSurface& history,
                         float wanted) {
    return RunOn(kDrawingDetector, {{&counts, true}, {&strength, true}, {&history, true}},
                 {.numbers = {wanted}, .threads = {256, 1}});
}

Status FindEdges(const HwSurface& edges, const HwSurface& halfEdges, const HwSurface& luma,
                 const programs::PlanePart& part, float threshold) {
    return RunOn(kEdgeFinder, {{&luma}, {&edges, true}, {&halfEdges, true}},
                 {.part = part,
                  .numbers = {threshold},
                  .groups = {(part.right / 4 + 62) / 62, (part.bottom + 3) / 4},
                  .threads = {64, 4}});
}

Status SpreadEdges(const HwSurface& spread, const HwSurface& halfEdges, const programs::PlanePart& part) {
    const programs::PlanePart half{
        .right = part.right / 2, .bottom = (part.bottom + 1) / 2, .targetPitch = part.targetPitch / 2};
    return RunOn(kEdgeSpreader, {{&halfEdges}, {&spread, true}},
                 {.part = half, .groups = CountGroups(Size(half), {16, 16}, {4, 1}), .threads = {16, 16}});
}

Status FindTexture(const HwSurface& texture, const HwSurface& statistics, const HwSurface& edges,
                   const programs::PlanePart& part) {
    // The steps of texture; then the largest share of noise, what it is multiplied by, and how far edges
    // ring.
    constexpr std::array<float, 8> kNumbers{7, 35, 1, 8, 4};
    return RunOn(kTextureFinder, {{&edges}, {&texture, true}, {&statistics, true}},
                 {.part = part,
                  .numbers = kNumbers,
                  .groups = CountGroups(Size(part), {64, 4}, {8, 8}),
                  .threads = {64, 4}});
}

Status FindNoisyPixels(const HwSurface& noisy, const HwSurface& statistics, const HwSurface& edges,
                       const HwSurface& spread, const HwSurface& texture, const programs::PlanePart& part,
                       float threshold) {
    return RunOn(kNoiseFinder, {{&edges}, {&spread}, {&statistics, true}, {&texture}, {&noisy, true}},
                 {.part = part,
                  .numbers = {threshold},
                  .groups = {(part.right / 4 + 60) / 60, (part.bottom + 3) / 4},
                  .threads = {64, 4}});
}

Status AverageNoise(const HwSurface& target, const HwSurface& source, const HwSurface& noisy,
                    uint32_t noisyPitch, const HwSurface& weights, const programs::PlanePart& part,
                    float gain) {
    return RunOn(kNoiseAverager, {{&source}, {&noisy}, {&weights}, {&target, true}},
                 {.part = part,
                  .numbers = {gain, static_cast<float>(noisyPitch)},
                  .groups = {(part.Width() / 4 + 62) / 62, (part.Height() + 3) / 4},
                  .threads = {64, 4}});
}

Status FindSpectrum(const HwSurface& power, const HwSurface& samples, const HwSurface& spectra,
                    const HwSurface& luma, const programs::PlanePart& part) {
    Status status = RunOn(kSampleTaker, {{&luma}, {&samples, true}},
                          {.part = part, .groups = {4, 16}, .threads = {16, 16}});
    if (status == Status::Ok)
        status =
            RunOn(kSpectrumFinder, {{&samples}, {&spectra, true}}, {.groups = {128, 1}, .threads = {64, 1}});
    if (status == Status::Ok)
        status = RunOn(kPowerFinder, {{&spectra}, {&power, true}}, {.groups = {128, 1}, .threads = {1, 128}});
    return status;
}

}  // namespace mmd
