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

bool IsVideo(SurfaceFormat format) { return IsTwoPlane420(format) || format == YV12 || IsPacked(format); }

bool HasProgram(const VideoSurface& picture, const ShaderPass& pass) {
    return picture.Device().Get<ShaderLibrary>().HasProgram(pass.shader);
}

bool Shrinks(const SurfaceRect& to, const SurfaceRect& from, uint32_t rotation) {
    const auto [across, down] = RatiosOf(to, from, rotation);
    return across > 1 || down > 1;
}

}  // namespace

Way FindWay(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
            const SurfaceRect& from, const BlitOptions& options) {
    using enum CopyPlan::Way;
    const SurfaceFormat had = source.GetFormat(), wanted = destination.GetFormat();
    const FilmFilter* const film = options.chromaOverride ? nullptr : options.film;
    const bool isScaled = !to.HasSizeOf(from), isTurned = options.rotation != 0,
               hadPlanes = IsTwoPlane420(had), toRgb = IsWindowRgb(wanted) && IsVideo(had);
    if (wanted == NV12Stacked && (had == NV12 || had == NV12Stacked)) return ToFields;
    if (had == NV12Stacked)
        return (wanted == NV12Tiled || wanted == NV12) && !isScaled && !isTurned ? Weave : ByNv12;
    const bool isDivided = had == NV12 && (wanted == YV12 || wanted == YUY2),
               isRepacked =
                   isDivided || (wanted == AYUV8888 && (had == NV12 || had == YV12 || IsPacked(had))),
               isDeep = had == P010 && (wanted == YUY2 || wanted == YV12 || wanted == AYUV8888);
    if (options.isByHost) return isRepacked ? Repack : Host;
    if (isTurned && !isRepacked && !isDeep && !toRgb)
        return had == XRGB8888 && wanted == XRGB8888 ? Copy : Host;
    // GPUs without these programs have their usual filters.
    if (options.shrinksByPhases && Shrinks(to, from, options.rotation) &&
        (isDivided || (had == NV12 && wanted == NV12)) && HasProgram(source, passes::kScaleLumaByPhases))
        return ByPhases;
    if (toRgb) return film && hadPlanes && (isScaled || film->choice.isForced) ? FilterToRgb : ToRgb;
    if (film && hadPlanes && isScaled && wanted == YUY2) return FilterToPairs;
    if (isRepacked) return Repack;
    if (isDeep || (IsRgb(had) && IsPacked(wanted))) return ByNv12;
    if (IsWindowRgb(had) && (wanted == NV12 || wanted == P010)) return ToPlanes;
    // Luma and chroma of packed pictures can't be scaled where they lie, and the host copies them in pairs.
    const bool movesPixels = IsPacked(had) && IsPacked(wanted) &&
                             (had != wanted || isScaled || !HasWholeWords(destination, to, from));
    if (movesPixels && had == UYVY && wanted == UYVY) return ByYuy2;
    if (TakesSubstreams(source.Device().Adapter(), wanted) && (movesPixels || (wanted == UYVY && hadPlanes)))
        return ByPixels;
    const bool isFiltered = isScaled && (film || options.isSmooth);
    if (hadPlanes && IsTwoPlane420(wanted))
        return isFiltered || options.isSmooth ? Filter
               : film && FirstChromaOffset(destination, to) != FirstChromaOffset(source, from)
                   ? ResampleChroma
                   : Copy;
    if (IsPlainRgb(had) && IsPlainRgb(wanted)) return isFiltered ? Filter : Copy;
    return had == wanted && (IsWindowRgb(had) || had == R16G16B16A16F) ? Copy : Host;
}

CopyPlan PlanCopy(const VideoSurface& destination, const VideoSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const BlitOptions& options) {
    const SurfaceFormat had = source.GetFormat(), wanted = destination.GetFormat();
    const Way way = FindWay(destination, source, to, from, options);
    const FilmFilter* const film = options.film;
    const bool hasPixels = IsWindowRgb(wanted) && (film || IsVideo(had)),
               isFiltered = IsTwoPlane420(had) &&
                            (IsTwoPlane420(wanted) || (film && (wanted == YUY2 || film->choice.isForced)));
    // Kernels that convert know where the part begins, but not those that make it smaller before.
    const bool isConverted = way == Way::ToRgb || way == Way::Repack || (way == Way::ByNv12 && had == P010),
               knowsBegin = isConverted && !Shrinks(to, from, options.rotation) &&
                            !HasProgram(source, passes::kNv12ToRgb);
    return {way,
            {.isProtected = NeedsProtection(destination, source),
             .canBleed = !knowsBegin && CanBleed(destination, to, source, from, options.rotation),
             .isLast = (film || options.isSmooth || hasPixels) && !isFiltered,
             .hasPixels = hasPixels,
             .keepsAlpha = IsRgbOfEightBits(wanted) && wanted != XRGB8888 && !options.isOpaque,
             .rotation = options.rotation,
             .siting = destination.GetChromaSiting().TurnedBack(options.rotation)}};
}

}  // namespace mmd
