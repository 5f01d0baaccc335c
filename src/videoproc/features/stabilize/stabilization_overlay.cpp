#include "videoproc/features/stabilize/stabilization_overlay.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <numbers>
#include <utility>

#include "gpu/instruments/perf_scope.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/filter_weights.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/features/feature_settings.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/surface_blit.h"

// The shown frame is moved and rotated by its correction, and gaps at its edges are filled from others.

namespace mmd {
namespace {

/// Returns a correction as the matrix that the passes for moving planes take.
PlaneTransform TransformOf(const FrameCorrection& correction) {
    return {{correction.xx, correction.xy, 0, correction.x}, {correction.yx, correction.yy, 0, correction.y}};
}

/// What shaders read where there is no frame. `Border` is the background, or black after other frames.
PlaneOutside OutsideOf(GapFilling filling) {
    using enum GapFilling;
    if (filling == Mirror || filling == FramesMirror) return PlaneOutside::Mirror;
    return filling == Background || filling == FramesBlack ? PlaneOutside::Border : PlaneOutside::Edge;
}

/// The background colour, from `SteadySettings`, as the components of plane 0 (Y) or 1 (U and V), 0 to 1.
std::array<float, 4> ColorOf(uint32_t background, size_t plane) {
    const auto part = [&](uint32_t shift) { return static_cast<float>(background >> shift & 0xFF) / 255; };
    if (plane == 0) return {part(16), part(16), part(16), 1};
    return {part(8), part(0), 0, 1};
}

/// Reads the correction that developers try out. Positions of 1 leave the frame where it is.
FrameCorrection ReadTest(const FeatureSettings& features) {
    const float scale = features.TweakOr("ShakeTestScale", 1.0f);
    const float angle = features.TweakOr("ShakeTestAngle", 0.0f) / 180 * std::numbers::pi_v<float>;
    return MakeCorrection(scale, angle, 1 - features.TweakOr("ShakeTestX", 1.0f),
                          1 - features.TweakOr("ShakeTestY", 1.0f));
}

}  // namespace

/// Reads how to draw stabilised frames, and whether demonstrations show the original beside them.
SteadySettings ReadSteadySettings(const FeatureSettings& features, uint32_t background) {
    const bool showsHalf = features.IsOn(VqFeature::DemoMode, DemoModes::kHalf);
    const bool showsOriginal = features.Strengths().showsShakeBesideOriginal;
    SteadySettings settings{.background = background};
    const float filling = features.TweakOr("ShakeFusion", 3.0f);
    settings.filling =
        filling >= 1 && filling < 6 ? static_cast<GapFilling>(filling) : GapFilling::Background;
    settings.usesLag = features.TweakOr("ShakeUsesLag", true);
    settings.byKernel = features.UsesComputeShaders();
    // The left half shows the original: from a blit of its own in demonstrations, or from this one if users
    // want to compare both (`comparison`). Only that condition includes `kNewerAsFallback`.
    settings.isBesideOriginal =
        showsHalf && !(features.IsOn(VqFeature::CameraShake, ShakeModes::kNewer) && showsOriginal);
    settings.comparison.weight = features.TweakOr(
        "ShakeComparison",
        showsOriginal && features.IsOn(VqFeature::CameraShake, ShakeModes::kAnyNewer) ? 1.0f : 0.0f);
    settings.isTest = features.TweakOr("ShakeTest", 0.0f) != 0;
    if (settings.isTest) settings.test = ReadTest(features);
    return settings;
}

/// Returns how many pixels at each edge aren't used, as they are often noisy: interpolated between `kPoints`.
uint32_t FindEdgeMargin(float height) {
    struct Point {
        float height, margin;
    };
    constexpr Point kPoints[] = {{0, 0}, {120, 0}, {240, 8}, {360, 8}, {480, 12}, {720, 16}, {1080, 24}};
    const float wanted = std::clamp(height, 0.0f, std::end(kPoints)[-1].height);
    const auto next = std::ranges::find_if(
        kPoints, [&](const Point& point) { return point.height >= wanted && point.height > 0; });
    const Point &high = *next, &low = *std::prev(next);
    const float share = (wanted - low.height) / (high.height - low.height);
    const auto margin = static_cast<uint32_t>(low.margin + share * (high.margin - low.margin));
    return margin + margin % 2;
}

/// Returns the ages of all frames, the shown one first, then the nearest in time, which fill its gaps first.
std::array<uint32_t, StabilizationFrameRecord::kFrames> OrderFrames(uint32_t shown) {
    constexpr uint32_t kFrames = StabilizationFrameRecord::kFrames;
    std::array<uint32_t, kFrames> order;
    for (uint32_t i = 0; i < kFrames; ++i) order[i] = i;
    const auto distance = [&](uint32_t frame) {
        return std::pair(frame < shown ? shown - frame : frame - shown, frame);
    };
    std::ranges::sort(order, {}, distance);
    return order;
}

Status StabilizationOverlay::Keep(VideoSurface& source) {
    const Status status = ring_.Add(source, source.GetFormat());
    if (status != Status::Ok) return status;
    if (ring_.Count() == 1) isUsable_ = {};  // older frames are gone, as after a change of size
    std::shift_right(isUsable_.begin(), isUsable_.end(), 1);
    isUsable_[0] = true;
    return status;
}

/// Returns the frames for the corrections of the record, the newest first. `lag`: frames that came after it.
/// The newest frame of all is always usable: if another video has begun, that is its first frame.
StabilizationOverlay::Frames StabilizationOverlay::ChooseFrames(const StabilizationFrameRecord& record,
                                                                size_t lag) {
    for (size_t k = 0; k < kFrames; ++k)
        if (!record.corrections[k].isUsable && k + lag != 0) isUsable_[k + lag] = false;
    size_t age = 0;
    const auto goBack = [&] {
        if (age + 1 < kKept && isUsable_[age + 1]) ++age;
    };
    for (size_t i = 0; i < lag; ++i) goBack();
    // At the beginning of a video, its first frame replaces the missing ones. So it is shown for longer with
    // its original contrast, as features adjust contrast only from the second picture on.
    Frames frames;
    for (VideoSurface*& frame : frames) {
        frame = ring_.At(age);
        goBack();
    }
    return frames;
}

/// Draws one plane, from a single frame or from all, which fill each other's gaps.
Status StabilizationOverlay::DrawPlane(VideoSurface& target, size_t plane, const Frames& all,
                                       const StabilizationFrameRecord& record,
                                       const SteadySettings& settings) {
    const HwSurface* const to = FindPlane(target, plane);
    const std::array order = OrderFrames(std::min(record.delay, kFrames - 1));
    std::array<const HwSurface*, kFrames> frames;
    std::array<PlaneTransform, kFrames> transforms;
    for (size_t i = 0; i < kFrames; ++i) {
        frames[i] = FindPlane(*all[order[i]], plane);
        transforms[i] = TransformOf(settings.isTest ? settings.test : record.corrections[order[i]]);
        if (!frames[i] || !to) return Status::Failed;
    }
    const auto edge = static_cast<float>(FindEdgeMargin(static_cast<float>(target.GetHeight())));
    std::array margins{edge, edge};
    if (record.hasBorder) {
        margins[0] += record.leftBorder;
        margins[1] += record.topBorder;
    }
    const PlaneComparison comparison{settings.comparison.weight, record.zoom};
    if (settings.filling != GapFilling::FramesMirror && settings.filling != GapFilling::FramesBlack)
        return WarpPlane(device_, {.target = *to,
                                   .source = *frames[0],
                                   .area = WholeRect(*to),
                                   .transform = transforms[0],
                                   .outside = OutsideOf(settings.filling),
                                   .margins = margins,
                                   .color = ColorOf(settings.background, plane),
                                   .comparison = comparison});
    const PlaneFusion fusion{.target = *to,
                             .frames = frames,
                             .transforms = transforms,
                             .area = WholeRect(*to),
                             .outside = OutsideOf(settings.filling),
                             .hasBars = record.hasBorder,
                             .bars = {record.leftBorder, record.topBorder},
                             .margins = margins,
                             .weights = *weights_->MainPlane(),
                             .isBesideOriginal = settings.isBesideOriginal};
    return comparison.weight != 0 ? FusePlanes(device_, fusion, comparison)
                                  : FusePlanes(device_, fusion, settings.byKernel);
}

Status StabilizationOverlay::DrawFrames(VideoSurface& target, const Frames& frames,
                                        const StabilizationFrameRecord& record,
                                        const SteadySettings& settings) {
    Status status = Status::Ok;
    for (size_t plane = 0; plane < 2 && status == Status::Ok; ++plane)
        status = DrawPlane(target, plane, frames, record, settings);
    return status;
}

/// Stabilises a part like a whole picture: rotates it around its own centre, and fills gaps without pixels
/// from outside, which may be the picture for the other eye.
Status StabilizationOverlay::DrawPart(VideoSurface& target, const SurfaceRect& part, Frames frames,
                                      StabilizationFrameRecord record, const SteadySettings& settings) {
    const SurfaceRect whole = WholeRect(target);
    // Corrections count in widths of the whole picture, and have to in those of the part.
    const auto rescaleMoves = [&](float width) {
        for (FrameCorrection& correction : record.corrections)
            for (float* const way : {&correction.x, &correction.y}) *way *= whole.right / width;
    };
    // Crops all surfaces to a rectangle that begins at their first pixel, without copying them.
    const auto cropSurfaces = [&](const SurfaceRect& all) {
        const auto width = static_cast<uint32_t>(all.right), height = static_cast<uint32_t>(all.bottom);
        for (VideoSurface* const frame : frames) frame->FitPicture(width, height);
        return target.FitPicture(width, height);
    };
    if (part.left == 0 && part.top == 0 && HasWholeWords(target, part, part)) {
        // If the part begins with the picture, nothing has to be copied: surfaces are cropped meanwhile.
        rescaleMoves(part.right);
        const Status status =
            cropSurfaces(part) ? DrawFrames(target, frames, record, settings) : Status::Failed;
        cropSurfaces(whole);
        return status;
    }
    SurfaceRect inside;
    for (size_t i = 0; i < kFrames; ++i) {
        inside = part;
        const Status status = CropToCopy(frames[i], inside, parts_[i], target.IsProtected());
        if (status != Status::Ok) return status;
    }
    const Status kept = EnsureSurface(device_, stabilizedPart_, *frames[0], target.GetFormat());
    if (kept != Status::Ok) return kept;
    const SurfaceRect from = WholeRect(*stabilizedPart_);
    const float left = part.left - inside.left, top = part.top - inside.top;
    rescaleMoves(from.right);
    // Both bars have this width. Beside the original, only the right one lies in the part.
    const float hidden = settings.isBesideOriginal ? whole.right - left - from.right : left;
    record.leftBorder = std::max(record.leftBorder - hidden, 0.0f);
    record.topBorder = std::max(record.topBorder - top, 0.0f);
    const Status status = DrawFrames(*stabilizedPart_, frames, record, settings);
    return status == Status::Ok ? BlitSurface(target, *stabilizedPart_,
                                              {left, top, left + from.right, top + from.bottom}, from)
                                : status;
}

/// Keeps the new frame, and draws the one that is due. If only a part is shown, the rest is copied.
Status StabilizationOverlay::Draw(VideoSurface& target, VideoSurface& source,
                                  const StabilizationFrameRecord& record, const SteadySettings& settings,
                                  uint32_t taken, const std::optional<SurfaceRect>& part) {
    const PerfScope section(device_, perf_section::kStabilizationOverlay);
    Status status = Status::Ok;
    if (!weights_) status = WriteWeights(device_, weights_, /*ratios=*/{1, 1}, /*strength=*/1);
    if (ring_.Count() == 0) taken = std::max(taken, 1u);
    for (; status == Status::Ok && taken > 0; --taken) status = Keep(source);
    if (status != Status::Ok) return status;
    const Frames frames = ChooseFrames(record, settings.usesLag ? record.lag : 0);
    if (!part) return DrawFrames(target, frames, record, settings);
    for (const SurfaceRect& band : BandsAround(*part, WholeRect(source)))  // later stages may measure them
        if (status == Status::Ok && !IsEmpty(band)) status = BlitSurface(target, source, band, band);
    return status == Status::Ok ? DrawPart(target, *part, frames, record, settings) : status;
}

}  // namespace mmd
