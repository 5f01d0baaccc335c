#pragma once

#include <cstdint>

#include "videoproc/features/blit_params.h"

namespace mmd {

/// What a surface remembers about the blits that have written its picture. The first two members are the
/// flags of `PictureByte`, which tell how the picture was made.
struct BlitRecord {
    uint8_t isDecoded = 0;   ///< also set by blits: `blits` tells their pictures from the decoder's
    uint8_t isBypassed = 0;  ///< features leave the picture alone, as the decoder or a compute function asks
    uint32_t blits = 0;      ///< how many, up to 10; 0 after the decoder has written a new picture
    uint32_t range = 0;      ///< `RgbRange` of the values
    uint8_t hadFields = 0;   ///< the picture was deinterlaced, or could have been
    uint8_t unused[11]{};
};
static_assert(sizeof(BlitRecord) == 24);

BlitRecord ReadBlitRecord(VideoSurface& surface);
/// Whether a video processor has written the picture. Then its features have run, and mustn't run again.
inline bool ComesFromBlit(VideoSurface& surface) { return ReadBlitRecord(surface).blits != 0; }
/// Whether only the decoder has written the picture: decoders flag new ones, cameras and applications don't.
bool IsOfDecoder(VideoSurface& picture);
/// Gives a copy of the picture the same record.
void CopyBlitRecord(VideoSurface& target, VideoSurface& source);
/// Updates the target's record after a blit.
void RecordBlit(VideoSurface& target, const BlitParams& params);

}  // namespace mmd
