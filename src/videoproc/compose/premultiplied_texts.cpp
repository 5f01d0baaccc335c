#include "videoproc/compose/premultiplied_texts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "gpu/surface_layout_policy.h"
#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/kept_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/halving_steps.h"

namespace mmd {
namespace {

constexpr SurfaceFormat kAlpha = SurfaceFormat::X8, kColors = SurfaceFormat::R16G16B16A16F;

/// With the pixels beside those that are shown. Where a picture ends, its last ones go on.
PixelRect SeenOf(const SurfaceRect& part) {
    return Widened(
        {static_cast<int32_t>(std::floor(part.left)), static_cast<int32_t>(std::floor(part.top)),
         static_cast<int32_t>(std::ceil(part.right)), static_cast<int32_t>(std::ceil(part.bottom))},
        1);
}

SurfaceRect RectAt(const std::array<int32_t, 2>& place, const std::array<uint32_t, 2>& size) {
    const auto left = static_cast<float>(place[0]), top = static_cast<float>(place[1]);
    return {left, top, left + static_cast<float>(size[0]), top + static_cast<float>(size[1])};
}

Status TakeAlpha(const HwSurface& target, const HwSurface& text, const SurfaceRect& to,
                 const SurfaceRect& from) {
    GpuDevice& device = target.owner->Surface().Device();
    using enum ComponentSelect;
    const ShaderPass pass = passes::Copy({W, W, W, W});
    if (device.Get<ShaderLibrary>().HasProgram(pass.shader))
        return RunPass(device, pass, {.targets = {&target}, .images = {&text}, .to = to, .from = from});
    // The kernel for films takes the fourth component of each pixel for luma.
    constexpr float kMiddle = 0.5f, kPlain = 1;
    constexpr std::array<float, 4> kLuma{1, 0, 0, 0};
    const std::array step{1 / static_cast<float>(text.width), 1 / static_cast<float>(text.height)};
    const std::array start{(from.left + kMiddle) * step[0], (from.top + kMiddle) * step[1]};
    return KernelLaunch(device, KernelName::Nv12ToRgb)
        .Image(text, compute::ChannelOrder::R)
        .Image(text, compute::ChannelOrder::R)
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

bool PremultipliedTexts::AreAlike(const Text& first, const Text& second) {
    return first.shown.surface->GetFormat() == second.shown.surface->GetFormat() &&
           first.shown.light == second.shown.light && first.areKept == second.areKept &&
           first.halvings == second.halvings;
}

void PremultipliedTexts::Add(const FrameLayer& text) {
    texts_.push_back({.shown = text.WithSurroundings(1), .destination = text.destination});
}

/// All that may be shown of its picture.
PixelRect PremultipliedTexts::WholeOf(const Text& text) {
    const PixelRect all = mmd::WholeOf(*text.shown.surface);
    const SurfaceRect& whole = text.shown.wholeSource;
    return IsEmpty(whole) ? all : Intersect(all, Widened(SeenOf(whole), -1));
}

/// Sides that aren't halved keep their pixels, others begin with as many as give exact halves, if surfaces
/// can have so many.
void PremultipliedTexts::FindSteps(Text& text) {
    const SurfaceRect& part = text.shown.source;
    const std::array had{part.right - part.left, part.bottom - part.top}, scale = text.shown.Scale();
    text.seen = SeenOf(part);
    const auto& [left, top, right, bottom] = text.seen;
    const std::array pixels{static_cast<uint32_t>(right - left), static_cast<uint32_t>(bottom - top)};
    const std::array wanted{std::round(had[0] / scale[0]), std::round(had[1] / scale[1])};
    const bool isKept = kTexts.SeeAll(had[0], wanted[0]) && kTexts.SeeAll(had[1], wanted[1]);
    for (size_t i = 0; i < had.size(); ++i) {
        uint32_t& halvings = text.halvings[i];
        text.areKept[i] = isKept || scale[i] <= 1;
        halvings = text.areKept[i] ? 0 : kTexts.CountHalvings(had[i], wanted[i]);
        text.size[i] = text.areKept[i] ? pixels[i] : static_cast<uint32_t>(wanted[i]);
        while (halvings != 0 && text.size[i] << halvings > SurfaceLayoutPolicy::kLargestSide) --halvings;
    }
}

/// Also with the pixels that they begin with.
bool PremultipliedTexts::FitOnSheet() const {
    PicturePlaces whole, first;
    for (const Text* const text : alike_) {
        whole.Next(text->seen);
        first.Next(text->size[0] << text->halvings[0], text->size[1] << text->halvings[1]);
    }
    return std::max(whole.Size()[0], first.Size()[0]) <= PicturePlaces::kMostSide;
}

Status PremultipliedTexts::Make(const FindCompositor& findCompositor, const TargetColors& colors,
                                bool isProtected) {
    for (Text& text : texts_) {
        FindSteps(text);
        isProtected = isProtected || text.shown.surface->IsProtected();
    }
    sheets_.resize(std::max(sheets_.size(), texts_.size()));
    auto sheet = sheets_.begin();
    for (const Text& first : texts_) {
        if (first.parts) continue;
        alike_.clear();
        for (Text& text : texts_)
            if (!text.parts && AreAlike(first, text)) alike_.push_back(&text);
        while (alike_.size() > 1 && !FitOnSheet()) alike_.resize(alike_.size() / 2);
        Compositor& compositor = findCompositor(first.shown);
        Status status = Premultiply(*sheet, compositor, colors, isProtected);
        if (status == Status::Ok) status = Halve(*sheet, isProtected);
        if (status == Status::Ok) status = Brighten(*sheet++, compositor, colors, isProtected);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status PremultipliedTexts::Premultiply(Sheet& sheet, Compositor& compositor, const TargetColors& colors,
                                       bool isProtected) {
    const bool isAlone = alike_.size() == 1;
    const FrameLayer first = alike_[0]->shown;
    PicturePlaces places;
    for (Text* const text : alike_) {
        if (isAlone) text->seen = Intersect(text->seen, WholeOf(*text));
        text->place = places.Next(text->seen);
    }
    const Size& size = sheet.size = places.Size();
    const SurfaceRect all = RectAt({}, size);
    const bool isDeep = first.surface->GetFormat() == kColors || !first.light.IsLike(colors.light);
    const SurfaceFormat plain = isDeep ? kColors : SurfaceFormat::ABGR8888;  // in the same order
    Status status = Keep(sheet.whole, size, plain, isProtected);
    VideoSurface* picture = first.surface;
    SurfaceRect from = ToSurfaceRect(alike_[0]->seen);
    if (!isAlone && status == Status::Ok) {
        status = KeepRoom(device_, sheet.pictures, size[0], size[1], picture->GetFormat(), isProtected);
        picture = sheet.pictures.get();
        from = all;
    }
    for (Text* const text : alike_) {
        const PixelRect& seen = text->seen;
        const std::array distance{text->place[0] - seen.left, text->place[1] - seen.top};
        if (!isAlone && status == Status::Ok)
            status = ScaleText(*picture->MainPlane(), *text->shown.surface->MainPlane(),
                               ToSurfaceRect(Moved(seen, distance)), ToSurfaceRect(seen),
                               ToSurfaceRect(WholeOf(*text)));
        const auto right = static_cast<float>(distance[0]), down = static_cast<float>(distance[1]);
        SurfaceRect& part = text->shown.source;
        part = {part.left + right, part.top + down, part.right + right, part.bottom + down};
        text->shown.light = colors.light;
        text->parts = &sheet.whole;
    }
    if (status == Status::Ok)
        status = TakeAlpha(*sheet.whole[0]->MainPlane(), *picture->MainPlane(), all, from);
    overBlack_.target = sheet.whole[1].get();
    overBlack_.colors = colors;
    overBlack_.inputs = {{.surface = picture, .light = first.light}};
    overBlack_.places.assign(1, {ToPixels(all), {from}});
    sheet.colors = sheet.whole[1].get();
    brightening_.places.assign(1, {ToPixels(all), {all}});
    return status == Status::Ok ? compositor.Draw({&overBlack_, 1}) : status;
}

Status PremultipliedTexts::Brighten(Sheet& sheet, Compositor& compositor, const TargetColors& colors,
                                    bool isProtected) {
    VideoSurface& plain = *sheet.colors;
    const Status status = KeepRoom(device_, sheet.bright, sheet.size[0], sheet.size[1], kColors, isProtected);
    if (status != Status::Ok) return status;
    for (Text* const text : alike_) text->bright = sheet.bright.get();
    constexpr float kFactor = FrameLayer::kAddedFactor;
    brightening_.target = sheet.bright.get();
    brightening_.colors = colors;
    brightening_.inputs = {{.surface = &plain,
                            .colors = plain.MainPlane(),
                            .isVideo = true,
                            .matrix = CscMatrix::Of({{{kFactor}, {0, 0, kFactor}, {0, kFactor}}}),
                            .light = colors.light}};
    return compositor.Draw({&brightening_, 1});
}

Status PremultipliedTexts::Halve(Sheet& sheet, bool isProtected) {
    const Size halvings = alike_[0]->halvings;
    const std::array<bool, 2> areKept = alike_[0]->areKept;
    if (areKept[0] && areKept[1]) return Status::Ok;
    const uint32_t highest = std::max(halvings[0], halvings[1]), steps = std::max(highest, 1u);
    PicturePlaces places(PicturePlaces::kMostSide >> halvings[1]);
    for (Text* const text : alike_) text->place = places.Next(text->size[0], text->size[1]);
    const auto at = [&](uint32_t value, size_t axis, uint32_t level) {
        return value << std::min(halvings[axis], level);
    };
    // The last halves are made as the texts are shown.
    sheet.smaller.resize(std::max<size_t>(sheet.smaller.size(), steps));
    for (uint32_t step = 0; step < steps; ++step) {
        const uint32_t level = highest - step;
        Parts& next = sheet.smaller[step];
        const Size size = sheet.size = {at(places.Size()[0], 0, level), at(places.Size()[1], 1, level)};
        Status status = Keep(next, size, sheet.whole[1]->GetFormat(), isProtected);
        const bool isLast = step + 1 == steps;
        if (isLast) brightening_.places.clear();
        const auto scale = [&](const Parts& from, const SurfaceRect& to, const SurfaceRect& part) {
            if (status == Status::Ok)
                status = ScaleText(*next[0]->MainPlane(), *from[0]->MainPlane(), to, part);
            // Colours get their last size as they become bright.
            sheet.colors = from[1].get();
            if (isLast)
                brightening_.places.push_back({ToPixels(to), {part}});
            else if (status == Status::Ok)
                status = ScaleText(*next[1]->MainPlane(), *from[1]->MainPlane(), to, part);
        };
        if (step != 0)
            scale(sheet.smaller[step - 1], RectAt({}, size),
                  RectAt({}, {at(places.Size()[0], 0, level + 1), at(places.Size()[1], 1, level + 1)}));
        for (Text* const each : alike_) {
            const auto& [place, shown] = std::tie(each->place, each->size);
            FrameLayer& text = each->shown;
            const SurfaceRect to =
                RectAt({static_cast<int32_t>(at(static_cast<uint32_t>(place[0]), 0, level)),
                        static_cast<int32_t>(at(static_cast<uint32_t>(place[1]), 1, level))},
                       {at(shown[0], 0, level), at(shown[1], 1, level)});
            SurfaceRect from = text.source, part = to;
            const SurfaceRect seen = ToSurfaceRect(SeenOf(from));
            const auto keep = [&](auto first, auto end) {
                part.*first += from.*first - seen.*first;
                part.*end += from.*end - seen.*end;
                from.*first = seen.*first;
                from.*end = seen.*end;
            };
            if (areKept[0]) keep(&SurfaceRect::left, &SurfaceRect::right);
            if (areKept[1]) keep(&SurfaceRect::top, &SurfaceRect::bottom);
            if (step == 0) scale(sheet.whole, to, from);
            text.source = part;
            each->parts = &next;
        }
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status PremultipliedTexts::Keep(Parts& parts, const Size& size, SurfaceFormat format,
                                bool isProtected) const {
    const Status status = KeepRoom(device_, parts[0], size[0], size[1], kAlpha, isProtected);
    return status == Status::Ok ? KeepRoom(device_, parts[1], size[0], size[1], format, isProtected) : status;
}

PremultipliedTexts::Layers PremultipliedTexts::LayersOf(size_t index) const {
    const Text& text = texts_[index];
    Layers layers{text.shown, text.shown};
    for (size_t i = 0; i < layers.size(); ++i) {
        layers[i].surface = i == 0 ? (*text.parts)[0].get() : text.bright;
        layers[i].wholeSource = {};  // programs draw all of these at once
        layers[i].ClipTo(text.destination);
    }
    layers[1].isAdded = true;
    return layers;
}

}  // namespace mmd
