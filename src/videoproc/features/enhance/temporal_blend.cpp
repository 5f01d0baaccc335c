#include "videoproc/features/enhance/temporal_blend.h"

#include "gpu/instruments/perf_scope.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {

std::optional<float> ReadTemporalBlend(const FeatureSettings& settings) {
    if (!settings.IsOn(VqFeature::LCDOverdrive) || !settings.HasShaders({passes::kBlendHistory.shader}))
        return {};
    return settings.Choices().lrtcCoefficient / 100;  // the user's weight, in percent
}

/// Mixes `weight` of the picture with the rest of the history, which becomes the same mix.
Status TemporalBlend::Blend(VideoSurface& picture, float weight) {
    const PerfScope section(device_, perf_section::kTemporalBlend);
    if (!IsReusable(history_, picture, picture.GetFormat())) isValid_ = false;
    Status status = EnsureSurface(device_, history_, picture, picture.GetFormat());
    if (status != Status::Ok) return status;
    if (!isValid_) {
        status = BlitSurface(*history_, picture);
        isValid_ = status == Status::Ok;
        return status;
    }
    const auto constants = FloatConstants({{weight}});
    // Each pass writes the blended plane both into the picture and into the history.
    for (size_t i = 0; const HwSurface* const plane = FindPlane(picture, i); ++i) {
        const HwSurface& history = *FindPlane(*history_, i);
        status = RunPass(device_, passes::kBlendHistory,
                         {.targets = {plane, &history},
                          .images = {&history, plane},
                          .to = WholeRect(*plane),
                          .from = WholeRect(*plane),
                          .constants = constants});
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

}  // namespace mmd
