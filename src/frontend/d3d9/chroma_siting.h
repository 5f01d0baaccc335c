#pragma once

#include <cstdint>

#include "gpu/video_surface.h"

namespace mmd {

/// Stores with a 4:2:0 picture where its chroma is sited, as bits 8 to 11 of a Direct3D 9 format word say.
/// Without these bits it is sited left, as in most videos. Other formats have no siting.
inline void NoteChromaSiting(VideoSurface& picture, uint32_t formatWord = 0) {
    // Flags of the word: chroma lies on luma rows, and on luma columns, not between them. Between two luma
    // samples is position 0; on the first of them is -0.5.
    constexpr uint32_t kOnLines = 2, kOnColumns = 4;
    const uint32_t place = formatWord >> 8 & 0xF;
    if (!IsTwoPlane420(picture.GetFormat())) return;
    picture.SetChromaSiting(place == 0 ? ChromaSiting::Left
                                       : ChromaSiting{(place & kOnColumns) != 0 ? -0.5f : 0,
                                                      (place & kOnLines) != 0 ? -0.5f : 0});
}

}  // namespace mmd
