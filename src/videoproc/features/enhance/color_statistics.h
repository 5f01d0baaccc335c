#pragma once

#include <array>
#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "programs/color_model.h"
#include "services/status.h"

namespace mmd {

/// Learns what skin looks like in a film, and finds those colours.
class ColorStatistics {
public:
    explicit ColorStatistics(GpuDevice& device) : device_(device) {}

    /// Writes into the table how much each colour looks like skin, times `strength`, and how far it is from a
    /// natural hue. The CPU can do the learning, too; it knows the picture before.
    Status FindSkin(const HwSurface& table, VideoSurface& source, const SurfaceRect& area, float strength,
                    bool usesCpu = false);
    /// The same for the last picture again. There is nothing more to learn from it.
    Status FindAgain(const HwSurface& table, float strength) const;
    void Restart() { width_ = height_ = 0; }

private:
    enum Memory : size_t {
        Counts,
        Hues,
        SmoothHues,
        Saturations,
        HuePeak,
        SaturationPeak,
        LumaScale,
        kMemories
    };

    Status StartFor(const VideoSurface& source);
    Status MakeMemories(bool isProtected);
    Status Learn(VideoSurface& source, const SurfaceRect& area, bool usesCpu);
    Status LearnOnCpu();
    const HwSurface& Plane(Memory memory) const { return *memories_[memory]->MainPlane(); }

    GpuDevice& device_;
    std::array<OwnedSurface, kMemories> memories_;
    std::array<OwnedSurface, 2> histograms_;  ///< of this picture and the one before
    size_t present_ = 0;
    size_t known_ = 0;            ///< which of them was learned from last
    uint32_t scale_ = 1;          ///< by which histograms are smaller than what was counted
    programs::ColorModel model_;  ///< of the CPU
    uint32_t width_ = 0;
    uint32_t height_ = 0;
};

}  // namespace mmd
