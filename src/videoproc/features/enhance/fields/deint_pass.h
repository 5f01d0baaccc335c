#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "services/status.h"

namespace mmd {

// Runs the programs that deinterlace a plane of a field: copy its lines into a frame, and make the others.

/// Where the missing lines come from.
enum class DeintProgram : uint8_t {
    Bob,           ///< from the field's own lines around them
    Previous,      ///< from the field before, where that fits the lines around them
    Motion,        ///< from the fields before and after, where nothing moves, else as Bob
    MotionChroma,  ///< as Motion, for a plane with U and V
    Edges,         ///< as Motion, but where something moves, along edges
    UpdateMotion,  ///< makes no lines, and only updates the motion map
};
/// Whether the program reads motion maps: for each byte of the field, how much the pixel has changed lately.
constexpr bool UsesMotionMaps(DeintProgram program) { return program >= DeintProgram::Motion; }

/// One plane of the fields, and its motion maps. Null where the program needs none.
struct DeintPlanes {
    const HwSurface* present = nullptr;
    const HwSurface* previous = nullptr;
    const HwSurface* next = nullptr;
    std::array<const HwSurface*, 2> maps{};  ///< of the last field but one, and of the last field
    const HwSurface* newMap = nullptr;       ///< gets the map of the present field
    // The target: the two fields of a frame, or the frame as a whole if its fields can't be bound. `newMap`
    // then has the lines of a frame, and replaces `maps`, too.
    const HwSurface* missing = nullptr;  ///< gets the lines that the present field lacks
    const HwSurface* own = nullptr;      ///< gets the lines of the present field
    const HwSurface* frame = nullptr;    ///< gets both; null if `missing` and `own` do
};

/// The part of a field to deinterlace, and where its frame begins in the target, in elements and field lines.
struct FieldArea {
    SurfaceRect from{};
    SurfacePoint to{};
};

/// The line of a field, from 0 on, where a frame begins that is scaled from this field alone. The field's own
/// lines then stay as they are, and each missing one is the mean of two.
constexpr float FrameStart(bool isOdd) { return isOdd ? -0.25f : 0.25f; }

/// `intoFrame`: the program has to write `DeintPlanes::frame`.
bool HasDeintProgram(GpuDevice& device, DeintProgram program, bool intoFrame);
/// Runs the program as a kernel or a shader, as the GPU does. `isOdd`: the present field has the odd lines.
Status RunDeintProgram(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                       const FieldArea& area, bool isOdd);
Status DrawDeintProgram(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                        const FieldArea& area, bool isOdd);
/// Runs the kernel. `Failed` if the target is a whole frame.
Status RunDeintKernel(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                      const FieldArea& area, bool isOdd);

}  // namespace mmd
