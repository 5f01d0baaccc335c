#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "kernels/library/kernel_set.h"
#include "services/status.h"

namespace mmd {

inline constexpr uint32_t kVectorBlock = 8;  ///< pixels to each side of the blocks that have a vector each

/// The motion of a picture's blocks.
struct MotionField {
    /// Two signed 16-bit values for each block, across and down. In the finest field they count half pixels.
    OwnedSurface vectors;
    OwnedSurface differences;  ///< 32 bits for each: how much a block differs from where its vector leads
};

// The kernels of a search. Pictures are luma planes; vectors lead from `first` to `second`.

struct VectorPlanes {  // of the surfaces in a `MotionField`
    const HwSurface& vectors;
    const HwSurface& differences;
};
struct VectorRefinement {
    const HwSurface &first, &second;
    VectorPlanes from;  ///< of blocks twice as large
    VectorPlanes to;    ///< gets the refined vectors
    /// Multiplies the vectors: 2 turns whole pixels into half ones. Empty for kernels without this argument.
    std::optional<uint32_t> gain{};
    const SurfaceRect* area = nullptr;  ///< limits the work to a part of the picture; null for all of it
};

Status HalvePicture(GpuDevice& device, const HwSurface& target, const HwSurface& source);
/// Searches the blocks of `first` in `second`, without any prediction.
Status SearchBlocks(GpuDevice& device, const HwSurface& first, const HwSurface& second,
                    const VectorPlanes& field);
/// Searches with predictions: from the coarser level, the other direction, and the pictures before.
struct InformedSearch {
    const HwSurface &first, &second;
    VectorPlanes field;                   ///< gets the result
    const HwSurface &reverse, &coarser;   ///< vectors of the other direction, and of the coarser level
    const HwSurface &last, &lastReverse;  ///< vectors of the picture before, in both directions
    bool leadsToNewer;                    ///< vectors lead from the older to the newer picture
    const HwSurface& sceneChange;         ///< how much the scene has changed: a float, up to 1
    const SurfaceRect* area = nullptr;    ///< limits the work to a part of the picture; null for all
};
Status SearchWithHistory(GpuDevice& device, const InformedSearch& search);
/// Searches with predictions from the coarser level, the picture before, and a model: most blocks' vector.
struct ModelSearch {
    const HwSurface &first, &second;
    VectorPlanes field;             ///< holds the prediction, and gets the result
    const HwSurface &model, &last;  ///< the motion model, and the vectors of the picture before
    bool leadsToNewer;              ///< vectors lead from the older to the newer picture
    const HwSurface& sceneChange;   ///< how much the scene has changed: a float, up to 1
    bool findsHalves;               ///< also searches half pixels
    bool hasVectors;                ///< `field` holds vectors of the coarser level
};
Status SearchWithModel(GpuDevice& device, const ModelSearch& search);
/// Gives each block the median of the vectors around it.
Status FilterVectors(GpuDevice& device, KernelName kernel, const VectorPlanes& target,
                     const VectorPlanes& source);
/// Divides blocks in four, each of which takes the best vector of the blocks around it.
Status RefineVectors(GpuDevice& device, KernelName kernel, const VectorRefinement& refinement);

/// A histogram of vectors.
struct VectorCounts {
    const HwSurface &histogram, &sum;           ///< the counts, and how many vectors there are in all
    uint32_t mostAcross, mostDown;              ///< the longest vectors that are counted
    uint32_t pitch;                             ///< counts in a row of the histogram
    uint32_t histogramStart = 0, sumStart = 0;  ///< where both begin in their memory, in bytes
};
Status ClearCounts(GpuDevice& device, const HwSurface& counts);
/// Adds to what the histogram and its sum hold.
Status CountVectors(GpuDevice& device, const HwSurface& vectors, const VectorCounts& counts);
/// Writes the vector of most blocks into `model`. `zeros` and `completion` are for the kernel's own use.
Status FindMotionModel(GpuDevice& device, const HwSurface& model, const VectorCounts& counts,
                       const HwSurface& zeros, const HwSurface& completion);
/// Scales the last picture's model to the smallest of `levels` sizes, or clears it after a scene change.
Status StartMotionModel(GpuDevice& device, const HwSurface& model, const HwSurface& sceneChange,
                        uint32_t levels);

/// Finds on the GPU how the blocks of a video's last two pictures move, for frame rate converters. These pass
/// each new picture to `PushFrame`, search at once or in two calls, and take the vectors from `FinestField`.
/// Searches go through several sizes of the pictures, the levels, from the smallest (the coarsest) up to the
/// full size (level 0, the finest). On each level, they begin at the vectors of the one before.
class MotionEstimator {
public:
    /// Where vectors lead: from blocks of the newest picture to the one before, or the reverse.
    enum Direction : uint8_t { kToOlder = 0, kToNewer = 1 };

    struct Kernels {
        KernelName median, refine;  ///< for `FilterVectors` and `RefineVectors`
        bool hasModel;              ///< searches by `SearchWithModel`, else by `SearchWithHistory`
    };
    static const Kernels kPlain, kGlobalMotion;  ///< for the older and for the newer rate converter

