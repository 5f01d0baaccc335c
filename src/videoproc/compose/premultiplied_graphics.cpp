#include "videoproc/compose/premultiplied_graphics.h"

#include <algorithm>
#include <cmath>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/compositor/step_maker.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/downscale_plan.h"

namespace mmd {
namespace {

constexpr SurfaceFormat kAlpha = SurfaceFormat::X8, kColors = SurfaceFormat::R16G16B16A16F;

/// The pixels that filters read: one more on each side, beyond the picture's edges, too.
PixelRect FootprintOf(const SurfaceRect& part) { return Widened(ToPixels(Around(part)), 1); }

SurfaceRect RectAt(const std::array<int32_t, 2>& position, const std::array<uint32_t, 2>& size) {
    const auto left = static_cast<float>(position[0]), top = static_cast<float>(position[1]);
    return {left, top, left + static_cast<float>(size[0]), top + static_cast<float>(size[1])};
}

/// Whether the region nearly keeps its size. If `Brighten` scaled it, neighbouring pixels would mix.
bool NearlyKeepsSize(const ComposeRegion& part) {
    const auto isNear = [](float ratio) { return std::fabs(ratio - 1) < 0.02f; };
    return std::ranges::all_of(RatiosOf(ToSurfaceRect(part.area), part.sources[0]), isNear);
}

/// Copies the alpha of a picture to all components of the target.
Status ExtractAlpha(const HwSurface& target, const HwSurface& graphic, const SurfaceRect& to,
                    const SurfaceRect& from) {
    GpuDevice& device = target.owner->Surface().Device();
    using enum ComponentSelect;
    const ShaderPass pass = passes::Copy({W, W, W, W});
    if (device.Get<ShaderLibrary>().HasProgram(pass.shader))
        return RunPass(device, pass, {.targets = {&target}, .images = {&graphic}, .to = to, .from = from});
    // The kernel for video reads the fourth component of each pixel, alpha, as luma, and writes it as grey.
    constexpr float kMiddle = 0.5f, kOpaque = 1, kNoGamma = 1;
    constexpr std::array<float, 4> kLuma{1, 0, 0, 0};
    constexpr std::array<int32_t, 2> kFirstPixel{};
    const std::array step{1 / static_cast<float>(graphic.width), 1 / static_cast<float>(graphic.height)};
    const std::array start{(from.left + kMiddle) * step[0], (from.top + kMiddle) * step[1]};
    return KernelLaunch(device, KernelName::Nv12ToRgb)
        .Image(graphic, compute::ChannelOrder::R)
        .Image(graphic, compute::ChannelOrder::R)
        .Image(target, compute::ChannelOrder::R)
        .Set(kOpaque, kNoGamma, kLuma, kLuma, kLuma)
        .Set(kFirstPixel[0], kFirstPixel[1], start[0], start[1], start[0], start[1], step[0], step[1])
        .Run(static_cast<uint64_t>(to.right), static_cast<uint64_t>(to.bottom));
}

}  // namespace

bool HasAlpha(SurfaceFormat format) {
    return (IsRgbOfEightBits(format) && format != SurfaceFormat::XRGB8888) ||
           format == SurfaceFormat::AYUV8888 || format == SurfaceFormat::R16G16B16A16F;
}

/// Whether the same passes can prepare both.
bool PremultipliedGraphics::CanShareAtlas(const Graphic& first, const Graphic& second) {
    return first.layer.surface->GetFormat() == second.layer.surface->GetFormat() &&
           first.layer.colorimetry == second.layer.colorimetry && first.steps == second.steps &&
           first.firstScale == second.firstScale;
}

void PremultipliedGraphics::Add(const FrameLayer& graphic) {
    graphics_.push_back({.layer = graphic.WithMargin(1), .destination = graphic.destination});
}

/// Returns the pixels of the graphic's picture that filters may read.
PixelRect PremultipliedGraphics::WholeOf(const Graphic& graphic) {
    const PixelRect all = mmd::WholeOf(*graphic.layer.surface);
    const SurfaceRect& whole = graphic.layer.unclippedSource;
    return IsEmpty(whole) ? all : Intersect(all, ToPixels(Around(whole)));
}

/// Plans the steps of downscaling. They end at about twice the final size, as the compositor does the rest.
/// All but the first halve the whole atlas, so the first leaves each graphic larger by a power of two.
void PremultipliedGraphics::PlanSteps(Graphic& graphic) {
    const SurfaceRect& part = graphic.layer.source;
    const PictureSize had = SizeOf(part), scale = graphic.layer.Scale();
    const auto sizes = PlanDownscale(had, {std::round(had[0] / scale[0]), std::round(had[1] / scale[1])},
                                     downscale_rules::kGraphics);
    graphic.footprint = FootprintOf(part);
    graphic.steps = sizes.size();
    const PictureSize first = sizes.empty() ? had : sizes[0], last = sizes.empty() ? had : sizes.back();
    const auto& [left, top, right, bottom] = graphic.footprint;
    const std::array pixels{static_cast<uint32_t>(right - left), static_cast<uint32_t>(bottom - top)};
    for (size_t i = 0; i < had.size(); ++i) {
        graphic.firstScale[i] = static_cast<uint32_t>(first[i] / last[i]);
        graphic.keepsSize[i] = last[i] == had[i];
        graphic.size[i] = graphic.keepsSize[i] ? pixels[i] : static_cast<uint32_t>(last[i]);
    }
}

/// Whether the batch fits into an atlas, both at full size and after the first step.
bool PremultipliedGraphics::FitAtlas() const {
    AtlasPacker whole, first;
    for (const Graphic* const graphic : batch_) {
        whole.Next(graphic->footprint);
        first.Next(graphic->size[0] * graphic->firstScale[0], graphic->size[1] * graphic->firstScale[1]);
    }
    return std::max(whole.Size()[0], first.Size()[0]) <= AtlasPacker::kMostSide;
}

/// Prepares all graphics layers of the frame, atlas by atlas.
Status PremultipliedGraphics::Make(const FindCompositor& findCompositor, const TargetColors& colors,
                                   bool isProtected) {
    for (Graphic& graphic : graphics_) {
        PlanSteps(graphic);
        isProtected = isProtected || graphic.layer.surface->IsProtected();
    }
    atlases_.resize(std::max(atlases_.size(), graphics_.size()));
    auto atlas = atlases_.begin();
    // Each round takes the first graphic that is left, and all others that can share its atlas.
    for (const Graphic& first : graphics_) {
        if (first.atlas) continue;
        batch_.clear();
        for (Graphic& graphic : graphics_)
            if (!graphic.atlas && CanShareAtlas(first, graphic)) batch_.push_back(&graphic);
        while (batch_.size() > 1 && !FitAtlas()) batch_.resize(batch_.size() / 2);
        Compositor& compositor = findCompositor(first.layer);
        Status status = Premultiply(*atlas, compositor, colors, isProtected);
        if (status == Status::Ok) status = Downscale(*atlas, isProtected);
        if (status == Status::Ok) status = Brighten(*atlas++, compositor, colors, isProtected);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

/// Fills `atlas.fullSize`: copies the batch to one surface, split into alpha and colours multiplied by it.
Status PremultipliedGraphics::Premultiply(Atlas& atlas, Compositor& compositor, const TargetColors& colors,
                                          bool isProtected) {
    const bool isSingle = batch_.size() == 1;
    const FrameLayer first = batch_[0]->layer;
    AtlasPacker packer;
    for (Graphic* const graphic : batch_) {
        if (isSingle) graphic->footprint = Intersect(graphic->footprint, WholeOf(*graphic));
        graphic->position = packer.Next(graphic->footprint);
    }
    const Size& size = atlas.size = packer.Size();
    const SurfaceRect all = RectAt({}, size);
    const bool isDeep =
        first.surface->GetFormat() == kColors || !first.colorimetry.IsLike(colors.colorimetry);
    // Both formats have red first, as `Brighten` expects.
    const SurfaceFormat plain = isDeep ? kColors : SurfaceFormat::ABGR8888;
    Status status = EnsureScratch(device_, atlas.fullSize[0], size[0], size[1], kAlpha, isProtected);
    if (status == Status::Ok)
        status = EnsureScratch(device_, atlas.fullSize[1], size[0], size[1], plain, isProtected);
    // What is read: the only picture, or the surface that gets copies of all.
    VideoSurface* picture = first.surface;
    SurfaceRect from = ToSurfaceRect(batch_[0]->footprint);
    if (!isSingle && status == Status::Ok) {
        status = EnsureScratch(device_, atlas.sources, size[0], size[1], picture->GetFormat(), isProtected);
        picture = atlas.sources.get();
        from = all;
    }
    for (Graphic* const graphic : batch_) {
        const PixelRect& footprint = graphic->footprint;
        const std::array distance{graphic->position[0] - footprint.left,
                                  graphic->position[1] - footprint.top};
        if (!isSingle && status == Status::Ok)
            status = ScaleWithAlpha(*picture->MainPlane(), *graphic->layer.surface->MainPlane(),
                                    ToSurfaceRect(Moved(footprint, distance)), ToSurfaceRect(footprint),
                                    ToSurfaceRect(WholeOf(*graphic)));
        graphic->layer.source =
            Moved(graphic->layer.source, static_cast<float>(distance[0]), static_cast<float>(distance[1]));
        graphic->layer.colorimetry = colors.colorimetry;
        graphic->atlas = &atlas;
    }
    if (status == Status::Ok)
        status = ExtractAlpha(*atlas.fullSize[0]->MainPlane(), *picture->MainPlane(), all, from);
    premultiplyStep_.target = atlas.fullSize[1].get();
    premultiplyStep_.colors = colors;
    premultiplyStep_.inputs = {{.surface = picture, .colorimetry = first.colorimetry}};
    premultiplyStep_.regions.assign(1, {ToPixels(all), {from}});
    atlas.latest = {atlas.fullSize[0].get(), atlas.fullSize[1].get()};
    brightenStep_.regions.assign(1, {ToPixels(all), {all}});
    return status == Status::Ok ? compositor.Draw({&premultiplyStep_, 1}) : status;
}

/// Multiplies colours by the gain with which they can be added, and scales them if `Downscale` left that.
Status PremultipliedGraphics::Brighten(Atlas& atlas, Compositor& compositor, const TargetColors& colors,
                                       bool isProtected) {
    VideoSurface& plain = *atlas.latest[1];
    const Status status =
        EnsureScratch(device_, atlas.brightened, atlas.size[0], atlas.size[1], kColors, isProtected);
    if (status != Status::Ok) return status;
    brightenStep_.target = atlas.brightened.get();
    brightenStep_.colors = colors;
    brightenStep_.inputs = {{.surface = &plain, .colorimetry = colors.colorimetry}};
    // Programs have a matrix, and so a gain, for videos only.
    ReadRgbAsVideo(brightenStep_.inputs[0], /*isRedFirst=*/true, FrameLayer::kAdditiveGain);
    return compositor.Draw({&brightenStep_, 1});
}

/// Gives each graphic of the batch a place in a new, smaller atlas, and returns its size after the last step.
/// Fills `brightenStep_.regions` with what the first step scales: each graphic to its place.
PremultipliedGraphics::Size PremultipliedGraphics::PackSmallerAtlas() {
    const auto [across, down] = batch_[0]->firstScale;  // sizes after the first step, by the final ones
    AtlasPacker packer(AtlasPacker::kMostSide / down);
    brightenStep_.regions.clear();
    for (Graphic* const graphic : batch_) {
        const auto [left, top] = graphic->position = packer.Next(graphic->size[0], graphic->size[1]);
        SurfaceRect from = graphic->layer.source, part = RectAt({left, top}, graphic->size);
        const SurfaceRect footprint = ToSurfaceRect(FootprintOf(from));
        // A side that keeps its size is copied with the pixels around it, at the same fraction of a pixel.
        const auto keep = [&](auto first, auto end) {
            part.*first += from.*first - footprint.*first;
            part.*end += from.*end - footprint.*end;
            from.*first = footprint.*first;
            from.*end = footprint.*end;
        };
        if (graphic->keepsSize[0]) keep(&SurfaceRect::left, &SurfaceRect::right);
        if (graphic->keepsSize[1]) keep(&SurfaceRect::top, &SurfaceRect::bottom);
        graphic->layer.source = part;
        const SurfaceRect to = RectAt({left * static_cast<int32_t>(across), top * static_cast<int32_t>(down)},
                                      {graphic->size[0] * across, graphic->size[1] * down});
        brightenStep_.regions.push_back({ToPixels(to), {from}});
    }
    return packer.Size();
}

/// Downscales alpha and colours of the batch until the compositor's linear filter reads all pixels.
Status PremultipliedGraphics::Downscale(Atlas& atlas, bool isProtected) {
    const size_t steps = batch_[0]->steps;
    if (steps == 0) return Status::Ok;
    const auto [across, down] = batch_[0]->firstScale;
    const Size lastSize = PackSmallerAtlas();
    // What the next step scales: after the first one, the whole atlas. `Brighten` draws what is left here.
    std::vector<ComposeRegion>& regions = brightenStep_.regions;
    atlas.downscaled.resize(std::max(atlas.downscaled.size(), steps));
    for (size_t step = 0; step < steps; ++step) {
        const SurfaceRect last = RectAt({}, atlas.size);
        atlas.size = {lastSize[0] * std::max(across >> step, 1u), lastSize[1] * std::max(down >> step, 1u)};
        if (step != 0) regions.assign(1, {ToPixels(RectAt({}, atlas.size)), {last}});
        // `Brighten` scales as well, so it does the last step of the colours.
        const bool isAlphaOnly = step + 1 == steps && std::ranges::none_of(regions, NearlyKeepsSize);
        for (size_t i = 0; i < (isAlphaOnly ? 1 : 2); ++i) {  // alpha, then colours
            OwnedSurface& next = atlas.downscaled[step][i];
            Status status = EnsureScratch(device_, next, atlas.size[0], atlas.size[1],
                                          atlas.latest[i]->GetFormat(), isProtected);
            for (const auto& [to, from] : regions)
                if (status == Status::Ok)
                    status = ScaleWithAlpha(*next->MainPlane(), *atlas.latest[i]->MainPlane(),
                                            ToSurfaceRect(to), from[0]);
            if (status != Status::Ok) return status;
            atlas.latest[i] = next.get();
        }
        if (!isAlphaOnly) regions.assign(1, {ToPixels(RectAt({}, atlas.size)), {RectAt({}, atlas.size)}});
    }
    return Status::Ok;
}

/// Returns the layers for a graphic: its alpha, as black that darkens what lies below, and colours to add.
PremultipliedGraphics::Layers PremultipliedGraphics::LayersOf(size_t index) const {
    const Graphic& graphic = graphics_[index];
    Layers layers{graphic.layer, graphic.layer};
    for (size_t i = 0; i < layers.size(); ++i) {
        layers[i].surface = i == 0 ? graphic.atlas->latest[0] : graphic.atlas->brightened.get();
        layers[i].unclippedSource = {};  // alike for all graphics, so that a single step draws them
        layers[i].ClipTo(graphic.destination);
    }
    layers[1].isAdditive = true;
    return layers;
}

}  // namespace mmd
