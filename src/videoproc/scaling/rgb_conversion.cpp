#include "videoproc/scaling/rgb_conversion.h"

#include <array>

#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/csc_matrix.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/output_gamma.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/chroma_resampler.h"
#include "videoproc/scaling/debug_text.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

/// A conversion from YUV to RGB or AYUV, with all defaults filled in, by shaders or, on GPUs without them,
/// kernels. Both read luma and chroma at positions of their own, so a shift accounts for the chroma siting.
struct RgbConversion {
    VideoSurface& destination;
    VideoSurface& source;
    const SurfaceRect& to;
    const SurfaceRect& from;
    const BlitOptions& options;
    const std::array<CscMatrix::Row, 3> rows;  ///< of the matrix
    const float gamma;                         ///< exponent for the result

    Status Run() const {
        const bool canDraw = source.Device().Get<ShaderLibrary>().HasProgram(passes::kNv12ToRgb.shader);
        return canDraw ? Draw() : RunKernel();
    }
    KernelName ChooseKernel() const;
    Status RunKernel() const;
    Status Draw() const;
    const ShaderPass& PrepareImages(PassWork& work) const;
    bool CanDrawCubic() const;
    Status DrawCubic() const;
    const HwSurface& MovedPairs(OwnedSurface& kept) const;
    /// Returns how far to the right of luma and below it chroma has to be read, as shares of this size.
    std::array<float, 2> ChromaShift(const TextureSize& size) const {
        if (const auto& [plane, shown, siting] = options.chromaOverride; plane)
            return {-siting.right / static_cast<float>(2 * shown.width),
                    -siting.below / static_cast<float>(2 * shown.height)};
        // Programs for packed formats already read chroma at the left pixel. No blit with a shift rotates.
        const bool isPacked = IsPacked(source.GetFormat());
        const ChromaSiting siting = isPacked ? ChromaSiting::Middle : source.GetChromaSiting();
        const float moved =
            options.rotation == 0 ? options.chromaShift * (from.right - from.left) / (to.right - to.left) : 0;
        return {(moved - siting.right) / static_cast<float>(size.width),
                (0 - siting.below) / static_cast<float>(size.height)};
    }
};

KernelName RgbConversion::ChooseKernel() const {
    using enum KernelName;
    const bool hasGamma = gamma != 1;
    if (source.GetFormat() == SurfaceFormat::P010) return hasGamma ? P010ToRgbWithGamma : P010ToRgb;
    if (source.GetFormat() == SurfaceFormat::YUY2) return hasGamma ? Yuy2ToRgbWithGamma : Yuy2ToRgb;
    return hasGamma ? Nv12ToRgbWithGamma : Nv12ToRgb;
}

/// Returns the source, or a copy whose packed pixels are moved by `chromaShift`, for the kernel's chroma
/// image: kernels for packed pictures have no argument for a shift. Without memory, chroma stays where it is.
const HwSurface& RgbConversion::MovedPairs(OwnedSurface& kept) const {
    const HwSurface& pairs = *source.MainPlane();
    if (options.chromaShift == 0 ||
        EnsureScratch(source.Device(), kept, source.GetWidth(), source.GetHeight(), source.GetFormat(),
                      NeedsProtection(destination, source)) != Status::Ok)
        return pairs;
    const SurfaceRect all = WholeRect(pairs);
    const float right = ChromaShift({2, 1})[0];  // pixels by 2, as elements have two
    const HwSurface& moved = *kept->MainPlane();
    const SurfaceRect part{right, 0, all.right + right, all.bottom};
    return MovePixels(moved, pairs, all, part, SizeUpTo(pairs, all)) == Status::Ok ? moved : pairs;
}

