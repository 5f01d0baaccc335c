/*
 * Gives invisible pixels of a text the colours of visible ones next to them, and leaves its alpha
 * as it was. A first pass makes an opaque version of the visible pixels, then that is drawn nine
 * times, shifted by up to a pixel, and at last the old alpha is joined to the result. For several
 * texts, small ones are first packed on a common sheet that goes through the same passes once, and
 * the callers' pictures and rectangles are then changed to point into it. What doesn't fit there,
 * or all texts if the sheet fails, is done one by one.
 */
#include "videoproc/scaling/spread_colors.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <span>
#include <vector>

#include "kernels/shader/shader_library.h"
#include "module/device_base.h"
#include "videoproc/compose/compose_step.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/features/readback.h"
#include "videoproc/launchers/kernel_launch.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/scaling/picture_alpha.h"
#include "videoproc/scaling/plane_blit.h"
#include "videoproc/scaling/rect_bands.h"
#include "videoproc/scaling/surface_blit.h"

namespace mmd {
namespace {

bool IsHalfFloat(SurfaceFormat format) { return format == SurfaceFormat::R16G16B16A16F; }

/// With enough steps to have invisible pixels beside others.
bool HasAlpha(SurfaceFormat format) {
    using enum SurfaceFormat;
    return format == ARGB8888 || format == AYUV8888 || format == ARGB8888_SRGB || format == ABGR8888 ||
           format == ABGR8888_SRGB || IsHalfFloat(format);
}

/// Filters also see the pixels beside those that they show.
PixelRect SeenOf(const SurfaceRect& part) {
    // Rounds outwards before it adds the pixel: a part from 10.5 to 20.2 is seen from 9 to 22. The
    // result may reach beyond the picture, so callers have to clip it or fill what lies outside.
    return Widened(
        {static_cast<int32_t>(std::floor(part.left)), static_cast<int32_t>(std::floor(part.top)),
         static_cast<int32_t>(std::ceil(part.right)), static_cast<int32_t>(std::ceil(part.bottom))},
        1);
}

/// All that is seen at all becomes opaque. Half floats would become more than that, so for them the spare
/// picture has eight bits.
Status MakeSolid(VideoSurface& target, VideoSurface& text, VideoSurface& spare, const PixelRect& area) {
    // Times 255, the lowest visible alpha of eight bits, 1/255, becomes 1, while 0 stays 0.
    constexpr float kAll = 255;
    const ShaderPass& pass = passes::kAdjustLumaWords;
    if (target.Device().Get<ShaderLibrary>().HasProgram(pass.shader)) {
        const bool isDeep = IsHalfFloat(target.GetFormat());
        const Status status = RunPass(target.Device(), pass,
                                      {.targets = {(isDeep ? spare : target).MainPlane()},
                                       .images = {text.MainPlane()},
                                       .to = ToSurfaceRect(area),
                                       .from = ToSurfaceRect(area),
                                       .constants = FloatConstants({{1, 1, 1, kAll}, {}, {}})});
        return status == Status::Ok && isDeep ? JoinAlpha(target, text, spare, area) : status;
    }
    // The program for films takes the fourth byte of each pixel for luma.
    const HwSurface& plane = *text.MainPlane();
    const auto width = static_cast<float>(text.GetWidth()), height = static_cast<float>(text.GetHeight());
    // The same row serves all three colours, and its zeros drop the chroma, so the text's plane
    // can stand in for both images.
    const std::array<float, 4> row{kAll, 0, 0, 0};
    constexpr float kMiddle = 0.5f;  // of a pixel, where a filter finds the last byte
    const std::array start{(static_cast<float>(area.left) + kMiddle) / width,
                           (static_cast<float>(area.top) + kMiddle) / height};
    const Status status = KernelLaunch(target.Device(), KernelName::Nv12ToRgb)
                              .Image(plane, compute::ChannelOrder::R)
                              .Image(plane, compute::ChannelOrder::R)
                              .Image(*spare.MainPlane(), compute::ChannelOrder::ARGB)
                              .Set(1.0f, 1.0f, row, row, row, area.left, area.top, start[0], start[1],
                                   start[0], start[1], 1 / width, 1 / height)
                              .Run(static_cast<uint64_t>(area.right - area.left),
                                   static_cast<uint64_t>(area.bottom - area.top));
    return status == Status::Ok ? JoinAlpha(target, text, spare, area) : status;
}

/// A text as it lies over others: how many pixels off, and how much of it is seen.
struct Look {
    float right, down;
    float alpha = 1;
};

/// The part of a text that has no transparent pixels but invisible ones, over itself. The lowest one is
/// opaque. Where nobody sees any of them, its colour does as well as others.
Status DrawLooks(VideoSurface& target, VideoSurface& solid, const PixelRect& area, const SurfaceRect& part,
                 std::span<const Look> looks) {
    // How many looks a step can lay over its lowest input. Nine looks take three steps with
    // shaders (4, 3 and 2 looks), and eight with kernels (2, then 1 each).
    const size_t mostAbove = UsesKernels(target.Device()) ? 1 : 3;
    BlitParts& parts = target.Device().Get<BlitParts>();
    // The steps are kept from call to call and never shrink here, so `count` tells how many of
    // them belong to this drawing, not the size of the list.
    std::vector<ComposeStep>& steps = parts.looks;
    size_t count = 0;
    for (auto next = looks.begin(); next != looks.end(); ++count) {
        if (count == steps.size()) steps.emplace_back();
        ComposeStep& step = steps[count];
        step.inputs = {};
        ComposePlace place{area};
        // Inputs and sources are matched by their order, so both must grow together. A source one
        // pixel further left shows each pixel's left neighbour in its place.
        const auto add = [&](const Look& look) {
            step.inputs.push_back({.surface = &solid, .alpha = look.alpha});
            place.sources.push_back({part.left + look.right, part.top + look.down, part.right + look.right,
                                     part.bottom + look.down});
        };
        if (count == 0) {
            add(*next++);
        } else {
            // Later steps begin with what the earlier ones drew, or their looks would be lost. It
            // is read unshifted, from the same area that is written.
            step.inputs.push_back({.surface = &target});
            place.sources.push_back(ToSurfaceRect(area));
        }
        while (step.inputs.size() <= mostAbove && next != looks.end()) add(*next++);
        step.target = &target;
        step.layers = {.planesBelow = 1, .planesAbove = static_cast<uint8_t>(step.inputs.size() - 1)};
        step.places.assign(1, place);
    }
    return parts.compositor->Draw(std::span(steps).first(count));
}

/// To programs that lay pictures over each other, AYUV is four bytes like others.
SurfaceFormat FormatOfCopy(SurfaceFormat format) {
    return format == SurfaceFormat::AYUV8888 ? SurfaceFormat::ARGB8888 : format;
}

}  // namespace

Status SpreadColors(VideoSurface*& text, const SurfaceRect& part, OwnedSurface& copy, bool isProtected) {
    // A pixel off on each side, and in its place at last.
    constexpr std::array<Look, 9> kAround{
        {{-1, -1}, {1, -1}, {-1, 1}, {1, 1}, {-1, 0}, {1, 0}, {0, -1}, {0, 1}, {0, 0}}};
    VideoSurface& had = *text;
    if (!HasAlpha(had.GetFormat()) || !had.MainPlane()) return Status::Ok;
    const PixelRect area = Intersect(SeenOf(part), WholeOf(had));
    if (area.IsEmpty()) return Status::Ok;
    // The opaque picture, the spare one and the list of steps belong to the device, not to this
    // call. The lock lasts until the end, so that no other text overwrites them between the
    // passes.
    const std::scoped_lock turn(had.Device().GraphicsLock());
    BlitParts& parts = had.Device().Get<BlitParts>();
    const bool isDeep = IsHalfFloat(had.GetFormat());
    const SurfaceFormat copied = FormatOfCopy(had.GetFormat());
    OwnedSurface& solid = parts.solid[copied];
    // With eight bits, `copy` itself can be the spare picture, as its content is no longer needed
    // when the looks are drawn over it.
    OwnedSurface& spare = isDeep ? parts.seen : copy;
    const auto keep = [&](OwnedSurface& surface, SurfaceFormat format) {
        // Copies are as large as the whole picture, though only the area is drawn, so that `part`
        // means the same pixels in them.
        return KeepRoom(had.Device(), surface, had.GetWidth(), had.GetHeight(), format,
                        isProtected || had.IsProtected());
    };
    Status status = Status::Ok;
    for (OwnedSurface* const surface : {&copy, &solid})
        if (status == Status::Ok) status = keep(*surface, copied);
    if (status == Status::Ok && isDeep) status = keep(spare, SurfaceFormat::ARGB8888);
    if (status == Status::Ok) status = MakeSolid(*solid, had, *spare, area);
    // Later looks cover earlier ones: direct neighbours win over diagonal ones, and the unshifted
    // look on top gives visible pixels their own colours back.
    if (status == Status::Ok) status = DrawLooks(*copy, *solid, area, ToSurfaceRect(area), kAround);
    // The looks leave letters that are too thick and opaque. The alpha of the original restores
    // their shape, and only the colours beneath invisible pixels differ.
    if (status == Status::Ok) status = JoinAlpha(*copy, *copy, had, area);
    // Only now, so after a failure the caller still has its original picture.
    if (status == Status::Ok) text = copy.get();
    return status;
}

PixelRect SpreadTexts::Arrange() {
    // One pixel between texts is enough, as looks move by no more than that: of texts that end at
    // 10 and begin at 11, both reach pixel 10, but neither reaches the other.
    constexpr int32_t kSide = 4096, kGap = 1;
    constexpr int64_t kLeastPart = 4;  // of the sheet, that texts cover
    const auto pixelsIn = [](const PixelRect& area) {
        return int64_t{area.right - area.left} * (area.bottom - area.top);
    };
    const Text* first = nullptr;
    int32_t left = 0, top = 0;
    int64_t covered = 0;
    PixelRect sheet;
    for (Text& text : texts_) {
        const SurfaceFormat format = text.picture->GetFormat();
        if (!HasAlpha(format) || IsHalfFloat(format) || !text.picture->MainPlane()) continue;
        // The first text that gets a place decides on the format. Others keep an empty place,
        // which marks them for `SpreadColors` alone.
        if (first && first->picture->GetFormat() != format) continue;
        const PixelRect seen = SeenOf(text.part);
        const int32_t width = seen.right - seen.left, height = seen.bottom - seen.top;
        // Begins a new row below the tallest text so far. After a text of 3000x100 pixels, one
        // that is 2000 wide would end at 5001, so it goes to (0, 101).
        if (left != 0 && left + width > kSide) {
            left = 0;
            top = sheet.bottom + kGap;
        }
        if (width > kSide || top + height > kSide) continue;
        if (!first) first = &text;
        text.place = {left, top, left + width, top + height};
        sheet = Join(sheet, text.place);
        covered += pixelsIn(text.place);
        left += width + kGap;
    }
    // Long and tall texts waste room: 1000x10 and 10x1000 pixels need a sheet of 1011x1000 but
    // cover 20000 pixels, far less than a quarter. Places then remain set, but `Spread` ignores
    // them when the sheet is empty.
    return pixelsIn(sheet) <= kLeastPart * covered ? sheet : PixelRect{};
}

Status SpreadTexts::Spread(bool areProtected) {
    const PixelRect sheet = texts_.size() > 1 ? Arrange() : PixelRect{};
    // One by one, they need less memory.
    const bool areTogether = !sheet.IsEmpty() && SpreadTogether(sheet, areProtected) == Status::Ok;
    // Never shrinks, so surfaces can be used again in later frames.
    copies_.resize(std::max(copies_.size(), texts_.size()));
    Status status = Status::Ok;
    for (size_t i = 0; i < texts_.size() && status == Status::Ok; ++i)
        if (!areTogether || texts_[i].place.IsEmpty())
            status = SpreadColors(texts_[i].picture, texts_[i].part, copies_[i], areProtected);
    return status;
}

Status SpreadTexts::SpreadTogether(const PixelRect& sheet, bool isProtected) {
    SurfaceFormat format{};
    for (const Text& text : texts_) {
        if (text.place.IsEmpty()) continue;
        format = text.picture->GetFormat();
        // A single protected text makes the whole sheet protected.
        isProtected |= text.picture->IsProtected();
    }
    Status status = KeepRoom(device_, sheet_, static_cast<uint32_t>(sheet.right),
                             static_cast<uint32_t>(sheet.bottom), format, isProtected);
    // Gaps must be invisible, and what an earlier frame left there would otherwise spread into the
    // new texts.
    if (status == Status::Ok) status = ClearOnGpu(*sheet_);
    // At the edge of a picture, what lies beside it goes on with its last pixels.
    for (const Text& text : texts_)
        if (status == Status::Ok && !text.place.IsEmpty())
            status = ScalePlane(*sheet_->MainPlane(), *text.picture->MainPlane(), ToSurfaceRect(text.place),
                                ToSurfaceRect(SeenOf(text.part)));
    VideoSurface* spread = sheet_.get();
    if (status == Status::Ok) status = SpreadColors(spread, ToSurfaceRect(sheet), spread_, isProtected);
    if (status != Status::Ok) return status;
    for (Text& text : texts_) {
        if (text.place.IsEmpty()) continue;
        // Has to be computed before `move` changes the part. If that begins at 10.5 and its place
        // at 0, it is seen from 9 on and moves by -9, to 1.5: its fraction and the pixel beside it
        // are kept.
        const PixelRect seen = SeenOf(text.part);
        const auto right = static_cast<float>(text.place.left - seen.left),
                   down = static_cast<float>(text.place.top - seen.top);
        const auto move = [&](SurfaceRect& rect) {
            rect = {rect.left + right, rect.top + down, rect.right + right, rect.bottom + down};
        };
        // These members are references, so the caller's own pointer and rectangle change here and
        // must live until then.
        text.picture = spread;
        move(text.part);
        if (text.whole && !IsEmpty(*text.whole)) move(*text.whole);
    }
    return status;
}

}  // namespace mmd
