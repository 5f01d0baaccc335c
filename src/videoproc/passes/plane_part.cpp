/*
 * Turns picture areas and planes into the bounds and group counts that a compute shader needs.
 * Columns are counted in bytes and rows in lines, so planes whose elements differ in size can be
 * compared. Parts always lie within the source plane, and `right` and `bottom` are exclusive.
 */
#include "videoproc/passes/plane_part.h"

#include <algorithm>
#include <cmath>

#include "services/bytes.h"

namespace mmd {
namespace {

uint32_t ClampTo(float value, uint32_t limit) {
    // Clamping has to come first, as converting a negative or too large float to an unsigned
    // integer is undefined. The cast then rounds down.
    return static_cast<uint32_t>(std::clamp(value, 0.0f, static_cast<float>(limit)));
}

}  // namespace

/// Returns what the area covers of the plane, with elements that belong to it only in part.
PlanePart FindPlanePart(const HwSurface& source, const SurfaceRect& area) {
    const SurfaceRect rect = source.ScaleRectToSurface(area);
    const uint32_t bytes = source.bytesPerElement;
    // Left and top round down, right and bottom up: with two bytes per element, columns 2.5 to
    // 5.25 become bytes 4 to 12.
    PlanePart part{.left = ClampTo(rect.left, source.width) * bytes,
                   .top = ClampTo(rect.top, source.height),
                   .right = ClampTo(std::ceil(rect.right), source.width) * bytes,
                   .bottom = ClampTo(std::ceil(rect.bottom), source.height)};
    // A mirrored rectangle becomes an empty part here; otherwise `Width` and `Height` would wrap
    // around to huge values.
    part.right = std::max(part.left, part.right);
    part.bottom = std::max(part.top, part.bottom);
    return part;
}

/// The same for two pictures that have the area in common. The part ends where the smaller plane does.
PlanePart FindPlanePart(const HwSurface& source, const HwSurface& target, const SurfaceRect& area) {
    PlanePart part = FindPlanePart(source, area);
    const uint32_t bytes = target.bytesPerElement;
    // If the target ends before the part begins, the part is empty but keeps its `left`, which
    // then lies beyond the target.
    part.right = std::max(part.left, std::min(part.right, target.width * bytes));
    part.bottom = std::max(part.top, std::min(part.bottom, target.height));
    return part;
}

PlanePart WholePlanePart(const HwSurface& source) {
    // `left` and `top` keep their default of 0.
    return {.right = source.width * source.bytesPerElement, .bottom = source.height};
}

PlanePart WholePlanePart(const HwSurface& source, const HwSurface& target) {
    const PlanePart own = WholePlanePart(source), other = WholePlanePart(target);
    return {.right = std::min(own.right, other.right), .bottom = std::min(own.bottom, other.bottom)};
}

programs::PictureSize SizeInWords(const HwSurface& plane) {
    return {plane.GetWidthInFormat(HwFormat::R32), plane.height};
}

std::array<uint32_t, 2> CountGroups(const std::array<uint32_t, 2>& area,
                                    const std::array<uint16_t, 2>& threads,
                                    const std::array<uint32_t, 2>& perThread) {
    std::array<uint32_t, 2> groups{};
    // The product is taken in 64 bits so that it can't overflow. With 8 threads of 4 elements
    // each, 1920 elements take 60 groups and 1921 take 61.
    for (size_t i = 0; i < 2; ++i)
        groups[i] = static_cast<uint32_t>(DivideUp(area[i], uint64_t{threads[i]} * perThread[i]));
    return groups;
}

}  // namespace mmd
