#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/block_denoiser.h"
#include "videoproc/features/stabilize/border_detector.h"
#include "videoproc/features/stabilize/camera_path_estimator.h"
#include "videoproc/features/stabilize/frame_record.h"
#include "videoproc/features/stabilize/motion_refinement.h"
#include "videoproc/features/stabilize/path_settings.h"
#include "videoproc/features/stabilize/search_levels.h"

namespace mmd {

class FeatureSettings;

/// What is known about a film's motion, and how it is found.
struct StabilizerSettings {
    enum class Method : uint8_t {
        None,
        Older,  ///< the CPU guides the search and waits for each picture
        Newer,  ///< the GPU searches alone, and the CPU reads what it found in the frame before
        Field,  ///< how each part of a picture moved
    };

    Method method = Method::None;
    LevelSettings levels{};  ///< but for the picture's size
    bool findsPath = true;   ///< of the camera; developers may want the search alone
    PathSettings path{};
    bool predictsOnGpu = true;
    PredictorSource predictor{};  ///< otherwise
    float nearness = PredictorInput{}.nearness;
    bool readsLate = true;
    bool measuresBorders = true;
    bool measuresChange = true;
    bool filtersVectors = false;
    uint32_t searchMode = 32;
    RefinementSettings refinement{};
    BlockViewSettings view{};
    bool reportsShake = false;  ///< to the control panel
};
/// How films are to be steadied now.
StabilizerSettings ReadStabilizerSettings(const FeatureSettings& features);
/// How to find what each part of a picture does.
StabilizerSettings ReadMotionFieldSettings(const FeatureSettings& features);

/// Finds out how a camera, or the parts of its pictures, moved. One object for a film.
class StabilizationFeature {
public:
    explicit StabilizationFeature(GpuDevice& device)
        : device_(device), borders_(device), refinement_(device), view_(device) {}

    /// The record then tells how to steady the film, if it is valid.
    Status Process(VideoSurface& picture, const FeatureSettings& features, const StabilizerSettings& settings,
                   StabilizationFrameRecord& record, bool restarts);
    /// Of the newest picture, as finely as it was searched. Empty when it wasn't.
    std::optional<BlockMotion> Motion() const;

private:
    using Method = StabilizerSettings::Method;

    /// A size in which the search looks.
    struct Stage {
        OwnedSurface picture;  ///< afterwards, and always in the full size, the one before
        OwnedSurface before;
        bool hasBefore = false;
        OwnedSurface parameters;
        OwnedSurface predictors;
        std::array<OwnedSurface, 2> vectors;  ///< the second one only where the CPU reads late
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
    LevelSettings built_;
    SearchLevels levels_;
    std::array<Stage, SearchLevels::kMost> stages_;
    size_t turn_ = 0;
    bool isActive_ = false;
    Method method_{};
    bool foundPath_ = false;             ///< with the last picture
    std::optional<size_t> borderLevel_;  ///< the largest picture that isn't too large
    BorderDetector borders_;
    CameraPathEstimator estimator_;
    OwnedSurface scratch_;  ///< for vectors
    MotionRefinement refinement_;
    BlockView view_;
};

/// One search between two pictures, without what a film tells. `vectors` gets 32 bytes for each block.
struct PictureComparison {
    VideoSurface& vectors;
    VideoSurface& now;
    VideoSurface& before;
    size_t level = 0;  ///< how often the pictures are made smaller
    bool findsParts = false;
    bool leavesEdges = false;  ///< large blocks begin half a block inside the picture
};
Status ComparePictures(GpuDevice& device, const PictureComparison& comparison);

}  // namespace mmd
