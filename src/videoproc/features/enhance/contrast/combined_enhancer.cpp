#include "videoproc/features/enhance/contrast/combined_enhancer.h"

#include <algorithm>
#include <string>

#include "programs/shaders/contrast_records.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/contrast/contrast_graph.h"
#include "videoproc/features/enhance/denoiser.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/passes/plane_part.h"
#include "videoproc/scaling/debug_text.h"

// Output is delayed by one picture. Of the two surfaces in `delayed_`, number `pictures_` % 2 has the last
// picture, which is shown now, and the other one gets the new picture.

namespace mmd {
namespace {

constexpr uint32_t kCleans = programs::records::kCleansDelayed,
                   kSharpens = programs::records::kSharpensDelayed,
                   kAdjusts = programs::records::kAdjustsDelayed;

constexpr uint32_t kSmallPicture = 768 * 576;  // pixels of standard definition

Status CopyBothPlanes(VideoSurface& to, VideoSurface& from) {
    Status status = Status::Ok;
    for (const size_t plane : {0u, 1u})
        if (status == Status::Ok) status = CopyPlaneElements(*FindPlane(to, plane), *FindPlane(from, plane));
    return status;
}

}  // namespace

/// Reads which of denoising, sharpening and contrast may run, by the bits of `modes`, and how strongly.
CombinedEnhancerSettings ReadCombinedEnhancerSettings(const FeatureSettings& features, uint32_t modes,
                                                      const SurfaceRect& from, const SurfaceRect& to,
                                                      bool usesKernels) {
    // A feature's mode `kCombined` stands for the program that this class runs.
    if (!features.IsOn(VqFeature::Denoise, DenoiseModes::kCombined)) modes &= ~kCleans;
    if ((features.DetailModes() & DetailModes::kCombined) == 0) modes &= ~kSharpens;
    if (!features.IsOn(VqFeature::DynamicContrast, ContrastModes::kCombined)) modes &= ~kAdjusts;
    modes = features.TweakOr("dcvModeMask", modes);  // a developer's tool may replace them
    if (!features.HasShaders({Shader::CopySingles, Shader::CopyPairs,
                              modes & kAdjusts ? Shader::EnhanceDelayedByTable : Shader::EnhanceDelayed}))
        return {};

    const float width = from.right - from.left, height = from.bottom - from.top;
    const float scale =
        std::clamp(std::max((to.right - to.left) / width, (to.bottom - to.top) / height), 1.0f, 6.0f);
    const float zoom = (scale - 1) / scale;  // 0 for pictures that aren't enlarged, up to 5 / 6
    const bool isSmall = width * height <= static_cast<float>(kSmallPicture);
    constexpr float kBend = 1.0f / 11;  // up to this level the strength rises to 0.4, from there on to 0.94
    const float wanted = ToFraction(features.Strengths().detail);
    float detail = features.TweakOr("dcvStrength",
                                    wanted <= kBend ? wanted / kBend * 0.4f : (wanted - 0.1f) * 0.6f + 0.4f);
    // Scaling enlarges details, so sharpen enlarged pictures less: small ones, and all with a new contrast.
    if (isSmall || (modes & kAdjusts) != 0)
        detail *= std::max(0.0f, 1 - (1 - features.TweakOr("dcvZoomKeep", 0.3f)) * zoom);
    if (isSmall) detail *= features.TweakOr("dcvSmallSourceScale", 0.95f);

    CombinedEnhancerSettings settings{
        .hasContrast = (modes & kAdjusts) != 0,
        .noiseLevel = (modes & kCleans) != 0
                          ? features.TweakOr("dcvDetailLevel", ToFraction(features.Strengths().denoise))
                          : 0,
        .detailLevel = (modes & kSharpens) != 0 ? detail : 0,
        // The stronger the sharpener, the smaller the differences that it sharpens fully.
        .detailRange = {features.TweakOr("dcvLowLevel", (1 - detail) * 50 + 5),
                        features.TweakOr("dcvHighLevel", 50.0f)},
        .table = ReadContrastTableSettings(features, usesKernels, /*onlyCurve=*/true),
        .keepsChroma = features.TweakOr("dcChromaGainOverride", 0u) == 1,
        .showsCurve = features.TweakOr("dcCurveGraphOn", false)};
    const float keptZoom =
        isSmall ? std::max(0.0f, 1 - (1 - features.TweakOr("dcvZoomKeepSmall", 0.45f)) * zoom) : 1;
    // `keptZoom` lowers two of these for enlarged small pictures.
    settings.others = {.numberA = features.TweakOr("dcvParamA", 1.0f),
                       .numbersEToG = {features.TweakOr("dcvParamE", detail * 0.12f),
                                       features.TweakOr("dcvParamF", 0.15f) * keptZoom,
                                       features.TweakOr("dcvParamG", 0.15f) * keptZoom},
                       .modesBToD = {features.TweakOr("dcvParamB", 2u), features.TweakOr("dcvParamC", 1u),
                                     features.TweakOr("dcvParamD", 0u)}};
    settings.table.equaliser.strength = features.TweakOr("dcvContrastStrength", 1.0f);
    return settings;
}

/// Makes the surfaces for pictures like `source`. Where these are new, the stream begins anew.
Status CombinedEnhancer::MakeSurfaces(const VideoSurface& source, bool hasContrast) {
    for (OwnedSurface& delayed : delayed_) {
        if (!IsReusable(delayed, source, source.GetFormat())) isPrimed_ = false;
        const Status status = EnsureSurface(device_, delayed, source, source.GetFormat());
        if (status != Status::Ok) return status;
    }
    // Without contrast there are no histograms, and those from before a new stream are out of date.
    const bool keepsHistograms = isPrimed_ && hasContrast;
    if (!keepsHistograms) table_.Restart();
    for (OwnedSurface& counts : counts_) {
        if (!keepsHistograms) counts.reset();
        if (!hasContrast) continue;
        const Status status =
            EnsureSharedValues(device_, counts, kHistogramValues, CountsRequest(source.IsProtected()));
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Shows the last picture, enhanced, and keeps `source` for the next call; after a seek, shows `source`.
Status CombinedEnhancer::Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                                 const CombinedEnhancerSettings& settings, bool isRepeated) {
    if (area != area_) isPrimed_ = false;
    area_ = area;
    Status status = MakeSurfaces(source, settings.hasContrast);
    if (status != Status::Ok) return status;
    isRepeated = isRepeated && !hasJumped_;
    if (!isPrimed_ || (isRepeated && pictures_ == 0)) return Prime(target, source);
    if (isRepeated) --pictures_;  // each of the two surfaces gets the same role as in the last call
    if (hasJumped_) {
        status = ReplaceLast(target, source, area, settings);
        if (status != Status::Ok) return status;
        hasJumped_ = false;
    }
    status = ChangeLuma(target, source, area, settings, isRepeated);
    if (status == Status::Ok) status = ChangeChroma(target, source, area, settings);
    if (settings.showsCurve) DrawContrastCurve(target, table_.Curve());
    if (ShowsDebugText(device_)) {  // "DC" is dynamic contrast; what "Roveda" means isn't known
        DrawDebugText(target, "Roveda DC gainUV = " + std::to_string(table_.ChromaGain()),
                      {.x = 40, .y = 40});
        DrawDebugText(target, "Roveda DC frame count= " + std::to_string(pictures_ + 1), {.x = 40, .y = 60});
        if (target.GetFormat() == SurfaceFormat::P010)
            DrawDebugText(target, "Source Format: P010", {.x = 40, .y = 80});
    }
    ++pictures_;
    return status;
}

/// Makes `source` the last picture, so that it is shown without delay after a seek. Contrast needs its
/// histogram, which `ChangeLuma` counts. `Process` then overwrites what this call writes into `target`.
Status CombinedEnhancer::ReplaceLast(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                                     const CombinedEnhancerSettings& settings) {
    Status status = Status::Ok;
    if (settings.hasContrast) {
        status = ChangeLuma(target, source, area, settings, /*isRepeated=*/false);
        ++pictures_;
    }
    return status == Status::Ok ? CopyBothPlanes(*delayed_[pictures_ % 2], source) : status;
}

/// Begins a stream: keeps the first picture, and shows it unchanged.
Status CombinedEnhancer::Prime(VideoSurface& target, VideoSurface& source) {
    pictures_ = 0;
    Status status = CopyBothPlanes(*delayed_[0], source);
    if (status == Status::Ok) status = CopyBothPlanes(target, source);
    if (status != Status::Ok) return status;
    isPrimed_ = true;
    hasJumped_ = false;
    return Status::Ok;
}

/// Runs the program: keeps the new luma denoised, and shows the last one. For contrast it also counts the new
/// luma, while the table comes from the counts of the last picture.
Status CombinedEnhancer::ChangeLuma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                                    const CombinedEnhancerSettings& settings, bool isRepeated) {
    VideoSurface &last = *delayed_[pictures_ % 2], &next = *delayed_[1 - pictures_ % 2];
    const HwSurface& luma = *source.MainPlane();
    const PlanePart part = FindPlanePart(luma, *target.MainPlane(), area);
    DelayedPlanes planes{*target.MainPlane(), luma, *last.MainPlane(), *next.MainPlane()};
    if (settings.hasContrast) {
        VideoSurface &counts = *counts_[pictures_ % 2], &lastCounts = *counts_[1 - pictures_ % 2];
        const uint32_t pixels = part.Width() / luma.bytesPerElement * part.Height();
        // The shader adds the new luma to `counts`, and clears `lastCounts` for the picture after it. The
        // luma of a repeated picture was already added, so `counts` are cleared here, and the table stays.
        const bool keepsTable = isRepeated && !table_.IsNew();
        const Status status =
            keepsTable ? ClearOnGpu(counts) : table_.Update(lastCounts, pixels, settings.table);
        if (status != Status::Ok) return status;
        planes.table = &table_.Lumas();
        planes.spentCounts = lastCounts.MainPlane();
        planes.counts = counts.MainPlane();
    }
    DelayedNumbers numbers = settings.others;
    // A new pixel is mixed with that of the last picture. Its weight rises from 0.1, if they differ by 1.5
    // 8-bit steps, which is noise, to 1 at the threshold, from which on something has moved.
    numbers.noiseSlope =
        0.9f / (FindDenoiseThreshold(settings.noiseLevel, source.GetWidth() * source.GetHeight()) - 1.5f);
    numbers.detail = 1.25f * settings.detailLevel;
    numbers.detailRange = settings.detailRange;
    numbers.modes = (settings.noiseLevel > 0 ? kCleans : 0) | (settings.detailLevel > 0 ? kSharpens : 0) |
                    (settings.hasContrast ? kAdjusts : 0);
    return EnhanceDelayed(planes, part, numbers);
}

/// Shows the last picture's chroma, with the saturation that suits the new contrast, and keeps the new one's.
Status CombinedEnhancer::ChangeChroma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                                      const CombinedEnhancerSettings& settings) {
    VideoSurface &last = *delayed_[pictures_ % 2], &next = *delayed_[1 - pictures_ % 2];
    const HwSurface &from = *FindPlane(last, 1), &to = *FindPlane(target, 1);
    // `StoredGain` only counts where `ChromaGain` is 0, as the GPU has then computed the gain.
    Status status =
        settings.hasContrast && !settings.keepsChroma
            ? ScaleChroma(to, from, FindPlanePart(from, to, area), table_.ChromaGain(), table_.StoredGain())
            : CopyPlaneElements(to, from);
    if (status == Status::Ok) status = CopyPlaneElements(*FindPlane(next, 1), *FindPlane(source, 1));
    return status;
}

}  // namespace mmd
