#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "programs/shaders/constants.h"

namespace mmd {

/// The part of a plane that a compute shader works on: `left` and `right` in bytes, the others in rows.
struct PlanePart {
    uint32_t left = 0;
    uint32_t top = 0;
    uint32_t right = 0;
    uint32_t bottom = 0;

    constexpr uint32_t Width() const { return right - left; }
    constexpr uint32_t Height() const { return bottom - top; }
};

/// Returns what an area of a picture, in pixels, covers in one of its planes.
PlanePart FindPlanePart(const HwSurface& source, const SurfaceRect& area);
/// The same for two pictures with the same area. The part ends where the smaller plane does.
PlanePart FindPlanePart(const HwSurface& source, const HwSurface& target, const SurfaceRect& area);
PlanePart WholePlanePart(const HwSurface& source);
PlanePart WholePlanePart(const HwSurface& source, const HwSurface& target);  ///< what both have

/// Returns how many elements of `elementBytes` it takes to hold `bytes` of a row.
constexpr uint32_t WordsOf(uint32_t bytes, uint32_t elementBytes = 4) {
    return (bytes + elementBytes - 1) / elementBytes;
}
programs::PictureSize SizeInWords(const HwSurface& plane);
// The distance of rows, in bytes and in words of four bytes.
inline uint32_t BytePitch(const HwSurface& plane) { return plane.GetPitchInFormat(HwFormat::R8); }
inline uint32_t WordPitch(const HwSurface& plane) { return plane.GetPitchInFormat(HwFormat::R32); }

/// Returns how many groups of `threads` cover `area` if each thread works on `perThread` elements.
std::array<uint32_t, 2> CountGroups(const std::array<uint32_t, 2>& area,
                                    const std::array<uint16_t, 2>& threads,
                                    const std::array<uint32_t, 2>& perThread = {1, 1});

}  // namespace mmd
