#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "programs/color_model.h"
#include "services/status.h"

namespace mmd {

/// Learns what skin looks like in a video, and finds its colours. Each picture's histograms of hue and
/// saturation adapt a `programs::ColorModel`: on the GPU, or one picture later on the CPU.
class ColorStatistics {
public:
    explicit ColorStatistics(GpuDevice& device) : device_(device) {}

    /// Learns from the area of `source`. Then writes into `table` how much each colour looks like skin, times
    /// `strength`, and how far its hue is from a natural one.
    Status FindSkin(const HwSurface& table, VideoSurface& source, const SurfaceRect& area, float strength,
                    bool usesCpu = false);
    /// Writes the same table without learning, for a picture that is repeated.
    Status FindAgain(const HwSurface& table, float strength) const;
    void Restart() { width_ = height_ = 0; }  ///< forgets what was learnt

private:
    /// The counts of `CountColors`, and the members of `SkinMemory`.
    enum Memory { Counts, Hues, SmoothHues, Saturations, HuePeak, SaturationPeak, LumaScale, kMemories };

    Status StartFor(const VideoSurface& source);
    Status MakeMemories(bool isProtected);
    Status Learn(VideoSurface& source, const SurfaceRect& area, bool usesCpu);
    Status LearnOnCpu();
    const HwSurface& Plane(Memory memory) const { return *memories_[memory]->MainPlane(); }

    GpuDevice& device_;
    std::array<OwnedSurface, kMemories> memories_;
    std::array<OwnedSurface, 2> histograms_;  ///< of hue and saturation, for the last two pictures by turns
    size_t present_ = 0;                      ///< index of the histograms that are written next
    size_t known_ = 0;                        ///< index of those that were learnt from last
    uint32_t scale_ = 1;                      ///< by which counts are divided in `histograms_`
    programs::ColorModel model_;              ///< if the CPU learns
    uint32_t width_ = 0, height_ = 0;         ///< of the pictures; 0 before the first one
};

}  // namespace mmd
