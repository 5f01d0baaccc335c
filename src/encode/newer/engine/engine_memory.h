#pragma once

#include <cstdint>

#include "encode/newer/engine/packet_dialect.h"
#include "gpu/video_surface.h"

namespace mmd {

/// How the buffers of an encode engine are allocated: in heaps and with flags that each engine expects.
struct EngineMemory {
    EngineMemory(GpuDevice& device, PacketEngine engine, bool codesHevc);

    SurfaceRequest session;     ///< for the state that the engine keeps between the tasks of a session
    SurfaceRequest feedback;    ///< for its reports
    SurfaceRequest output;      ///< for coded data
    SurfaceRequest references;  ///< for the reconstructed pictures
    SurfaceRequest table;  ///< for the table by which it converts input of another format (`TuningTable`)
};

/// Size of the session's buffer.
inline constexpr uint32_t kSessionBufferBytes = 0x20000;

Status CreateEngineBuffer(GpuDevice& device, OwnedSurface& buffer, uint64_t bytes,
                          const SurfaceRequest& request);

}  // namespace mmd
