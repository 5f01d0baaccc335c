#include "videoproc/features/enhance/color_enhancer.h"

#include <cstring>
#include <numbers>

#include "gpu/arrival_watch.h"
#include "gpu/command_scope.h"
#include "gpu/instruments/perf_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/surface_lock.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/enhance/color_passes.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/passes/plane_part.h"

// The user's settings become sectors of hue, from which the GPU makes tables of the new U and V. These change
// only with the settings; the table of skin tones is made for each picture.

namespace mmd {
namespace {

/// A weight that rises from 0 at the first value to 1 at the second, and falls from the third to the fourth.
using Ramp = std::array<float, 4>;

constexpr float Radians(float degrees) { return degrees * std::numbers::pi_v<float> / 180; }
/// Makes a ramp over hues, from degrees.
constexpr Ramp Window(float a, float b, float c, float d) {
    return {Radians(a), Radians(b), Radians(c), Radians(d)};
}
/// The middle hue of a sector, as the angle of {U, V}: red (at 103.45 degrees), yellow, green, and so on.
constexpr float CentreOf(size_t sector) { return Radians(static_cast<float>(sector) * 60 + 103.45f); }

/// Which colours a sector changes: by luma, by the distance from its central hue, and by saturation (0 to 1).
struct SectorShape {
    Ramp lumaRamp, hueWindow, saturationRamp;
};
constexpr SectorShape kSectorShapes[] = {
    // Red, yellow, green, cyan, blue and magenta.
    {{0, 0.05f, 0.7f, 1}, Window(-45, -15, 30, 60), {0.025f, 0.15f, 0.75f, 1.2f}},
    {{0, 0.5f, 0.95f, 1}, Window(-30, -15, 15, 30), {0.025f, 0.1f, 0.65f, 1.2f}},
    {{0, 0, 0.85f, 1}, Window(-60, -30, 45, 60), {0.025f, 0.1f, 0.65f, 1.2f}},
    {{0, 0.2f, 0.95f, 1}, Window(-30, -5, 5, 30), {0.025f, 0.15f, 0.65f, 1.1f}},
    {{0, 0, 0.75f, 1}, Window(-72, -45, 30, 60), {0.025f, 0.1f, 0.7f, 1.1f}},
    {{0, 0.1f, 0.95f, 1}, Window(-45, -180.0f / 7, 30, 60), {0.025f, 0.15f, 0.75f, 1.3f}},
};

/// What `stretchesWhite` changes: bright colours of hardly any saturation, whatever their hue. They gain 10
/// 8-bit steps in U and lose 5 in V.
constexpr float kHalfTurn = std::numbers::pi_v<float>;
constexpr programs::ColorSector kWhiteSector{.lumaRamp = {0.5f, 0.94f, 1, 1},
                                             .hueWindow = {-kHalfTurn, -kHalfTurn, kHalfTurn, kHalfTurn},
                                             .saturationRamp = {0, 0, 0.02f, 0.08f},
                                             .scale = 0,
                                             .shift = {10, -5}};

bool AreEqual(const ColorSectors& a, const ColorSectors& b) { return std::memcmp(&a, &b, sizeof(a)) == 0; }

}  // namespace

/// Makes sectors with the same gain. Their windows overlap, but for a gap between red and yellow, around 133
/// degrees: skin has that hue, and stays as it is.
ColorSectors MakeUniformSectors(float gain) {
    ColorSectors sectors;
    for (size_t i = 0; i < sectors.size(); ++i)
        sectors[i] = {.lumaRamp = {0, 0.5f, 0.85f, 0.94f},
                      .hueWindow = i == 0   ? Window(-60, -30, 10, 20)
                                   : i == 1 ? Window(-20, -10, 30, 60)
                                            : Window(-60, -30, 30, 60),
                      .saturationRamp = {0, 0.1f, 0.4f, 0.7f},
                      .centre = CentreOf(i),
                      .gain = gain};
    return sectors;
}

/// Makes sectors that each have their own gain, and rotate hues by their own angle.
ColorSectors MakeOwnSectors(const std::array<SectorAdjustment, programs::kColorSectors>& adjustments) {
    ColorSectors sectors;
    for (size_t i = 0; i < sectors.size(); ++i)
        sectors[i] = {.lumaRamp = kSectorShapes[i].lumaRamp,
                      .hueWindow = kSectorShapes[i].hueWindow,
                      .saturationRamp = kSectorShapes[i].saturationRamp,
                      .centre = CentreOf(i),
                      .gain = adjustments[i].gain,
                      .hueShift = Radians(adjustments[i].degrees)};
    return sectors;
}

/// Reads how colours change (by an angle and a gain for each sector, or one gain for all), whites, and skin.
bool ColorEnhancer::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& features = request.settings;
    isRepeated_ = request.isRepeated;
    wanted_ = {};
    const auto isOn = [&](const char* name, VqFeature feature) {
        return features.TweakOr(name, features.IsOn(feature));  // unless a developer's tool decides
    };
    if (!request.choice.enhancesColor ||
        !features.HasShaders({Shader::ChangeColors, Shader::MakeSectorTables}))
        return false;
    const FeatureStrengths& strengths = features.Strengths();
    wanted_ = {.learnsOnCpu = !features.TweakOr("ColorStatisticsOnGpu", true),
               .stretchesWhite = isOn("BlueStretch", VqFeature::BlueStretch)};
    if (isOn("ColorStretch", VqFeature::ColorStretch)) {
        std::array<SectorAdjustment, programs::kColorSectors> adjustments;
        for (size_t i = 0; i < adjustments.size(); ++i) {
            const auto& [angle, percent] = strengths.colorStretch[i];
            adjustments[i] = {angle, features.TweakOr("ColorStretchGain", percent / 100)};
        }
        wanted_.sectors = MakeOwnSectors(adjustments);
    } else if (isOn("ColorVibrance", VqFeature::ColorVibrance)) {
        const float level = features.TweakOr("ColorVibranceLevel", ToFraction(strengths.colorVibrance));
        wanted_.sectors = MakeUniformSectors(1 + 0.25f * level);
    }
    if (isOn("Fleshtone", VqFeature::FleshtoneEnhance) &&
        features.HasShaders(
            {Shader::CountColors, Shader::PackColorCounts, Shader::LearnSkin, Shader::FindSkinColors}))
        wanted_.skin = ToFraction(strengths.fleshtone);
    return wanted_.IsOn();
}

