#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <vector>

#include "gpu/blit_module.h"
#include "gpu/hw_surface.h"
#include "programs/plane_part.h"
#include "videoproc/launchers/compute_pass.h"

namespace mmd {

/// What an area of a picture is in one of its planes.
programs::PlanePart FindPlanePart(const HwSurface& source, const SurfaceRect& area);
/// The same for two pictures that share the area. It ends where either plane does.
programs::PlanePart FindPlanePart(const HwSurface& source, const HwSurface& target, const SurfaceRect& area);
programs::PlanePart WholePlanePart(const HwSurface& source);
/// What both planes have.
programs::PlanePart WholePlanePart(const HwSurface& source, const HwSurface& target);

/// The constants of a shader that works on such a part, with its own numbers.
ConstantList PartConstants(const programs::PlanePart& part,
                           std::initializer_list<std::array<float, 4>> numbers = {});

/// Enough groups for an area, if each thread does so much of it.
std::array<uint32_t, 2> CountGroups(const std::array<uint32_t, 2>& area,
                                    const std::array<uint16_t, 2>& threads,
                                    const std::array<uint32_t, 2>& perThread = {1, 1});

}  // namespace mmd
