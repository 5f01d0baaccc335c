#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/video_surface.h"
#include "videoproc/common/readback.h"

namespace mmd {

class FeatureSettings;

/// The part of a picture inside black bars: its first and last column and row.
struct ActiveArea {
    int32_t left = 0, right = 0;
    int32_t top = 0, bottom = 0;

    bool operator==(const ActiveArea&) const = default;
};

/// What is known of a picture's black bars.
struct BlackBars {
    ActiveArea active{};  ///< without bars, the whole picture
    bool exist = false;   ///< bars of about the same width lie on opposite sides
};

/// The first and the last line, row or column, between the bars of one direction.
struct BarEdges {
    int32_t first = 0;
    int32_t last = 0;
    bool areFound = false;  ///< false: no bar was found, and these are the ends of the picture
};
/// Finds the edges by what `MarkLines` writes, a byte for each line.
BarEdges FindBarEdges(std::span<const uint8_t> marks);

// Their shaders take 8 rows, 16 columns or 16 marks at once. If fewer are left at the end, they are left out,
// as the shader would write past the end of the list, into the next one.

/// Measures the luma of each row, into four lists: means, variances, sums of squares and sums.
Status MeasureRows(GpuDevice& device, const HwSurface& lines, const HwSurface& luma);
/// Lists the means, then the variances of `count` columns. Those past the picture count as its last one.
Status MeasureColumns(GpuDevice& device, const HwSurface& lines, const HwSurface& luma, uint32_t count);
/// Marks the lines near which the dark ones end. A line is dark below the first two `limits`, its mean and
/// its variance. The other two are a further mean and variance; what shaders do with them isn't known.
Status MarkLines(GpuDevice& device, const HwSurface& marks, const HwSurface& lines, uint32_t count,
                 const std::array<uint32_t, 4>& limits);

/// Finds scene changes, by how much the mean and the standard deviation of luma change.
class ChangeMeter {
public:
    static constexpr uint32_t kMost = 1023;

    /// How much the picture differs from the more similar one of the last two: 0 to `kMost`.
    uint32_t Level() const { return level_; }
    void Add(uint32_t mean, uint32_t variance, const FeatureSettings& settings);
    void Restart() { *this = {}; }

private:
    struct Picture {
        int32_t mean = 0, deviation = 0;
    };

    std::array<Picture, 2> before_{};  ///< the last two, the newest first
    bool hasStarted_ = false;          ///< `before_` is valid
    uint32_t level_ = kMost;
};

/// Decides whether a video has black bars: these have to stay for long, lie on both sides, and leave a usual
/// aspect ratio between them. Dark scenes look like bars, but don't last.
class BarKeeper {
public:
    /// Takes the bars that were found in the next picture, and returns those that are sure. `brightness` is
    /// its mean luma.
    BlackBars Add(BlackBars found, uint32_t brightness, std::array<int32_t, 2> size,
                  const FeatureSettings& settings);
    void Restart() { *this = {}; }

private:
    static constexpr size_t kMostAveraged = 10, kMostWindow = 30;  ///< pictures, means
    static constexpr std::array<int32_t ActiveArea::*, 4> kEdges{&ActiveArea::left, &ActiveArea::right,
                                                                 &ActiveArea::top, &ActiveArea::bottom};

    void SmoothEdges(BlackBars& found, std::array<int32_t, 2> size, const FeatureSettings& settings);

    std::array<std::array<int32_t, kMostAveraged>, 4> found_{};  ///< the last pictures' edges, by `kEdges`
    std::array<std::array<float, kMostWindow>, 4> means_{};      ///< the last means of these
    uint32_t frames_ = 0;   ///< pictures that were added to both lists since the last bars vanished
    float confidence_ = 0;  ///< that there are bars, 0 to 1
    BlackBars sure_;        ///< the result for the last picture
};

/// Finds the black bars of a video, and how much it changes, in a small version of each picture.
class BorderDetector {
public:
    static constexpr uint32_t kMostWidth = 256, kMostHeight = 128;  ///< of the small version

    explicit BorderDetector(GpuDevice& device)
        : device_(device),
          rows_(device, 4 * kMostHeight * sizeof(uint32_t), HeapType::Upload),
          rowMarks_(device, kMostHeight, HeapType::Upload),
          columnMarks_(device, kMostWidth, HeapType::Upload) {}

    /// Starts measuring this picture, and takes the last one's results. `keepsBars`: only lasting bars count.
    Status Detect(const HwSurface& luma, const FeatureSettings& settings, bool keepsBars);

    bool HasBars() const { return bars_.exist; }   ///< on both sides
    bool HasAnyBar() const { return hasAnyBar_; }  ///< on any side
    const ActiveArea& GetActiveArea() const { return bars_.active; }
    uint32_t Change() const { return change_.Level(); }

private:
    Status Measure(const HwSurface& luma, const FeatureSettings& settings);
    void StartFor(int32_t width, int32_t height);
    bool AreBarsEven(const FeatureSettings& settings) const;

    GpuDevice& device_;
    ReadbackMemory rows_, rowMarks_, columnMarks_;  ///< from `MeasureRows` and `MarkLines`
    OwnedSurface columns_;                          ///< from `MeasureColumns`
    int32_t width_ = 0, height_ = 0;                ///< of the small picture
    BlackBars bars_;
    bool hasAnyBar_ = false;
    uint32_t brightness_ = 0;  ///< mean luma
    ChangeMeter change_;
    BarKeeper keeper_;
};

}  // namespace mmd
