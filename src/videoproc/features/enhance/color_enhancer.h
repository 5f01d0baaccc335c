#pragma once

#include <array>
#include <optional>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "programs/color_model.h"
#include "services/status.h"
#include "videoproc/features/enhance/color_statistics.h"
#include "videoproc/features/enhancement_pipeline.h"

namespace mmd {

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

/// Changes colours by their hue.
class ColorEnhancer final : public EnhancementStage {
public:
    explicit ColorEnhancer(GpuDevice& device) : device_(device), statistics_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override {
        return Process(step.to, step.from, step.area, wanted_, isRepeated_);
    }
    /// Skin tones are learnt anew.
    void Restart() override {
        statistics_.Restart();
        hasLearnt_ = false;
    }
    void Follow(const PlaybackStep& playback) override {
        if (playback.isDiscontinuous) Restart();
    }

    /// Both surfaces are NV12. The area is the same in both. `isRepeated`: the source is the last one again.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const ColorEnhancerSettings& settings, bool isRepeated = false);

private:
    Status MakeSurfaces(bool isProtected);
    Status UpdateTables(const ColorSectors& sectors);

    GpuDevice& device_;
    ColorStatistics statistics_;
    ColorEnhancerSettings wanted_;
    bool isRepeated_ = false;
    OwnedSurface colors_, skin_, weights_, sectors_;
    std::optional<ColorSectors> last_;  ///< what the tables were made for
    bool hasLearnt_ = false;            ///< from the last picture
};

}  // namespace mmd
