#include "videoproc/passes/kernel_blit.h"

#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/tweak_parameters.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"

namespace mmd {
namespace {

constexpr size_t kMostRows = 22;  // two for each of seven transforms, and eight for all frames
/// The constants of the shaders, from register 0 on.
using Rows = FixedList<std::array<float, 4>, kMostRows>;

// Black in studio range, as the border of luma and of chroma. A luma plane only has the first component.
constexpr std::array<float, 4> kBlackLuma{16.0f / 255, 0.5f, 0.5f, 0.5f}, kGrey{0.5f, 0.5f, 0.5f, 0.5f};

bool IsLuma(const HwSurface& plane) { return plane.format == HwFormat::R8; }

auto ToConstants(const Rows& rows) {
    FixedList<ConstantRegister, kMostRows> constants;
    for (const auto& row : rows)
        constants.push_back(
            {static_cast<uint32_t>(constants.size()), std::bit_cast<std::array<uint32_t, 4>>(row)});
    return constants;
}

/// Returns how shaders read a frame. Beyond its edges they get what `outside` says, or the colour `border`.
PassImage FrameImage(PlaneOutside outside, const std::array<float, 4>& border) {
    return {.hasBorder = outside == PlaneOutside::Border,
            .isMirrored = outside == PlaneOutside::Mirror,
            .border = border};
}

/// Returns a picture's size in a plane, which may have more rows: 1088 lines of luma for 1080, 544 for 540.
TextureSize PictureSize(const HwSurface& plane, const SurfaceRect& area) {
    const auto rows = static_cast<uint32_t>(area.bottom - area.top);
    const bool isPadded = plane.height == rows + 4 || plane.height == rows + 8;
    return {plane.width, isPadded ? rows : plane.height};
}

Status Draw(GpuDevice& device, const ShaderPass& pass, const HwSurface& target,
            const PassList<const HwSurface*>& images, const SurfaceRect& area,
            const PassList<TextureSize>& sizes, const Rows& rows) {
    const auto constants = ToConstants(rows);
    return RunPass(device, pass,
                   {.targets = {&target},
                    .images = images,
                    .to = area,
                    .from = area,
                    .sizes = sizes,
                    .constants = constants});
}

/// Draws one plane of a stabilised video, as a `PlaneFusion` describes it. A frame that is moved against the
/// camera's shaking leaves gaps at the edges. One shader takes seven frames, and fills the gaps of the first
/// from the others; newer GPUs have a shader that only takes the first.
class FusionDraw {
public:
    FusionDraw(const PlaneFusion& fusion, uint32_t frames)
        : fusion_(fusion),
          frames_(frames),
          isLuma_(IsLuma(*fusion.frames[0])),
          size_(PictureSize(*fusion.frames[0], fusion.area)) {}

    /// Returns the constants 0 to 19: two for each frame's transform, then sizes and edges. `gain` scales the
    /// transforms. `isCompared`: the shader also draws the original, in the left half.
    Rows MakeConstants(float gain, bool isCompared) const {
        const SurfaceRect& area = fusion_.area;
        const auto width = static_cast<float>(size_.width), height = static_cast<float>(size_.height);
        const float black = isLuma_ ? 16.0f / 255 : 128.0f / 255;
        Rows rows;
        for (const auto& [across, down] : fusion_.transforms)
            for (const auto& [byX, byY, unused, translation] : {across, down})
                rows.push_back({gain * byX, gain * byY, unused, translation});
        // The caller shows the original in the left half, so the right one has no black bar at its left edge.
        const bool lacksLeftBar = fusion_.isBesideOriginal && !isCompared;
        const std::array sizeAndStart{width, height, area.left, area.top};
        // For chroma, this is half of the lines below the picture.
        const std::array linesBelow{1.0f, (height - area.bottom) * scale_, 0.0f, 0.0f};
        for (const auto& row : {sizeAndStart, sizeAndStart, std::array{black, black, black, 0.0f}, linesBelow,
                                ShownMargins(lacksLeftBar), TransformedArea(lacksLeftBar, isCompared)})
            rows.push_back(row);
        return rows;
    }

