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

/// The only RGB that programs write in the light of a bright frame. They know HLG on planes only.
SurfaceFormat HdrRgbFormat(const FrameFacts& frame) {
    return frame.colors.curve == TransferFunction::Linear ? R16G16B16A16F : RGB2101010;
}

/// For films whose light becomes that of the frame. Planes have no room for light beyond white.
SurfaceFormat FormatOfFitted(const StreamFacts& stream, const FrameFacts& frame) {
    const bool isDeep = frame.format == RGB2101010 || frame.format == R16G16B16A16F;
    if (IsHdr(frame))
        return isDeep && frame.colors.curve != TransferFunction::Hlg ? HdrRgbFormat(frame) : P010;
    // Programs that change light don't know the user's gamma.
    if (frame.gamma != 1 || stream.hasKey || !IsRgbFrame(frame))
        return isDeep || frame.format == P010 ? P010 : NV12;
    if (frame.format == RGB2101010_XR_BIAS) return P010;
    return isDeep || stream.hasOwnPlace ? frame.format : XRGB8888;
}

/// RGB stays what it is wherever programs can write such a surface.
SurfaceFormat FormatOfRecoded(const FrameFacts& frame) {
    if (IsRgbFrame(frame) && IsHdr(frame)) return HdrRgbFormat(frame);
    if (IsRgbOfEightBits(frame.format) || frame.format == RGB2101010 || frame.format == R16G16B16A16F)
        return frame.format;
    return IsHdr(frame) || frame.format == P010 ? P010 : NV12;
}

/// Features and fields of packed films want planes.
bool CanBecomeRgb(const StreamFacts& stream) {
    return !stream.hasKey && !stream.needsHdrConversion && !(IsPacked(stream.format) && stream.isImproved);
}

/// For films that keep their light. The best filters make RGB at once, from all of the chroma.
SurfaceFormat FormatOfImproved(const StreamFacts& stream, const FrameFacts& frame) {
    if (CanBecomeRgb(stream) && (IsRgbOfEightBits(frame.format) || frame.format == RGB2101010_XR_BIAS))
        return XRGB8888;
    const bool staysPacked = IsPacked(stream.format) && stream.format == frame.format;
    // Between the steps of a film that grows, or whose colours move to their place, such frames have others.
    const bool isDeep = frame.format == RGB2101010 || frame.format == R16G16B16A16F || frame.format == P010;
    const bool isFiltered = stream.isScaled || stream.hasOtherSiting;
    if (isDeep && isFiltered && stream.format == NV12 && !stream.hasKey) return P010;
    // So have colours that only move to their place, for a frame that is composed later.
    const bool onlyMoves =
        frame.format == SurfaceFormat::Invalid && stream.hasOtherSiting && !stream.isScaled;
    if (onlyMoves && stream.format == NV12 && !stream.hasKey) return P010;
    // Such a frame shows eight bits, whatever they were before. Keys tell finer steps apart.
    const bool staysDeep =
        stream.format == P010 && (frame.format != NV12 || stream.needsHdrConversion || stream.hasKey);
    return staysDeep || staysPacked ? stream.format : NV12;
}

/// Whether nothing is left to do with what the plan makes.
bool IsFinal(const StreamPlan& plan, const StreamFacts& stream, const FrameFacts& frame) {
    using enum StreamPlan::HdrState;
    if (!frame.drawsVideosFirst || !stream.hasOwnPlace || plan.range == StreamPlan::Range::Last) return false;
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
                              frame.colors.isStudio && frame.usersRange != RgbRange::Full;
        const bool isThere = stream.colors.isStudio && !IsWide(stream.colors);
        return isWanted == isThere ? Full : isWanted ? ByMatrix : Widened;
    }
    if (!IsRgbFrame(frame)) return Full;
    // Of BT.2020, the colours tell another range.
    const auto isStudio = [](const PictureColors& colors) { return colors.isStudio && !IsWide(colors); };
    const RgbRange wanted =
        isStudio(stream.colors) || isStudio(frame.colors) ? RgbRange::Studio : RgbRange::Full;
    if (frame.usersRange.value_or(wanted) != RgbRange::Studio) return Full;
    if (IsHdr(frame)) return IsWide(stream.colors) ? Full : ByMatrix;
    // Programs that convert films raise RGB to the user's gamma afterwards, and know no such RGB of BT.2020.
    // Those that change light make RGB of the full range only, but for planes behind a key.
    if (stream.needsHdrConversion && stream.hasKey && frame.programs == HdrPrograms::First) return ByMatrix;
    return IsWide(stream.colors) || stream.needsHdrConversion || frame.gamma != 1 ? Last : ByMatrix;
}

StreamPlan PlanStream(const StreamFacts& stream, const FrameFacts& frame) {
    using enum StreamPlan::HdrState;
    StreamPlan plan{.range = PlanRange(stream, frame), .format = stream.format};
    const bool isLitLater = frame.composesRgbAsHdr && !stream.isVideo;
    const bool convertsHdr = stream.needsHdrConversion && frame.programs == HdrPrograms::First && !isLitLater;
    // Packed pictures are only copied to packed frames.
    const bool isAdjustedFirst = stream.isAdjusted && IsPacked(frame.format);
    const bool isMade = stream.isScaled || stream.isImproved || isAdjustedFirst;
    if (convertsHdr) {
        plan.hdrState = !stream.isVideo ? Recoded : stream.hasKey ? ConvertedKeyed : Converted;
        plan.format = stream.isVideo ? FormatOfFitted(stream, frame) : FormatOfRecoded(frame);
    } else if (stream.isVideo && (isMade || stream.hasOtherSiting)) {
        plan.format = FormatOfImproved(stream, frame);
        // What gets smaller as NV12 has no steps between those of eight bits, and older GPUs enlarge the
        // chroma of ten bits better as a plane.
        const bool isFinerFirst =
            stream.isReduced || (stream.isScaled && stream.format == P010 && !stream.isResampledLater);
        const StreamPlan atOnce{.range = plan.range, .format = RGB2101010};
        if (CanBecomeRgb(stream) && !isFinerFirst && IsFinal(atOnce, stream, frame)) plan.format = RGB2101010;
    } else {
        // Blits have better filters for RGB that gets smaller than programs that compose.
        const bool isShrunkFirst = stream.isReduced && !stream.needsHdrConversion &&
                                   IsPlainRgb(frame.format) && IsFinal(plan, stream, frame);
        plan.usesSource = stream.isVideo || (plan.range == StreamPlan::Range::Full && !isShrunkFirst);
    }
    plan.isFinal = !plan.usesSource && (plan.hdrState == Unchanged || plan.hdrState == Converted) &&
                   IsFinal(plan, stream, frame);
    // One program brings such a film onto the frame, but two if there is more to do.
    if (stream.isResampledLater && !convertsHdr && !isMade && !plan.isFinal) {
        plan.usesSource = true;
        plan.format = stream.format;
    }
    return plan;
}

}  // namespace mmd
