#include "videoproc/compose/frame_plan.h"

#include "videoproc/compositor/compose_step.h"

namespace mmd {
namespace {

using programs::TransferFunction;
using SurfaceFormat::NV12, SurfaceFormat::P010, SurfaceFormat::R16G16B16A16F, SurfaceFormat::RGB2101010,
    SurfaceFormat::RGB2101010_XR_BIAS, SurfaceFormat::UYVY, SurfaceFormat::XRGB8888, SurfaceFormat::YUY2;

bool IsWide(const PictureColors& colors) { return colors.matrix == PictureColors::Matrix::Bt2020; }
bool IsRgbFrame(const FrameFacts& frame) {
    return ComposedTargetOf(frame.format) == programs::ComposedTarget::Rgb;
}
bool IsHdr(const FrameFacts& frame) { return frame.colors.curve != TransferFunction::Sdr; }

/// The only RGB format that programs write for HDR frames. They write HLG as YUV only.
SurfaceFormat HdrRgbFormat(const FrameFacts& frame) {
    return frame.colors.curve == TransferFunction::Linear ? R16G16B16A16F : RGB2101010;
}

/// The format of tone-mapped video. YUV has no room for colours brighter than white.
SurfaceFormat ToneMappedFormat(const StreamFacts& stream, const FrameFacts& frame) {
    const bool isDeep = frame.format == RGB2101010 || frame.format == R16G16B16A16F;
    if (IsHdr(frame))
        return isDeep && frame.colors.curve != TransferFunction::Hlg ? HdrRgbFormat(frame) : P010;
    // Programs that convert HDR don't apply the user's gamma.
    if (frame.gamma != 1 || stream.hasKey || !IsRgbFrame(frame))
        return isDeep || frame.format == P010 ? P010 : NV12;
    if (frame.format == RGB2101010_XR_BIAS) return P010;
    return isDeep || stream.canBeDrawnDirectly ? frame.format : XRGB8888;
}

/// The format of converted RGB, which stays RGB wherever programs can write it.
SurfaceFormat ConvertedRgbFormat(const FrameFacts& frame) {
    if (IsRgbFrame(frame) && IsHdr(frame)) return HdrRgbFormat(frame);
    if (IsRgbOfEightBits(frame.format) || frame.format == RGB2101010 || frame.format == R16G16B16A16F)
        return frame.format;
    return IsHdr(frame) || frame.format == P010 ? P010 : NV12;
}

/// Features and deinterlacing need packed video in planes.
bool CanBecomeRgb(const StreamFacts& stream) {
    return !stream.hasKey && !stream.needsHdrConversion && !(IsPacked(stream.format) && stream.isProcessed);
}

/// The format of processed video without HDR conversion. The best filters make RGB at once, from all of the
/// chroma.
SurfaceFormat ProcessedFormat(const StreamFacts& stream, const FrameFacts& frame) {
    if (CanBecomeRgb(stream) && (IsRgbOfEightBits(frame.format) || frame.format == RGB2101010_XR_BIAS))
        return XRGB8888;
    const bool staysPacked = IsPacked(stream.format) && stream.format == frame.format;
    // Scaled video and moved chroma have values between 8-bit steps, which such frames can show.
    const bool isDeep = frame.format == RGB2101010 || frame.format == R16G16B16A16F || frame.format == P010;
    const bool isFiltered = stream.isScaled || stream.hasOtherSiting;
    if (isDeep && isFiltered && stream.format == NV12 && !stream.hasKey) return P010;
    // The same holds for chroma that is only moved, as long as there is no output.
    const bool onlyMoves =
        frame.format == SurfaceFormat::Invalid && stream.hasOtherSiting && !stream.isScaled;
    if (onlyMoves && stream.format == NV12 && !stream.hasKey) return P010;
    // NV12 frames show eight bits only, but luma keys and HDR conversion need finer steps.
    const bool staysDeep =
        stream.format == P010 && (frame.format != NV12 || stream.needsHdrConversion || stream.hasKey);
    return staysDeep || staysPacked ? stream.format : NV12;
}

/// Whether the planned picture can be drawn straight onto the frame, in the frame's format and colours.
bool CanDrawDirectly(const StreamPlan& plan, const StreamFacts& stream, const FrameFacts& frame) {
    using enum StreamPlan::HdrState;
    if (!frame.drawsVideosFirst || !stream.canBeDrawnDirectly || plan.range == StreamPlan::Range::Last)
        return false;
    if (IsRgbFrame(frame))
        return plan.format == frame.format || (IsPlainRgb(plan.format) && IsRgbOfEightBits(frame.format));
    const bool hasCodes =
        plan.hdrState == Converted || (stream.colors.ToColorimetry().IsLike(frame.colors.ToColorimetry()) &&
                                       stream.colors.InFullRgb().ToRgb() == frame.colors.ToRgb());
    const bool isAdjusted = plan.hdrState == Converted || !stream.isAdjusted || IsPacked(frame.format);
    return plan.format == frame.format && hasCodes && isAdjusted && frame.gamma == 1;
}

}  // namespace

StreamPlan::Range PlanRange(const StreamFacts& stream, const FrameFacts& frame) {
    using enum StreamPlan::Range;
    if (!stream.isVideo) {
        const bool isWanted = IsRgbFrame(frame) && !IsHdr(frame) && !IsWide(frame.colors) &&
                              frame.colors.isStudio && frame.userRange != RgbRange::Full;
        const bool isThere = stream.colors.isStudio && !IsWide(stream.colors);
        return isWanted == isThere ? Full : isWanted ? ByMatrix : Widened;
    }
    if (!IsRgbFrame(frame)) return Full;
    // For BT.2020, `isStudio` isn't the range of the RGB that video becomes.
    const auto isStudio = [](const PictureColors& colors) { return colors.isStudio && !IsWide(colors); };
    const RgbRange wanted =
        isStudio(stream.colors) || isStudio(frame.colors) ? RgbRange::Studio : RgbRange::Full;
    if (frame.userRange.value_or(wanted) != RgbRange::Studio) return Full;
    if (IsHdr(frame)) return IsWide(stream.colors) ? Full : ByMatrix;
    // Programs that convert video apply the user's gamma after the matrix, and have no limited range for
    // BT.2020. Those that convert HDR make full-range RGB only, but keyed video stays YUV.
    if (stream.needsHdrConversion && stream.hasKey && frame.hdrSupport == HdrSupport::BeforeCompositing)
        return ByMatrix;
    return IsWide(stream.colors) || stream.needsHdrConversion || frame.gamma != 1 ? Last : ByMatrix;
}

StreamPlan PlanStream(const StreamFacts& stream, const FrameFacts& frame) {
    using enum StreamPlan::HdrState;
    StreamPlan plan{.range = PlanRange(stream, frame), .format = stream.format};
    const bool isConvertedByCompositor = frame.composesRgbAsHdr && !stream.isVideo;
    const bool convertsHdr = stream.needsHdrConversion && frame.hdrSupport == HdrSupport::BeforeCompositing &&
                             !isConvertedByCompositor;
    // Packed frames get packed pictures as plain copies.
    const bool isAdjustedFirst = stream.isAdjusted && IsPacked(frame.format);
    const bool needsProcessing = stream.isScaled || stream.isProcessed || isAdjustedFirst;
    if (convertsHdr) {
        plan.hdrState = !stream.isVideo ? Recoded : stream.hasKey ? ConvertedKeyed : Converted;
        plan.format = stream.isVideo ? ToneMappedFormat(stream, frame) : ConvertedRgbFormat(frame);
    } else if (stream.isVideo && (needsProcessing || stream.hasOtherSiting)) {
        plan.format = ProcessedFormat(stream, frame);
        // Downscaling to RGB at once would round to eight bits on the way, and older GPUs enlarge 10-bit
        // chroma better as a plane.
        const bool isScaledAsYuv =
            stream.isDownscaled || (stream.isScaled && stream.format == P010 && !stream.isResampledLater);
        const StreamPlan atOnce{.range = plan.range, .format = RGB2101010};
        if (CanBecomeRgb(stream) && !isScaledAsYuv && CanDrawDirectly(atOnce, stream, frame))
            plan.format = RGB2101010;
    } else {
        // Blits downscale RGB with better filters than the compositor.
        const bool isDownscaledFirst = stream.isDownscaled && !stream.needsHdrConversion &&
                                       IsPlainRgb(frame.format) && CanDrawDirectly(plan, stream, frame);
        plan.usesSource = stream.isVideo || (plan.range == StreamPlan::Range::Full && !isDownscaledFirst);
    }
    plan.isDrawnDirectly = !plan.usesSource && (plan.hdrState == Unchanged || plan.hdrState == Converted) &&
                           CanDrawDirectly(plan, stream, frame);
    // The compositor moves the chroma of such video itself, which saves a pass if that is all.
    if (stream.isResampledLater && !convertsHdr && !needsProcessing && !plan.isDrawnDirectly) {
        plan.usesSource = true;
        plan.format = stream.format;
    }
    return plan;
}

}  // namespace mmd