    MotionEstimator(GpuDevice& device, const Kernels& kernels, uint32_t levels)
        : device_(device), kernels_(kernels), levels_(levels) {}

    /// Makes the picture the newest one. The caller mustn't change it until two more have come.
    Status PushFrame(VideoSurface& picture);
    uint32_t CountFrames() const { return frames_; }
    /// Begins another video: searches need two new pictures.
    void ForgetFrames() { frames_ = 0; }

    /// If `on`, searches all levels, and half pixels. Else leaves out the full size, to be faster, but
    /// not in small pictures. Only for kernels with a model.
    void SearchAllLevels(bool on);
    /// Searches all levels in one direction. `sceneChange` is the result of `SceneChangeDetector`, a float.
    Status Estimate(Direction direction, const HwSurface& sceneChange);

    /// Search both directions in two calls, to spread the work over two output frames. `beginsFinest`: the
    /// first call also begins the full size.
    Status SearchCoarseLevels(const HwSurface& sceneChange, const SurfaceRect& area, bool beginsFinest);
    Status SearchFinestLevel();

    /// The newest picture, downscaled 2:1 `level` times; null before the first one.
    VideoSurface* NewestLevel(size_t level) const;
    /// The result of the last search, for blocks of `kVectorBlock`.
    const MotionField& FinestField(Direction direction) const { return fields_[direction][newest_][0]; }

private:
    static constexpr uint32_t kMostLevels = 5;
    static constexpr uint32_t kFastLevels = kMostLevels - 1;  ///< that the faster search searches
    static constexpr uint32_t kSumBytes = 256;  ///< before each histogram, for the sum of its counts

    /// Index 0 has the result, for blocks of 8 pixels; `level + 1` has those of that level, for blocks of 16.
    using Fields = std::array<MotionField, kMostLevels + 1>;
    /// A picture in all sizes.
    struct Pyramid {
        Ref<VideoSurface> picture;
        std::array<OwnedSurface, kMostLevels> smaller;  ///< by level; the first stays empty

        VideoSurface* At(size_t level) const { return level == 0 ? picture.Get() : smaller[level].get(); }
    };
    /// What `SearchLevel` does: only the search, only the filtering and refining of its vectors, or all.
    enum class Part : uint8_t { All, OnlySearch, AfterSearch };

    Status Prepare(const VideoSurface& picture);
    Status MakePyramid(Pyramid& pyramid);
    Status MakeFields(Fields& fields);
    Status PrepareCounts();
    uint32_t CountBytes(size_t level) const;

    std::array<VideoSurface*, 2> PicturesFor(Direction direction, size_t level) const;
    Status SearchLevel(Direction direction, size_t level, const HwSurface& sceneChange, Part part);
    Status Search(Direction direction, size_t level, const HwSurface& sceneChange);
    Status FilterMedian(MotionField& field, MotionField& scratch);
    Status FindModel(Direction direction, size_t level, const MotionField& field);
    bool IsCoarsest(size_t level) const { return level + 1 == levels_; }
    /// Whether blocks are searched on a level; else vectors are only refined there.
    bool IsSearched(size_t level) const { return !kernels_.hasModel || level + searchedLevels_ >= levels_; }
    /// The longest vectors that a level's histogram counts, in each direction.
    uint32_t LongestVector(size_t level) const { return 8u << (levels_ - 1 - level); }
    const HwSurface& SceneChangeForSearch(const HwSurface& sceneChange) const;

    GpuDevice& device_;
    const Kernels kernels_;
    uint32_t levels_;                        ///< of the pyramid
    uint32_t searchedLevels_ = kMostLevels;  ///< how many of them are searched, from the smallest on
    bool findsHalves_ = true;                ///< searches half pixels

    // The last pictures, and the vectors between them.
    uint32_t width_ = 0, height_ = 0;              ///< of the pictures
    bool isProtected_ = false;                     ///< the pictures, and so all surfaces
    uint32_t builtLevels_ = 0;                     ///< `levels_` that the surfaces were made for
    uint32_t frames_ = 0;                          ///< pictures so far
    size_t newest_ = 0;                            ///< index of the newest picture's pyramid and fields
    std::array<Pyramid, 2> pyramids_;              ///< of the last two pictures, by turns
    std::array<std::array<Fields, 2>, 2> fields_;  ///< by direction, then by turns for each picture
    Fields filtered_;                              ///< for `FilterMedian`
    OwnedSurface newScene_;                        ///< replaces `sceneChange`, and always says "new scene"

    // What searches with a motion model need besides.
    std::array<OwnedSurface, 2> models_;  ///< for `ModelSearch`, by direction
    OwnedSurface zeros_;                  ///< for `FindMotionModel`, like `completion_`
    OwnedSurface completion_;
    OwnedSurface counts_;      ///< the histograms of all levels, one after the other
    uint32_t countsUsed_ = 0;  ///< bytes of `counts_` that this search has used

    /// A search between `SearchCoarseLevels` and `SearchFinestLevel`.
    struct Pending {
        const HwSurface* sceneChange;
        SurfaceRect area;
        bool hasBegunFinest;
    };
    std::optional<Pending> pending_;
};

}  // namespace mmd
