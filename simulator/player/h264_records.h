#pragma once

#include <vector>

#include "mmd/h264_records.h"
#include "simulator/player/h264_clip.h"

namespace sim {

/// A picture as an application hands it to a decoder.
struct H264Records {
    mmd::HostH264Parameters parameters;
    mmd::HostH264Matrices matrices;
    std::vector<mmd::HostShortSlice> slices;
    ByteList bitstream;
};

/// Feedback numbers count the clip's pictures from 1.
H264Records DescribePicture(const H264Clip& clip, size_t picture);

}  // namespace sim
