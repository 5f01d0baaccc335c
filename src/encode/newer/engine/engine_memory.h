#pragma once

#include <cstdint>

#include "encode/newer/engine/packet_dialect.h"
#include "gpu/video_surface.h"

namespace mmd {

/// How the buffers of an encode engine are allocated. The heaps and flags are those that each engine expects.
struct EngineMemory {
    EngineMemory(GpuDevice& device, PacketEngine engine, bool codesHevc);

    SurfaceRequest session, feedback, output;  ///< `feedback`: for reports; `output`: for coded data
    SurfaceRequest references;                 ///< for the reconstructed pictures
    SurfaceRequest table;                      ///< by which the engine converts its input
};

/// Size of the buffer in which an engine keeps its state between the tasks of a session.
inline constexpr uint32_t kSessionBufferBytes = 0x20000;

Status CreateEngineBuffer(GpuDevice& device, OwnedSurface& buffer, uint64_t bytes,
                          const SurfaceRequest& request);

}  // namespace mmd
