#include "videoproc/scaling/picture_reader.h"

#include <algorithm>
#include <cmath>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_use.h"
#include "videoproc/passes/packed_video.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/picture_part.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/downscale_plan.h"

namespace mmd {
namespace {

/// Returns how far to downscale the picture for the filter of the program that reads it next. For video:
///
///                      to RGB           to YUV
///     composer         `kFewSteps`      `kToFinalSize`
///     HDR conversion   `kBeforeHdr`     `kEightTaps`
///     other blits      `kToFinalSize` if `toFinalSize` is set, else `kEightTaps`
///
/// The composer and HDR conversion set `readsOneSurface`, of these two only the composer `toFinalSize`.
DownscaleRule RuleFor(const VideoSurface& picture, const PictureReader::Use& use) {
    using namespace downscale_rules;
    const SurfaceFormat format = picture.GetFormat();
    if (IsSubsampled(format)) {
        if (use.writesFullChroma && use.readsOneSurface) return use.toFinalSize ? kFewSteps : kBeforeHdr;
        return use.toFinalSize ? kToFinalSize : kEightTaps;
    }
    // RGB is scaled with four taps by blits to RGB, but not by the composer or HDR conversion.
    const bool hasFourTaps = picture.Device().Get<ShaderLibrary>().HasProgram(passes::kScaleRgb.shader);
    if (hasFourTaps && IsPlainRgb(format) && use.toFinalSize && use.writesFullChroma && !use.readsOneSurface)
        return kFourTaps;
    return UsesKernels(picture.Device()) ? kSingleSample : kFewSteps;
}

/// Whether there are programs that downscale this format, and the part lies inside the picture.
bool CanDownscale(VideoSurface& picture, const SurfaceRect& part) {
    using enum SurfaceFormat;
    const SurfaceFormat format = picture.GetFormat();
    const auto width = static_cast<float>(picture.GetWidth()),
               height = static_cast<float>(picture.GetHeight());
    if (!FindPlane(picture, 0) || part.left < 0 || part.top < 0 || part.right > width || part.bottom > height)
        return false;
    // Newer GPUs have no program for UYVY.
    return IsWindowRgb(format) || format == R16G16B16A16F || format == AYUV8888 || format == NV12 ||
           format == P010 || format == YUY2 || (format == UYVY && !UsesKernels(picture.Device()));
}

/// Returns the format of a picture's downscaled copies. `scalesChromaApart`: by `ScaleSeparately`. Half of
/// all means of two 8-bit samples lie between two values; always rounded up, they would tint the video. So
/// steps that make such means write ten bits: the conversion of packed video to 4:2:0, and exact halves. HDR
/// conversion, for which `toFinalSize` isn't set, gets 8 bits: it takes P010 for HDR video.
SurfaceFormat FormatOfSteps(SurfaceFormat format, const PictureReader::Use& use, bool scalesChromaApart) {
    if (!IsSubsampled(format)) return format;
    const bool isDeep = format == SurfaceFormat::P010 ||
                        (scalesChromaApart ? IsPacked(format) : use.writesFullChroma && use.toFinalSize);
    return isDeep ? SurfaceFormat::P010 : SurfaceFormat::NV12;
}

}  // namespace

/// Prepares the picture. If that fails twice, returns it as it is, or only cropped.
ReadPicture PictureReader::Read(VideoSurface& picture, const SurfaceRect& part, const SurfaceRect& to,
                                const Use& use) {
    ReadPicture read{&picture, part};
    // Try twice, as this frame would alias otherwise.
    if (Prepare(read, to, use) != Status::Ok) {
        read = {&picture, part};
        Prepare(read, to, use);
    }
    return read;
}

/// Crops and downscales the picture in `read`. After a failure, `read` has one that can be read all the same.
Status PictureReader::Prepare(ReadPicture& read, const SurfaceRect& to, const Use& use) {
    const VideoSurface& picture = *read.surface;
    const SurfaceRect uncropped = read.part;
    if (use.canBleed) {
        OwnedSurface& cropped = BuffersFor(picture.GetFormat(), use.isProtected).whole;
        const Status status = CropToCopy(read.surface, read.part, cropped, use.isProtected);
        if (status != Status::Ok) return status;
    }
    if (IsEmpty(uncropped) || IsEmpty(to) || !CanDownscale(*read.surface, read.part)) return Status::Ok;
    const SurfaceFormat format = picture.GetFormat();
    DownscaleRule rule = RuleFor(picture, use);
    // Steps also scale a side that doesn't get smaller: of video for RGB targets, as each pixel then gets its
    // own chroma sample; and of RGB for YUV targets, if that side gets larger, better than the caller would.
    if (use.writesFullChroma && IsYuv(format)) rule.minRatio = DownscaleRule::kAlways;
    if (!use.writesFullChroma && !IsYuv(format)) rule.minRatio = 1;
    const auto [width, height] = SizeOf(to, use.rotation);
    const PictureSize wanted{std::ceil(width), std::ceil(height)};
    const auto sizes = PlanDownscale(SizeOf(uncropped), wanted, rule, IsSubsampled(format) ? 2 : 1);
    if (sizes.empty()) return Status::Ok;
    // If steps go down to the final size, luma and chroma are scaled separately: chroma stays twice as large.
    const bool scalesChromaApart = use.writesFullChroma && rule.stopRatio == 1 && rule.sizeAfterSteps == 1;
    Buffers& buffers = BuffersFor(FormatOfSteps(format, use, scalesChromaApart), use.isProtected);
    ReadPicture smaller = read;
    Status status = IsPacked(format) ? Unpack(smaller.surface, smaller.part, buffers) : Status::Ok;
    if (status == Status::Ok && scalesChromaApart)
        status = ScaleSeparately(smaller, sizes, wanted, buffers);
    else if (status == Status::Ok)
        status = Downscale(smaller, sizes, use.keepsAlpha ? Planes::All : Planes::Colors, buffers,
                           rule.stopRatio == 1 ? use.siting : ChromaSiting::Middle);
    if (status != Status::Ok) return status;
    smaller.isSmaller = true;
    read = smaller;
    return status;
}

/// Scales the picture to each of `sizes` in turn, and replaces `read` by the result. Only writes `planes`.
Status PictureReader::Downscale(ReadPicture& read, const DownscalePlan& sizes, Planes planes,
                                Buffers& buffers, ChromaSiting siting) {
    for (size_t i = 0; i < sizes.size(); ++i) {
        const SurfaceRect& shown = read.part;
        SurfaceRect from = shown, out{0, 0, sizes[i][0], sizes[i][1]}, next = out;
        // A side that keeps its length is copied in whole pixels, within which `next`, the new part, may
        // begin or end: if it was 2.5 to 8.5, pixels 2 to 9 become 0 to 7, and it is 0.5 to 6.5.
        const auto copyWhole = [&](size_t side, auto first, auto end) {
            if (sizes[i][side] != shown.*end - shown.*first) return;
            from.*first = std::floor(shown.*first + kRoundingOfEdges);
            from.*end = std::ceil(shown.*end - kRoundingOfEdges);
            out.*end = from.*end - from.*first;
            next.*first = shown.*first - from.*first;
            next.*end = shown.*end - from.*first;
        };
        copyWhole(0, &SurfaceRect::left, &SurfaceRect::right);
        copyWhole(1, &SurfaceRect::top, &SurfaceRect::bottom);
        if (i == buffers.stages.size()) buffers.stages.push_back(std::make_unique<Stage>(device_));
        Stage& stage = *buffers.stages[i];
        Status status = EnsureScratch(stage.picture, *read.surface, static_cast<uint32_t>(out.right),
                                      static_cast<uint32_t>(out.bottom), buffers.format, buffers.isProtected);
        if (status != Status::Ok) return status;
        stage.picture->TakeRangeAndOrder(*read.surface);
        stage.picture->SetChromaSiting(i + 1 == sizes.size() ? siting : ChromaSiting::Middle);
        status = ScaleStage(stage, *read.surface, out, from, planes,
                            i == 0 ? DownscaleStep::First : DownscaleStep::Later);
        if (status != Status::Ok) return status;
        read = {stage.picture.get(), next};
    }
    return Status::Ok;
}

/// Returns the surfaces for pictures of this format, which are empty at first.
PictureReader::Buffers& PictureReader::BuffersFor(SurfaceFormat format, bool isProtected) {
    const auto found = std::ranges::find_if(buffers_, [&](const auto& buffers) {
        return buffers->format == format && buffers->isProtected == isProtected;
    });
    if (found != buffers_.end()) return **found;
    buffers_.push_back(std::make_unique<Buffers>());
    buffers_.back()->format = format;
    buffers_.back()->isProtected = isProtected;
    return *buffers_.back();
}

/// Replaces the part of a packed picture by a copy in NV12 or P010, extended to whole chroma samples.
Status PictureReader::Unpack(VideoSurface*& picture, SurfaceRect& part, Buffers& buffers) const {
    const SurfaceRect shown = AlignToChroma(*picture, part);
    const SurfaceRect all{0, 0, shown.right - shown.left, shown.bottom - shown.top};
    Status status = EnsureScratch(buffers.whole, *picture, static_cast<uint32_t>(all.right),
                                  static_cast<uint32_t>(all.bottom), buffers.format, buffers.isProtected);
    if (status != Status::Ok) return status;
    VideoSurface& planes = *buffers.whole;
    planes.TakeRangeAndOrder(*picture);
    status = ConvertPackedToNv12(*FindPlane(planes, 0), *FindPlane(planes, 1), *FindPlane(*picture, 0), all,
                                 shown);
    picture = &planes;
    part = Moved(part, -shown.left, -shown.top);
    return status;
}

/// Does one step, with the best filter that the GPU has for these planes.
Status PictureReader::ScaleStage(Stage& stage, VideoSurface& picture, const SurfaceRect& to,
                                 const SurfaceRect& from, Planes planes, DownscaleStep step) {
    VideoSurface& target = *stage.picture;
    if (planes == Planes::Colors && UsesKernels(device_) && IsWindowRgb(target.GetFormat()))
        return ShrinkPixels(*target.MainPlane(), *picture.MainPlane(), to, from);
    PolyphaseScaler& taps = stage.scaler.Polyphase();
    if (planes == Planes::Chroma)
        return taps.ScaleChroma(*FindPlane(target, 1), picture, to, from, picture.GetChromaSiting());
    // The kernel scales a single plane. Without it, both are scaled, even if only luma is needed.
    const bool isLuma = planes == Planes::Luma;
    if (isLuma || (UsesKernels(device_) && IsTwoPlane420(target.GetFormat()))) {
        Status status = taps.ScaleByKernel(target, picture, to, from, /*plane=*/0, step);
        if (status == Status::Ok && !isLuma)
            status = taps.ScaleByKernel(target, picture, to, from, /*plane=*/1);
        if (status == Status::Ok) return status;
    }
    // Steps of RGB are `Soft`, without sharpening: the next program does the last step, which sharpens.
    return stage.scaler.Scale(target, picture, to, from, ScalerFilter::Taps88,
                              IsTwoPlane420(target.GetFormat()) ? step : DownscaleStep::Soft);
}

/// Scales luma to the final size, and `read.chromaOverride` to twice that: one sample for each RGB pixel.
Status PictureReader::ScaleSeparately(ReadPicture& read, const DownscalePlan& sizes,
                                      const PictureSize& wanted, Buffers& buffers) {
    const SurfaceRect twice{0, 0, 2 * wanted[0], 2 * wanted[1]};
    const DownscalePlan chromaSizes =
        PlanDownscale(SizeOf(read.part), SizeOf(twice), downscale_rules::kChroma, /*subsampling=*/2);
    ReadPicture chromaPart = read;
    Status status = Downscale(read, sizes, Planes::Luma, buffers);
    if (status == Status::Ok) status = Downscale(chromaPart, chromaSizes, Planes::Chroma, buffers);
    const auto chromaSizeOf = [](const SurfaceRect& rect) {
        return TextureSize{static_cast<uint32_t>(rect.right / 2), static_cast<uint32_t>(rect.bottom / 2)};
    };
    const ChromaSiting siting = chromaPart.surface->GetChromaSiting();
    read.chromaOverride = {FindPlane(*chromaPart.surface, 1), chromaSizeOf(chromaPart.part), siting};
    if (status != Status::Ok || chromaPart.part == twice) return status;
    // The steps end near that size. The last bit of the way takes another pass.
    const TextureSize size = chromaSizeOf(twice);
    status = EnsureChroma(device_, buffers.chroma, size.width, size.height,
                          buffers.format == SurfaceFormat::P010, buffers.isProtected);
    if (status != Status::Ok) return status;
    if (!buffers.lastChromaStage) buffers.lastChromaStage = std::make_unique<Stage>(device_);
    read.chromaOverride = {buffers.chroma->MainPlane(), size};
    return buffers.lastChromaStage->scaler.Polyphase().ScaleChroma(
        *read.chromaOverride.plane, *chromaPart.surface, twice, chromaPart.part, siting);
}

}  // namespace mmd
