#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/features/enhance/contrast/contrast_passes.h"
#include "videoproc/features/enhance/contrast/contrast_table.h"

namespace mmd {

struct CombinedEnhancerSettings {
    bool hasContrast = false;
    float noiseLevel = 0;  ///< 0 to 1, as the next; 0 for none
    float detailLevel = 0;
    std::array<float, 2> detailRange{40, 50};  ///< edges fade out between them: steps of luma
    DelayedNumbers others{};                   ///< that only the shader knows
    ContrastTableSettings table{};
    bool keepsChroma = false;
    bool showsCurve = false;

    bool IsOn() const { return hasContrast || noiseLevel > 0 || detailLevel > 0; }
};
/// For a picture that is shown in this size. `modes` are those `programs::records::DelayedMode`s that are
/// wanted.
CombinedEnhancerSettings ReadCombinedEnhancerSettings(const FeatureSettings& features, uint32_t modes,
                                                      const SurfaceRect& from, const SurfaceRect& to,
                                                      bool usesKernels);

/// Cleans, sharpens and adjusts the contrast of pictures in one program of newer GPUs. It compares each one
/// with the next, so all are shown one picture late.
class CombinedEnhancer {
public:
    explicit CombinedEnhancer(GpuDevice& device) : device_(device), table_(device) {}

    /// Both surfaces have the same format, of two planes. `isRepeated`: the source is the last one again, and
    /// so is the picture that comes out.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const CombinedEnhancerSettings& settings, bool isRepeated = false);
    /// The next picture doesn't follow the last one, and is shown at once, with contrast by its own
    /// histogram.
    void Jump() { hasJumped_ = true; }
    /// Nothing that is known holds for the next picture.
    void Invalidate() { isPrimed_ = false; }

private:
    Status MakeSurfaces(const VideoSurface& source, bool hasContrast);
    Status Prime(VideoSurface& target, VideoSurface& source);
    Status ChangeLuma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                      const CombinedEnhancerSettings& settings, bool isRepeated);
    Status ChangeChroma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                        const CombinedEnhancerSettings& settings);

    GpuDevice& device_;
    ContrastTable table_;
    std::array<OwnedSurface, 2> delayed_;  ///< take turns, as the next
    std::array<OwnedSurface, 2> counts_;
    SurfaceRect area_{};
    uint32_t pictures_ = 0;  ///< since the first one
    bool isPrimed_ = false;
    bool hasJumped_ = false;
};

}  // namespace mmd
