#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

namespace programs {

/// Finds out from the histogram `lumas` whether a picture is a drawing, whose lumas are in a few narrow
/// spikes, and returns the strength for a smoothing filter: 1 for video, less for drawings, which it would
/// spoil. `history` has a bit for each of the last four pictures: only four drawings in turn count.
constexpr float FollowSpikes(std::span<const uint32_t> lumas, uint32_t& history) {
    constexpr uint32_t kFirst = 17, kEnd = 256, kAllFour = 15;  // black doesn't count
    // Spikes are higher than this part of the highest one, and than their neighbours divided by it.
    constexpr float kSmall = 0.075f;
    const auto most = float(*std::max_element(lumas.begin() + kFirst, lumas.begin() + kEnd));
    const auto countAt = [&](uint32_t luma) {
        return luma < kEnd && lumas[luma] != 0 ? float(lumas[luma]) : 1.0f;
    };
    // Count the spikes and add up their widths.
    bool isInside = false;
    uint32_t start = 0, previousStart = 0, peaks = 0, width = 0;
    for (uint32_t luma = kFirst; luma <= kEnd; ++luma) {
        const float count = countAt(luma), before = countAt(luma - 1);
        if (!isInside) {
            if (luma == kEnd || count <= most * kSmall || count * kSmall <= before) continue;
            ++peaks;
            previousStart = start;
            start = luma;
            isInside = true;
        } else if (luma == kEnd || (start - previousStart >= 8 && before > count / kSmall)) {
            width += luma - start;
            isInside = false;
        }
    }
    const float mean = peaks > 0 ? float(width) / float(peaks) : 0;
    const bool hasSpikes = peaks > 1 && mean >= 1 && mean <= 2;
    history = (history << 1 | uint32_t(hasSpikes)) & kAllFour;
    return hasSpikes && history == kAllFour ? std::min(mean - 1, 1.0f) : 1;
}

}  // namespace programs
