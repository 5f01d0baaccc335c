#pragma once

#include "videoproc/compose/composed_frame.h"
#include "videoproc/compose/frame_plan.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/features/hdr/hdr_metadata.h"

namespace mmd {

/// Collects the GPU's abilities, the user's settings, and defaults for what the application left open. Select
/// the modes of the frame's main stream before.
FrameFacts FactsOf(const ComposedFrame& frame, GpuDevice& device);

/// Whether the part isn't empty, and lies inside the picture.
bool IsInside(const VideoSurface& picture, const SurfaceRect& part);

/// The stream's colours. By default, video is SDR and half floats are linear.
PictureColors ColorsOf(const FrameStream& stream, const VideoSurface& picture);

/// Describes the HDR conversion from a stream to its frame.
HdrDescriptions HdrOf(const FrameStream& stream, const VideoSurface& picture, const ComposedFrame& frame,
                      const FrameFacts& facts);

/// The visible source and destination of a picture. Empty as long as there is no output, and for source
/// rectangles that reach beyond the picture.
PicturePlace FindPlace(const FrameStream& stream, const FrameStream::View& shown, const ComposedFrame& frame);

/// `isProcessed`: by features or deinterlacing.
StreamFacts FactsOf(const FrameStream& stream, const FrameStream::View& shown, const ComposedFrame& frame,
                    const FrameFacts& facts, bool isProcessed = false);

}  // namespace mmd
