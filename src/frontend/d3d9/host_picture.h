#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "mmd/host_records.h"

namespace mmd {

inline SurfaceRect ToSurfaceRect(const HostRect& rect) {
    return {static_cast<float>(rect.left), static_cast<float>(rect.top), static_cast<float>(rect.right),
            static_cast<float>(rect.bottom)};
}

/// Stores with a 4:2:0 picture where its chroma is sited, as bits 8 to 11 of a Direct3D 9 format word say: 1
/// centre, 5 left, 7 top left. 0 says nothing; chroma then counts as sited left, as in most videos.
inline void NoteChromaSiting(VideoSurface& picture, uint32_t formatWord = 0) {
    // Bits of `place`: chroma lies on the first of two luma rows, or columns, which is half a pixel (-0.5)
    // before their middle. Without the bit it lies in the middle (0).
    constexpr uint32_t kOnLines = 2, kOnColumns = 4;
    const uint32_t place = formatWord >> 8 & 0xF;
    if (!IsTwoPlane420(picture.GetFormat())) return;
    picture.SetChromaSiting(place == 0 ? ChromaSiting::Left
                                       : ChromaSiting{(place & kOnColumns) != 0 ? -0.5f : 0,
                                                      (place & kOnLines) != 0 ? -0.5f : 0});
}

}  // namespace mmd