/// Converts with a kernel, which can't rotate.
Status RgbConversion::RunKernel() const {
    const HwSurface& luma = *FindPlane(source, 0);
    const bool isPacked = source.GetFormat() == SurfaceFormat::YUY2;
    const auto parts = source.Device().Get<BlitResources>();
    const HwSurface* const chroma = options.chromaOverride ? options.chromaOverride.plane
                                    : isPacked             ? &MovedPairs(parts->pairs)
                                                           : FindPlane(source, 1);
    if (!chroma || (!isPacked && !IsTwoPlane420(source.GetFormat())) || options.rotation != 0)
        return Status::Failed;
    const ConverterPosition place(to, from, isPacked ? luma.GetWidthInFormat(HwFormat::R8G8) : luma.width,
                                  luma.height);
    KernelLaunch launch(source.Device(), ChooseKernel());
    if (source.GetFormat() == SurfaceFormat::P010)  // whose kernels read integers, not fractions of white
        launch.IntegerImage(luma, compute::ChannelOrder::R)
            .IntegerImage(*chroma, compute::ChannelOrder::RG, options.chromaOverride.size);
    else
        launch.Image(luma, isPacked ? compute::ChannelOrder::RG : compute::ChannelOrder::R)
            .Image(*chroma, isPacked ? compute::ChannelOrder::RGBA : compute::ChannelOrder::RG,
                   options.chromaOverride.size);
    // The rest of the arguments: alpha, gamma, the matrix, and the first pixel of the target.
    constexpr float kOpaque = 1;
    launch.Image(*destination.MainPlane(), compute::ChannelOrder::RGBA)
        .Set(kOpaque, gamma, rows[0], rows[1], rows[2])
        .Set(place.to[0], place.to[1]);
    // Then, in texture coordinates: where luma and chroma begin, and the step from pixel to pixel.
    launch.Set(place.start[0], place.start[1]);
    if (!isPacked) {
        const auto [x, y] = ChromaShift({luma.width, luma.height});
        launch.Set(place.chroma[0] + x, place.chroma[1] + y);
    }
    return launch.Set(place.step[0], place.step[1]).Run(place.size[0], place.size[1]);
}

bool RgbConversion::CanDrawCubic() const {
    return options.fourTaps && options.weights && IsTwoPlane420(source.GetFormat()) && FindPlane(source, 1) &&
           source.Device().Get<ShaderLibrary>().HasProgram(passes::kNv12ToRgbCubic.shader);
}

/// Draws with four taps, `BlitOptions::weights`. This shader can't shift chroma, so that is resampled before.
Status RgbConversion::DrawCubic() const {
    GpuDevice& device = source.Device();
    const HwSurface *const luma = FindPlane(source, 0), *const chroma = FindPlane(source, 1);
    const TextureSize size = ShownSize(*luma, from);
    const auto chromas = device.Get<ChromaResampler>();
    const std::array<float, 4> pixels{static_cast<float>(size.width), static_cast<float>(size.height)},
        texel{1 / pixels[0], 1 / pixels[1]};
    const HwSurface& centred = chromas->Centered(source, size, source.GetChromaSiting(), destination);
    return RunPass(device, passes::kNv12ToRgbCubic,
                   {.targets = {destination.MainPlane()},
                    .images = {luma, options.weights->MainPlane(), &centred},
                    .to = to,
                    .from = from,
                    .rotation = options.rotation,
                    .sizes = {size, {}, ChromaSize(*chroma, size)},
                    .constants = FloatConstants({rows[0], rows[1], rows[2], pixels, texel, {gamma}}),
                    .step = texel});
}

/// Adds the source's planes and their sizes, and returns the pass for their layout.
const ShaderPass& RgbConversion::PrepareImages(PassWork& work) const {
    HwSurface *const first = FindPlane(source, 0), *const second = FindPlane(source, 1);
    switch (source.GetFormat()) {  // without `step`, chroma is read in the centre of 2x2 pixels
        case SurfaceFormat::YUY2:
        case SurfaceFormat::UYVY:
            work.images = {first, first};
            work.from = PartToRead(*destination.MainPlane(), to, *first, from);
            work.sizes = {SizeUpTo(*first, work.from), SizeUpTo(*first, work.from)};
            // The image has an element for two pixels.
            work.step = {{ChromaShift({2 * work.sizes[0].width, work.sizes[0].height})[0]}};
            return source.GetFormat() == SurfaceFormat::YUY2 ? passes::kYuy2ToRgb : passes::kUyvyToRgb;
        case SurfaceFormat::YV12:
            work.images = {first, second, FindPlane(source, 2)};
            work.sizes = SizesOf(work.images, from);
            return passes::kPlanesToRgb;
        default:
            work.images = {first, options.chromaOverride ? options.chromaOverride.plane : second};
            work.sizes = SizesOf(work.images, from);
            if (options.chromaOverride) work.sizes[1] = options.chromaOverride.size;
            work.step = {{ChromaShift(work.sizes[0])[0], ChromaShift(work.sizes[0])[1]}};
            return options.fourTaps && !to.HasSizeOf(from) ? passes::kNv12ToRgbByTaps : passes::kNv12ToRgb;
    }
}

