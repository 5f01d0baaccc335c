#pragma once

#include <cstdint>

#include "encode/newer/pictures/video_usability.h"
#include "videoproc/common/csc_matrix.h"

namespace mmd {

/// How RGB becomes what a stream of that size says about its pictures. Where the stream says nothing, players
/// take small pictures for standard definition.
ColorConversion ConversionOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height);

/// What the stream says then. Of the matrix that is always what has become of the pictures, whatever the
/// application has said.
EncodeSignal SignalOfRgb(const VideoUsability& usability, uint32_t width, uint32_t height);

}  // namespace mmd
