#include "videoproc/scaling/shrunk_texts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "module/device_base.h"
#include "videoproc/compose/layer.h"
#include "videoproc/features/kept_surface.h"
#include "videoproc/launchers/kernel_use.h"
#include "videoproc/scaling/picture_alpha.h"
#include "videoproc/scaling/plane_blit.h"
#include "videoproc/scaling/rect_bands.h"

namespace mmd {
namespace {

constexpr float kMostAtOnce = 2.02f;  ///< of the old size by the new one; two taps see no more

/// Whose colours lie as those of half floats do, which divisions need.
constexpr SurfaceFormat kLight = SurfaceFormat::ABGR8888;

/// They see all of a picture only while it gets exactly half as large. A first step makes room for that.
uint32_t CountHalvings(float ratio) {
    constexpr float kFirst = 1.3f, kRounding = 1.0f / 64;
    return ratio <= kMostAtOnce ? 0 : static_cast<uint32_t>(std::ceil(std::log2(ratio / kFirst) - kRounding));
}

SurfaceRect SizedRect(uint32_t width, uint32_t height) {
    return {0, 0, static_cast<float>(width), static_cast<float>(height)};
}

}  // namespace

SurfaceRect ShrunkTexts::Text::PlaceAt(uint32_t halvingsLeft) const {
    const auto at = [&](uint32_t edge) { return static_cast<float>(edge << halvingsLeft); };
    return {at(place[0]), at(place[1]), at(place[0] + size[0]), at(place[1] + size[1])};
}

bool ShrunkTexts::Add(VideoSurface*& picture, SurfaceRect& part, const SurfaceRect& to, uint32_t rotation) {
    const bool isInside = part.left >= 0 && part.top >= 0 &&
                          part.right <= static_cast<float>(picture->GetWidth()) &&
                          part.bottom <= static_cast<float>(picture->GetHeight());
    if (!isInside || IsEmpty(part) || IsEmpty(to) || !picture->MainPlane()) return false;
    std::array size{std::ceil(to.right - to.left), std::ceil(to.bottom - to.top)};
    if (rotation % 180 != 0) std::swap(size[0], size[1]);
    const float ratio = std::max((part.right - part.left) / size[0], (part.bottom - part.top) / size[1]);
    // Where programs draw, it takes less to give invisible pixels the colours of those beside them, once.
    if (ratio <= (UsesKernels(device_) ? 1 : kMostAtOnce)) return false;
    texts_.push_back({.picture = picture,
                      .part = part,
                      .size = {static_cast<uint32_t>(size[0]), static_cast<uint32_t>(size[1])},
                      .halvings = CountHalvings(ratio)});
    return true;
}

void ShrunkTexts::Shrink(bool areProtected) {
    sorted_.clear();
    for (Text& text : texts_) {
        areProtected |= text.picture->IsProtected();
        sorted_.push_back(&text);
    }
    std::ranges::sort(sorted_, {}, &Text::halvings);
    size_t sheets = 0;
    for (std::span<Text*> left(sorted_); !left.empty();) {
        const std::span<Text*> sheet = left.first(Arrange(left));
        left = left.subspan(sheet.size());
        if (results_.size() == sheets) results_.emplace_back();
        OwnedSurface& result = results_[sheets];
        if (DrawSheet(sheet, result, areProtected) != Status::Ok) continue;
        ++sheets;
        for (Text* const text : sheet) {
            text->picture = result.get();
            text->part = text->PlaceAt(0);
        }
    }
}

size_t ShrunkTexts::Arrange(std::span<Text*> texts) {
    constexpr uint32_t kSide = 4096;  // of what is drawn first, unless a text alone is larger
    const uint32_t halvings = texts[0]->halvings;
    uint32_t left = 0, top = 0, bottom = 0;
    for (size_t i = 0; i < texts.size(); ++i) {
        const auto [width, height] = texts[i]->size;
        if ((left + width) << halvings > kSide) {
            left = 0;
            top = bottom;
        }
        if (i != 0 && (texts[i]->halvings != halvings || (top + height) << halvings > kSide)) return i;
        texts[i]->place = {left, top};
        left += width;
        bottom = std::max(bottom, top + height);
    }
    return texts.size();
}

Status ShrunkTexts::DrawSheet(std::span<Text* const> texts, OwnedSurface& result, bool isProtected) {
    const uint32_t halvings = texts[0]->halvings;
    uint32_t width = 0, height = 0;
    for (const Text* const text : texts) {
        width = std::max(width, text->place[0] + text->size[0]);
        height = std::max(height, text->place[1] + text->size[1]);
    }
    levels_.resize(std::max<size_t>(levels_.size(), halvings + 1));
    Status status = KeepRoom(device_, result, width, height, SurfaceFormat::ARGB8888, isProtected);
    for (uint32_t level = 0; level <= halvings; ++level)
        for (OwnedSurface& surface : levels_[level])
            if (status == Status::Ok)
                status = KeepRoom(device_, surface, width << level, height << level, kLight, isProtected);
    for (const Text* const text : texts)
        if (status == Status::Ok) status = DrawText(*text, isProtected);
    for (uint32_t level = halvings; level != 0; --level)
        for (size_t i = 0; i < levels_[level].size() && status == Status::Ok; ++i)
            status = ScaleText(*levels_[level - 1][i]->MainPlane(), *levels_[level][i]->MainPlane(),
                               SizedRect(width << (level - 1), height << (level - 1)),
                               SizedRect(width << level, height << level));
    return status == Status::Ok ? DivideByAlpha(*result, *levels_[0][0], *levels_[0][1]) : status;
}

Status ShrunkTexts::DrawText(const Text& text, bool isProtected) {
    const auto& [light, alpha] = levels_[text.halvings];
    const SurfaceRect &part = text.part, to = text.PlaceAt(text.halvings);
    const SurfaceRect pixels{std::floor(part.left), std::floor(part.top), std::ceil(part.right),
                             std::ceil(part.bottom)};
    Status status = ScaleText(*alpha->MainPlane(), *text.picture->MainPlane(), to, part);
    if (status != Status::Ok) return status;
    if (pixels == part && to.HasSizeOf(part)) return DrawOverBlack(*light, *text.picture, to, part);
    const auto width = static_cast<uint32_t>(pixels.right - pixels.left),
               height = static_cast<uint32_t>(pixels.bottom - pixels.top);
    status = KeepRoom(device_, light_, width, height, kLight, isProtected);
    if (status == Status::Ok)
        status = DrawOverBlack(*light_, *text.picture, SizedRect(width, height), pixels);
    return status == Status::Ok ? ScaleText(*light->MainPlane(), *light_->MainPlane(), to,
                                            {part.left - pixels.left, part.top - pixels.top,
                                             part.right - pixels.left, part.bottom - pixels.top})
                                : status;
}

}  // namespace mmd
