/*
 * Draws texts that have to get smaller onto shared sheets, halves each sheet until they have their
 * final size, and points the callers to the results. Add keeps references to a caller's picture
 * and part, so both variables must live until Shrink has written to them. Shrink sorts what was
 * noted; for each sheet, Arrange then gives out places and DrawSheet draws, with DrawText for each
 * text. The next sheet of the same depth draws over the surfaces in steps_, while each finished
 * one keeps its own in results_.
 */
#include "videoproc/scaling/shrunk_texts.h"

#include <algorithm>
#include <cmath>
#include <tuple>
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

/// Its colours lie as those of half floats do, which divisions need.
SurfaceFormat LightOf(bool isDeep) { return isDeep ? SurfaceFormat::R16G16B16A16F : SurfaceFormat::ABGR8888; }

/// They see all of a picture only while it gets exactly half as large. A first step makes room for that.
std::array<uint32_t, 2> CountHalvings(const std::array<float, 2>& ratios) {
    if (std::max(ratios[0], ratios[1]) <= kMostAtOnce) return {};
    // A ratio of 5 gives log2(5 / 1.3) = 1.94, so 2 halvings, which leave 5 / 4 = 1.25 to the
    // first step. Ratios up to 1.3 give 0.
    const auto count = [](float ratio) {
        constexpr float kFirst = 1.3f, kRounding = 1.0f / 64;
        return static_cast<uint32_t>(std::max(std::ceil(std::log2(ratio / kFirst) - kRounding), 0.0f));
    };
    const std::array counts{count(ratios[0]), count(ratios[1])};
    const uint32_t most = std::max(counts[0], counts[1]);
    // Where they hardly differ, it takes less to have more texts on a sheet.
    const auto together = [&](uint32_t halvings) { return halvings + 1 == most ? most : halvings; };
    // Ratios of 5 and 2.5 count 2 and 1, and both get 2: the first step then enlarges rows by 4 /
    // 2.5 = 1.6. Ratios of 8 and 2 count 3 and 1, and stay so.
    return {together(counts[0]), together(counts[1])};
}

SurfaceRect SizedRect(uint32_t width, uint32_t height) {
    return {0, 0, static_cast<float>(width), static_cast<float>(height)};
}

}  // namespace

// The axis with fewer halvings keeps its size until the last steps: with {3, 1} and 2 left,
// columns are shifted by 2 and rows by 1. As edges are shifted, not sizes, texts that touch in the
// end touch at every level, without overlapping.
SurfaceRect ShrunkTexts::Text::PlaceAt(uint32_t halvingsLeft) const {
    const auto at = [&](size_t axis, uint32_t edge) {
        return static_cast<float>(edge << std::min(halvings[axis], halvingsLeft));
    };
    return {at(0, place[0]), at(1, place[1]), at(0, place[0] + size[0]), at(1, place[1] + size[1])};
}

bool ShrunkTexts::Add(VideoSurface*& picture, SurfaceRect& part, const SurfaceRect& to, uint32_t rotation) {
    // This also keeps the whole pixels around a part, which DrawText reads, within the picture.
    const bool isInside = part.left >= 0 && part.top >= 0 &&
                          part.right <= static_cast<float>(picture->GetWidth()) &&
                          part.bottom <= static_cast<float>(picture->GetHeight());
    if (!isInside || IsEmpty(part) || IsEmpty(to) || !picture->MainPlane()) return false;
    std::array size{std::ceil(to.right - to.left), std::ceil(to.bottom - to.top)};
    // The text is shrunk before it is turned. A part of 400 by 100 pixels, shown as 50 by 200
    // after 90 degrees, gets a size of 200 by 50, and both ratios are 2.
    if (rotation % 180 != 0) std::swap(size[0], size[1]);
    const std::array ratios{(part.right - part.left) / size[0], (part.bottom - part.top) / size[1]};
    // Where programs draw, it takes less to give invisible pixels the colours of those beside them, once.
    if (std::max(ratios[0], ratios[1]) <= (UsesKernels(device_) ? 1 : kMostAtOnce)) return false;
    texts_.push_back({.picture = picture,
                      .part = part,
                      .isDeep = picture->GetFormat() == SurfaceFormat::R16G16B16A16F,
                      .size = {static_cast<uint32_t>(size[0]), static_cast<uint32_t>(size[1])},
                      .halvings = CountHalvings(ratios)});
    return true;
}

// Leaves texts_ filled, so Begin has to drop these references before the next frame adds its own.
void ShrunkTexts::Shrink(bool areProtected) {
    sorted_.clear();
    for (Text& text : texts_) {
        // One protected picture makes all sheets protected, so this must be known before the first
        // is drawn.
        areProtected |= text.picture->IsProtected();
        sorted_.push_back(&text);
    }
    // Arrange takes texts from the front only, so those alike must be neighbours. Pointers are
    // sorted because Text has reference members and cannot be assigned.
    std::ranges::sort(sorted_, {}, [](const Text* text) { return std::tie(text->isDeep, text->halvings); });
    size_t sheets = 0;
    for (std::span<Text*> left(sorted_); !left.empty();) {
        const std::span<Text*> sheet = left.first(Arrange(left));
        left = left.subspan(sheet.size());
        if (results_.size() == sheets) results_.emplace_back();
        OwnedSurface& result = results_[sheets];
        // After a failure the texts keep their picture and part, and the next sheet reuses this
        // surface.
        if (DrawSheet(sheet, result, areProtected) != Status::Ok) continue;
        ++sheets;
        for (Text* const text : sheet) {
            text->picture = result.get();
            text->part = text->PlaceAt(0);
        }
    }
}

