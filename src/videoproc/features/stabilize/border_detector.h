#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/common/readback.h"

namespace mmd {

class FeatureSettings;

/// The first and last column and row of a film that doesn't fill its picture.
struct ActiveArea {
    int32_t left = 0;
    int32_t right = 0;
    int32_t top = 0;
    int32_t bottom = 0;

    bool operator==(const ActiveArea&) const = default;
};

/// Where black bars end, as the GPU's marks on lines tell. Empty without a bar that ends there.
struct BarEdges {
    int32_t first = 0;
    int32_t last = 0;
    bool areFound = false;
};
BarEdges FindBarEdges(std::span<const uint8_t> marks);

// Programs take 8 rows together, or 16 columns, or 16 marks. What is left over stays as it is: more threads
// would write into the next list.

/// Means and variances of a picture's rows, sums of squares and of values, each in a list.
Status MeasureRows(GpuDevice& device, const HwSurface& lines, const HwSurface& luma);
/// Means and variances of so many columns. Those behind the picture are like its last one.
Status MeasureColumns(GpuDevice& device, const HwSurface& lines, const HwSurface& luma, uint32_t count);
/// Marks lines that belong to the film, and those before it. The limits are means and variances.
Status MarkLines(GpuDevice& device, const HwSurface& marks, const HwSurface& lines, uint32_t count,
                 const std::array<uint32_t, 4>& limits);

/// How much two pictures have in common, by their lumas' mean and deviation: 0 to 1023.
class ChangeMeter {
public:
    static constexpr uint32_t kMost = 1023;

    uint32_t Level() const { return level_; }
    void Add(uint32_t mean, uint32_t variance, const FeatureSettings& settings);
    void Restart() { *this = {}; }

private:
    struct Picture {
        int32_t mean = 0;
        int32_t deviation = 0;
    };

    std::array<Picture, 2> before_{};
    bool hasStarted_ = false;
    uint32_t level_ = kMost;
};

/// Bars that are there for long, lie on both sides and leave a usual film between them.
class BarKeeper {
public:
    /// Makes of what was found in a picture what is believed.
    void Add(ActiveArea& area, bool& hasBars, uint32_t brightness, std::array<int32_t, 2> size,
             const FeatureSettings& settings);
    void Restart() { *this = {}; }

private:
    static constexpr size_t kMostMeans = 10, kMostFrames = 30;
    static constexpr std::array<int32_t ActiveArea::*, 4> kEdges{&ActiveArea::left, &ActiveArea::right,
                                                                 &ActiveArea::top, &ActiveArea::bottom};

    void Steady(ActiveArea& area, bool& hasBars, std::array<int32_t, 2> size,
                const FeatureSettings& settings);

    std::array<std::array<int32_t, kMostMeans>, 4> found_{};
    std::array<std::array<float, kMostFrames>, 4> means_{};
    uint32_t frames_ = 0;
    uint32_t windowFrames_ = 0;
    float confidence_ = 0;
    ActiveArea active_;  ///< that is believed
    bool hasBars_ = false;
};

/// Finds black bars around a film, and cuts, in a small picture of it.
class BorderDetector {
public:
    static constexpr uint32_t kMostWidth = 256, kMostHeight = 128;

    explicit BorderDetector(GpuDevice& device)
        : device_(device),
          rows_(device, 4 * kMostHeight * sizeof(uint32_t), HeapType::Upload),
          rowMarks_(device, kMostHeight, HeapType::Upload),
          columnMarks_(device, kMostWidth, HeapType::Upload) {}

    /// `keepsBars`: only bars count that stay.
    Status Detect(const HwSurface& luma, const FeatureSettings& settings, bool keepsBars);

    bool HasBars() const { return hasBars_; }
    bool HasAnyBar() const { return hasAnyBar_; }
    const ActiveArea& GetActiveArea() const { return active_; }
    uint32_t Change() const { return change_.Level(); }

private:
    Status Measure(const HwSurface& luma, const FeatureSettings& settings);
    bool AreBarsEven(const FeatureSettings& settings) const;

    GpuDevice& device_;
    ReadbackMemory rows_, rowMarks_, columnMarks_;
    OwnedSurface columns_;
    int32_t width_ = 0, height_ = 0;
    ActiveArea active_;
    bool hasBars_ = false, hasAnyBar_ = false;
    uint32_t brightness_ = 0;
    ChangeMeter change_;
    BarKeeper keeper_;
};

}  // namespace mmd
