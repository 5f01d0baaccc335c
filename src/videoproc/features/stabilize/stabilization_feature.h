#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/video_surface.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/stabilize/border_detector.h"
#include "videoproc/features/stabilize/camera_path_estimator.h"
#include "videoproc/features/stabilize/frame_record.h"
#include "videoproc/features/stabilize/motion_refinement.h"
#include "videoproc/features/stabilize/path_settings.h"
#include "videoproc/features/stabilize/search_levels.h"

namespace mmd {

class FeatureSettings;

/// How the motion of a video is searched, and its camera's path found.
struct StabilizerSettings {
    enum class Method : uint8_t {
        None,
        Older,  ///< stabilises: the CPU waits for the vectors of each level, to predict those of the next
        Newer,  ///< stabilises: the GPU predicts them, and the CPU only reads the last with the next frame
        Field,  ///< a motion field: only finds the vector of each block, not the camera's path
    };

    Method method = Method::None;
    LevelSettings levels{};  ///< without the picture's size
    bool findsPath = true;   ///< of the camera; else only searches blocks
    PathSettings path{};
    bool predictsOnGpu = true;  ///< the GPU decides where searches begin, else the CPU, by the next two
    PredictorSource predictor{};
    float nearness = PredictorInput{}.nearness;  ///< for `PredictorSource::Frequent`
    bool readsWithNextFrame = true;  ///< the CPU reads vectors with the next frame, so that it needn't wait
    bool measuresBorders = true;     ///< looks for black bars
    bool measuresChange = true;      ///< looks for scene changes
    bool filtersVectors = false;     ///< runs `SmoothVectors` on each level
    uint32_t searchMode = 32;        ///< for the shader; 32 unless a developer's tool sets it
    RefinementSettings refinement{};
    BlockViewSettings view{};
    bool reportsShake = false;  ///< tells the control panel whether the video shakes
};
/// Reads how videos are stabilised now. `Method::None`: not at all.
StabilizerSettings ReadStabilizerSettings(const FeatureSettings& features);
StabilizerSettings ReadMotionFieldSettings(const FeatureSettings& features);

/// Searches the motion of a video's blocks, and finds the path of the camera from it. Each picture is
/// searched in several sizes, the levels: first the smallest (the coarsest), then larger ones, each from the
/// vectors of the last. Those of the finest level that is searched make the path.
class StabilizationFeature {
public:
    explicit StabilizationFeature(GpuDevice& device)
        : device_(device), borders_(device), refinement_(device), view_(device) {}

    /// Writes to `record` how to stabilise the next picture, valid if found. `restarts`: it begins a video.
    Status Process(VideoSurface& picture, const FeatureSettings& features, const StabilizerSettings& settings,
                   StabilizationFrameRecord& record, bool restarts);
    std::optional<BlockMotion> Motion() const;  ///< of the last picture's blocks; empty if it wasn't searched

private:
    using Method = StabilizerSettings::Method;

    /// The surfaces of one search level.
    struct Stage {
        OwnedSurface picture;     ///< the picture in this size; `KeepPictures` swaps it with `before`
        OwnedSurface before;      ///< the picture before
        bool hasBefore = false;   ///< `before` is valid
        OwnedSurface parameters;  ///< the level's size and blocks (`SearchLevel`), for shaders
        OwnedSurface predictors;  ///< where the search for each block begins
        /// The motion that was found for each block. Only the finest level uses both, by turns, if the CPU
        /// reads late: it reads those of the last picture while the GPU writes the new ones.
        std::array<OwnedSurface, 2> vectors;
    };

    Status Prepare(const LevelSettings& settings, const StabilizerSettings& wanted, bool isProtected);
    Status MakeSmaller(const HwSurface& luma);
    Status Search(const HwSurface& luma, const StabilizerSettings& settings, bool restarts);
    Status Predict(size_t index, const StabilizerSettings& settings);
    Status PredictByCpu(size_t index, const StabilizerSettings& settings);
    Status KeepPictures(const HwSurface& luma);
    Status FindPath(const FeatureSettings& features, const StabilizerSettings& settings,
                    const HwSurface& luma, StabilizationFrameRecord& record, bool restarts);
    const HwSurface& PictureOf(size_t index, const HwSurface& luma) const {
        return index == 0 ? luma : *stages_[index].picture->MainPlane();
    }
    VideoSurface& VectorsOf(size_t index) const {
        return *stages_[index].vectors[index == levels_.finest ? turn_ : 0];
    }
    Status ReadVectors(VideoSurface& memory, size_t index,
                       PooledVector<programs::BlockVector>& vectors) const;

    GpuDevice& device_;
    LevelSettings built_;  ///< that `levels_` and `stages_` were made for
    SearchLevels levels_;
    std::array<Stage, SearchLevels::kMost> stages_;  ///< by level
    size_t turn_ = 0;                                ///< which of the finest level's vectors are written next
    bool isActive_ = false;                          ///< the last picture was searched
    Method method_{};                                ///< of the last picture
    bool foundPath_ = false;                         ///< `findsPath` of the last picture
    std::optional<size_t> borderLevel_;              ///< the finest that `BorderDetector` takes, if any
    BorderDetector borders_;
    CameraPathEstimator estimator_;
    OwnedSurface scratch_;  ///< for `SmoothVectors`
    MotionRefinement refinement_;
    BlockView view_;  ///< shows the blocks, for developers
};

/// A single search between two pictures, for applications that stabilise videos themselves, and tools.
struct PictureComparison {
    VideoSurface& vectors;  ///< gets a `BlockVector` for each block
    VideoSurface& now;
    VideoSurface& before;
    size_t level = 0;          ///< of `SearchLevels`, in whose size they are compared
    bool findsParts = false;   ///< searches small blocks, for a motion field
    bool leavesEdges = false;  ///< large blocks begin half a block inside the picture
};
Status ComparePictures(GpuDevice& device, const PictureComparison& comparison);

}  // namespace mmd
