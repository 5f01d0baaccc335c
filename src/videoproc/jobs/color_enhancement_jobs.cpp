#include "gpu/surface_lock.h"
#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/jobs/job_checks.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/plane_part.h"

// Jobs that change colours, correct chroma at edges, and change gamma. A job is a single step that
// developers' tools run by number, to see what a GPU program does, with surfaces and words (arguments).

namespace mmd {
namespace {

/// Counts hues, saturations and lumas. Surfaces: counts, picture.
Status CountColorJob(const Job& job) {
    const HwSurface& chroma = job.Plane(1, 1);
    return CountColors(job.Plane(0), job.Plane(1), chroma, WholePlanePart(chroma));
}

/// Makes histograms of the counts of `CountColorJob`. Surfaces: histograms, counts. Word: their divisor.
Status PackCountsJob(const Job& job) { return PackColorCounts(job.Plane(0), job.Plane(1), job.words[0]); }

/// Learns the colours of skin. Surfaces: histograms; then what it updates: hues, smooth hues, saturations,
/// best hue, best saturation, scale of luma. The word is the divisor of `PackCountsJob`.
Status SkinJob(const Job& job) {
    return LearnSkin(job.Plane(0),
                     {job.Plane(1), job.Plane(2), job.Plane(3), job.Plane(4), job.Plane(5), job.Plane(6)},
                     job.words[0]);
}

/// Finds skin colours. Surfaces: table, histograms, scale of luma, best hue, best saturation. Word: strength.
Status FindSkinJob(const Job& job) {
    constexpr uint32_t kShades = 256;  // of U and of V
    const HwSurface& table = job.Plane(0);
    // The table has two bytes for each U in each of its rows, which have the pitch of the surface.
    if (!HoldsBytes(table, table.pitch * table.bytesPerElement, 2 * kShades, kShades)) return Status::Failed;
    return FindSkinColors(table, job.Plane(1), job.Plane(3), job.Plane(4), job.Plane(2), /*scale=*/1,
                          job.Number(0));
}

/// Changes colours by tables. Surfaces: target, source, the tables of skin, new colours, weights and sectors
/// of hue, and a `programs::ColorSector`, which says what counts as white and how it changes.
Status ChangeColorJob(const Job& job) {
    const HwSurface &to = job.Plane(0, 1), &from = job.Plane(1, 1);
    ColorChange change{.knowsSkin = true, .usesTables = true, .stretchesWhite = true};
    if (const Status status = ReadBytes(job[6], std::as_writable_bytes(std::span(&change.white, 1)));
        status != Status::Ok)
        return status;
    return ChangeColors({&job.Plane(0), &to}, {&job.Plane(1), &from},
                        {job.Plane(3), job.Plane(2), job.Plane(4), job.Plane(5)}, WholePlanePart(from, to),
                        change);
}

/// Makes two tables for `ChangeColorJob` from the third. Surfaces: new colours, weights; sectors (read).
Status SectorsJob(const Job& job) { return MakeSectorTables(job.Plane(0), job.Plane(1), job.Plane(2)); }

/// Makes chroma follow the edges of luma. Surfaces: source, target. The word is the strength, 0 to 10.
Status CorrectChromaJob(const Job& job) {
    const HwSurface &from = job.Plane(0, 1), &to = job.Plane(1, 1);
    return CorrectChroma(to, job.Plane(0), from, WholePlanePart(from, to), job.words[0]);
}

/// Changes gamma. Surfaces: luma, chroma, matrix to RGB, matrix back, new luma, new chroma. Last word: gamma.
Status GammaJob(const Job& job) {
    const HwSurface& luma = job.Plane(0);
    const auto holdsChroma = [&](size_t i) {
        const HwSurface& chroma = job.Plane(i);
        return HoldsBytes(chroma, chroma.pitch * chroma.bytesPerElement, luma.width * luma.bytesPerElement,
                          (luma.height + 1) / 2);
    };
    if (!holdsChroma(1) || !holdsChroma(5)) return Status::Failed;
    KernelLaunch launch(job.device, KernelName::Gamma);
    const auto image = [&](size_t i) {
        launch.Image(job.Plane(i), compute::ChannelOrder::R, compute::ChannelType::UnsignedInt32);
    };
    image(0);
    image(1);
    launch.Buffer(job.Plane(2)).Buffer(job.Plane(3)).Set(job.Number(4));
    image(4);
    image(5);
    return launch.Run(luma.GetWidthInFormat(HwFormat::R32), (luma.height + 1) / 2, 8, 2);
}

using Memory = std::array<JobNeeds::Memory, 4>;
constexpr Memory kChangeMemory{{{2, kColors}, {3, kColors}, {4, 2 * kColors}, {5, kSectors}}},
    kSectorMemory{{{0, kColors}, {1, 2 * kColors}, {2, kSectors}}};
constexpr JobRow kColorEnhancementRows[] = {
    // job, number of surfaces, of words, function, needs (`chroma`: bit per surface; `memory`: surface, size)
    {Shader::CountColors, 2, 0, CountColorJob, {.chroma = 0b10, .memory = {{{0, 3 * kTable}}}}},
    {Shader::PackColorCounts, 2, 1, PackCountsJob, {.memory = {{{0, kTable}, {1, 3 * kTable}}}}},
    {Shader::LearnSkin, 7, 1, SkinJob, {.memory = {{{0, kTable}, {1, kTable}, {2, kTable}, {3, kTable}}}}},
    {Shader::FindSkinColors, 5, 1, FindSkinJob, {.memory = {{{0, kColors}, {1, kTable}}}}},
    {Shader::ChangeColors, 7, 0, ChangeColorJob, {.chroma = 0b11, .memory = kChangeMemory}},
    {Shader::MakeSectorTables, 3, 0, SectorsJob, {.memory = kSectorMemory}},
    {Shader::CorrectChroma, 2, 1, CorrectChromaJob, {.chroma = 0b11}},
    {KernelJob::ChangeGamma, 6, 5, GammaJob},
};

}  // namespace

const std::span<const JobRow> kColorEnhancementJobs = kColorEnhancementRows;

}  // namespace mmd
