#pragma once

#include <cstdint>

namespace sim {

class Work;

/// What stands behind the command buffers of one kind of video engine. Gpu keeps one object for each kind
/// (Gpu::SetEngine) and calls it with one submission at a time, from whichever thread submits.
///
/// streams.h turns the dwords into what the engine acts on: the buffers that a decode job names, the pictures
/// that the JPEG engine is to decode, register writes or packets. Memory is reached through Work alone, which
/// reports what goes wrong.
class VideoEngine {
public:
    virtual ~VideoEngine() = default;

    /// Runs one command buffer to its end. What the engine keeps from one job to the next, such as decoders,
    /// belongs to the submission's context: handles in messages mean nothing outside of it.
    virtual void Run(Work& work) = 0;

    /// The context is gone, and with it everything that was kept for it.
    virtual void CloseContext(uint64_t /*context*/) {}
};

}  // namespace sim
