#include "videoproc/compose/frame_plan.h"

#include "videoproc/compositor/compose_step.h"

namespace mmd {
namespace {

using programs::TransferFunction;
using SurfaceFormat::NV12, SurfaceFormat::P010, SurfaceFormat::R16G16B16A16F, SurfaceFormat::RGB2101010,
    SurfaceFormat::RGB2101010_XR_BIAS, SurfaceFormat::UYVY, SurfaceFormat::XRGB8888, SurfaceFormat::YUY2;

/// Whether RGB has studio range by these colours. With BT.2020, `isStudio` is the range of YUV instead.
bool HasStudioRgb(const PictureColors& colors) { return colors.isStudio && !colors.IsBt2020(); }
bool IsRgbFrame(const FrameFacts& frame) {
    return ComposedTargetOf(frame.format) == programs::ComposedTarget::Rgb;
}
bool IsHdr(const FrameFacts& frame) { return frame.colors.curve != TransferFunction::Sdr; }

/// Returns the only RGB format that programs can write for HDR frames: half floats if linear, else ten bits.
SurfaceFormat HdrRgbFormat(const FrameFacts& frame) {
    return frame.colors.curve == TransferFunction::Linear ? R16G16B16A16F : RGB2101010;
}

/// Returns tone-mapped video's format: RGB for RGB frames where possible, as YUV can't exceed white.
SurfaceFormat ToneMappedFormat(const StreamFacts& stream, const FrameFacts& frame) {
    const bool isDeep = frame.format == RGB2101010 || frame.format == R16G16B16A16F;
    if (IsHdr(frame))
        // HDR conversion only writes HLG as YUV.
        return isDeep && frame.colors.curve != TransferFunction::Hlg ? HdrRgbFormat(frame) : P010;
    // These need YUV: the compositor only applies the user's gamma and luma keys to videos.
    if (frame.gamma != 1 || stream.hasKey || !IsRgbFrame(frame))
        return isDeep || frame.format == P010 ? P010 : NV12;
    if (frame.format == RGB2101010_XR_BIAS) return P010;  // programs don't know XR bias
    // On 8-bit frames, only videos that are drawn straight onto them need their format.
    return isDeep || stream.canBeDrawnDirectly ? frame.format : XRGB8888;
}

/// Returns the format of graphics with a converted transfer function: RGB if programs can write it.
SurfaceFormat ConvertedRgbFormat(const FrameFacts& frame) {
    if (IsRgbFrame(frame) && IsHdr(frame)) return HdrRgbFormat(frame);
    if (IsRgbOfEightBits(frame.format) || frame.format == RGB2101010 || frame.format == R16G16B16A16F)
        return frame.format;
    return IsHdr(frame) || frame.format == P010 ? P010 : NV12;
}

/// Whether scaling or processing may also convert the video to RGB. Luma keys and HDR conversion come later,
/// and need YUV; packed video becomes NV12 first if features or deinterlacing work on it.
bool CanBecomeRgb(const StreamFacts& stream) {
    return !stream.hasKey && !stream.needsHdrConversion && !(IsPacked(stream.format) && stream.isProcessed);
}

/// Returns the format of video that is scaled, processed or gets its chroma moved before the compositor.
/// It is NV12 except for these:
///     XRGB8888   for frames of 8-bit RGB or with XR bias, if the video can become RGB at once
///     P010       for NV12 that gets values between 8-bit steps, if the frame can show them; without a
///                frame yet, only for chroma that moves
///     its own    for P010, unless the frame is NV12, and for packed video if the frame is alike
SurfaceFormat ProcessedFormat(const StreamFacts& stream, const FrameFacts& frame) {
    // The best filters make 8-bit RGB at once, so that no chroma is lost in between.
    if (CanBecomeRgb(stream) && (IsRgbOfEightBits(frame.format) || frame.format == RGB2101010_XR_BIAS))
        return XRGB8888;
    const bool staysPacked = IsPacked(stream.format) && stream.format == frame.format;
    const bool isDeep = frame.format == RGB2101010 || frame.format == R16G16B16A16F || frame.format == P010;
    const bool isFiltered = stream.isScaled || stream.hasOtherSiting;
    if (isDeep && isFiltered && stream.format == NV12 && !stream.hasKey) return P010;
    // Moved chroma would tint the picture if it were rounded to eight bits before the output is known.
    const bool onlyMovesChroma =
        frame.format == SurfaceFormat::Invalid && stream.hasOtherSiting && !stream.isScaled;
    if (onlyMovesChroma && stream.format == NV12 && !stream.hasKey) return P010;
    // On NV12 frames, only luma keys and HDR conversion need the finer steps of ten bits.
    const bool staysDeep =
        stream.format == P010 && (frame.format != NV12 || stream.needsHdrConversion || stream.hasKey);
    return staysDeep || staysPacked ? stream.format : NV12;
}

/// Whether the planned picture can be drawn on the frame: in its format and colours, with nothing in the way.
/// Not if a grey layer has to limit its RGB range, as the compositor may have to draw that layer below it.
bool CanDrawDirectly(const StreamPlan& plan, const StreamFacts& stream, const FrameFacts& frame) {
    using enum StreamPlan::HdrState;
    if (!frame.drawsVideosFirst || !stream.canBeDrawnDirectly ||
        plan.range == StreamPlan::Range::LimitedByGreyLayer)
        return false;
    if (IsRgbFrame(frame))
        return plan.format == frame.format || (IsPlainRgb(plan.format) && IsRgbOfEightBits(frame.format));
    // A YUV frame needs its own kind of YUV (the range that it would have as RGB doesn't count), with colour
    // controls applied. Packed frames always get such pictures (`isAdjustedFirst` in `PlanStream`).
    const bool hasSameYuv =
        plan.hdrState == Converted || (stream.colors.ToColorimetry().IsLike(frame.colors.ToColorimetry()) &&
                                       stream.colors.InFullRgb().ToRgb() == frame.colors.ToRgb());
    const bool isAdjusted = plan.hdrState == Converted || !stream.isAdjusted || IsPacked(frame.format);
    return plan.format == frame.format && hasSameYuv && isAdjusted && frame.gamma == 1;
}

}  // namespace

/// Decides how a stream gets the frame's range of RGB. For graphics, a matrix limits or widens it. Video gets
/// limited RGB if the stream or the frame asks for it, unless the user has chosen a range.
StreamPlan::Range PlanRange(const StreamFacts& stream, const FrameFacts& frame) {
    using enum StreamPlan::Range;
    if (!stream.isVideo) {
        const bool wantsStudio = IsRgbFrame(frame) && !IsHdr(frame) && HasStudioRgb(frame.colors) &&
                                 frame.userRange != RgbRange::Full;
        const bool hasStudio = HasStudioRgb(stream.colors);
        return wantsStudio == hasStudio ? Unchanged : wantsStudio ? LimitedByMatrix : ExpandedToFull;
    }
    if (!IsRgbFrame(frame)) return Unchanged;
    const RgbRange wanted =
        HasStudioRgb(stream.colors) || HasStudioRgb(frame.colors) ? RgbRange::Studio : RgbRange::Full;
    if (frame.userRange.value_or(wanted) != RgbRange::Studio) return Unchanged;
    // No matrix limits BT.2020, and HDR frames get no grey layer, so such videos keep their range there.
    if (IsHdr(frame)) return stream.colors.IsBt2020() ? Unchanged : LimitedByMatrix;
    // Keyed video that HDR conversion has prepared is SDR in YUV by now, whose matrix can limit the range.
    if (stream.needsHdrConversion && stream.hasKey && frame.hdrSupport == HdrSupport::BeforeCompositing)
        return LimitedByMatrix;
    // A grey layer limits BT.2020 and HDR, which matrices only convert to full range, and videos with the
    // user's gamma, which is applied after the matrix.
    return stream.colors.IsBt2020() || stream.needsHdrConversion || frame.gamma != 1 ? LimitedByGreyLayer
                                                                                     : LimitedByMatrix;
}

/// Decides how a stream is prepared: by a pass for HDR conversion, which also scales; by a blit that scales,
/// processes or moves chroma; or not, so the compositor reads its picture. Each may end on the frame itself.
StreamPlan PlanStream(const StreamFacts& stream, const FrameFacts& frame) {
    using enum StreamPlan::HdrState;
    StreamPlan plan{.range = PlanRange(stream, frame), .format = stream.format};
    const bool isConvertedByCompositor = frame.composesRgbAsHdr && !stream.isVideo;
    const bool convertsHdr = stream.needsHdrConversion && frame.hdrSupport == HdrSupport::BeforeCompositing &&
                             !isConvertedByCompositor;
    // Packed frames get packed pictures as plain copies, which can't adjust colours.
    const bool isAdjustedFirst = stream.isAdjusted && IsPacked(frame.format);
    const bool needsProcessing = stream.isScaled || stream.isProcessed || isAdjustedFirst;
    if (convertsHdr) {
        plan.hdrState = !stream.isVideo ? Recoded : stream.hasKey ? ConvertedKeyed : Converted;
        plan.format = stream.isVideo ? ToneMappedFormat(stream, frame) : ConvertedRgbFormat(frame);
    } else if (stream.isVideo && (needsProcessing || stream.hasOtherSiting)) {
        plan.format = ProcessedFormat(stream, frame);
        // Drawing 10-bit RGB onto the frame at once saves a pass. Not when downscaling, whose steps round RGB
        // to eight bits, nor for 10-bit video on older GPUs, which enlarge its chroma better as a plane.
        const bool isScaledAsYuv =
            stream.isDownscaled || (stream.isScaled && stream.format == P010 && !stream.composerMovesChroma);
        const StreamPlan asTenBitRgb{.range = plan.range, .format = RGB2101010};
        if (CanBecomeRgb(stream) && !isScaledAsYuv && CanDrawDirectly(asTenBitRgb, stream, frame))
            plan.format = RGB2101010;
    } else {
        // Blits downscale RGB better than the compositor, and cost no more if they end on the frame.
        const bool isDownscaledFirst = stream.isDownscaled && !stream.needsHdrConversion &&
                                       IsPlainRgb(frame.format) && CanDrawDirectly(plan, stream, frame);
        plan.usesSource =
            stream.isVideo || (plan.range == StreamPlan::Range::Unchanged && !isDownscaledFirst);
    }
    plan.isDrawnDirectly = !plan.usesSource && (plan.hdrState == Unchanged || plan.hdrState == Converted) &&
                           CanDrawDirectly(plan, stream, frame);
    // If moving the chroma is all there is to do, leave it to `FrameComposer`, which only copies the chroma.
    if (stream.composerMovesChroma && !convertsHdr && !needsProcessing && !plan.isDrawnDirectly) {
        plan.usesSource = true;
        plan.format = stream.format;
    }
    return plan;
}

}  // namespace mmd
