#pragma once

#include "mmd/h264_records.h"
#include "simulator/player/h264_clip.h"
#include "simulator/player/slice_buffers.h"

namespace sim {

/// A picture as an application hands it to a decoder.
struct H264Records : SliceBuffers {
    mmd::HostH264Parameters parameters;
    mmd::HostH264Matrices matrices;
};

/// Feedback numbers count the clip's pictures from 1.
H264Records DescribePicture(const H264Clip& clip, size_t picture);

}  // namespace sim
