#pragma once

#include "mmd/h264_records.h"
#include "simulator/player/h264_clip.h"
#include "simulator/player/slice_buffers.h"

namespace sim {

/// The buffers of a picture that an application passes to a decoder.
struct H264Records : SliceBuffers {
    mmd::HostH264Parameters parameters;
    mmd::HostH264Matrices matrices;
};

/// Feedback numbers are 1 + index of the picture.
H264Records DescribePicture(const H264Clip& clip, size_t picture);

}  // namespace sim
