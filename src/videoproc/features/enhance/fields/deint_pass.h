#pragma once

#include <array>
#include <cstdint>

#include "gpu/hw_surface.h"
#include "gpu/surface_rect.h"
#include "services/status.h"

namespace mmd {

/// What makes the lines that a plane of a field lacks.
enum class DeintProgram : uint8_t {
    Bob,           ///< from the lines around them
    Previous,      ///< from the field before, where it fits
    Motion,        ///< from both neighbouring fields, where nothing moves
    MotionChroma,  ///< the same for pairs of chroma
    Edges,         ///< as Motion, but along edges
    UpdateMotion,  ///< none: only follows what moves
};
constexpr bool UsesMaps(DeintProgram program) { return program >= DeintProgram::Motion; }

/// One plane of all fields and maps that a program works on. Null where it needs none.
struct DeintPlanes {
    const HwSurface* present = nullptr;
    const HwSurface* previous = nullptr;
    const HwSurface* next = nullptr;
    // A byte for each one of a field's line: how much it moves.
    std::array<const HwSurface*, 2> maps{};  ///< of the field before the last one, and of the last one
    const HwSurface* newMap = nullptr;
    // The frame: both its fields, or itself where they can't be reached. Its map then has the lines of a
    // frame, and is `newMap` alone.
    const HwSurface* missing = nullptr;
    const HwSurface* own = nullptr;
    const HwSurface* frame = nullptr;
};

/// Elements of a plane and lines of a field.
struct FieldArea {
    SurfaceRect from{};
    SurfacePoint to{};
};

/// Where a frame that is drawn from one field begins, in lines of the field: its lines then stay in their
/// places, and those that it lacks lie halfway between them.
constexpr float FrameStart(bool isOdd) { return isOdd ? -0.25f : 0.25f; }

bool HasDeintProgram(GpuDevice& device, DeintProgram program, bool intoFrame);
/// By a kernel or by drawing, as the GPU does these things.
Status RunDeintProgram(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                       const FieldArea& area, bool isOdd);
Status DrawDeintProgram(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                        const FieldArea& area, bool isOdd);
/// By a kernel, which needs both fields of the frame.
Status RunDeintKernel(GpuDevice& device, DeintProgram program, const DeintPlanes& planes,
                      const FieldArea& area, bool isOdd);

}  // namespace mmd