/// Draws with the shader for the source's layout, or the cubic one if the caller has weights for that.
Status RgbConversion::Draw() const {
    if (gamma != 1) source.Device().MainWriter()->TagPass(pass_tag::kGamma);  // for tools
    if (CanDrawCubic()) {
        const Status status = DrawCubic();
        DrawDebugText(destination, "NV12toRGB Bicubic", {.x = 10, .y = 10, .background = /*green*/ 0xFF0000});
        return status;
    }
    const ConstantList constants = FloatConstants({rows[0], rows[1], rows[2], {gamma}});
    PassWork work{.targets = {destination.MainPlane()},
                  .to = to,
                  .from = from,
                  .rotation = options.rotation,
                  .constants = constants};
    const ShaderPass& pass = PrepareImages(work);
    return RunPass(source.Device(), pass, work);
}

}  // namespace

Status ConvertToRgb(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from, const BlitOptions& options) {
    const SurfaceFormat wanted = destination.GetFormat();
    if (!IsWindowRgb(wanted) || !destination.MainPlane() || !IsSubsampled(source.GetFormat()) ||
        !FindPlane(source, 0))
        return Status::Failed;
    const CscMatrix matrix = options.matrix ? *options.matrix : CscMatrix(source);
    const auto rows = matrix.For(source, destination).Rows();
    const float gamma = options.gamma != 0 ? options.gamma : GetOutputGamma(source.Device());
    return RgbConversion{destination, source, to, from, options, rows, gamma}.Run();
}

Status ConvertToAyuv(VideoSurface& destination, VideoSurface& source, const SurfaceRect& to,
                     const SurfaceRect& from, const BlitOptions& options) {
    if (destination.GetFormat() != SurfaceFormat::AYUV8888 || !destination.MainPlane() ||
        !IsSubsampled(source.GetFormat()) || !FindPlane(source, 0))
        return Status::Failed;
    return RgbConversion{destination, source, to, from, options, CscMatrix::KeepingYuv().Rows(), /*gamma=*/1}
        .Run();
}

/// Converts as if from YUV: blue, the first component, is read as luma, red and green as chroma. `ordered`
/// puts the factors for red, green and blue in each row into the program's order. Both programs write blue
/// first: the shader if blue's row is the first one, the kernel by itself.
Status ApplyRgbMatrix(VideoSurface& target, VideoSurface& picture, const SurfaceRect& to,
                      const SurfaceRect& from, const std::array<CscMatrix::Row, 3>& rows) {
    using Row = CscMatrix::Row;
    const auto& [red, green, blue] = rows;
    const HwSurface &out = *target.MainPlane(), &in = *picture.MainPlane();
    picture.AnnounceUse(VideoSurface::kReadUse);  // writes back what the CPU wrote to its copy
    if (target.Device().Get<ShaderLibrary>().HasProgram(passes::kRgbToRgb.shader)) {
        const auto ordered = [](const Row& row) { return Row{row[2], row[1], row[0], row[3]}; };
        return RunPass(target.Device(), passes::kRgbToRgb,
                       {.targets = {&out},
                        .images = {&in, &in},
                        .to = to,
                        .from = from,
                        .constants = FloatConstants({ordered(blue), ordered(green), ordered(red), {1}})});
    }
    constexpr float kOpaque = 1, kPlainGamma = 1, kMiddle = 0.5f;
    const auto ordered = [](const Row& row) { return Row{row[2], row[0], row[1], row[3]}; };
    const std::array step{1 / static_cast<float>(in.width), 1 / static_cast<float>(in.height)};
    const std::array start{(from.left + kMiddle) * step[0], (from.top + kMiddle) * step[1]};
    // The kernel expects chroma in half the size, whose samples have their centres half a pixel further on.
    return KernelLaunch(target.Device(), KernelName::Nv12ToRgb)
        .Image(in, compute::ChannelOrder::RGBA)  // as luma
        .Image(in, compute::ChannelOrder::BGRA)  // as chroma
        .Image(out, compute::ChannelOrder::RGBA)
        .Set(kOpaque, kPlainGamma, ordered(red), ordered(green), ordered(blue))
        .Set(static_cast<int32_t>(to.left), static_cast<int32_t>(to.top))
        .Set(start[0], start[1], start[0] + kMiddle * step[0], start[1] + kMiddle * step[1], step[0], step[1])
        .Run(static_cast<uint64_t>(to.right - to.left), static_cast<uint64_t>(to.bottom - to.top));
}

}  // namespace mmd
