#pragma once

#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd {

/// Remembers where a format word has the chroma of a picture. Who doesn't say has it at the left pixels, as
/// most films do.
inline void NoteChromaSiting(VideoSurface& picture, uint32_t formatWord = 0) {
    constexpr uint32_t kOnLines = 2, kOnColumns = 4;
    const uint32_t place = formatWord >> 8 & 0xF;
    if (!IsTwoPlane420(picture.GetFormat())) return;
    picture.SetChromaSiting(place == 0 ? ChromaSiting::Left
                                       : ChromaSiting{(place & kOnColumns) != 0 ? -0.5f : 0,
                                                      (place & kOnLines) != 0 ? -0.5f : 0});
}

}  // namespace mmd