// Fills rows from left to right, each below the tallest text so far. With halvings {2, 2}, texts
// of 400 by 100 count as 1600 by 400: two fit in a row, and ten rows on a sheet.
size_t ShrunkTexts::Arrange(std::span<Text*> texts) {
    constexpr uint32_t kSide = 4096;  // of what is drawn first, unless a text alone is larger
    const std::array halvings = texts[0]->halvings;
    uint32_t left = 0, top = 0, bottom = 0;
    for (size_t i = 0; i < texts.size(); ++i) {
        const auto [width, height] = texts[i]->size;
        if ((left + width) << halvings[0] > kSide) {
            left = 0;
            top = bottom;
        }
        const bool isLikeFirst = texts[i]->halvings == halvings && texts[i]->isDeep == texts[0]->isDeep;
        // The first text is taken whatever its size, so the result is at least 1 and the loop in
        // Shrink ends.
        if (i != 0 && (!isLikeFirst || (top + height) << halvings[1] > kSide)) return i;
        texts[i]->place = {left, top};
        left += width;
        bottom = std::max(bottom, top + height);
    }
    return texts.size();
}

Status ShrunkTexts::DrawSheet(std::span<Text* const> texts, OwnedSurface& result, bool isProtected) {
    const std::array halvings = texts[0]->halvings;
    const bool isDeep = texts[0]->isDeep;
    auto& levels = steps_[isDeep].levels;
    const uint32_t steps = std::max(halvings[0], halvings[1]);
    uint32_t width = 0, height = 0;
    for (const Text* const text : texts) {
        width = std::max(width, text->place[0] + text->size[0]);
        height = std::max(height, text->place[1] + text->size[1]);
    }
    const auto sizeAt = [&](uint32_t level) {
        return std::array{width << std::min(halvings[0], level), height << std::min(halvings[1], level)};
    };
    const auto allOf = [&](uint32_t level) {
        const auto [columns, rows] = sizeAt(level);
        return SizedRect(columns, rows);
    };
    // Never shrinks, so a sheet with fewer steps keeps the larger surfaces for later ones.
    // DrawText relies on this size.
    levels.resize(std::max<size_t>(levels.size(), steps + 1));
    Status status = KeepRoom(device_, result, width, height,
                             isDeep ? SurfaceFormat::R16G16B16A16F : SurfaceFormat::ARGB8888, isProtected);
    for (uint32_t level = 0; level <= steps; ++level)
        for (OwnedSurface& surface : levels[level])
            if (status == Status::Ok)
                status = KeepRoom(device_, surface, sizeAt(level)[0], sizeAt(level)[1], LightOf(isDeep),
                                  isProtected);
    for (const Text* const text : texts)
        if (status == Status::Ok) status = DrawText(*text, isProtected);
    // Level 0 has the final size. Above it, the edges of texts on a halved axis are even, so no
    // pair of pixels that becomes one belongs to two texts. Without halvings, nothing is left to
    // do here.
    for (uint32_t level = steps; level != 0; --level)
        for (size_t i = 0; i < levels[level].size() && status == Status::Ok; ++i)
            status = ScaleText(*levels[level - 1][i]->MainPlane(), *levels[level][i]->MainPlane(),
                               allOf(level - 1), allOf(level));
    return status == Status::Ok ? DivideByAlpha(*result, *levels[0][0], *levels[0][1]) : status;
}

Status ShrunkTexts::DrawText(const Text& text, bool isProtected) {
    const uint32_t steps = std::max(text.halvings[0], text.halvings[1]);
    auto& [levels, whole] = steps_[text.isDeep];
    const auto& [light, alpha] = levels[steps];
    const SurfaceRect &part = text.part, to = text.PlaceAt(steps);
    const SurfaceRect pixels{std::floor(part.left), std::floor(part.top), std::ceil(part.right),
                             std::ceil(part.bottom)};
    Status status = ScaleText(*alpha->MainPlane(), *text.picture->MainPlane(), to, part);
    if (status != Status::Ok) return status;
    // Whole pixels in an unchanged size need no filter, and so no surface in between.
    if (pixels == part && to.HasSizeOf(part)) return DrawOverBlack(*light, *text.picture, to, part);
    const auto width = static_cast<uint32_t>(pixels.right - pixels.left),
               height = static_cast<uint32_t>(pixels.bottom - pixels.top);
    // Colours must be drawn over black before they are filtered. All texts of this depth share the
    // surface, so each is scaled onto the sheet before the next one. A part from 10.5 to 50 is
    // drawn here as 10 to 50, and read from 0.5 to 40.
    status = KeepRoom(device_, whole, width, height, LightOf(text.isDeep), isProtected);
    if (status == Status::Ok) status = DrawOverBlack(*whole, *text.picture, SizedRect(width, height), pixels);
    return status == Status::Ok ? ScaleText(*light->MainPlane(), *whole->MainPlane(), to,
                                            {part.left - pixels.left, part.top - pixels.top,
                                             part.right - pixels.left, part.bottom - pixels.top})
                                : status;
}

}  // namespace mmd
