#include "videoproc/features/stabilize/border_detector.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "gpu/instruments/perf_scope.h"
#include "programs/shaders/border_records.h"
#include "services/bytes.h"
#include "services/pooled_memory.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/compute_pass.h"

// The GPU measures mean and variance of each row and column of a small picture, and marks where dark ones
// end. The CPU reads that with the next picture, and only believes bars that stay.

namespace mmd {
namespace {

/// Returns how many lines after this one a black bar ends and the picture begins, 0 to 2, by the mark that a
/// shader has written for this line (`MarkLines`). 3: an unknown mark; -1: no mark, so the bar goes on.
int32_t LinesToPicture(uint8_t mark) { return mark == 0 ? -1 : std::min(std::countr_zero(mark), 3); }

}  // namespace

/// Goes from both ends of the picture to its middle, up to the first line that is marked as the end of a bar.
BarEdges FindBarEdges(std::span<const uint8_t> marks) {
    const auto last = static_cast<int32_t>(marks.size()) - 1, half = static_cast<int32_t>(marks.size() / 2);
    BarEdges edges{0, last};
    // Moves `edge` from an edge of the picture to the end of the bar there. Returns whether one was found.
    const auto find = [&](int32_t& edge, int32_t step) {
        constexpr int32_t kFarthest = 2;
        const int32_t first = edge;
        for (int32_t i = first; (half - i) * step > 0; i += step) {
            const int32_t distance = LinesToPicture(marks[static_cast<size_t>(i)]);
            if (distance < 0) continue;
            if (distance > kFarthest) return false;
            edge = i + step * distance;
            // At the picture's edge, a mark for the line itself is a bar of no width.
            return distance != 0 || i == first;
        }
        return false;
    };
    const bool hasFirst = find(edges.first, 1), hasLast = find(edges.last, -1);
    edges.areFound = hasFirst || hasLast;
    return edges.areFound ? edges : BarEdges{0, last};
}

/// Compares a picture with the last two. Dark pictures without contrast always count as changed.
void ChangeMeter::Add(uint32_t mean, uint32_t variance, const FeatureSettings& settings) {
    const Picture now{static_cast<int32_t>(mean),
                      static_cast<int32_t>(std::sqrt(static_cast<float>(variance)))};
    const auto meanWeight = static_cast<int32_t>(settings.TweakOr("ShakeMeanWeight", 7.0f));
    const auto deviationWeight = static_cast<int32_t>(settings.TweakOr("ShakeDeviationWeight", 15.0f));
    const bool takesLarger = settings.TweakOr("ShakeLargerChange", 1.0f) > 0;
    // A difference of one is noise.
    const auto compare = [&](const Picture& other) {
        const int32_t means = (std::abs(now.mean - other.mean) - 1) * meanWeight;
        const int32_t deviations = (std::abs(now.deviation - other.deviation) - 1) * deviationWeight;
        const int32_t change = takesLarger ? std::max(means, deviations) : means + deviations;
        return static_cast<uint32_t>(std::clamp(change, 0, static_cast<int32_t>(kMost)));
    };
    level_ = hasStarted_ ? std::min(compare(before_[0]), compare(before_[1])) : kMost;
    if (mean < static_cast<uint32_t>(settings.TweakOr("ShakeDark", 32.0f)) &&
        variance < static_cast<uint32_t>(settings.TweakOr("ShakeFlat", 70.0f)))
        level_ = kMost;
    before_[1] = hasStarted_ ? before_[0] : now;
    before_[0] = now;
    hasStarted_ = true;
}

/// Steadies the edges in three steps. Each edge becomes its mean over the last pictures; then the innermost
/// of its last means, moved by 1 % towards the newest one; then opposite bars both get the width of the wider
/// one. If they leave less than 70 % of the picture, these aren't bars.
void BarKeeper::SmoothEdges(BlackBars& found, std::array<int32_t, 2> size, const FeatureSettings& settings) {
    constexpr float kLeastActive = 0.7f;
    const uint32_t means =
        std::clamp(settings.TweakOr("BarMeans", uint32_t{kMostAveraged}), 1u, uint32_t{kMostAveraged});
    const uint32_t window =
        std::clamp(settings.TweakOr("BarFrames", uint32_t{kMostWindow}), 1u, uint32_t{kMostWindow});
    const float speed = settings.TweakOr("BarSpeed", 0.01f);
    const uint32_t averaged = std::min(frames_ + 1, means), windowed = std::min(frames_ + 1, window);
    ActiveArea& area = found.active;
    for (size_t i = 0; i < kEdges.size(); ++i) {
        found_[i][frames_ % means] = area.*kEdges[i];
        const float now =
            static_cast<float>(std::accumulate(found_[i].begin(), found_[i].begin() + averaged, 0)) /
            static_cast<float>(averaged);
        means_[i][frames_ % window] = now;
        const bool isFirst = kEdges[i] == &ActiveArea::left || kEdges[i] == &ActiveArea::top;
        const std::span kept = std::span(means_[i]).first(windowed);
        const float edge =
            isFirst ? std::trunc(std::ranges::max(kept) + 0.5f) : std::trunc(std::ranges::min(kept));
        area.*kEdges[i] = static_cast<int32_t>((now + (isFirst ? 0.5f : 0) - edge) * speed + edge);
    }
    ++frames_;
    const auto& [width, height] = size;
    const int32_t across = std::max(area.left, width - 1 - area.right);
    const int32_t down = std::max(area.top, height - 1 - area.bottom);
    area = {across, width - 1 - across, down, height - 1 - down};
    if (static_cast<float>(area.right + 1 - area.left) < kLeastActive * static_cast<float>(width) ||
        static_cast<float>(area.bottom + 1 - area.top) < kLeastActive * static_cast<float>(height))
        found.exist = false;
}

/// Updates the confidence that there are bars, only by bright pictures, as dark scenes look like bars. It has
/// to be higher for bars to begin (0.8) than for them to stay (0.5).
BlackBars BarKeeper::Add(BlackBars found, uint32_t brightness, std::array<int32_t, 2> size,
                         const FeatureSettings& settings) {
    constexpr std::array kRatios{1.3333334f, 1.7777778f, 1.85f, 2.3333333f};  // 4:3, 16:9, cinema and 21:9
    constexpr float kLeastMatch = 0.93f;                                      // up to 7 % off
    const ActiveArea whole{0, size[0] - 1, 0, size[1] - 1}, &area = found.active;
    const bool isBright = brightness > settings.TweakOr("BarBrightness", 60u);
    if (isBright && found.exist) SmoothEdges(found, size, settings);
    if (isBright) {
        const float downToAcross = static_cast<float>(area.bottom - area.top + 1) /
                                   static_cast<float>(std::max(area.right - area.left + 1, 1));
        found.exist = found.exist && std::ranges::any_of(kRatios, [&](float usual) {
                          const float match = downToAcross * usual;
                          return match >= kLeastMatch && match <= 1 / kLeastMatch;
                      });
        confidence_ += ((found.exist ? 1.0f : 0.0f) - confidence_) * settings.TweakOr("BarTrust", 0.02f);
    }
    if (!sure_.exist) {
        sure_.exist = confidence_ >= settings.TweakOr("BarEnter", 0.8f);
        sure_.active = sure_.exist ? area : whole;
    } else if (confidence_ < settings.TweakOr("BarLeave", 0.5f)) {
        sure_ = {whole, false};
        frames_ = 0;
    } else if (isBright && found.exist) {
        sure_.active = area;
    }
    return sure_;
}

/// Lists the means of all rows, then their variances, their sums of squares, and their sums.
Status MeasureRows(GpuDevice& device, const HwSurface& lines, const HwSurface& luma) {
    const uint32_t width = luma.GetWidthInFormat(HwFormat::R8), height = luma.height;
    return ComputePass(device, Shader::MeasureRows)
        .Constants(records::MeasureLines{.picture = {width, height}, .length = width})
        .Image(luma, IntegerImage(HwFormat::R32G32B32A32))
        .Writes(lines, /*elementBytes=*/16)
        .Run({1, height / 8}, {8, 8});
}

/// Lists the means of `count` columns, then their variances.
Status MeasureColumns(GpuDevice& device, const HwSurface& lines, const HwSurface& luma, uint32_t count) {
    const uint32_t height = luma.height;
    return ComputePass(device, Shader::MeasureColumns)
        .Constants(records::MeasureLines{.picture = {count, height}, .length = height})
        .Image(luma, IntegerImage(HwFormat::R32G32B32A32))
        .Writes(lines, /*elementBytes=*/16)
        .ReportsOneDimension()
        .Run({count / 16, 1}, {32, 1});
}

/// Marks lines that aren't dark, and the last two of a black bar, for `FindBarEdges`. The shader has to be
/// told groups of 4 threads, which mark 4 lines each, but 64 have to run.
Status MarkLines(GpuDevice& device, const HwSurface& marks, const HwSurface& lines, uint32_t count,
                 const std::array<uint32_t, 4>& limits) {
    return ComputePass(device, Shader::FindDarkLines)
        .Constants(records::FindDarkLines{
            .lines = count, .dark = limits[0], .flat = limits[1], .black = limits[2], .noisy = limits[3]})
        .Writes(marks, /*elementBytes=*/16)
        .Reads(lines)
        .ReportsOneDimension()
        .ReportsGroupSize({4, 1})
        .Run({count / 16, 1}, {64, 1});
}

/// Starts the GPU's work: measures all rows and columns, and marks where black bars end.
Status BorderDetector::Measure(const HwSurface& luma, const FeatureSettings& settings) {
    const bool isProtected = luma.IsProtected();
    HwSurface *const rows = rows_.Target(isProtected), *const rowMarks = rowMarks_.Target(isProtected),
                     *const columnMarks = columnMarks_.Target(isProtected);
    if (!rows || !rowMarks || !columnMarks) return Status::Failed;
    constexpr uint32_t kColumns = 16;  // that shaders take together
    const auto width = static_cast<uint32_t>(AlignUp(static_cast<uint32_t>(width_), kColumns)),
               height = static_cast<uint32_t>(height_);
    Status status = EnsureSurface(device_, columns_, 2 * width, 1, SurfaceFormat::XRGB8888,
                                  WorkspaceRequest(isProtected));
    if (status != Status::Ok) return status;
    const HwSurface& columns = *columns_->MainPlane();
    status = MeasureRows(device_, *rows, luma);
    if (status == Status::Ok) status = MeasureColumns(device_, columns, luma, width);
    const auto limit = [&](std::string_view name, float usual) {
        return static_cast<uint32_t>(settings.TweakOr(name, usual));
    };
    const std::array limits{limit("BarDark", 35), limit("BarFlat", 70), limit("BarBlack", 16),
                            limit("BarNoise", 70)};
    if (status == Status::Ok) status = MarkLines(device_, *rowMarks, *rows, height, limits);
    return status == Status::Ok ? MarkLines(device_, *columnMarks, columns, width, limits) : status;
}

/// Whether opposite bars are nearly equally wide. Others are dark parts, as are up to two columns that only
/// lie at the right.
bool BorderDetector::AreBarsEven(const FeatureSettings& settings) const {
    const float percent = settings.TweakOr("BarEvenness", 6.0f);
    const auto isEven = [&](int32_t first, int32_t last, int32_t size) {
        return std::abs(size - 1 - last - first) <
               std::abs(static_cast<int32_t>(static_cast<float>(size) * percent / 100));
    };
    const auto& [left, right, top, bottom] = bars_.active;
    const bool isSliver = left == 0 && top == 0 && bottom == height_ - 1 && right >= width_ - 3;
    return !isSliver && isEven(left, right, width_) && isEven(top, bottom, height_);
}

/// Forgets the video so far, which had another size.
void BorderDetector::StartFor(int32_t width, int32_t height) {
    width_ = width;
    height_ = height;
    bars_ = {.active = {0, width - 1, 0, height - 1}};
    hasAnyBar_ = false;
    for (ReadbackMemory* const memory : {&rows_, &rowMarks_, &columnMarks_}) memory->Reset();
    change_.Restart();
    keeper_.Restart();
}

/// Starts measuring this picture, and finds bars and scene changes by what was measured of the last one.
Status BorderDetector::Detect(const HwSurface& luma, const FeatureSettings& settings, bool keepsBars) {
    const PerfScope section(device_, perf_section::kFindBorders);
    const auto width = static_cast<int32_t>(luma.GetWidthInFormat(HwFormat::R8)),
               height = static_cast<int32_t>(luma.height);
    if (width > static_cast<int32_t>(kMostWidth) || height > static_cast<int32_t>(kMostHeight))
        return Status::Failed;
    if (width != width_ || height != height_) StartFor(width, height);
    Status status = Measure(luma, settings);
    if (status != Status::Ok) return status;
    // Reads the measurement of the picture before, as the GPU may still work on this one.
    PooledVector<uint8_t> rowMarks(static_cast<size_t>(height)), columnMarks(static_cast<size_t>(width));
    PooledVector<uint32_t> rows(4 * static_cast<size_t>(height));
    const bool hasRows = rowMarks_.Next(std::as_writable_bytes(std::span(rowMarks))) == Status::Ok;
    const bool hasColumns = columnMarks_.Next(std::as_writable_bytes(std::span(columnMarks))) == Status::Ok;
    const bool hasSums = rows_.Next(std::as_writable_bytes(std::span(rows))) == Status::Ok;
    if (!hasRows || !hasColumns || !hasSums) return Status::Ok;  // the last result stays

    const BarEdges down = FindBarEdges(rowMarks), across = FindBarEdges(columnMarks);
    bars_.active = {across.first, across.last, down.first, down.last};
    hasAnyBar_ = down.areFound || across.areFound;
    bars_.exist = hasAnyBar_ && AreBarsEven(settings);

    // The mean and the variance of luma, from the sums of all rows.
    const std::span lines(rows);
    constexpr size_t kSquares = 2, kSums = 3;  // indices of lists that `MeasureRows` writes
    const auto sum = [&](size_t index) {
        const std::span part =
            lines.subspan(index * static_cast<size_t>(height), static_cast<size_t>(height));
        return std::accumulate(part.begin(), part.end(), 0.0);
    };
    const double pixels = static_cast<double>(width) * height, mean = sum(kSums) / pixels;
    brightness_ = static_cast<uint32_t>(mean);
    // Half of the pixels are added to round the mean of the squares.
    const double variance = std::max((std::trunc(pixels / 2) + sum(kSquares)) / pixels - mean * mean, 0.0);
    change_.Add(brightness_, static_cast<uint32_t>(variance), settings);
    if (!keepsBars) return status;  // else only lasting bars count
    const PerfScope keeping(device_, perf_section::kKeepBars);
    bars_ = keeper_.Add(bars_, brightness_, {width, height}, settings);
    return status;
}

}  // namespace mmd
