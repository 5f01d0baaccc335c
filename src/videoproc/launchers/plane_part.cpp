/*
 * Turns an area of a picture into the limits of a plane, in bytes across and rows down, and
 * prepares the numbers that a compute shader needs to work on them. The overloads for two planes
 * start from those for one and cut the result to what both hold. `PartConstants` then lays a part
 * out as registers, and `CountGroups` gives the size of a dispatch.
 */
#include "videoproc/launchers/plane_part.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "services/bytes.h"

namespace mmd {
namespace {

// Clamps before the cast, because converting a negative or too large float to an unsigned integer
// is undefined.
uint32_t ClampTo(float value, uint32_t limit) {
    return static_cast<uint32_t>(std::clamp(value, 0.0f, static_cast<float>(limit)));
}

}  // namespace

// Starts round down and ends round up, so that partly covered elements are included: with 2 bytes
// per element, 10.5 to 20.25 becomes bytes 20 to 42.
programs::PlanePart FindPlanePart(const HwSurface& source, const SurfaceRect& area) {
    const SurfaceRect rect = source.ScaleRectToSurface(area);
    const uint32_t bytes = source.bytesPerElement;
    programs::PlanePart part{.left = ClampTo(rect.left, source.width) * bytes,
                             .top = ClampTo(rect.top, source.height),
                             .right = ClampTo(std::ceil(rect.right), source.width) * bytes,
                             .bottom = ClampTo(std::ceil(rect.bottom), source.height),
                             .sourcePitch = source.pitch * bytes};
    // A reversed area becomes an empty part, so subtracting the start from the end can't wrap.
    part.right = std::max(part.left, part.right);
    part.bottom = std::max(part.top, part.bottom);
    return part;
}

programs::PlanePart FindPlanePart(const HwSurface& source, const HwSurface& target, const SurfaceRect& area) {
    programs::PlanePart part = FindPlanePart(source, area);
    const uint32_t bytes = target.bytesPerElement;
    // An area that starts beyond the target's edge also ends up empty.
    part.right = std::max(part.left, std::min(part.right, target.width * bytes));
    part.bottom = std::max(part.top, std::min(part.bottom, target.height));
    part.toLeft = part.left;
    part.toTop = part.top;
    part.targetPitch = target.pitch * bytes;
    return part;
}

programs::PlanePart WholePlanePart(const HwSurface& source) {
    const uint32_t bytes = source.bytesPerElement;
    return {.right = source.width * bytes,
            .bottom = source.height,
            .sourcePitch = source.pitch * bytes,
            .targetPitch = source.pitch * bytes};
}

programs::PlanePart WholePlanePart(const HwSurface& source, const HwSurface& target) {
    const programs::PlanePart own = WholePlanePart(source), other = WholePlanePart(target);
    // `other` was built as a source, so its `sourcePitch` is the target's pitch.
    return {.right = std::min(own.right, other.right),
            .bottom = std::min(own.bottom, other.bottom),
            .sourcePitch = own.sourcePitch,
            .targetPitch = other.sourcePitch};
}

ConstantList PartConstants(const programs::PlanePart& part,
                           std::initializer_list<std::array<float, 4>> numbers) {
    using Rows = std::array<std::array<uint32_t, 4>, programs::kOwnNumbers>;
    ConstantList registers;
    const auto add = [&](const std::array<uint32_t, 4>& row) {
        registers.push_back({static_cast<uint32_t>(registers.size()), row});
    };
    // The cast only compiles while a part fills exactly `kOwnNumbers` registers. The caller's
    // numbers follow it with their float bits unchanged.
    for (const auto& row : std::bit_cast<Rows>(part)) add(row);
    for (const auto& row : numbers) add(std::bit_cast<std::array<uint32_t, 4>>(row));
    return registers;
}

std::array<uint32_t, 2> CountGroups(const std::array<uint32_t, 2>& area,
                                    const std::array<uint16_t, 2>& threads,
                                    const std::array<uint32_t, 2>& perThread) {
    std::array<uint32_t, 2> groups{};
    // The product is 64 bits wide so that it can't overflow. 1920 by 1081 elements with 32 by 8
    // threads need 60 by 136 groups.
    for (size_t i = 0; i < 2; ++i)
        groups[i] = static_cast<uint32_t>(DivideUp(area[i], uint64_t{threads[i]} * perThread[i]));
    return groups;
}

}  // namespace mmd
