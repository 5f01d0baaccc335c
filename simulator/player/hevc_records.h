#pragma once

#include "mmd/hevc_records.h"
#include "simulator/player/hevc_clip.h"
#include "simulator/player/slice_buffers.h"

namespace sim {

/// The counterpart of H264Records for HEVC.
struct HevcRecords : SliceBuffers {
    mmd::HostHevcParameters parameters;
    mmd::HostHevcMatrices matrices;
};

/// Feedback numbers count the clip's pictures from 1.
HevcRecords DescribePicture(const HevcClip& clip, size_t picture);

}  // namespace sim
