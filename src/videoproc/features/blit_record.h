#pragma once

#include <cstdint>

#include "gpu/video_surface.h"
#include "videoproc/features/blit_params.h"

namespace mmd {

/// What a surface remembers of the blits that wrote it. The first two are the marks of `PictureByte`.
struct BlitRecord {
    uint8_t isDecoded = 0;
    uint8_t isBypassed = 0;
    uint32_t blits = 0;     ///< from 1 up to 10; 0 once a new picture was decoded
    uint32_t range = 0;     ///< of its values
    uint8_t hadFields = 0;  ///< and a deinterlacer that the application wanted for them
    uint8_t unused[11]{};
};
static_assert(sizeof(BlitRecord) == 24);

BlitRecord ReadBlitRecord(VideoSurface& surface);
/// The picture has been through a video processor, which has improved all that it wanted to.
inline bool ComesFromBlit(VideoSurface& surface) { return ReadBlitRecord(surface).blits != 0; }
/// Nobody has written the picture but the decode engine, which tells of each one. Cameras and applications
/// that draw use one surface again and again, and tell nobody.
bool IsOfDecoder(VideoSurface& picture);
/// For a copy of the picture.
void CopyBlitRecord(VideoSurface& target, VideoSurface& source);
void RecordBlit(VideoSurface& target, const BlitParams& params);

}  // namespace mmd
