#include "videoproc/compose/premultiplied_graphics.h"

#include <algorithm>
#include <cmath>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/ensure_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/downscale_plan.h"

namespace mmd {
namespace {

constexpr SurfaceFormat kAlpha = SurfaceFormat::X8, kColors = SurfaceFormat::R16G16B16A16F;

/// With the pixels beside those that are shown. Where a picture ends, its last ones go on.
PixelRect SeenOf(const SurfaceRect& part) { return Widened(ToPixels(Around(part)), 1); }

SurfaceRect RectAt(const std::array<int32_t, 2>& place, const std::array<uint32_t, 2>& size) {
    const auto left = static_cast<float>(place[0]), top = static_cast<float>(place[1]);
    return {left, top, left + static_cast<float>(size[0]), top + static_cast<float>(size[1])};
}

/// Programs that make colours bright would take some of them from the next pixel.
bool HardlyScales(const ComposePlace& part) {
    const auto isNear = [](float ratio) { return std::fabs(ratio - 1) < 0.02f; };
    return std::ranges::all_of(RatiosOf(ToSurfaceRect(part.area), part.sources[0]), isNear);
}

Status TakeAlpha(const HwSurface& target, const HwSurface& graphic, const SurfaceRect& to,
                 const SurfaceRect& from) {
    GpuDevice& device = target.owner->Surface().Device();
    using enum ComponentSelect;
    const ShaderPass pass = passes::Copy({W, W, W, W});
    if (device.Get<ShaderLibrary>().HasProgram(pass.shader))
        return RunPass(device, pass, {.targets = {&target}, .images = {&graphic}, .to = to, .from = from});
    // The kernel for films takes the fourth component of each pixel for luma.
    constexpr float kMiddle = 0.5f, kPlain = 1;
    constexpr std::array<float, 4> kLuma{1, 0, 0, 0};
    const std::array step{1 / static_cast<float>(graphic.width), 1 / static_cast<float>(graphic.height)};
    const std::array start{(from.left + kMiddle) * step[0], (from.top + kMiddle) * step[1]};
    return KernelLaunch(device, KernelName::Nv12ToRgb)
        .Image(graphic, compute::ChannelOrder::R)
        .Image(graphic, compute::ChannelOrder::R)
        .Image(target, compute::ChannelOrder::R)
        .Set(kPlain, kPlain, kLuma, kLuma, kLuma, 0, 0, start[0], start[1], start[0], start[1], step[0],
             step[1])
        .Run(static_cast<uint64_t>(to.right), static_cast<uint64_t>(to.bottom));
}

}  // namespace

bool HasAlpha(SurfaceFormat format) {
    return (IsRgbOfEightBits(format) && format != SurfaceFormat::XRGB8888) ||
           format == SurfaceFormat::AYUV8888 || format == SurfaceFormat::R16G16B16A16F;
}

bool PremultipliedGraphics::AreAlike(const Graphic& first, const Graphic& second) {
    return first.shown.surface->GetFormat() == second.shown.surface->GetFormat() &&
           first.shown.colorimetry == second.shown.colorimetry && first.steps == second.steps &&
           first.times == second.times;
}

void PremultipliedGraphics::Add(const FrameLayer& graphic) {
    graphics_.push_back({.shown = graphic.WithSurroundings(1), .destination = graphic.destination});
}

/// All that may be shown of its picture.
PixelRect PremultipliedGraphics::WholeOf(const Graphic& graphic) {
    const PixelRect all = mmd::WholeOf(*graphic.shown.surface);
    const SurfaceRect& whole = graphic.shown.wholeSource;
    return IsEmpty(whole) ? all : Intersect(all, Widened(SeenOf(whole), -1));
}

void PremultipliedGraphics::FindSteps(Graphic& graphic) {
    const SurfaceRect& part = graphic.shown.source;
    const PictureSize had = SizeOf(part), scale = graphic.shown.Scale();
    const auto sizes = PlanDownscale(had, {std::round(had[0] / scale[0]), std::round(had[1] / scale[1])},
                                     downscale_rules::kTexts);
    graphic.seen = SeenOf(part);
    graphic.steps = sizes.size();
    const PictureSize first = sizes.empty() ? had : sizes[0], last = sizes.empty() ? had : sizes.back();
    const auto& [left, top, right, bottom] = graphic.seen;
    const std::array pixels{static_cast<uint32_t>(right - left), static_cast<uint32_t>(bottom - top)};
    for (size_t i = 0; i < had.size(); ++i) {
        graphic.times[i] = static_cast<uint32_t>(first[i] / last[i]);
        graphic.areKept[i] = last[i] == had[i];
        graphic.size[i] = graphic.areKept[i] ? pixels[i] : static_cast<uint32_t>(last[i]);
    }
}

/// Also with the pixels that they begin with.
bool PremultipliedGraphics::FitAtlas() const {
    AtlasPacker whole, first;
    for (const Graphic* const graphic : alike_) {
        whole.Next(graphic->seen);
        first.Next(graphic->size[0] * graphic->times[0], graphic->size[1] * graphic->times[1]);
    }
    return std::max(whole.Size()[0], first.Size()[0]) <= AtlasPacker::kMostSide;
}

Status PremultipliedGraphics::Make(const FindCompositor& findCompositor, const TargetColors& colors,
                                   bool isProtected) {
    for (Graphic& graphic : graphics_) {
        FindSteps(graphic);
        isProtected = isProtected || graphic.shown.surface->IsProtected();
    }
    atlases_.resize(std::max(atlases_.size(), graphics_.size()));
    auto atlas = atlases_.begin();
    for (const Graphic& first : graphics_) {
        if (first.atlas) continue;
        alike_.clear();
        for (Graphic& graphic : graphics_)
            if (!graphic.atlas && AreAlike(first, graphic)) alike_.push_back(&graphic);
        while (alike_.size() > 1 && !FitAtlas()) alike_.resize(alike_.size() / 2);
        Compositor& compositor = findCompositor(first.shown);
        Status status = Premultiply(*atlas, compositor, colors, isProtected);
        if (status == Status::Ok) status = Shrink(*atlas, isProtected);
        if (status == Status::Ok) status = Brighten(*atlas++, compositor, colors, isProtected);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status PremultipliedGraphics::Premultiply(Atlas& atlas, Compositor& compositor, const TargetColors& colors,
                                          bool isProtected) {
    const bool isAlone = alike_.size() == 1;
    const FrameLayer first = alike_[0]->shown;
    AtlasPacker packer;
    for (Graphic* const graphic : alike_) {
        if (isAlone) graphic->seen = Intersect(graphic->seen, WholeOf(*graphic));
        graphic->place = packer.Next(graphic->seen);
    }
    const Size& size = atlas.size = packer.Size();
    const SurfaceRect all = RectAt({}, size);
    const bool isDeep =
        first.surface->GetFormat() == kColors || !first.colorimetry.IsLike(colors.colorimetry);
    const SurfaceFormat plain = isDeep ? kColors : SurfaceFormat::ABGR8888;  // in the same order
    Status status = EnsureScratch(device_, atlas.whole[0], size[0], size[1], kAlpha, isProtected);
    if (status == Status::Ok)
        status = EnsureScratch(device_, atlas.whole[1], size[0], size[1], plain, isProtected);
    VideoSurface* picture = first.surface;
    SurfaceRect from = ToSurfaceRect(alike_[0]->seen);
    if (!isAlone && status == Status::Ok) {
        status = EnsureScratch(device_, atlas.pictures, size[0], size[1], picture->GetFormat(), isProtected);
        picture = atlas.pictures.get();
        from = all;
    }
    for (Graphic* const graphic : alike_) {
        const PixelRect& seen = graphic->seen;
        const std::array distance{graphic->place[0] - seen.left, graphic->place[1] - seen.top};
        if (!isAlone && status == Status::Ok)
            status = ScaleWithAlpha(*picture->MainPlane(), *graphic->shown.surface->MainPlane(),
                                    ToSurfaceRect(Moved(seen, distance)), ToSurfaceRect(seen),
                                    ToSurfaceRect(WholeOf(*graphic)));
        graphic->shown.source =
            Moved(graphic->shown.source, static_cast<float>(distance[0]), static_cast<float>(distance[1]));
        graphic->shown.colorimetry = colors.colorimetry;
        graphic->atlas = &atlas;
    }
    if (status == Status::Ok)
        status = TakeAlpha(*atlas.whole[0]->MainPlane(), *picture->MainPlane(), all, from);
    overBlack_.target = atlas.whole[1].get();
    overBlack_.colors = colors;
    overBlack_.inputs = {{.surface = picture, .colorimetry = first.colorimetry}};
    overBlack_.places.assign(1, {ToPixels(all), {from}});
    atlas.made = {atlas.whole[0].get(), atlas.whole[1].get()};
    brightening_.places.assign(1, {ToPixels(all), {all}});
    return status == Status::Ok ? compositor.Draw({&overBlack_, 1}) : status;
}

Status PremultipliedGraphics::Brighten(Atlas& atlas, Compositor& compositor, const TargetColors& colors,
                                       bool isProtected) {
    VideoSurface& plain = *atlas.made[1];
    const Status status =
        EnsureScratch(device_, atlas.bright, atlas.size[0], atlas.size[1], kColors, isProtected);
    if (status != Status::Ok) return status;
    constexpr float kFactor = FrameLayer::kAddedFactor;
    brightening_.target = atlas.bright.get();
    brightening_.colors = colors;
    brightening_.inputs = {{.surface = &plain,
                            .chromaOverride = plain.MainPlane(),
                            .isVideo = true,
                            .matrix = CscMatrix::Of({{{kFactor}, {0, 0, kFactor}, {0, kFactor}}}),
                            .colorimetry = colors.colorimetry}};
    return compositor.Draw({&brightening_, 1});
}

Status PremultipliedGraphics::Shrink(Atlas& atlas, bool isProtected) {
    const size_t steps = alike_[0]->steps;
    if (steps == 0) return Status::Ok;
    const auto [across, down] = alike_[0]->times;
    AtlasPacker packer(AtlasPacker::kMostSide / down);
    std::vector<ComposePlace>& parts = brightening_.places;
    parts.clear();
    for (Graphic* const graphic : alike_) {
        const auto [left, top] = graphic->place = packer.Next(graphic->size[0], graphic->size[1]);
        SurfaceRect from = graphic->shown.source, part = RectAt({left, top}, graphic->size);
        const SurfaceRect seen = ToSurfaceRect(SeenOf(from));
        const auto keep = [&](auto first, auto end) {
            part.*first += from.*first - seen.*first;
            part.*end += from.*end - seen.*end;
            from.*first = seen.*first;
            from.*end = seen.*end;
        };
        if (graphic->areKept[0]) keep(&SurfaceRect::left, &SurfaceRect::right);
        if (graphic->areKept[1]) keep(&SurfaceRect::top, &SurfaceRect::bottom);
        graphic->shown.source = part;
        const SurfaceRect to = RectAt({left * static_cast<int32_t>(across), top * static_cast<int32_t>(down)},
                                      {graphic->size[0] * across, graphic->size[1] * down});
        parts.push_back({ToPixels(to), {from}});
    }
    atlas.smaller.resize(std::max(atlas.smaller.size(), steps));
    for (size_t step = 0; step < steps; ++step) {
        const SurfaceRect last = RectAt({}, atlas.size);
        atlas.size = {packer.Size()[0] * std::max(across >> step, 1u),
                      packer.Size()[1] * std::max(down >> step, 1u)};
        if (step != 0) parts.assign(1, {ToPixels(RectAt({}, atlas.size)), {last}});
        // Colours get their last size as they become bright. The last halves are made as the texts are shown.
        const size_t count = step + 1 == steps && std::ranges::none_of(parts, HardlyScales) ? 1 : 2;
        for (size_t i = 0; i < count; ++i) {
            OwnedSurface& next = atlas.smaller[step][i];
            Status status = EnsureScratch(device_, next, atlas.size[0], atlas.size[1],
                                          atlas.made[i]->GetFormat(), isProtected);
            for (const auto& [to, from] : parts)
                if (status == Status::Ok)
                    status = ScaleWithAlpha(*next->MainPlane(), *atlas.made[i]->MainPlane(),
                                            ToSurfaceRect(to), from[0]);
            if (status != Status::Ok) return status;
            atlas.made[i] = next.get();
        }
        if (count == 2) parts.assign(1, {ToPixels(RectAt({}, atlas.size)), {RectAt({}, atlas.size)}});
    }
    return Status::Ok;
}

PremultipliedGraphics::Layers PremultipliedGraphics::LayersOf(size_t index) const {
    const Graphic& graphic = graphics_[index];
    Layers layers{graphic.shown, graphic.shown};
    for (size_t i = 0; i < layers.size(); ++i) {
        layers[i].surface = i == 0 ? graphic.atlas->made[0] : graphic.atlas->bright.get();
        layers[i].wholeSource = {};  // programs draw all of these at once
        layers[i].ClipTo(graphic.destination);
    }
    layers[1].isAdded = true;
    return layers;
}

}  // namespace mmd
