#pragma once

#include <cstdint>

#include "encode/newer/engine/packet_dialect.h"
#include "gpu/video_surface.h"

namespace mmd {

/// Where the buffers of a packet engine lie.
struct EngineMemory {
    EngineMemory(GpuDevice& device, PacketEngine engine, bool codesHevc);

    SurfaceRequest session, feedback, output;
    SurfaceRequest references;
    SurfaceRequest table;  ///< of values with which the engine is tuned
};

/// What an engine keeps about a session.
inline constexpr uint32_t kSessionBufferBytes = 0x20000;

/// A buffer of at least that many bytes.
Status CreateEngineBuffer(GpuDevice& device, OwnedSurface& buffer, uint64_t bytes,
                          const SurfaceRequest& request);

}  // namespace mmd
