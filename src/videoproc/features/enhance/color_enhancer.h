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

/// How colours change in each of six sectors of hue: reds, yellows, greens, cyans, blues and magentas.
using ColorSectors = std::array<programs::ColorSector, programs::kColorSectors>;

/// Returns sectors that multiply saturation by `gain`, but spare the hue of skin.
ColorSectors MakeUniformSectors(float gain);

struct SectorAdjustment {
    float degrees = 0;  ///< by which the hue turns
    float gain = 1;     ///< of the saturation
};
/// Returns sectors that change colours by one adjustment each.
ColorSectors MakeOwnSectors(const std::array<SectorAdjustment, programs::kColorSectors>& adjustments);

struct ColorEnhancerSettings {
    std::optional<ColorSectors> sectors{};  ///< empty: hues and saturation stay
    /// 0 to 1: how much the video's skin tones are spared from `sectors`, and move to a natural hue instead.
    float skin = 0;
    bool learnsOnCpu = false;     ///< else the GPU learns skin tones
    bool stretchesWhite = false;  ///< bright greys get a little blue

    bool IsOn() const { return sectors || skin > 0 || stretchesWhite; }
};

/// Changes colours by their hue: strengthens and turns them, moves skin tones to a natural hue, and makes
/// whites bluer. GPU tables hold what becomes of each pair of U and V; the one for skin is made for each
/// picture, as `ColorStatistics` learns the skin of the video.
class ColorEnhancer final : public EnhancementStage {
public:
    explicit ColorEnhancer(GpuDevice& device) : device_(device), statistics_(device) {}

    bool Prepare(const EnhancementRequest& request) override;
    Status Run(const EnhancementStep& step) override {
        return Process(step.to, step.from, step.area, wanted_, isRepeated_);
    }
    /// Forgets the skin tones that were learnt.
    void Restart() override {
        statistics_.Restart();
        hasLearnt_ = false;
    }
    void Follow(const PlaybackStep& playback) override {
        if (playback.isDiscontinuous) Restart();
    }

    /// Writes the area of `source` with new colours. Both are NV12. `isRepeated`: it's the last one again.
    Status Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                   const ColorEnhancerSettings& settings, bool isRepeated = false);

private:
    Status MakeSurfaces(bool isProtected);
    Status UpdateTables(const ColorSectors& sectors);

    GpuDevice& device_;
    ColorStatistics statistics_;
    ColorEnhancerSettings wanted_;
    bool isRepeated_ = false;                         ///< the next picture is the last one again
    OwnedSurface colors_, skin_, weights_, sectors_;  ///< GPU tables by U and V, and the six sectors
    std::optional<ColorSectors> last_;                ///< that the tables were made for; empty without tables
    bool hasLearnt_ = false;                          ///< `statistics_` has counted the last picture
};

}  // namespace mmd
