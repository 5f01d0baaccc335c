#pragma once

#include "videoproc/compose/composed_frame.h"
#include "videoproc/compose/frame_plan.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/features/hdr/hdr_metadata.h"

namespace mmd {

/// What the GPU has, what its user wants, and what is usual where an application says nothing. The modes that
/// hold for the frame's main stream have to be selected.
FrameFacts FactsOf(const ComposedFrame& frame, GpuDevice& device);

/// Whether the part has pixels, and none beyond the picture's edges.
bool HoldsAll(const VideoSurface& picture, const SurfaceRect& part);

/// Videos that say nothing were made for plain displays, and half floats that do so hold light itself.
PictureColors ColorsOf(const FrameStream& stream, const VideoSurface& picture);

/// How the light of a stream becomes that of its frame.
HdrDescriptions HdrOf(const FrameStream& stream, const VideoSurface& picture, const ComposedFrame& frame,
                      const FrameFacts& facts);

/// What the frame shows of a picture, and where. Empty as long as there is no
/// output, and for parts that the picture doesn't have.
PicturePlace FindPlace(const FrameStream& stream, const FrameStream::View& shown, const ComposedFrame& frame);

/// `isImproved`: the picture isn't shown as it came.
StreamFacts FactsOf(const FrameStream& stream, const FrameStream::View& shown, const ComposedFrame& frame,
                    const FrameFacts& facts, bool isImproved = false);

}  // namespace mmd
