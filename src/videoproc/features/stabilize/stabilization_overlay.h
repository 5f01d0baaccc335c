#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/stabilize/frame_record.h"
#include "videoproc/features/surface_ring.h"
#include "videoproc/passes/kernel_blit.h"

namespace mmd {

class FeatureSettings;

/// How the steady picture is drawn.
struct SteadySettings {
    uint32_t mode = 3;  ///< 3 and 4 take what a frame lacks from others
    bool usesLag = true;
    bool byKernel = false;
    bool isBesideOriginal = false;  ///< in one half of the screen
    PlaneComparison comparison{};
    uint32_t background = 0;  ///< as that of a blit
    /// What developers try out in place of the camera's path.
    bool isTest = false;
    FrameCorrection test{};
};
SteadySettings ReadSteadySettings(const FeatureSettings& features, uint32_t background);

/// The width of an edge where frames have noise, for pictures of a height.
uint32_t FindEdgeMargin(float height);
/// The frames of a film by their distance from the one that is shown.
std::array<uint32_t, StabilizationFrameRecord::kFrames> OrderFrames(uint32_t shown);

/// Draws a film as if its camera had been steady. It shows frames a little late.
class StabilizationOverlay {
public:
    explicit StabilizationOverlay(GpuDevice& device) : device_(device) {}

    /// Both surfaces have the same size and format. `taken`: how often the source is the film's next
    /// picture; 0 where the film didn't go on. `part`: what is shown, if not all.
    Status Draw(VideoSurface& target, VideoSurface& source, const StabilizationFrameRecord& record,
                const SteadySettings& settings, uint32_t taken = 1,
                const std::optional<SurfaceRect>& part = {});
    void Restart() { isUsable_ = {}; }

private:
    static constexpr uint32_t kFrames = StabilizationFrameRecord::kFrames;
    /// The newest frame may not have been searched yet.
    static constexpr size_t kKept = kFrames + 1;
    using Frames = std::array<VideoSurface*, kFrames>;

    Status Keep(VideoSurface& source);
    Frames ChooseFrames(const StabilizationFrameRecord& record, size_t lag);
    Status DrawFrames(VideoSurface& target, const Frames& frames, const StabilizationFrameRecord& record,
                      const SteadySettings& settings);
    Status DrawPart(VideoSurface& target, const SurfaceRect& part, Frames frames,
                    StabilizationFrameRecord record, const SteadySettings& settings);
    Status DrawPlane(VideoSurface& target, size_t plane, const Frames& frames,
                     const StabilizationFrameRecord& record, const SteadySettings& settings);

    GpuDevice& device_;
    SurfaceRing ring_{kKept};
    std::array<bool, kKept> isUsable_{};
    OwnedSurface weights_;
    std::array<OwnedSurface, kFrames> parts_;  ///< of the frames
    OwnedSurface steady_;                      ///< such a part
};

}  // namespace mmd
