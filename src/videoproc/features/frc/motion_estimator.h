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

/// Pixels to each side of the part that has a vector of its own.
inline constexpr uint32_t kVectorBlock = 8;

/// One vector for each block of a picture: how far it has moved, as two signed numbers of 16 bits. Of the
/// finest field they count half pixels.
struct MotionField {
    OwnedSurface vectors;
    OwnedSurface differences;  ///< that remain where the vectors lead
};

// The steps of a search. Pictures are luma.

/// Vectors of blocks as they lie in memory, with the differences that remain where they lead.
struct VectorPlanes {
    const HwSurface& vectors;
    const HwSurface& differences;
};
struct VectorRefinement {
    const HwSurface &first, &second;
    VectorPlanes from;  ///< of blocks twice as large
    VectorPlanes to;
    std::optional<uint32_t> gain{};  ///< by which vectors grow, for the kernel that knows it
    const SurfaceRect* area = nullptr;
};

Status HalvePicture(GpuDevice& device, const HwSurface& target, const HwSurface& source);
/// One search between two pictures that knows nothing else.
Status SearchBlocks(GpuDevice& device, const HwSurface& first, const HwSurface& second,
                    const VectorPlanes& field);
/// The same with what is known of other levels, of the other direction and of the pictures before.
struct InformedSearch {
    const HwSurface &first, &second;
    VectorPlanes field;
    const HwSurface &reverse, &coarser, &last, &lastReverse;  ///< vectors
    bool isAhead;
    const HwSurface& sceneChange;
    const SurfaceRect* area = nullptr;
};
Status SearchWithHistory(GpuDevice& device, const InformedSearch& search);
/// The same with what most blocks do.
struct ModelSearch {
    const HwSurface &first, &second;
    VectorPlanes field;
    const HwSurface &model, &last;
    bool isAhead;
    const HwSurface& sceneChange;
    bool findsHalves;
    bool hasVectors;  ///< the field holds those of the coarser level
};
Status SearchWithModel(GpuDevice& device, const ModelSearch& search);
/// Gives each block the middle one of the vectors around.
Status FilterVectors(GpuDevice& device, KernelName kernel, const VectorPlanes& target,
                     const VectorPlanes& source);
Status RefineVectors(GpuDevice& device, KernelName kernel, const VectorRefinement& refinement);

/// How often each vector is there, up to the most across and down.
struct VectorCounts {
    const HwSurface &histogram, &sum;
    uint32_t mostAcross, mostDown;
    uint32_t pitch;
    uint32_t histogramStart = 0, sumStart = 0;  ///< in bytes
};
Status ClearCounts(GpuDevice& device, const HwSurface& counts);
/// Adds to what the histogram and its sum hold.
Status CountVectors(GpuDevice& device, const HwSurface& vectors, const VectorCounts& counts);
/// What most blocks do. `zeros` and `completion` are for the kernel's own use.
Status FindMotionModel(GpuDevice& device, const HwSurface& model, const VectorCounts& counts,
                       const HwSurface& zeros, const HwSurface& completion);
/// Makes the last picture's model one for the smallest level.
Status StartMotionModel(GpuDevice& device, const HwSurface& model, const HwSurface& sceneChange,
                        uint32_t levels);

/// Finds how blocks move between the newest two pictures of a film, from small pictures to large ones. All
/// stays with the GPU.
class MotionEstimator {
public:
    /// From the newest picture back to the one before, or the other way.
    enum Direction : uint8_t { kBack = 0, kAhead = 1 };

    /// The kernels of an estimator. With a model it first finds what most of a picture does.
    struct Kernels {
        KernelName median, refine;
        bool hasModel;
    };
    static const Kernels kPlain, kWithModel;

    MotionEstimator(GpuDevice& device, const Kernels& kernels, uint32_t levels)
        : device_(device), kernels_(kernels), levels_(levels) {}