    /// The shader's images are the frames, then the weights of its filter.
    Status Run(GpuDevice& device, Shader shader, const Rows& rows) const {
        const PassImage frame = FrameImage(fusion_.outside, isLuma_ ? kBlackLuma : kGrey);
        ShaderPass pass{shader, pass_tag::kKernelBlit, FirstTexel::Corner, {}, {passes::kAsIsOut}};
        PassList<const HwSurface*> images;
        PassList<TextureSize> sizes;
        for (uint32_t i = 0; i < frames_; ++i) {
            pass.images.push_back(frame);
            images.push_back(fusion_.frames[i]);
            sizes.push_back(size_);
        }
        pass.images.push_back(passes::kWeights);
        images.push_back(&fusion_.weights);
        return Draw(device, pass, fusion_.target, images, fusion_.area, sizes, rows);
    }

private:
    /// Returns how far the pixels that may be shown lie from the frame's edges. The margins include the bars,
    /// also a left one that is missing.
    std::array<float, 4> ShownMargins(bool lacksLeftBar) const {
        const SurfaceRect& area = fusion_.area;
        const float marginX = fusion_.margins[0] * scale_, marginY = fusion_.margins[1] * scale_;
        return {area.left + marginX - (lacksLeftBar ? fusion_.bars[0] * scale_ : 0), area.top + marginY,
                static_cast<float>(size_.width) + marginX - area.right,
                static_cast<float>(size_.height) + marginY - area.bottom};
    }
    /// Returns the edges of what is transformed: the picture without its black bars.
    std::array<float, 4> TransformedArea(bool lacksLeftBar, bool isCompared) const {
        const SurfaceRect& area = fusion_.area;
        // The shaders expect the lower edge 8 lines above that of the picture. Without a comparison, it is 2
        // lines below in pictures that end before row 86 of the plane.
        constexpr float kLowPicture = 86;
        float bottom = area.bottom - (isLuma_ ? 8 : 4);
        if (!isCompared && area.bottom < kLowPicture) bottom = area.bottom + (isLuma_ ? 2 : 1);
        if (!fusion_.hasBars) return {area.left, area.top, area.right, bottom};
        const float barX = fusion_.bars[0] * scale_, barY = fusion_.bars[1] * scale_;
        return {area.left + (lacksLeftBar ? 0 : barX), area.top + barY, area.right - barX, bottom - barY};
    }

