#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/features/enhancement_choice.h"
#include "videoproc/features/feature_settings.h"

namespace mmd {

/// What a stage is told before it works on a picture.
struct EnhancementRequest {
    const FeatureSettings& settings;
    const EnhancementChoice& choice;
    const BlitParams& blit;
    bool isRepeated = false;  ///< the last blit showed this picture, too, and the stage worked on it
};

/// One piece of work of a stage. Both surfaces are NV12 and have the same size.
struct EnhancementStep {
    VideoSurface& to;
    VideoSurface& from;
    SurfaceRect area{};  ///< in both; its corners are multiples of 4
    /// Of the area, if not the whole picture is shown. What lies beside it mustn't leave a trace in it.
    std::optional<SurfaceRect> part{};
    /// What is shown, if not the whole picture, also where all of it is worked on.
    std::optional<SurfaceRect> shown{};
};

/// `None`: the picture stays as it is.
enum class EnhancedPlanes : uint8_t { All, Luma, Chroma, None };

/// A feature's place in the pipeline.
class EnhancementStage {
public:
    EnhancementStage() = default;
    EnhancementStage(const EnhancementStage&) = delete;
    EnhancementStage& operator=(const EnhancementStage&) = delete;
    virtual ~EnhancementStage() = default;

    /// Reads its settings. False: the stage has nothing to do for the next picture.
    virtual bool Prepare(const EnhancementRequest& request) = 0;
    /// Sees the picture before any stage has changed it.
    virtual Status Analyze(VideoSurface& /*picture*/, const SurfaceRect& /*area*/) { return Status::Ok; }
    virtual Status Run(const EnhancementStep& step) = 0;
    /// The next picture has nothing to do with the last ones.
    virtual void Restart() {}
    /// Before each picture. Stages that know scenes by what is in them needn't mind where the film goes on.
    virtual void Follow(const PlaybackStep& /*film*/) {}
    /// The planes that `Run` writes, once the picture was seen; the others are copied.
    virtual EnhancedPlanes Writes() const { return EnhancedPlanes::All; }
};
using EnhancementStages = std::vector<std::unique_ptr<EnhancementStage>>;

/// All stages that there are, in the order in which they work.
EnhancementStages MakeEnhancementStages(GpuDevice& device);
/// Whether any of them has something to do for films.
bool IsAnyStageWanted(const FeatureSettings& settings);

/// Improves the pictures of a video processor. What runs is decided once for each of them.
class EnhancementPipeline {
public:
    explicit EnhancementPipeline(GpuDevice& device)
        : EnhancementPipeline(device, MakeEnhancementStages(device)) {}
    EnhancementPipeline(GpuDevice& device, EnhancementStages stages)
        : device_(device), stages_(std::move(stages)) {}

    /// Replaces the picture by a better one, if any stage has something to do. The new one lasts until the
    /// next call.
    Status Run(VideoSurface*& picture, const SurfaceRect& source, const BlitParams& blit,
               VideoSurface& target);

private:
    GpuDevice& device_;
    const EnhancementStages stages_;
    std::vector<EnhancementStage*> known_;  ///< those that have worked on the last picture
    std::array<OwnedSurface, 2> work_;      ///< take turns
};

}  // namespace mmd
