#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>
#include <optional>

#include "services/bytes.h"
#include "videoproc/features/hdr/hdr_combined_filter.h"
#include "videoproc/jobs/job_lists.h"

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
            return ColourPrimaries::Place{primaries[2 * i], primaries[2 * i + 1]};
        };
        return {{place(0), place(1), place(2), place(3)}, {least, most}};
    }
};
static_assert(sizeof(HdrRecord) == 56);

/// How tools describe colours: whether they do, matrix, range and curve.
using ColourWords = std::array<uint32_t, 4>;

struct FilterWords {
    uint32_t size;
    uint32_t fitsColours;
    uint32_t curve;  ///< of the source
    uint32_t keepsTones;
    HdrRecord display;
    HdrRecord stream;
    SurfaceRect from;
    SurfaceRect to;
    const ColourWords* source;
    const ColourWords* target;
};
static_assert(sizeof(FilterWords) == 176);

std::optional<PictureColours> ReadColours(const ColourWords* words) {
    if (!words) return {};
    ColourWords copy;
    std::memcpy(copy.data(), words, sizeof(copy));
    const auto [isTold, matrix, range, curve] = copy;
    if (matrix > static_cast<uint32_t>(PictureColours::Matrix::Bt2020) ||
        curve > static_cast<uint32_t>(programs::LightCurve::Hlg))
        return {};
    return PictureColours{static_cast<PictureColours::Matrix>(matrix), range == 1,
                          static_cast<programs::LightCurve>(curve)};
}

/// From the first surface to the second one.
Status FilterLight(const Job& job) {
    constexpr uint32_t kToRgb = 351;
    FilterWords words;
    ReadRecord(std::as_bytes(job.words), words);
    const auto source = ReadColours(words.source), target = ReadColours(words.target);
    if (words.size != sizeof(words) || !source || !target ||
        IsTwoPlane420(job[1].GetFormat()) == (job.id == kToRgb))
        return Status::Failed;
    return HdrCombinedFilter(job.device)
        .Run({.target = job[1],
              .source = job[0],
              .to = words.to,
              .from = words.from,
              .sourceColours = *source,
              .targetColours = *target,
              .stream = HdrMetadata(words.stream),
              .display = HdrMetadata(words.display),
              .fitsColours = words.fitsColours != 0,
              .keepsTones = words.keepsTones != 0});
}

constexpr uint16_t kFilterWords = sizeof(FilterWords) / sizeof(uint32_t);

constexpr JobRow kHdrRows[] = {
    {351, JobCondition::None, 2, kFilterWords, FilterLight},
    {352, JobCondition::None, 2, kFilterWords, FilterLight},
    {353, JobCondition::None, 2, kFilterWords, FilterLight},
    {354, JobCondition::None, 2, kFilterWords, FilterLight},
};

}  // namespace

const std::span<const JobRow> kHdrJobs = kHdrRows;

}  // namespace mmd