    /// Makes the picture the newest one. The caller keeps it until the next but one.
    Status PushFrame(VideoSurface& picture);
    uint32_t CountFrames() const { return frames_; }
    /// Two new pictures have to come before the next search.
    void ForgetFrames() { frames_ = 0; }

    /// Finer searches with half pixels, or faster ones that leave the largest pictures out. Only with a
    /// model.
    void SearchAllLevels(bool on);
    /// One direction at once. `sceneChange` begins with a number from 0 to 1.
    Status Estimate(Direction direction, const HwSurface& sceneChange);

    /// The same in two steps, both directions each time. The first may already begin with the finest level.
    Status SearchCoarseLevels(const HwSurface& sceneChange, const SurfaceRect& area, bool beginsFinest);
    Status SearchFinestLevel();

    /// The newest picture at half the size, a quarter and so on; null before the first one.
    VideoSurface* NewestLevel(size_t level) const;
    /// Of the last search. Blocks have eight pixels.
    const MotionField& FinestField(Direction direction) const { return fields_[direction][newest_][0]; }

private:
    static constexpr size_t kMostLevels = 5;
    static constexpr uint32_t kSumBytes = 256;

    /// The finest field, then one for each level.
    using Fields = std::array<MotionField, kMostLevels + 1>;
    struct Pyramid {
        Ref<VideoSurface> picture;
        std::array<OwnedSurface, kMostLevels> smaller;  ///< the first stays empty

        VideoSurface* At(size_t level) const { return level == 0 ? picture.Get() : smaller[level].get(); }
    };
    enum class Part : uint8_t { All, Search, Rest };

    Status Prepare(const VideoSurface& picture);
    Status MakeFields(Fields& fields);
    Status SearchLevel(Direction direction, size_t level, const HwSurface& sceneChange, Part part);
    Status Search(Direction direction, size_t level, const HwSurface& sceneChange);
    Status FilterMedian(MotionField& field, MotionField& scratch);
    Status Refine(const VideoSurface& first, const VideoSurface& second, const MotionField& from,
                  MotionField& to, const SurfaceRect* area, uint32_t gain);
    Status PrepareCounts();
    Status FindModel(Direction direction, size_t level, const MotionField& field);
    bool IsSearched(size_t level) const { return !kernels_.hasModel || level + searchedLevels_ >= levels_; }
    /// How far blocks move on a level, each way.
    uint32_t MostSteps(size_t level) const { return 8u << (levels_ - 1 - level); }
    /// Of a level's counts, with their sum before them.
    uint32_t CountBytes(size_t level) const;
    /// What to believe about scene changes while there are few pictures.
    const HwSurface& Trusted(const HwSurface& sceneChange) const;

    GpuDevice& device_;
    const Kernels kernels_;
    uint32_t levels_;
    uint32_t searchedLevels_ = kMostLevels;
    bool findsHalves_ = true;

    uint32_t width_ = 0;
    uint32_t height_ = 0;
    bool isProtected_ = false;  ///< as the pictures are
    uint32_t builtLevels_ = 0;
    uint32_t frames_ = 0;
    size_t newest_ = 0;
    std::array<Pyramid, 2> pyramids_;
    std::array<std::array<Fields, 2>, 2> fields_;  ///< by direction, then in turn for each picture
    Fields scratch_;
    OwnedSurface unknownChange_;  ///< says that everything is new, and of how many pictures that is known

    std::array<OwnedSurface, 2> models_;  ///< by direction
    OwnedSurface zeros_;
    OwnedSurface completion_;
    OwnedSurface counts_;      ///< of all levels, one after the other
    uint32_t countsUsed_ = 0;  ///< bytes, in this search

    /// Of a search that began.
    struct Pending {
        const HwSurface* sceneChange;
        SurfaceRect area;
        bool hasBegunFinest;
    };
    std::optional<Pending> pending_;
};

}  // namespace mmd