/// Makes the tables' surfaces. `sectors_` is never protected, as the CPU writes it.
Status ColorEnhancer::MakeSurfaces(bool isProtected) {
    constexpr uint32_t kBins = programs::kColorBins, kSectorNumbers = sizeof(ColorSectors) / sizeof(float);
    // New surfaces are empty: a picture that is protected while the last one wasn't needs its own tables.
    if (!IsReusable(colors_, kBins, kBins, SurfaceFormat::XX88, isProtected)) last_.reset();
    Status status = EnsureSurfaces(device_,
                                   {{colors_, kBins, kBins, SurfaceFormat::XX88},
                                    {skin_, kBins, kBins, SurfaceFormat::XX88},
                                    {weights_, kBins, kBins, SurfaceFormat::XRGB8888}},
                                   PictureRequest(isProtected));
    if (status == Status::Ok && !sectors_)
        status = CreateSurface(device_, sectors_, kSectorNumbers, 1, SurfaceFormat::XRGB8888, kWrittenByCpu);
    return status;
}

/// Lets the GPU make the tables for these sectors, unless it has them already.
Status ColorEnhancer::UpdateTables(const ColorSectors& sectors) {
    if (last_ && AreEqual(*last_, sectors)) return Status::Ok;
    last_.reset();                         // a failure below leaves no valid tables
    const CommandLossWatch watch;          // notices commands that the host refuses or has no space for
    const ArrivalWatch arrivals(device_);  // notices commands that the host drops silently
    Status status = WriteBytes(*sectors_, std::as_bytes(std::span(&sectors, 1)));
    if (status == Status::Ok)
        status = MakeSectorTables(*colors_->MainPlane(), *weights_->MainPlane(), *sectors_->MainPlane());
    device_.MainWriter()->SubmitCommitted();
    status = watch.FailIfLost(status);  // a failure if there were such commands
    // If the host has dropped the commands, the next picture makes the tables again.
    if (status == Status::Ok && arrivals.HasAllArrived()) last_ = sectors;
    return status;
}

Status ColorEnhancer::Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                              const ColorEnhancerSettings& settings, bool isRepeated) {
    const PerfScope section(device_, perf_section::kEnhanceColors);
    Status status = MakeSurfaces(source.IsProtected());
    if (status != Status::Ok) return status;
    const HwSurface& skin = *skin_->MainPlane();
    const bool knowsSkin = settings.skin > 0;
    if (knowsSkin)
        status = isRepeated && hasLearnt_
                     ? statistics_.FindAgain(skin, settings.skin)
                     : statistics_.FindSkin(skin, source, area, settings.skin, settings.learnsOnCpu);
    hasLearnt_ = knowsSkin && status == Status::Ok;
    if (status == Status::Ok && settings.sectors) status = UpdateTables(*settings.sectors);
    const HwSurface &luma = *source.MainPlane(), &newLuma = *target.MainPlane();
    // The program copies 2 by 2 pixels of luma at once, and leaves out an odd last line or column.
    if (status == Status::Ok && (luma.width % 2 != 0 || luma.height % 2 != 0))
        status = ScalePlane(newLuma, luma, area, area);
    if (status != Status::Ok) return status;
    const HwSurface &chroma = *FindPlane(source, 1), &newChroma = *FindPlane(target, 1);
    return ChangeColors({&newLuma, &newChroma}, {&luma, &chroma},
                        {*colors_->MainPlane(), skin, *weights_->MainPlane(), *sectors_->MainPlane()},
                        FindPlanePart(chroma, newChroma, area),
                        {.knowsSkin = knowsSkin,
                         .usesTables = settings.sectors.has_value(),
                         .stretchesWhite = settings.stretchesWhite,
                         .white = kWhiteSector});
}

}  // namespace mmd
