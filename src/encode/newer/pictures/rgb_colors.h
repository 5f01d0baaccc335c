#pragma once

#include <cstdint>

#include "encode/newer/pictures/video_usability.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

/// The conversion from RGB to YUV for a stream of that size, so that the pictures have the matrix and range
/// that the stream signals. Without a signalled matrix, players assume BT.601 for small pictures.
ColorConversion ConversionOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height);

/// The colours that such a stream signals. matrix_coefficients is always that of the conversion, even if the
/// application has asked for one that the library doesn't have.
EncodeSignal SignalOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height);

}  // namespace mmd
