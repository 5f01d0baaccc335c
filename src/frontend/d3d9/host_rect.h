/*
 * Turns a host rectangle into the GPU code's float one, edge by edge, without scaling or clipping.
 */
#pragma once

#include "gpu/surface_rect.h"
#include "mmd/host_records.h"

namespace mmd {

inline SurfaceRect ToSurfaceRect(const HostRect& rect) {
    return {static_cast<float>(rect.left), static_cast<float>(rect.top), static_cast<float>(rect.right),
            static_cast<float>(rect.bottom)};
}

}  // namespace mmd
