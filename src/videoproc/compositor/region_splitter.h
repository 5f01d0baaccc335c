#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "videoproc/compositor/layer.h"

namespace mmd {

int64_t PixelsOf(const PixelRect& area);
/// Which take a GPU about as long as one more place to draw in.
inline constexpr int64_t kPixelsOfPlace = 1 << 18;
/// Cuts the hole out of each part, if that leaves out so many pixels for each part that it adds.
void CutOut(std::vector<PixelRect>& parts, const PixelRect& hole, int64_t least = 0);

/// A part of the frame in which the same layers are seen.
struct FrameRegion {
    PixelRect area{};
    std::pmr::vector<uint32_t> layers{};  ///< by their place in the list; none between layers that lie apart

    bool operator==(const FrameRegion&) const = default;
};

/// Cuts a frame into regions. What lies outside of all layers belongs to none.
std::pmr::vector<FrameRegion> SplitRegions(
    std::span<const FrameLayer> layers, std::pmr::memory_resource* memory = std::pmr::get_default_resource());

}  // namespace mmd
