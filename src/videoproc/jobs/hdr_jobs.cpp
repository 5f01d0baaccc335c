#include <array>
#include <cstddef>
#include <cstring>
#include <optional>

#include "mmd/video_jobs.h"
#include "services/bytes.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/hdr/hdr_steps.h"
#include "videoproc/jobs/job_checks.h"
#include "videoproc/jobs/job_lists.h"

// Jobs that convert HDR pictures: single steps of video processing that developers' tools run by number. For
// all but `ToLight`, the words are a record (`mmd/video_jobs.h`) that describes the video and the display.

namespace mmd {
namespace {

/// `primaries` are x and y in the CIE diagram of red, green, blue and white.
HdrMetadata MetadataOf(const JobLight& light) {
    const auto place = [&](size_t i) {
        return ColorPrimaries::Place{light.primaries[2 * i], light.primaries[2 * i + 1]};
    };
    return {{place(0), place(1), place(2), place(3)}, {light.least, light.most}};
}

/// Reads the colours that a tool describes in its memory. Empty if `words` is null, or has an unknown number.
std::optional<PictureColors> ReadColors(const JobColors* words) {
    if (!words) return {};
    JobColors copy;
    std::memcpy(copy.data(), words, sizeof(copy));
    const auto [isKnown, matrix, range, curve] = copy;  // `isKnown` isn't read: the colours always count
    if (matrix > static_cast<uint32_t>(PictureColors::Matrix::Bt2020) ||
        curve > static_cast<uint32_t>(programs::TransferFunction::Hlg))
        return {};
    return PictureColors{static_cast<PictureColors::Matrix>(matrix), /*isStudio=*/range == 1,
                         static_cast<programs::TransferFunction>(curve)};
}

/// Scales and converts the source, `job[0]`, to the colours and the brightness of a display, in `job[1]`.
/// Four jobs do the same: tools have one for each format, but the surfaces' own formats choose the kernel.
Status ConvertHdr(const Job& job) {
    JobLightWords words;
    ReadRecord(std::as_bytes(job.words), words);
    if (words.size != sizeof(words)) return Status::Failed;  // an unknown record: don't use its addresses
    const auto rectOf = [](const std::array<float, 4>& edges) {
        return SurfaceRect{edges[0], edges[1], edges[2], edges[3]};
    };
    if (!LiesIn(job[1], rectOf(words.to))) return Status::Failed;
    const auto source = ReadColors(words.source), target = ReadColors(words.target);
    if (!source || !target || IsTwoPlane420(job[1].GetFormat()) == (job.id == KernelJob::FilterVideoToRgb))
        return Status::Failed;
    return HdrCombinedFilter(job.device)
        .Run({.target = &job[1],
              .source = &job[0],
              .to = rectOf(words.to),
              .from = rectOf(words.from),
              .sourceColors = *source,
              .targetColors = *target,
              .stream = MetadataOf(words.film),
              .display = MetadataOf(words.display),
              .fitsColors = words.fitsColors != 0,
              .keepsTones = words.keepsTones != 0});
}

/// Tone-maps `job[0]`, which has linear light, to `job[1]`.
Status MapTones(const Job& job) {
    JobToneWords words;
    ReadRecord(std::as_bytes(job.words), words);
    const auto curve = job[1].GetFormat() == SurfaceFormat::R16G16B16A16F ? programs::TransferFunction::Linear
                                                                          : programs::TransferFunction::Sdr;
    return HdrDynamicToneMapper(job.device)
        .RunToneMapping({.target = &job[1],
                         .source = &job[0],
                         .to = WholeRect(job[1]),
                         .from = WholeRect(job[0]),
                         .sourceColors = {PictureColors::Matrix::Bt2020},
                         .targetColors = {PictureColors::Matrix::Bt709, /*isStudio=*/false, curve},
                         .stream = MetadataOf(words.film),
                         .display = MetadataOf(words.display),
                         .keepsTones = words.keepsTones != 0});
}

/// Converts `job[1]` to linear light in `job[0]`.
Status ToLight(const Job& job) {
    constexpr size_t kCurve = 10, kFactor = 11;  // words: transfer function, and factor for the result
    const uint32_t given = job.words[kCurve];    // 1: PQ, 2: linear; all others count as SDR
    if (!LiesIn(job[0], job.WholeNumberRect(4))) return Status::Failed;
    const auto curve = static_cast<programs::TransferFunction>(given == 1 || given == 2 ? given : 0);
    return HdrToRgbF16Converter(job.device)
        .Run({.target = &job[0],
              .source = &job[1],
              .to = job.WholeNumberRect(4),
              .from = job.WholeNumberRect(0),
              .sourceColors = {PictureColors::Matrix::Bt2020, /*isStudio=*/true, curve},
              .controls = ColorsOf(job.device, {.usesUserColors = true})},
             static_cast<float>(static_cast<int32_t>(job.words[kFactor])));
}

constexpr uint16_t kFilterWords = sizeof(JobLightWords) / sizeof(uint32_t);

constexpr JobRow kHdrRows[] = {
    // job, number of surfaces, of words, function, needs (`rects`: the words begin with two rectangles)
    {KernelJob::MapTones, 2, sizeof(JobToneWords) / sizeof(uint32_t), MapTones},
    {KernelJob::ToLight, 2, 12, ToLight, {.rects = JobRects::WholeNumbers}},  // the last word is `kFactor`
    {KernelJob::FilterVideoToRgb, 2, kFilterWords, ConvertHdr},
    {KernelJob::FilterVideoToYuv, 2, kFilterWords, ConvertHdr},
    {KernelJob::FilterFloatsToYuv, 2, kFilterWords, ConvertHdr},
    {KernelJob::FilterTenBitsToYuv, 2, kFilterWords, ConvertHdr},
};

}  // namespace

const std::span<const JobRow> kHdrJobs = kHdrRows;

}  // namespace mmd
