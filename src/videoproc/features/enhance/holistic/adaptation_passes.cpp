#include "videoproc/features/enhance/holistic/adaptation_passes.h"

#include <algorithm>
#include <complex>
#include <initializer_list>
#include <numbers>
#include <span>
#include <vector>

#include "gpu/surface_lock.h"
#include "services/bytes.h"
#include "videoproc/launchers/compute_pass.h"
#include "videoproc/launchers/plane_part.h"

namespace mmd {
namespace {

/// How a shader runs, and by elements of how many bytes it takes its memory.
struct AdaptationRow {
    Shader shader;
    uint32_t tag;
    std::array<uint16_t, 2> threads;
    std::array<uint8_t, 5> elements;
    PassImage image = ComputePass::kWords;
};
constexpr PassImage kWordsInFours = IntegerImage(HwFormat::R32G32B32A32);
constexpr PassImage kBytesInABorder = IntegerImage(HwFormat::R8G8B8A8, true);
constexpr AdaptationRow kRows[] = {
    {Shader::CopyRows, 0, {1, 1}, {16}, kWordsInFours},
    {Shader::FindFlatBlocks, 39, {16, 16}, {4, 4}, kWordsInFours},
    {Shader::DrawSmoothAreas, 39, {16, 4}, {4, 4, 4, 1}, kWordsInFours},
    {Shader::WeakenForDrawings, 39, {256, 1}, {4, 4, 4}},
    {Shader::SmoothFlatBlocks, 39, {16, 16}, {4, 4}},
    {Shader::FindFlatChroma, 39, {16, 16}, {4}},
    {Shader::DrawSmoothChroma, 39, {16, 4}, {4, 4, 1}},
    {Shader::MeasureBlockEdges, 38, {8, 8}, {4, 4, 4, 4, 4}},
    {Shader::CompareBlockEdges, 38, {8, 8}, {4, 4, 4, 4}},
    {Shader::CopyBothPlanes, 38, {8, 8}, {4, 4, 4, 4}},
    {Shader::SmoothLeftEdges, 38, {8, 8}, {4, 4, 4, 4}},
    {Shader::SmoothUpperEdges, 38, {8, 8}, {4, 4, 4, 4}},
    {Shader::TakeSamples, 33, {16, 16}, {4, 1}},
    {Shader::FindSpectra, 33, {64, 1}, {1, 1, 1}},
    {Shader::FindMeanPower, 33, {1, 128}, {1, 1}},
    {Shader::FindEdges, 37, {64, 4}, {4, 1, 1}},
    {Shader::SpreadEdges, 37, {16, 16}, {1, 1}},
    {Shader::FindTexture, 37, {64, 4}, {1, 1, 1}},
    {Shader::FindNoisyPixels, 37, {64, 4}, {1, 1, 1, 1, 1}},
    {Shader::AverageNoise, 37, {64, 4}, {4, 4, 4, 4}},
    {Shader::CountBlockEdges, 36, {1, 256}, {4}, kBytesInABorder},
};
constexpr const AdaptationRow& RowOf(Shader shader) {
    return *std::ranges::find(kRows, shader, &AdaptationRow::shader);
}

struct Memory {
    const HwSurface* plane;
    bool isWritten = false;
};
/// What a shader gets besides its memory.
struct AdaptationWork {
    std::array<uint32_t, 2> groups{1, 1};
    programs::PlanePart part{};
    std::array<float, 8> numbers{};
    const HwSurface* image = nullptr;
};

/// Memory in the shader's order.
Status RunOn(Shader shader, std::initializer_list<Memory> memory, const AdaptationWork& work) {
    const AdaptationRow& row = RowOf(shader);
    ComputePass pass(memory.begin()->plane->owner->Surface().Device(), shader, row.tag);
    const auto& [a, b, c, d, e, f, g, h] = work.numbers;
    pass.Constants(PartConstants(work.part, {{a, b, c, d}, {e, f, g, h}}));
    if (work.image) pass.Image(*work.image, row.image);
    const uint8_t* elementBytes = row.elements.data();
    for (const auto& [plane, isWritten] : memory)
        isWritten ? pass.Writes(*plane, *elementBytes++) : pass.Reads(*plane, *elementBytes++);
    return pass.Run(work.groups, row.threads);
}

/// Enough groups for an area, if each thread does so much of it.
std::array<uint32_t, 2> GroupsFor(Shader shader, uint32_t width, uint32_t height,
                                  const std::array<uint32_t, 2>& perThread = {1, 1}) {
    return CountGroups({width, height}, RowOf(shader).threads, perThread);
}
/// Groups of 64 by 4 threads that have so many words of a row as their result; the others only help.
std::array<uint32_t, 2> OverlappingGroups(uint32_t width, uint32_t height, uint32_t words) {
    return {static_cast<uint32_t>(DivideUp(DivideUp(width, 4), words)),
            static_cast<uint32_t>(DivideUp(height, 4))};
}

constexpr uint32_t kBlock = 8;

/// For 256 samples, four of which come together in each step.
std::vector<std::complex<float>> SpectrumFactors() {
    std::vector<std::complex<float>> factors;
    for (const int length : {4, 16, 64, 256})
        for (int k = 0; k < length / 4; ++k)
            for (int part = 1; part < 4; ++part)
                factors.push_back(
                    std::polar(1.0f, -2 * std::numbers::pi_v<float> * static_cast<float>(part * k) /
                                         static_cast<float>(length)));
    return factors;
}

}  // namespace

Status CopyRows(const HwSurface& target, const HwSurface& source) {
    const programs::PlanePart part = WholePlanePart(source, target);
    return RunOn(Shader::CopyRows, {{&target, true}},
                 {.groups = {(part.right + 15) / 16, part.bottom}, .part = part, .image = &source});
}

Status CountBlockEdges(const HwSurface& count, const HwSurface& luma, const programs::PlanePart& part) {
    // Only of whole blocks, if there are any.
    programs::PlanePart blocks = part;
    if (part.Width() >= kBlock) blocks.right -= part.Width() % kBlock;
    return RunOn(Shader::CountBlockEdges, {{&count, true}},
                 {.groups = GroupsFor(Shader::CountBlockEdges, blocks.Width(), blocks.Height(), {kBlock, 1}),
                  .part = blocks,
                  .image = &luma});
}

Status FindBlockEdges(const HwSurface& luma, const BlockMaps& maps, const programs::PlanePart& part,
                      float strength) {
    const uint32_t across = part.Width() / kBlock, down = part.Height() / kBlock;
    const Status status = RunOn(
        Shader::MeasureBlockEdges,
        {{&luma},
         {maps.limits[0], true},
         {maps.limits[1], true},
         {maps.steps[0], true},
         {maps.steps[1], true}},
        {.groups = GroupsFor(Shader::MeasureBlockEdges, across, down), .part = part, .numbers = {strength}});
    if (status != Status::Ok) return status;
    return RunOn(Shader::CompareBlockEdges,
                 {{maps.steps[0]}, {maps.steps[1]}, {maps.artefacts[0], true}, {maps.artefacts[1], true}},
                 {.groups = GroupsFor(Shader::CompareBlockEdges, across, down),
                  .part = {.right = across, .bottom = down}});
}

Status CopyPicturePart(const PicturePlanes& target, const PicturePlanes& source,
                       const programs::PlanePart& part) {
    const auto pitch = [](const HwSurface& plane) {
        return static_cast<float>(plane.pitch * plane.bytesPerElement);
    };
    return RunOn(Shader::CopyBothPlanes,
                 {{&source.luma}, {&target.luma, true}, {&source.chroma}, {&target.chroma, true}},
                 {.groups = GroupsFor(Shader::CopyBothPlanes, part.Width(), part.Height(), {4, 1}),
                  .part = part,
                  .numbers = {pitch(source.chroma), pitch(target.chroma)}});
}

Status SmoothBlockEdges(const PicturePlanes& picture, const HwSurface& artefacts, const HwSurface& limits,
                        const programs::PlanePart& part, bool areUpper) {
    return RunOn(areUpper ? Shader::SmoothUpperEdges : Shader::SmoothLeftEdges,
                 {{&picture.luma, true}, {&picture.chroma, true}, {&limits}, {&artefacts}},
                 {.groups = GroupsFor(Shader::SmoothLeftEdges, part.Width() / kBlock, part.Height() / kBlock),
                  .part = part,
                  .numbers = {static_cast<float>(picture.chroma.pitch * picture.chroma.bytesPerElement)}});
}

Status FindFlatBlocks(const HwSurface& map, const HwSurface& luma, const HwSurface& strength,
                      const programs::PlanePart& part) {
    return RunOn(Shader::FindFlatBlocks, {{&map, true}, {&strength}},
                 {.groups = {(part.Width() + 223) / 224, (part.Height() + 223) / 224 * 4},
                  .part = part,
                  .numbers = {static_cast<float>(FlatMapPitch(luma.width * luma.bytesPerElement))},
                  .image = &luma});
}

Status SmoothFlatBlocks(const HwSurface& smoothMap, const HwSurface& map, const programs::PlanePart& part,
                        uint32_t mapPitch) {
    return RunOn(Shader::SmoothFlatBlocks, {{&map}, {&smoothMap, true}},
                 {.groups = {(part.Width() + 223) / 224, (part.Height() + 51) / 52},
                  .part = part,
                  .numbers = {static_cast<float>(mapPitch)}});
}

Status DrawSmoothAreas(const HwSurface& target, const HwSurface& luma, const HwSurface& map,
                       const HwSurface& noise, const HwSurface& strength, const programs::PlanePart& part,
                       uint32_t mapPitch) {
    return RunOn(Shader::DrawSmoothAreas, {{&map}, {&noise}, {&strength}, {&target, true}},
                 {.groups = GroupsFor(Shader::DrawSmoothAreas, part.Width(), part.Height(), {4, 4}),
                  .part = part,
                  .numbers = {static_cast<float>(mapPitch)},
                  .image = &luma});
}

Status FindFlatChroma(const HwSurface& map, const HwSurface& chroma) {
    const programs::PlanePart part = WholePlanePart(chroma);
    return RunOn(Shader::FindFlatChroma, {{&map, true}},
                 {.groups = GroupsFor(Shader::FindFlatChroma, part.right, part.bottom, {16, 4}),
                  .part = part,
                  .numbers = {static_cast<float>(FlatMapPitch(part.right))},
                  .image = &chroma});
}

Status DrawSmoothChroma(const HwSurface& target, const HwSurface& chroma, const HwSurface& map,
                        const HwSurface& noise, uint32_t mapPitch, float strength) {
    const programs::PlanePart part = WholePlanePart(chroma, target);
    return RunOn(Shader::DrawSmoothChroma, {{&map}, {&noise}, {&target, true}},
                 {.groups = GroupsFor(Shader::DrawSmoothChroma, part.right, part.bottom, {8, 4}),
                  .part = part,
                  .numbers = {static_cast<float>(mapPitch), strength},
                  .image = &chroma});
}

Status WeakenForDrawings(const HwSurface& counts, const HwSurface& strength, const HwSurface& history,
                         float wanted) {
    return RunOn(Shader::WeakenForDrawings, {{&counts, true}, {&strength, true}, {&history, true}},
                 {.numbers = {wanted}});
}

Status FindEdges(const HwSurface& edges, const HwSurface& halfEdges, const HwSurface& luma,
                 const programs::PlanePart& part, float threshold) {
    return RunOn(
        Shader::FindEdges, {{&luma}, {&edges, true}, {&halfEdges, true}},
        {.groups = OverlappingGroups(part.right, part.bottom, 62), .part = part, .numbers = {threshold}});
}

Status SpreadEdges(const HwSurface& spread, const HwSurface& halfEdges, const programs::PlanePart& part) {
    const programs::PlanePart half{
        .right = (part.right + 1) / 2, .bottom = (part.bottom + 1) / 2, .targetPitch = part.targetPitch / 2};
    return RunOn(Shader::SpreadEdges, {{&halfEdges}, {&spread, true}},
                 {.groups = GroupsFor(Shader::SpreadEdges, half.right, half.bottom, {4, 1}), .part = half});
}

Status FindTexture(const HwSurface& texture, const HwSurface& statistics, const HwSurface& edges,
                   const programs::PlanePart& part) {
    // The steps of texture; then the largest share of noise, what it is multiplied by, and how far edges
    // ring.
    constexpr std::array<float, 8> kNumbers{7, 35, 1, 8, 4};
    return RunOn(Shader::FindTexture, {{&edges}, {&texture, true}, {&statistics, true}},
                 {.groups = GroupsFor(Shader::FindTexture, part.Width(), part.Height(), {8, 8}),
                  .part = part,
                  .numbers = kNumbers});
}

Status FindNoisyPixels(const HwSurface& noisy, const HwSurface& statistics, const HwSurface& edges,
                       const HwSurface& spread, const HwSurface& texture, const programs::PlanePart& part,
                       float threshold) {
    return RunOn(
        Shader::FindNoisyPixels, {{&edges}, {&spread}, {&noisy, true}, {&texture}, {&statistics, true}},
        {.groups = OverlappingGroups(part.right, part.bottom, 60), .part = part, .numbers = {threshold}});
}

Status AverageNoise(const HwSurface& target, const HwSurface& source, const HwSurface& noisy,
                    uint32_t noisyPitch, const HwSurface& weights, const programs::PlanePart& part,
                    float gain) {
    return RunOn(Shader::AverageNoise, {{&source}, {&noisy}, {&weights}, {&target, true}},
                 {.groups = OverlappingGroups(part.Width(), part.Height(), 62),
                  .part = part,
                  .numbers = {gain, static_cast<float>(noisyPitch)}});
}

Status KeepSpectrumFactors(GpuDevice& device, OwnedSurface& factors) {
    if (factors) return Status::Ok;
    const std::vector<std::complex<float>> values = SpectrumFactors();
    const std::span<const std::byte> bytes = std::as_bytes(std::span(values));
    Status status = CreateSurface(device, factors, static_cast<uint32_t>(bytes.size()), 1, SurfaceFormat::X8,
                                  {.heapType = HeapType::Dynamic});
    if (status != Status::Ok) return status;
    status = WriteBytes(*factors, bytes);
    if (status != Status::Ok) factors.reset();
    return status;
}

Status TakeSpectrumSamples(const HwSurface& samples, const HwSurface& luma, const programs::PlanePart& part) {
    return RunOn(Shader::TakeSamples, {{&luma}, {&samples, true}}, {.groups = {4, 16}, .part = part});
}

Status FindSpectra(const HwSurface& spectra, const HwSurface& samples, const HwSurface& factors) {
    return RunOn(Shader::FindSpectra, {{&samples}, {&spectra, true}, {&factors}}, {.groups = {128, 1}});
}

Status FindMeanPower(const HwSurface& power, const HwSurface& spectra) {
    return RunOn(Shader::FindMeanPower, {{&spectra}, {&power, true}}, {.groups = {128, 1}});
}

}  // namespace mmd
