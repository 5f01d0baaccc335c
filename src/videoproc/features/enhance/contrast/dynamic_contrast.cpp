#include "videoproc/features/enhance/contrast/dynamic_contrast.h"

#include <cmath>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "videoproc/common/readback.h"
#include "videoproc/features/enhance/contrast/contrast_graph.h"
#include "videoproc/features/enhance/contrast/contrast_passes.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/plane_blit.h"

namespace mmd {
namespace {

/// Widens a rectangle to multiples of four columns, which shaders count at once.
SurfaceRect OnFours(const SurfaceRect& rect) {
    return {std::floor(rect.left / 4) * 4, rect.top, std::ceil(rect.right / 4) * 4, rect.bottom};
}

}  // namespace

/// Reads the user's settings. A developer's tool may replace each value that has a name here.
DynamicContrastSettings ReadDynamicContrastSettings(const FeatureSettings& features, bool usesKernels) {
    const bool followsLuma =
        features.TweakOr("dcChromaFromLuma", false);  // unless a developer's tool sets it
    DynamicContrastSettings settings{
        .isOn = features.Modes(VqFeature::DynamicContrast) != 0 &&
                features.HasShaders({Shader::CountLumas, Shader::MapLumas,
                                     followsLuma ? Shader::ScaleChromaByLuma : Shader::ScaleChroma}),
        .table = ReadContrastTableSettings(features, usesKernels),
        .followsLuma = followsLuma,
        .showsCurve = features.TweakOr("dcCurveGraphOn", false)};
    settings.table.equaliser.strength = features.TweakOr("dcStrengthGain", 1.0f);
    if (const float gain = features.TweakOr("dcChromaGainOverride", 0.0f); gain != 0)
        settings.chromaGain = gain;
    constexpr std::array kNames{"dcChromaParam1", "dcChromaParam2", "dcChromaParam3", "dcChromaParam4",
                                "dcChromaParam5", "dcChromaParam6", "dcChromaParam7", "dcChromaParam8"};
    for (size_t i = 0; i < kNames.size(); ++i)
        settings.lumaLimits[i] = features.TweakOr(kNames[i], settings.lumaLimits[i]);
    return settings;
}

/// Makes new histograms and a new table if the size has changed, or after `Restart`.
Status DynamicContrast::StartFor(const VideoSurface& source) {
    if (source.GetWidth() == width_ && source.GetHeight() == height_) return Status::Ok;
    width_ = height_ = 0;  // until everything is there
    for (OwnedSurface& counts : counts_) {
        counts.reset();
        const Status status =
            EnsureSharedValues(device_, counts, kHistogramValues, CountsRequest(source.IsProtected()));
        if (status != Status::Ok) return status;
    }
    table_.Restart();
    tableSettings_.reset();
    width_ = source.GetWidth();
    height_ = source.GetHeight();
    pixels_.fill(width_ * height_);
    return Status::Ok;
}

/// Counts the picture's luma into histogram `present_`, and changes it by a table from the other one, that of
/// the last picture. After a seek, its own is used. A repeated picture keeps the last table.
Status DynamicContrast::Process(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                                const DynamicContrastSettings& settings, bool isRepeated,
                                const std::optional<SurfaceRect>& shown) {
    const PerfScope section(device_, perf_section::kDynamicContrast);
    Status status = StartFor(source);
    if (status != Status::Ok) return status;
    const HwSurface &luma = *source.MainPlane(), &newLuma = *target.MainPlane();
    const PlanePart part = FindPlanePart(luma, newLuma, area);
    VideoSurface &counts = *counts_[present_], &lastCounts = *counts_[1 - present_];
    // A repeated picture was counted before, and keeps its table unless a developer changes the settings.
    const bool keepsTable = isRepeated && tableSettings_ == settings.table;

    if (!keepsTable) {
        const PlanePart counted = shown ? FindPlanePart(luma, newLuma, OnFours(*shown)) : part;
        status = CountLumas(*counts.MainPlane(), luma, counted);
        pixels_[present_] = counted.Width() * counted.Height();
        // After a seek the last histogram may be of another scene. This picture may be paused, and stay with
        // its table, so the table is made from its own histogram.
        const bool hasNewScene = std::exchange(hasJumped_, false) && !table_.IsNew();
        const uint32_t used = hasNewScene ? present_ : 1 - present_;
        if (status == Status::Ok) status = table_.Update(*counts_[used], pixels_[used], settings.table);
        if (status == Status::Ok) tableSettings_ = settings.table;
    }
    // The shader also clears a histogram for the next picture: usually that of the last one. If the table was
    // kept, the next table is still made from that, so the other histogram is cleared, which is empty.
    const VideoSurface& spentCounts = keepsTable ? counts : lastCounts;
    if (status == Status::Ok)
        status = MapLumas(newLuma, luma, table_.Lumas(), *spentCounts.MainPlane(), part);
    if (status == Status::Ok) status = ChangeChroma(target, source, area, settings);
    if (status != Status::Ok) return status;
    if (settings.showsCurve) DrawContrastCurve(target, table_.Curve());
    if (!keepsTable) present_ = 1 - present_;
    return Status::Ok;
}

/// Changes the saturation as the contrast does.
Status DynamicContrast::ChangeChroma(VideoSurface& target, VideoSurface& source, const SurfaceRect& area,
                                     const DynamicContrastSettings& settings) const {
    const HwSurface& chroma = *FindPlane(source, 1);
    const HwSurface& newChroma = *FindPlane(target, 1);
    const PlanePart part = FindPlanePart(chroma, newChroma, area);
    const float gain = settings.chromaGain.value_or(table_.ChromaGain());
    if (!settings.followsLuma) return ScaleChroma(newChroma, chroma, part, gain, table_.StoredGain());
    return ScaleChromaByLuma(newChroma, *source.MainPlane(), chroma, part, gain, table_.StoredGain(),
                             settings.lumaLimits);
}

}  // namespace mmd
