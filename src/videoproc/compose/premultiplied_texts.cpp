/*
 * Prepares pictures with alpha so that they can be scaled and then blended as two layers, one of
 * alpha and one of premultiplied colours to add. `Make` plans the sizes, groups texts that can go
 * through the same passes, and takes each group through `Premultiply`, `Shrink` and `Brighten`, in
 * that order. These hand over through the sheet, whose `made` and `size` follow the latest
 * surfaces, and through `brightening_.places`, which tells `Brighten` what to read. `LayersOf`
 * needs a `Make` that returned Ok, as it follows each text's pointer to its sheet.
 */
#include "videoproc/compose/premultiplied_texts.h"

#include <algorithm>
#include <cmath>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/common/kept_surface.h"
#include "videoproc/common/rect_bands.h"
#include "videoproc/passes/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"
#include "videoproc/scaling/size_plan.h"

namespace mmd {
namespace {

// Alpha takes one channel. Colours take half floats, as brightening lifts them beyond 1.
constexpr SurfaceFormat kAlpha = SurfaceFormat::X8, kColors = SurfaceFormat::R16G16B16A16F;

/// With the pixels beside those that are shown. Where a picture ends, its last ones go on.
PixelRect SeenOf(const SurfaceRect& part) { return Widened(ToPixels(Around(part)), 1); }

SurfaceRect RectAt(const std::array<int32_t, 2>& place, const std::array<uint32_t, 2>& size) {
    const auto left = static_cast<float>(place[0]), top = static_cast<float>(place[1]);
    return {left, top, left + static_cast<float>(size[0]), top + static_cast<float>(size[1])};
}

/// Programs that make colours bright would take some of them from the next pixel.
bool HardlyScales(const ComposePlace& part) {
    // Within 2 % in both directions counts as unscaled: 100 pixels to 101 does, 100 to 103
    // doesn't.
    const auto isNear = [](float ratio) { return std::fabs(ratio - 1) < 0.02f; };
    return std::ranges::all_of(RatiosOf(ToSurfaceRect(part.area), part.sources[0]), isNear);
}

// Copies pixels one to one, without scaling. The kernel gets only the right and bottom edge of
// `to` as its extent, so `to` has to begin at 0, 0.
Status TakeAlpha(const HwSurface& target, const HwSurface& text, const SurfaceRect& to,
                 const SurfaceRect& from) {
    GpuDevice& device = target.owner->Surface().Device();
    using enum ComponentSelect;
    const ShaderPass pass = passes::Copy({W, W, W, W});
    if (device.Get<ShaderLibrary>().HasProgram(pass.shader))
        return RunPass(device, pass, {.targets = {&target}, .images = {&text}, .to = to, .from = from});
    // The kernel for films takes the fourth component of each pixel for luma.
    constexpr float kMiddle = 0.5f, kPlain = 1;
    // Only luma has a weight. The text is bound a second time in place of chroma, which adds
    // nothing.
    constexpr std::array<float, 4> kLuma{1, 0, 0, 0};
    const std::array step{1 / static_cast<float>(text.width), 1 / static_cast<float>(text.height)};
    // Kernels read at normalized pixel centres: with `from.left` 3 and a width of 64, the first
    // column is read at 3.5 / 64.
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

// XRGB8888 has eight bits per colour as well, but its fourth byte isn't alpha.
bool HasAlpha(SurfaceFormat format) {
    return (IsRgbOfEightBits(format) && format != SurfaceFormat::XRGB8888) ||
           format == SurfaceFormat::AYUV8888 || format == SurfaceFormat::R16G16B16A16F;
}

// What one sheet must have in common: a single surface takes all copies, one input light serves
// the blending, and `Shrink` reads steps and times from the first text only. `FindSteps` has to
// run before.
bool PremultipliedTexts::AreAlike(const Text& first, const Text& second) {
    return first.shown.surface->GetFormat() == second.shown.surface->GetFormat() &&
           first.shown.light == second.shown.light && first.steps == second.steps &&
           first.times == second.times;
}

// The layer grows by a pixel on each side, while `destination` keeps the true edges, to which
// `LayersOf` clips it again.
void PremultipliedTexts::Add(const FrameLayer& text) {
    texts_.push_back({.shown = text.WithSurroundings(1), .destination = text.destination});
}

/// All that may be shown of its picture.
PixelRect PremultipliedTexts::WholeOf(const Text& text) {
    const PixelRect all = mmd::WholeOf(*text.shown.surface);
    const SurfaceRect& whole = text.shown.wholeSource;
    return IsEmpty(whole) ? all : Intersect(all, Widened(SeenOf(whole), -1));
}

// Plans how a text gets smaller. If `PlanSizes` gave widths of 400, 200 and 100, `steps` would be
// 3 and `times` 4, so that the first surface is four times as wide as the last. Without sizes,
// both directions are kept and `times` is 1.
void PremultipliedTexts::FindSteps(Text& text) {
    const SurfaceRect& part = text.shown.source;
    const PictureSize had = SizeOf(part), scale = text.shown.Scale();
    const auto sizes =
        PlanSizes(had, {std::round(had[0] / scale[0]), std::round(had[1] / scale[1])}, size_steps::kTexts);
    text.seen = SeenOf(part);
    text.steps = sizes.size();
    const PictureSize first = sizes.empty() ? had : sizes[0], last = sizes.empty() ? had : sizes.back();
    const auto& [left, top, right, bottom] = text.seen;
    const std::array pixels{static_cast<uint32_t>(right - left), static_cast<uint32_t>(bottom - top)};
    for (size_t i = 0; i < had.size(); ++i) {
        text.times[i] = static_cast<uint32_t>(first[i] / last[i]);
        text.areKept[i] = last[i] == had[i];
        // An unscaled direction is copied pixel by pixel, so it needs room for the neighbours in
        // `seen`, too.
        text.size[i] = text.areKept[i] ? pixels[i] : static_cast<uint32_t>(last[i]);
    }
}

/// Also with the pixels that they begin with.
bool PremultipliedTexts::FitOnSheet() const {
    // Lays the texts out twice, as `Premultiply` will and as the first step of `Shrink` will. Only
    // widths are compared, as the packing limits the height of columns itself.
    PicturePlaces whole, first;
    for (const Text* const text : alike_) {
        whole.Next(text->seen);
        first.Next(text->size[0] * text->times[0], text->size[1] * text->times[1]);
    }
    return std::max(whole.Size()[0], first.Size()[0]) <= PicturePlaces::kMostSide;
}

Status PremultipliedTexts::Make(const FindCompositor& findCompositor, const TargetColors& colors,
                                bool isProtected) {
    for (Text& text : texts_) {
        FindSteps(text);
        // One protected text makes all sheets protected, so this has to be known before the first
        // sheet is made.
        isProtected = isProtected || text.shown.surface->IsProtected();
    }
    // Texts keep pointers to their sheets, so the vector mustn't grow later. One sheet per text is
    // the most that can be needed. It never shrinks, which keeps the surfaces for later frames.
    sheets_.resize(std::max(sheets_.size(), texts_.size()));
    auto sheet = sheets_.begin();
    for (const Text& first : texts_) {
        if (first.sheet) continue;
        alike_.clear();
        // `first` is the first one found, and stays when the group is halved. Texts that are
        // dropped have no sheet yet, so a later round takes them: of five that don't fit, two may
        // stay and three wait.
        for (Text& text : texts_)
            if (!text.sheet && AreAlike(first, text)) alike_.push_back(&text);
        while (alike_.size() > 1 && !FitOnSheet()) alike_.resize(alike_.size() / 2);
        // Has to come before `Premultiply`, which replaces the light of the text.
        Compositor& compositor = findCompositor(first.shown);
        Status status = Premultiply(*sheet, compositor, colors, isProtected);
        if (status == Status::Ok) status = Shrink(*sheet, isProtected);
        if (status == Status::Ok) status = Brighten(*sheet++, compositor, colors, isProtected);
        if (status != Status::Ok) return status;
    }
    return Status::Ok;
}

Status PremultipliedTexts::Premultiply(Sheet& sheet, Compositor& compositor, const TargetColors& colors,
                                       bool isProtected) {
    const bool isAlone = alike_.size() == 1;
    // A copy, as the loop below changes the light of this text, and the original one is still
    // needed for `overBlack_`.
    const FrameLayer first = alike_[0]->shown;
    PicturePlaces places;
    for (Text* const text : alike_) {
        // A text alone is read from its own surface, so its area has to end where the picture
        // does.
        if (isAlone) text->seen = Intersect(text->seen, WholeOf(*text));
        text->place = places.Next(text->seen);
    }
    const Size& size = sheet.size = places.Size();
    const SurfaceRect all = RectAt({}, size);
    // Eight bits are enough only if the colours have no more already and needn't be converted to
    // another light.
    const bool isDeep = first.surface->GetFormat() == kColors || !first.light.IsLike(colors.light);
    const SurfaceFormat plain = isDeep ? kColors : SurfaceFormat::ABGR8888;  // in the same order
    Status status = KeepRoom(device_, sheet.whole[0], size[0], size[1], kAlpha, isProtected);
    if (status == Status::Ok)
        status = KeepRoom(device_, sheet.whole[1], size[0], size[1], plain, isProtected);
    VideoSurface* picture = first.surface;
    SurfaceRect from = ToSurfaceRect(alike_[0]->seen);
    if (!isAlone && status == Status::Ok) {
        status = KeepRoom(device_, sheet.pictures, size[0], size[1], picture->GetFormat(), isProtected);
        picture = sheet.pictures.get();
        from = all;
    }
    for (Text* const text : alike_) {
        const PixelRect& seen = text->seen;
        // Leads from the text's surface to the sheet. If the source begins at 10.5, `seen` begins
        // at 9. Placed at 40, the distance is 31 and the source moves to 41.5.
        const std::array distance{text->place[0] - seen.left, text->place[1] - seen.top};
        if (!isAlone && status == Status::Ok)
            status = ScaleText(*picture->MainPlane(), *text->shown.surface->MainPlane(),
                               ToSurfaceRect(Moved(seen, distance)), ToSurfaceRect(seen),
                               ToSurfaceRect(WholeOf(*text)));
        text->shown.source =
            Moved(text->shown.source, static_cast<float>(distance[0]), static_cast<float>(distance[1]));
        // The blending below converts to the target's light. With the old one, the text would be
        // converted again when shown.
        text->shown.light = colors.light;
        text->sheet = &sheet;
    }
    if (status == Status::Ok)
        status = TakeAlpha(*sheet.whole[0]->MainPlane(), *picture->MainPlane(), all, from);
    // Over opaque black, colour * alpha is all that remains: 0.8 with an alpha of 0.5 becomes 0.4.
    overBlack_.target = sheet.whole[1].get();
    overBlack_.colors = colors;
    overBlack_.inputs = {{.surface = picture, .light = first.light}};
    overBlack_.places.assign(1, {ToPixels(all), {from}});
    sheet.made = {sheet.whole[0].get(), sheet.whole[1].get()};
    brightening_.places.assign(1, {ToPixels(all), {all}});
    return status == Status::Ok ? compositor.Draw({&overBlack_, 1}) : status;
}

Status PremultipliedTexts::Brighten(Sheet& sheet, Compositor& compositor, const TargetColors& colors,
                                    bool isProtected) {
    VideoSurface& plain = *sheet.made[1];
    // `sheet.size` can already be smaller than `plain`, if `Shrink` left the last step for colours
    // to this draw.
    const Status status = KeepRoom(device_, sheet.bright, sheet.size[0], sheet.size[1], kColors, isProtected);
    if (status != Status::Ok) return status;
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

Status PremultipliedTexts::Shrink(Sheet& sheet, bool isProtected) {
    const size_t steps = alike_[0]->steps;
    if (steps == 0) return Status::Ok;
    const auto [across, down] = alike_[0]->times;
    // Places count pixels of the last size. If the limit is 4096 and `down` is 4, columns end at
    // 1024, so the first surface stays within 4096.
    PicturePlaces places(PicturePlaces::kMostSide / down);
    // Used as the work list of each step, so that what is left at the end is what `Brighten` has
    // to draw.
    std::vector<ComposePlace>& parts = brightening_.places;
    parts.clear();
    for (Text* const text : alike_) {
        const auto [left, top] = text->place = places.Next(text->size[0], text->size[1]);
        SurfaceRect from = text->shown.source, part = RectAt({left, top}, text->size);
        const SurfaceRect seen = ToSurfaceRect(SeenOf(from));
        // Copies the neighbours too, and moves the shown part accordingly. With a source of 41.5
        // to 51.5, `seen` is 40 to 53. Placed at 0, the part becomes 1.5 to 11.5, still 10 wide.
        const auto keep = [&](auto first, auto end) {
            part.*first += from.*first - seen.*first;
            part.*end += from.*end - seen.*end;
            from.*first = seen.*first;
            from.*end = seen.*end;
        };
        if (text->areKept[0]) keep(&SurfaceRect::left, &SurfaceRect::right);
        if (text->areKept[1]) keep(&SurfaceRect::top, &SurfaceRect::bottom);
        text->shown.source = part;
        const SurfaceRect to = RectAt({left * static_cast<int32_t>(across), top * static_cast<int32_t>(down)},
                                      {text->size[0] * across, text->size[1] * down});
        parts.push_back({ToPixels(to), {from}});
    }
    sheet.smaller.resize(std::max(sheet.smaller.size(), steps));
    for (size_t step = 0; step < steps; ++step) {
        const SurfaceRect last = RectAt({}, sheet.size);
        // Times of 4 and 1 give sheets of 4x1, 2x1 and 1x1 times the last size. The layout keeps
        // its proportions, so after the first step one rectangle covers all texts.
        sheet.size = {places.Size()[0] * std::max(across >> step, 1u),
                      places.Size()[1] * std::max(down >> step, 1u)};
        if (step != 0) parts.assign(1, {ToPixels(RectAt({}, sheet.size)), {last}});
        // Colours get their last size as they become bright. The last halves are made as the texts are shown.
        const size_t count = step + 1 == steps && std::ranges::none_of(parts, HardlyScales) ? 1 : 2;
        // Alpha comes first. With a count of 1, `made[1]` stays at the surface before, and `parts`
        // still lead from there to the new size.
        for (size_t i = 0; i < count; ++i) {
            OwnedSurface& next = sheet.smaller[step][i];
            Status status = KeepRoom(device_, next, sheet.size[0], sheet.size[1], sheet.made[i]->GetFormat(),
                                     isProtected);
            for (const auto& [to, from] : parts)
                if (status == Status::Ok)
                    status = ScaleText(*next->MainPlane(), *sheet.made[i]->MainPlane(), ToSurfaceRect(to),
                                       from[0]);
            if (status != Status::Ok) return status;
            sheet.made[i] = next.get();
        }
        // Colours have the new size now, so `Brighten` mustn't scale them again.
        if (count == 2) parts.assign(1, {ToPixels(RectAt({}, sheet.size)), {RectAt({}, sheet.size)}});
    }
    return Status::Ok;
}

// Alpha and bright colours have the same size and layout, so one source rectangle fits both
// layers.
PremultipliedTexts::Layers PremultipliedTexts::LayersOf(size_t index) const {
    const Text& text = texts_[index];
    Layers layers{text.shown, text.shown};
    for (size_t i = 0; i < layers.size(); ++i) {
        layers[i].surface = i == 0 ? text.sheet->made[0] : text.sheet->bright.get();
        layers[i].wholeSource = {};  // programs draw all of these at once
        layers[i].ClipTo(text.destination);
    }
    layers[1].isAdded = true;
    return layers;
}

}  // namespace mmd
