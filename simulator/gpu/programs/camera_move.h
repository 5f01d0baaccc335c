#pragma once

#include <cstdint>
#include <optional>

#include "simulator/gpu/programs/byte_rows.h"

namespace sim {

/// From where in the last picture a camera's view comes.
struct CameraMove {
    float x = 0, y = 0;  ///< in pixels, at the middle
    float growth = 0;    ///< how much further from the middle the rest was, in parts of its way from there
};

/// Most of a picture goes with its camera, so noise hides that far less than how each block moves. `step` and
/// `first` tell which lines of the new picture belong to the field, `near` is right to a pixel or two.
/// Nothing where noise hides all.
std::optional<CameraMove> FindCameraMove(const ByteRows& now, const ByteRows& last, uint32_t step,
                                         uint32_t first, const CameraMove& near);

}  // namespace sim
