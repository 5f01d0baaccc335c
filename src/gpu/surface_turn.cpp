/*
 * Begins a graphics turn at a surface under the device's graphics lock.
 */
#include "gpu/surface_turn.h"

#include "gpu/packet_writer.h"
#include "module/device_base.h"

namespace mmd {

// The lock also covers fetching the main writer's context.
GraphicsTurn::GraphicsTurn(VideoSurface& surface)
    : lock_(surface.Device().GraphicsLock()),
      turn_(surface.Device().MainWriter()->Context(), TurnOf::Graphics, surface) {}

}  // namespace mmd
