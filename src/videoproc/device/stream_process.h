#pragma once

#include <optional>

#include "videoproc/device/hostvp/demo_split.h"
#include "videoproc/device/vp_device.h"
#include "videoproc/features/hdr/hdr_blit.h"

namespace mmd {

bool Covers(const SurfaceRect& outer, const SurfaceRect& inner);
/// Whether the part has pixels, and none beyond the picture's edges.
bool HoldsAll(const VideoSurface& picture, const SurfaceRect& part);
/// Programs that change light know no RGB of one curve. It is only composed, of pictures with planes.
bool IsHlgRgb(const PcomFrame& frame);
/// Whether there may be more light than plain displays show.
bool IsBright(const std::optional<PictureColors>& colors);

/// Makes a video of an application ready for its frame: brings fields together, improves pictures, fits their
/// light to the display. One for each eye of each stream, as it remembers the pictures before.
class StreamProcess {
public:
    explicit StreamProcess(MmdDeviceBase& device) : device_(device), process_(device) {}

    /// Whether the GPU has programs that change the light of videos. Others show the values as they are.
    static bool KnowsLight(MmdDeviceBase& device);
    /// Whether the stream fills its frame alone, so that nothing has to be composed.
    static bool FillsFrame(const PcomStream& stream, const PcomFrame& frame);
    Status DrawAlone(const PcomStream& stream, const PcomFrame& frame);

    /// Leaves a picture in the view that can be composed as it is. It lasts until the next one.
    Status Prepare(PcomStream& stream, size_t view, const PcomFrame& frame);

private:
    /// What becomes of the stream's picture, if anything has to, in the surface that is kept for it.
    Status Improve(PcomStream& stream, size_t view, const PcomFrame& frame, bool changesLight,
                   OwnedSurface& kept);
    /// Gives a video with a key the light of its frame.
    Status ConvertKeyed(PcomStream& stream, size_t view, const PcomFrame& frame);
    /// Gives RGB the light of its frame where no program does so as it composes.
    Status ConvertRgb(PcomStream& stream, size_t view, const PcomFrame& frame);
    /// Draws RGB as it is to a surface of another kind.
    Status Redraw(VideoSurface& target, VideoSurface& picture, const PictureColors& colors,
                  const PcomFrame& frame);
    /// Puts RGB on planes that are larger by the scale, from which programs take light, and tells how they
    /// are to take it.
    Status Separate(VideoSurface& picture, PictureColors& colors, const PcomFrame& frame, uint32_t scale);
    /// The picture has the light of the frame, and colours that are adjusted.
    static void ReplaceByLight(PcomStream& stream, size_t view, VideoSurface& picture,
                               const PcomFrame& frame);
    Status Run(VideoSurface& target, const PcomStream& stream, size_t view, BltParams params,
               const SurfaceRect& from, const SurfaceRect& to);

    MmdDeviceBase& device_;
    DemoSplit process_;
    OwnedSurface picture_;
    OwnedSurface deep_;    ///< RGB on its way to planes
    OwnedSurface planes_;  ///< on the way to the picture
    OwnedSurface keyed_;   ///< in its own light, for which programs want planes, too
    // Once they are needed.
    std::optional<PcomVpDevice> composer_;
    std::optional<HdrBlit> light_;
};

}  // namespace mmd
