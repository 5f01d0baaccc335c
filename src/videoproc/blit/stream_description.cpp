/*
 * Reduces a blit to sizes, formats and flags: an entry for each picture and overlay while there is
 * room, then the current picture again by itself, with what only applies to it.
 */
#include "videoproc/blit/stream_description.h"

#include <algorithm>

#include "capability/engine/deinterlacing.h"
#include "gpu/picture_flags.h"

namespace mmd {
namespace {

/// Describes the part of a picture that is shown.
PictureDescription Describe(const BlitSample& sample) {
    const SurfaceRect& source = sample.source;
    const VideoSurface& surface = *sample.surface;
    // A source rectangle larger than the surface counts only up to the surface's size.
    return {std::min(WholePixels(source.left, source.right), surface.GetWidth()),
            std::min(WholePixels(source.top, source.bottom), surface.GetHeight()), surface.GetFormat()};
}

}  // namespace

StreamDescriptor DescribeStreams(const BlitParams& params, const VideoSurface& target) {
    StreamDescriptor streams;
    streams.outputKind = IsRgb(target.GetFormat()) ? OutputKind::Rgb : OutputKind::Yuv;
    // Pictures go first, so when the array is full, overlays are left out before them.
    for (const std::vector<BlitSample>* const samples : {&params.pictures, &params.overlays})
        for (const BlitSample& sample : *samples)
            if (streams.streamCount < streams.streams.size())
                streams.streams[streams.streamCount++] = Describe(sample);
    // With overlays alone there is no current picture, so the fields below keep their defaults.
    if (params.pictures.empty()) return streams;
    const BlitSample& main = params.Current();
    const PictureFlags flags(*main.surface);
    if (main.format.IsInterlaced()) streams.deinterlaceMode = DeintBit(params.wantedDeinterlacer);
    streams.main = Describe(main);
    streams.isBypassed = flags.isBypassed;
    streams.isDecoded = flags.isDecoded;
    return streams;
}

}  // namespace mmd
