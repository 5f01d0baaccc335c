#pragma once

#include "videoproc/compose/composed_frame.h"
#include "videoproc/compose/frame_plan.h"
#include "videoproc/features/blit_params.h"
#include "videoproc/features/hdr/hdr_metadata.h"

namespace mmd {

/// Collects what `PlanStream` has to know of a frame: GPU, settings, and defaults for what the application
/// left open. Settings depend on the main stream: announce that to the capability engine first.
FrameFacts FactsOf(const ComposedFrame& frame, GpuDevice& device);

bool IsInside(const VideoSurface& picture, const SurfaceRect& part);  ///< and `part` isn't empty

/// Returns a stream's colours. By default, video is SDR in BT.601 or BT.709, by size; half floats are linear.
PictureColors ColorsOf(const FrameStream& stream, const VideoSurface& picture);

/// Describes the HDR conversion of a stream's picture to its frame.
HdrDescriptions HdrOf(const FrameStream& stream, const VideoSurface& picture, const ComposedFrame& frame,
                      const FrameFacts& facts);

/// Returns the part of a picture that is visible, and where on the frame. Both rectangles are empty if
/// nothing is, if there is no output yet, and if the source rectangle reaches beyond the picture.
PicturePlace FindPlace(const FrameStream& stream, const FrameStream::View& shown, const ComposedFrame& frame);

/// Collects what `PlanStream` has to know of a stream. `isProcessed`: by features or deinterlacing.
StreamFacts FactsOf(const FrameStream& stream, const FrameStream::View& shown, const ComposedFrame& frame,
                    const FrameFacts& facts, bool isProcessed = false);

}  // namespace mmd
