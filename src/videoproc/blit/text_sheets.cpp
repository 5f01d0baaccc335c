/*
 * Puts each text into the lowest sheet near it that is above all earlier texts it overlaps, or
 * else into a new one on top.
 */
#include "videoproc/blit/text_sheets.h"

#include <algorithm>

namespace mmd {
namespace {

int64_t PixelsIn(const PixelRect& area) { return int64_t{area.right - area.left} * (area.bottom - area.top); }

/// What lies between texts is drawn, too. So many pixels take no longer than the passes of another sheet.
bool IsNear(const PixelRect& text, const PixelRect& others) {
    // Two texts of 100 by 50 at the ends of a 1920 pixel wide row span 96000 pixels, less than
    // 10000 + 524288, so they share a sheet.
    constexpr int64_t kSpare = 1 << 19;
    return PixelsIn(Join(text, others)) <= PixelsIn(text) + PixelsIn(others) + kSpare;
}

}  // namespace

void TextSheets::Add(const BlitSample& text) {
    const PixelRect place = ToPixels(text.destination);
    const auto liesOver = [&](const TextSheet& sheet) {
        return !Intersect(sheet.area, place).IsEmpty() &&
               std::ranges::any_of(sheet.texts, [&](const BlitSample& below) {
                   return !Intersect(ToPixels(below.destination), place).IsEmpty();
               });
    };
    // If the topmost overlap is in sheet 1 of 0 to 2, only sheet 2 or a new one may follow.
    size_t index = count_;
    while (index != 0 && !liesOver(sheets_[index - 1])) --index;
    while (index != count_ && !IsNear(place, sheets_[index].area)) ++index;
    if (index == count_) {
        // A sheet kept from before `Clear` still has its old texts, hence the clearing.
        if (count_++ == sheets_.size()) sheets_.emplace_back();
        sheets_[index].texts.clear();
        sheets_[index].area = place;
    }
    TextSheet& sheet = sheets_[index];
    sheet.area = Join(sheet.area, place);
    sheet.texts.push_back(text);
}

}  // namespace mmd
