#pragma once

#include <array>
#include <optional>

#include "gpu/blit_module.h"
#include "gpu/video_surface.h"
#include "programs/color_model.h"
#include "services/status.h"
#include "videoproc/features/enhance/color_statistics.h"

namespace mmd {

class FeatureSettings;

using ColorSectors = std::array<programs::ColorSector, programs::kColorSectors>;

/// Reds, yellows, greens, cyans, blues and magentas, all stronger by this factor.
ColorSectors MakeUniformSectors(float gain);

struct SectorAdjustment {
    float degrees = 0;
    float gain = 1;
};
/// Each of them turned and strengthened by itself.
ColorSectors MakeOwnSectors(const std::array<SectorAdjustment, programs::kColorSectors>& adjustments);

struct ColorEnhancerSettings {
    std::optional<ColorSectors> sectors{};
    /// 0 to 1: how well the film's skin is spared from that, and how far it gets back to its natural hue.
    float skin = 0;
    bool learnsOnCpu = false;
    bool stretchesWhite = false;  ///< bright greys get a little blue

    bool IsOn() const { return sectors || skin > 0 || stretchesWhite; }
};
ColorEnhancerSettings ReadColorEnhancerSettings(const FeatureSettings& features);

/// Changes colours by their hue.
class ColorEnhancer {
public:
    explicit ColorEnhancer(GpuDevice& device) : device_(device), statistics_(device) {}

    /// Both surfaces are NV12. The area is the same in both. `isRepeated`: the source is the last one again.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const ColorEnhancerSettings& settings, bool isRepeated = false);
    /// A new film begins, with other people.
    void Restart() {
        statistics_.Restart();
        hasLearnt_ = false;
    }

private:
    Status MakeSurfaces(bool isProtected);
    Status UpdateTables(const ColorSectors& sectors);

    GpuDevice& device_;
    ColorStatistics statistics_;
    OwnedSurface colors_, skin_, weights_, sectors_;
    std::optional<ColorSectors> last_;  ///< what the tables were made for
    bool hasLearnt_ = false;            ///< from the last picture
};

}  // namespace mmd