    const PlaneFusion& fusion_;
    const uint32_t frames_;
    const bool isLuma_;
    const float scale_ = isLuma_ ? 1 : 0.5f;  ///< elements for each pixel of the picture
    const TextureSize size_;                  ///< of the picture, in elements
};

/// Returns the kernel for a `PlaneFusion`, or `None` to draw it, as always on family 135.
KernelName FindFusingKernel(GpuDevice& device, bool isLuma) {
    const GpuVariant gpu = VariantOf(device);
    const KernelName kernel = isLuma ? KernelName::WarpLuma : KernelName::WarpChroma;
    const bool isDrawn = gpu >= GpuVariant::Gpu135a && gpu <= GpuVariant::Gpu135c;
    return !isDrawn && KernelsOf(device).Find(kernel) ? kernel : KernelName::None;
}

/// Draws a stabilised plane with a kernel. Like the shader of newer GPUs, it only takes the first frame.
Status FuseByKernel(GpuDevice& device, KernelName kernel, const PlaneFusion& fusion) {
    constexpr uint32_t kGroup = 8;
    const HwSurface& frame = *fusion.frames[0];
    const bool isLuma = IsLuma(frame);
    const PlaneTransform& transform = fusion.transforms[0];
    const SurfaceRect& area = fusion.area;
    const float scale = isLuma ? 1 : 0.5f, x = fusion.margins[0] * scale, y = fusion.margins[1] * scale;
    const auto items = [](float size) { return AlignUp(static_cast<uint32_t>(size), kGroup); };
    device.MainWriter()->TagPass(pass_tag::kKernelBlit);
    return KernelLaunch(device, kernel)
        .Image(frame)
        .Image(fusion.target)
        .Set(std::array{transform.across[0], transform.across[1], transform.down[0], transform.down[1]},
             std::array{transform.across[3], transform.down[3]},
             std::array{static_cast<float>(frame.width), static_cast<float>(frame.height)})
        .Image(fusion.weights, compute::ChannelOrder::RGBA, compute::ChannelType::Float)
        .Set(area, SurfaceRect{area.left + x, area.top + y, area.right - x, area.bottom - y},
             /*demoOffset=*/area.left)  // the first column that is drawn
        .Run({items(area.right - area.left), items(area.bottom - area.top), 1}, {kGroup, kGroup, 1});
}

}  // namespace

/// Draws a plane of a single frame, transformed. The shader's constants 0 to 6 are the transform, the size
/// (twice), how far what may be shown lies from the plane's edges, the colour outside, and the comparison.
Status WarpPlane(GpuDevice& device, const PlaneWarp& warp) {
    const bool isLuma = IsLuma(warp.source);
    const TextureSize size = PictureSize(warp.source, warp.area);
    const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
    const float scale = isLuma ? 1 : 0.5f, x = warp.margins[0] * scale, y = warp.margins[1] * scale;
    const ShaderPass pass{isLuma ? Shader::WarpLuma : Shader::WarpChroma,
                          pass_tag::kKernelBlit,
                          FirstTexel::Corner,
                          {FrameImage(warp.outside, warp.color)},
                          {passes::kAsIsOut}};
    return Draw(
        device, pass, warp.target, {&warp.source}, warp.area, {size},
        {warp.transform.across,
         warp.transform.down,
         {width, height},
         {width, height},
         {warp.area.left + x, warp.area.top + y, width - warp.area.right + x, height - warp.area.bottom + y},
         warp.color,
         {warp.comparison.weight, warp.comparison.zoom}});
}

/// Draws a stabilised plane. Only the shader for seven frames fills gaps at the edges from the other frames.
Status FusePlanes(GpuDevice& device, const PlaneFusion& fusion, bool byKernel) {
    const bool isLuma = IsLuma(*fusion.frames[0]);
    const KernelName kernel = byKernel ? FindFusingKernel(device, isLuma) : KernelName::None;
    if (kernel != KernelName::None) return FuseByKernel(device, kernel, fusion);
    // Newer GPUs have a shader that only takes one frame. It replaces the one for seven.
    const Shader fusesOne = isLuma ? Shader::FuseOneLuma : Shader::FuseOneChroma;
    const bool takesOne = device.Get<ShaderLibrary>().HasProgram(fusesOne);
    const FusionDraw draw(fusion, takesOne ? 1 : PlaneFusion::kFrames);
    const Shader fusesSeven = isLuma ? Shader::FuseLuma : Shader::FuseChroma;
    return draw.Run(device, takesOne ? fusesOne : fusesSeven, draw.MakeConstants(1, /*isCompared=*/false));
}

/// The same with the original picture in the left half, for which there are shaders of their own.
Status FusePlanes(GpuDevice& device, const PlaneFusion& fusion, const PlaneComparison& comparison) {
    const bool isLuma = IsLuma(*fusion.frames[0]);
    // A gain below 1 enlarges what lies between the bars. Only comparisons do that.
    const float gain = fusion.hasBars ? TweaksOf(device).GetFloat("ShakeBarGain", 0.9f) : 1;
    const FusionDraw draw(fusion, PlaneFusion::kFrames);
    Rows rows = draw.MakeConstants(gain, /*isCompared=*/true);
    // Constants 20 and 21: whether the plane is chroma, the comparison's weight, and the original's zoom.
    rows.push_back({isLuma ? 0.0f : 1.0f, comparison.weight});
    rows.push_back({gain * comparison.zoom});
    return draw.Run(device, isLuma ? Shader::FuseLumaCompared : Shader::FuseChromaCompared, rows);
}

}  // namespace mmd
