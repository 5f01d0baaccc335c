#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "videoproc/features/blit_params.h"
#include "videoproc/features/enhancement_choice.h"
#include "videoproc/features/feature_settings.h"

namespace mmd {

// Features that improve pictures are stages of a pipeline. For each picture, all read their settings
// (`Prepare`), those with something to do may measure the original (`Analyze`), and run in turn (`Run`).

/// What a stage is told before it works on a picture.
struct EnhancementRequest {
    const FeatureSettings& settings;
    const EnhancementChoice& choice;
    const BlitParams& blit;
    bool isRepeated = false;  ///< the last blit showed the same picture, and the stage worked on it
};

/// What a stage works on. Both surfaces are NV12 and have the same size.
struct EnhancementStep {
    VideoSurface& to;
    VideoSurface& from;
    SurfaceRect area{};  ///< to work on, in both surfaces; its corners are multiples of 4
    /// The shown part; empty if that is the whole picture. Pixels outside mustn't influence those inside.
    std::optional<SurfaceRect> part{};
    /// Like `part`, but also set while the video is stabilised, when `part` is empty.
    std::optional<SurfaceRect> shown{};
};

/// The planes that a stage writes. `None`: it leaves the picture as it is.
enum class EnhancedPlanes : uint8_t { All, Luma, Chroma, None };

/// One feature that improves pictures, with what it remembers of the last ones.
class EnhancementStage {
public:
    EnhancementStage() = default;
    EnhancementStage(const EnhancementStage&) = delete;
    EnhancementStage& operator=(const EnhancementStage&) = delete;
    virtual ~EnhancementStage() = default;

    /// Reads the settings for the next picture. Returns false if the stage has nothing to do for it.
    virtual bool Prepare(const EnhancementRequest& request) = 0;
    /// Measures the picture before any stage has changed it.
    virtual Status Analyze(VideoSurface& /*picture*/, const SurfaceRect& /*area*/) { return Status::Ok; }
    /// Writes the improved area of `step.from` into `step.to`.
    virtual Status Run(const EnhancementStep& step) = 0;
    /// Forgets the last pictures, as the next one doesn't continue them.
    virtual void Restart() {}
    /// Called before each picture, to react to seeks. Stages that detect scene changes themselves needn't.
    virtual void Follow(const PlaybackStep& /*playback*/) {}
    /// The planes that `Run` writes; the pipeline copies the others. Valid after `Analyze`.
    virtual EnhancedPlanes Writes() const { return EnhancedPlanes::All; }
};
using EnhancementStages = std::vector<std::unique_ptr<EnhancementStage>>;

/// Makes all stages, in the order in which they run.
EnhancementStages MakeEnhancementStages(GpuDevice& device);
/// Whether any stage may have something to do for a video.
bool IsAnyStageWanted(const FeatureSettings& settings);

/// Runs the stages on the pictures of a video processor.
class EnhancementPipeline {
public:
    explicit EnhancementPipeline(GpuDevice& device)
        : EnhancementPipeline(device, MakeEnhancementStages(device)) {}
    EnhancementPipeline(GpuDevice& device, EnhancementStages stages)
        : device_(device), stages_(std::move(stages)) {}

    /// Replaces the picture by an improved one, if any, until the next call. `source`: what `target` shows.
    Status Run(VideoSurface*& picture, const SurfaceRect& source, const BlitParams& blit,
               VideoSurface& target);

private:
    GpuDevice& device_;
    const EnhancementStages stages_;
    std::vector<EnhancementStage*> known_;  ///< the stages that have worked on the last picture
    std::array<OwnedSurface, 2> work_;      ///< the stages write into them alternately
};

}  // namespace mmd
