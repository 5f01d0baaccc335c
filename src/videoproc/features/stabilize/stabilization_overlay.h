#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "gpu/video_surface.h"
#include "videoproc/features/stabilize/frame_record.h"
#include "videoproc/features/surface_ring.h"
#include "videoproc/passes/kernel_blit.h"

namespace mmd {

class FeatureSettings;

/// What fills the gaps that a moved frame leaves at the edges; `Frames...`: first other frames, then this.
/// Developers set it by its number.
enum class GapFilling : uint32_t { Background, Edge, Mirror, FramesMirror, FramesBlack, AlsoEdge };

/// How the stabilised picture is drawn.
struct SteadySettings {
    GapFilling filling = GapFilling::FramesMirror;
    bool usesLag = true;            ///< skips frames newer than the last searched one (`lag`)
    bool byKernel = false;          ///< prefers kernels to shaders
    bool isBesideOriginal = false;  ///< only the right half is drawn; the left one shows the original
    PlaneComparison comparison{};   ///< shows the original in the left half, zoomed alike
    uint32_t background = 0;        ///< colour around frames: alpha, Y, U, V, from the highest byte
    bool isTest = false;            ///< all frames get the correction `test`, which developers try out
    FrameCorrection test{};
};
SteadySettings ReadSteadySettings(const FeatureSettings& features, uint32_t background);

/// Returns how many pixels at the often noisy edges aren't used, for pictures of this height.
uint32_t FindEdgeMargin(float height);
/// Returns the ages of all frames, the shown one first, then by their distance from it.
std::array<uint32_t, StabilizationFrameRecord::kFrames> OrderFrames(uint32_t shown);

/// Draws stabilised frames by a `StabilizationFrameRecord`. Output is delayed by its `delay` and `lag`.
class StabilizationOverlay {
public:
    explicit StabilizationOverlay(GpuDevice& device) : device_(device) {}

    /// Draws the frame that is due. Both surfaces have the same size and format. `taken`: how often `source`
    /// is taken as the next picture; 0 if it is repeated. `part`: what is shown of the picture, if not all.
    Status Draw(VideoSurface& target, VideoSurface& source, const StabilizationFrameRecord& record,
                const SteadySettings& settings, uint32_t taken = 1,
                const std::optional<SurfaceRect>& part = {});
    void Restart() { isUsable_ = {}; }

private:
    static constexpr uint32_t kFrames = StabilizationFrameRecord::kFrames;
    static constexpr size_t kKept = kFrames + 1;  // the newest frame may not have been searched yet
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
    SurfaceRing ring_{kKept};                  ///< the last frames
    std::array<bool, kKept> isUsable_{};       ///< by age: the frame belongs to this video
    OwnedSurface weights_;                     ///< of the scaling filter
    std::array<OwnedSurface, kFrames> parts_;  ///< the frames, cropped to what is shown
    OwnedSurface stabilizedPart_;              ///< the stabilised picture of `parts_`
};

}  // namespace mmd
