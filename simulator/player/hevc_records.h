#pragma once

#include "mmd/hevc_records.h"
#include "simulator/player/hevc_clip.h"
#include "simulator/player/slice_buffers.h"

namespace sim {

/// The buffers of a picture that an application passes to a decoder.
struct HevcRecords : SliceBuffers {
    mmd::HostHevcParameters parameters;
    mmd::HostHevcMatrices matrices;
};

/// Feedback numbers are 1 + index of the picture.
HevcRecords DescribePicture(const HevcClip& clip, size_t picture);

}  // namespace sim
