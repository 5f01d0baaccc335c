#pragma once

#include "mmd/mpeg2_records.h"
#include "mmd/mpeg4_records.h"
#include "simulator/player/mpeg2_clip.h"
#include "simulator/player/mpeg4_clip.h"

namespace sim {

/// The buffers of a picture that an application passes to a decoder.
struct Mpeg2Records {
    mmd::HostMpeg2Parameters parameters;
    mmd::HostMpegMatrices matrices;
    std::vector<mmd::HostSlice> slices;
    ByteList bitstream;
};
Mpeg2Records DescribePicture(const Mpeg2Clip& clip, size_t picture);

struct Mpeg4Records {
    mmd::HostMpeg4Parameters parameters;
    mmd::HostMpegMatrices matrices;
    ByteList bitstream;
};
Mpeg4Records DescribePicture(const Mpeg4Clip& clip, size_t picture);
/// The same in a vendor's own layout, which includes the matrices.
mmd::HostMpeg4PrivateParameters DescribePrivately(const Mpeg4Clip& clip, size_t picture);

}  // namespace sim
