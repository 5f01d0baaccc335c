#include "videoproc/scaling/copy_plan.h"

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/scaling/scaling_blit.h"
#include "videoproc/scaling/substream_blend.h"

namespace mmd {
namespace {

using enum SurfaceFormat;
using Way = CopyPlan::Way;

bool HasProgram(const VideoSurface& picture, const ShaderPass& pass) {
    return picture.Device().Get<ShaderLibrary>().HasProgram(pass.shader);
}

bool IsDownscaled(const SurfaceRect& to, const SurfaceRect& from, uint32_t rotation) {
    const auto [across, down] = RatiosOf(to, from, rotation);
    return across > 1 || down > 1;
}

}  // namespace

/// Chooses how to blit. The first rule that holds decides: special cases come first, the host is last.
Way FindWay(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
            const SurfaceRect& from, const BlitOptions& options) {
    using enum CopyPlan::Way;
    // `IsRgb` is any RGB, `IsWindowRgb` has 8 or ten bits, and `IsPlainRgb` 8 bits and blue first.
    const SurfaceFormat sourceFormat = source.GetFormat(), destinationFormat = destination.GetFormat();
    // The video's own scaler, if the caller has one for it. It can't read chroma from another surface.
    const VideoScaler* const videoScaler = options.chromaOverride ? nullptr : options.videoScaler;
    const bool isScaled = !to.HasSizeOf(from), isRotated = options.rotation != 0,
               isTwoPlane = IsTwoPlane420(sourceFormat),
               isYuvToRgb = IsWindowRgb(destinationFormat) && IsSubsampled(sourceFormat);
    // Decode targets whose fields are stored one after the other.
    if (destinationFormat == NV12Stacked && !isRotated &&
        (sourceFormat == NV12 || sourceFormat == NV12Stacked))
        return ToFields;
    if (sourceFormat == NV12Stacked)
        return (destinationFormat == NV12Tiled || destinationFormat == NV12) && !isScaled && !isRotated
                   ? Weave
                   : ViaNv12;
    // `isRepacked`: `FormatConverter` has a program for these YUV formats. P010 can get there by way of NV12.
    const bool isNv12Repacked =
                   sourceFormat == NV12 && (destinationFormat == YV12 || destinationFormat == YUY2),
               isRepacked = isNv12Repacked ||
                            (destinationFormat == AYUV8888 &&
                             (sourceFormat == NV12 || sourceFormat == YV12 || IsPacked(sourceFormat))),
               isP010Repacked =
                   sourceFormat == P010 &&
                   (destinationFormat == YUY2 || destinationFormat == YV12 || destinationFormat == AYUV8888);
    if (options.isByHost) return isRepacked ? Repack : Host;
    // Only conversions to RGB and between YUV layouts can rotate, and copies from XRGB to XRGB.
    if (isRotated && !isRepacked && !isP010Repacked && !isYuvToRgb)
        return sourceFormat == XRGB8888 && destinationFormat == XRGB8888 ? Copy : Host;
    // GPUs without these shaders ignore `usesVpScalePass`, and downscale as usual.
    if (options.usesVpScalePass && IsDownscaled(to, from, options.rotation) &&
        (isNv12Repacked || (sourceFormat == NV12 && destinationFormat == NV12)) &&
        HasProgram(source, passes::kScaleLumaByPhases))
        return ByVpScalePass;
    if (isYuvToRgb)  // `filtersUnscaled`: the video's scaler also converts pictures that keep their size
        return videoScaler && isTwoPlane && (isScaled || videoScaler->choice.filtersUnscaled) ? FilterToRgb
                                                                                              : ToRgb;
    // Conversions to other YUV layouts, and from RGB to YUV.
    if (videoScaler && isTwoPlane && isScaled && destinationFormat == YUY2) return FilterToYuy2;
    if (isRepacked) return Repack;
    if (isP010Repacked || (IsRgb(sourceFormat) && IsPacked(destinationFormat))) return ViaNv12;
    if (IsWindowRgb(sourceFormat) && (destinationFormat == NV12 || destinationFormat == P010))
        return RgbToPlanes;
    // Between packed formats. No program scales them as they are, and the host copies whole pairs of pixels.
    const bool needsUnpacking =
        IsPacked(sourceFormat) && IsPacked(destinationFormat) &&
        (sourceFormat != destinationFormat || isScaled || !HasWholeWords(destination, to, from));
    if (needsUnpacking && sourceFormat == UYVY && destinationFormat == UYVY) return ViaYuy2;
    // `ViaAyuv` ends with a blend, for which the GPU needs a program that writes the target's format.
    if (CanBlendOverlays(source.Device().Adapter(), destinationFormat) &&
        (needsUnpacking || (destinationFormat == UYVY && isTwoPlane)))
        return ViaAyuv;
    // Between formats of the same kind. `fourTaps` filters 4:2:0 video even if it keeps its size. A video
    // with a scaler of its own gets its chroma resampled if that lies elsewhere in the target's pixels.
    const bool isFiltered = isScaled && (videoScaler || options.fourTaps);
    if (isTwoPlane && IsTwoPlane420(destinationFormat))
        return isFiltered || options.fourTaps ? Filter
               : videoScaler && FirstChromaOffset(destination, to) != FirstChromaOffset(source, from)
                   ? ResampleChroma
                   : Copy;
    if (IsPlainRgb(sourceFormat) && IsPlainRgb(destinationFormat)) return isFiltered ? Filter : Copy;
    return sourceFormat == destinationFormat && (IsWindowRgb(sourceFormat) || sourceFormat == R16G16B16A16F)
               ? Copy
               : Host;
}

/// Chooses how to blit, and how `PictureReader` has to crop and downscale the source before.
CopyPlan PlanCopy(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const BlitOptions& options) {
    const SurfaceFormat sourceFormat = source.GetFormat(), destinationFormat = destination.GetFormat();
    const Way way = FindWay(destination, source, to, from, options);
    const VideoScaler* const videoScaler = options.videoScaler;
    // `writesFullChroma`: also set for RGB videos, as `PictureReader` then prepares them for a filter with
    // four taps. `isFiltered`: the way's own filter does the last of the downscaling, so steps end earlier.
    const bool writesFullChroma =
                   IsWindowRgb(destinationFormat) && (videoScaler || IsSubsampled(sourceFormat)),
               isFiltered =
                   IsTwoPlane420(sourceFormat) &&
                   (IsTwoPlane420(destinationFormat) ||
                    (videoScaler && (destinationFormat == YUY2 || videoScaler->choice.filtersUnscaled)));
    // GPUs without the shader `kNv12ToRgb` convert with kernels. These are told the source's edges, so
    // nothing bleeds in, unless the picture is downscaled.
    const bool isConverted =
                   way == Way::ToRgb || way == Way::Repack || (way == Way::ViaNv12 && sourceFormat == P010),
               knowsEdges = isConverted && !IsDownscaled(to, from, options.rotation) &&
                            !HasProgram(source, passes::kNv12ToRgb);
    return {way,
            {.isProtected = NeedsProtection(destination, source),
             .canBleed = !knowsEdges && CanBleed(destination, to, source, from, options.rotation),
             .toFinalSize = (videoScaler || options.fourTaps || writesFullChroma) && !isFiltered,
             .writesFullChroma = writesFullChroma,
             .keepsAlpha =
                 IsRgbOfEightBits(destinationFormat) && destinationFormat != XRGB8888 && !options.isOpaque,
             .rotation = options.rotation,
             .siting = destination.GetChromaSiting().TurnedBack(options.rotation)}};
}

}  // namespace mmd
