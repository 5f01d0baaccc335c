#include <array>
#include <bit>
#include <cstddef>
#include <cstring>
#include <optional>

#include "services/bytes.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/features/hdr/hdr_steps.h"
#include "videoproc/jobs/job_lists.h"
#include "videoproc/jobs/job_room.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// Metadata as tools hand them over.
struct HdrRecord {
    std::array<float, 8> primaries;  ///< x and y of red, green, blue and white
    float most;
    float least;
    std::array<uint32_t, 4> unused;

    explicit operator HdrMetadata() const {
        const auto place = [this](size_t i) {
            return ColorPrimaries::Place{primaries[2 * i], primaries[2 * i + 1]};
        };
        return {{place(0), place(1), place(2), place(3)}, {least, most}};
    }
};
static_assert(sizeof(HdrRecord) == 56);

/// How tools describe colours: whether they do, matrix, range and curve.
using ColorWords = std::array<uint32_t, 4>;

struct FilterWords {
    uint32_t size;
    uint32_t fitsColors;
    uint32_t curve;  ///< of the source
    uint32_t keepsTones;
    HdrRecord display;
    HdrRecord stream;
    SurfaceRect from;
    SurfaceRect to;
    const ColorWords* source;
    const ColorWords* target;
};
static_assert(sizeof(FilterWords) == 176);

std::optional<PictureColors> ReadColors(const ColorWords* words) {
    if (!words) return {};
    ColorWords copy;
    std::memcpy(copy.data(), words, sizeof(copy));
    const auto [isTold, matrix, range, curve] = copy;
    if (matrix > static_cast<uint32_t>(PictureColors::Matrix::Bt2020) ||
        curve > static_cast<uint32_t>(programs::LightCurve::Hlg))
        return {};
    return PictureColors{static_cast<PictureColors::Matrix>(matrix), range == 1,
                         static_cast<programs::LightCurve>(curve)};
}

/// From the first surface to the second one.
Status FilterLight(const Job& job) {
    FilterWords words;
    ReadRecord(std::as_bytes(job.words), words);
    if (words.size != sizeof(words)) return Status::Failed;  // then these are no addresses either
    if (!LiesIn(job[1], words.to)) return Status::Failed;
    const auto source = ReadColors(words.source), target = ReadColors(words.target);
    if (!source || !target || IsTwoPlane420(job[1].GetFormat()) == (job.id == KernelJob::FilterVideoToRgb))
        return Status::Failed;
    return HdrCombinedFilter(job.device)
        .Run({.target = &job[1],
              .source = &job[0],
              .to = words.to,
              .from = words.from,
              .sourceColors = *source,
              .targetColors = *target,
              .stream = HdrMetadata(words.stream),
              .display = HdrMetadata(words.display),
              .fitsColors = words.fitsColors != 0,
              .keepsTones = words.keepsTones != 0});
}

struct ToneWords {
    uint32_t colorsOnly;
    std::array<uint32_t, sizeof(HdrRecord) / sizeof(uint32_t)> display;
    std::array<uint32_t, sizeof(HdrRecord) / sizeof(uint32_t)> stream;
};
static_assert(sizeof(ToneWords) == 116);

/// From light in the first surface to the second one.
Status MapTones(const Job& job) {
    ToneWords words;
    ReadRecord(std::as_bytes(job.words), words);
    const SurfaceFormat format = job[1].GetFormat();
    const auto curve = format == SurfaceFormat::R16G16B16A16F ? programs::LightCurve::Linear
                       : format == SurfaceFormat::RGB2101010  ? programs::LightCurve::Pq
                                                              : programs::LightCurve::Usual;
    return HdrDynamicToneMapper(job.device)
        .RunToneMapping({.target = &job[1],
                         .source = &job[0],
                         .to = WholeRect(job[1]),
                         .from = WholeRect(job[0]),
                         .sourceColors = {PictureColors::Matrix::Bt2020},
                         .targetColors = {PictureColors::Matrix::Bt709, false, curve},
                         .stream = HdrMetadata(std::bit_cast<HdrRecord>(words.stream)),
                         .display = HdrMetadata(std::bit_cast<HdrRecord>(words.display)),
                         .keepsTones = words.colorsOnly != 0});
}

/// Makes light of the second surface.
Status ToLight(const Job& job) {
    constexpr size_t kCurve = 10, kFactor = 11;
    const uint32_t told = job.words[kCurve];
    if (!LiesIn(job[0], job.WholeNumberRect(4))) return Status::Failed;
    const auto curve = static_cast<programs::LightCurve>(told == 1 || told == 2 ? told : 0);
    return HdrToRgbF16Converter(job.device)
        .Run({.target = &job[0],
              .source = &job[1],
              .to = job.WholeNumberRect(4),
              .from = job.WholeNumberRect(0),
              .colors = {PictureColors::Matrix::Bt2020, true, curve},
              .controls = ColorsOf(job.device, {.usesUserColors = true}),
              .factor = static_cast<float>(static_cast<int32_t>(job.words[kFactor]))});
}

constexpr uint16_t kFilterWords = sizeof(FilterWords) / sizeof(uint32_t);

constexpr JobRow kHdrRows[] = {
    {KernelJob::MapTones, JobCondition::None, 2, sizeof(ToneWords) / sizeof(uint32_t), MapTones},
    {KernelJob::ToLight, JobCondition::None, 2, 12, ToLight, {.places = JobPlaces::WholeNumbers}},
    {KernelJob::FilterVideoToRgb, JobCondition::None, 2, kFilterWords, FilterLight},
    {KernelJob::FilterVideoToYuv, JobCondition::None, 2, kFilterWords, FilterLight},
    {KernelJob::FilterFloatsToYuv, JobCondition::None, 2, kFilterWords, FilterLight},
    {KernelJob::FilterTenBitsToYuv, JobCondition::None, 2, kFilterWords, FilterLight},
};

}  // namespace

const std::span<const JobRow> kHdrJobs = kHdrRows;

}  // namespace mmd
