#pragma once

#include <cstdint>

#include "encode/packets/packet_dialect.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Where the buffers of a packet engine lie.
struct EngineMemory {
    EngineMemory(MmdDeviceBase& device, PacketEngine engine, bool codesHevc);

    SurfaceRequest session, feedback, output;
    SurfaceRequest references;
    SurfaceRequest table;  ///< of values with which the engine is tuned
};

/// A buffer of at least that many bytes.
Status CreateEngineBuffer(MmdDeviceBase& device, OwnedSurface& buffer, uint64_t bytes,
                          const SurfaceRequest& request);

}  // namespace mmd
